#pragma once

#include <cstdint>
#include <optional>
#include <string>

// The proxy passes messages on as text. Here is the little that it reads of them, and the replies
// that it makes itself. An id is kept as compact JSON, so "1" and 1 differ and no digit is lost.
namespace mcp_stdio_http {

constexpr char default_protocol_version[] = "2025-11-25";
// Under this version the headers name the method, and closing the connection cancels a request.
constexpr char protocol_2026_07_28[] = "2026-07-28";

struct ValidationResult {
    enum Status { Valid, ParseError, InvalidRequest };

    Status status = Valid;
    bool has_id = false;
    std::string id_json = {};
};

// Whether a line is a request or a notification.
ValidationResult validate_request(const std::string &line);

// What a text lacks, or has in another type, keeps its default.
struct MessageFacts {
    bool is_json_rpc = false; // an object of version 2.0
    bool is_response = false; // has an id, and a result or an error
    std::string id_json = "null";
    std::optional<std::string> method;
    std::string protocol_version = default_protocol_version;
    std::optional<std::string> subject;         // the tool, prompt, resource or task of a request
    std::optional<std::string> request_id_json; // of the request that a cancellation names

    bool has_id() const { return id_json != "null"; }
    bool cancels_by_closing() const { return protocol_version == protocol_2026_07_28; }
};

MessageFacts read_message(const std::string &text);

// Numbers are compared by value: 1 is 1.0.
bool is_same_id(const std::string &id_json, const std::string &other_id_json);

std::string make_parse_error_reply();
std::string make_invalid_request_reply(const std::string &message);
std::string make_error_reply(const ValidationResult &request, const std::string &message,
                             const std::string &category,
                             std::optional<std::int64_t> http_status = {},
                             const std::optional<std::string> &details = {});

} // namespace mcp_stdio_http
