/*
 * Reads the few facts that the proxy needs from a JSON-RPC text, and builds its own error replies.
 * Parsing does not throw: a text that is no JSON becomes an empty optional, and member() and
 * as_text() turn what is missing or mistyped into null or nothing, so lookups can be chained
 * without checks between them. Ids leave as compact JSON text and are parsed again only to be
 * compared or put into a reply.
 */
#include "augury-proxy/json_rpc.h"

#include <jsoncons/json.hpp>

namespace mcp_stdio_http {
namespace {

using Json = jsoncons::json;

enum ErrorCode { ParseErrorCode = -32700, InvalidRequestCode = -32600, InternalErrorCode = -32603 };

// Ties a method to the member of its params that names what it acts on.
struct Subject {
    const char *method;
    const char *parameter;
};

constexpr Subject subjects[] = {
    {"tools/call",     "name"  },
    {"prompts/get",    "name"  },
    {"resources/read", "uri"   },
    {"tasks/get",      "taskId"},
    {"tasks/update",   "taskId"},
    {"tasks/cancel",   "taskId"},
};

std::optional<Json> parse(const std::string &text)
{
    try {
        // The text is passed on as it is, and its readers know no comments.
        return Json::parse(text, jsoncons::json_options().allow_comments(false));
    } catch (const std::exception &) {
        return {};
    }
}

std::string to_compact_json(const Json &value)
{
    std::string text;
    value.dump(text);
    return text;
}

// Null where `value` is no object or lacks the member.
const Json &member(const Json &value, const char *name)
{
    // The reference points into `value` or to the library's shared null, so it must not outlive
    // `value`.
    return value.is_object() ? value.at_or_null(name) : Json::null();
}

std::optional<std::string> as_text(const Json &value)
{
    // The library keeps a number that is too large for 64 bits as a string of digits.
    if (!value.is_string() || value.is_number())
        return {};
    return value.as_string();
}

bool is_json_rpc(const Json &message) { return as_text(member(message, "jsonrpc")) == "2.0"; }

bool is_request(const Json &message)
{
    const Json &id = member(message, "id");
    // The version comes first because it holds only for an object, which the lookups by key after
    // it rely on. An id may be absent, which makes a notification, but "id":null is refused.
    return is_json_rpc(message) && as_text(member(message, "method")) &&
           (!message.contains("params") || message["params"].is_object()) &&
           (!message.contains("id") || id.is_string() || id.is_number());
}

Json make_error_object(ErrorCode code, const std::string &message)
{
    Json error;
    error["code"] = int(code);
    error["message"] = message;
    return error;
}

// The id stays null where the request could not be read.
std::string make_reply(const Json &error, const Json &id = Json::null())
{
    Json reply;
    reply["error"] = error;
    reply["id"] = id;
    reply["jsonrpc"] = "2.0";
    return to_compact_json(reply);
}

} // namespace

ValidationResult validate_request(const std::string &line)
{
    const std::optional<Json> message = parse(line);
    if (!message)
        return {ValidationResult::ParseError};
    if (!is_request(*message))
        return {ValidationResult::InvalidRequest};
    // A notification is valid too, but has_id stays false and id_json empty.
    if (!message->contains("id"))
        return {ValidationResult::Valid};
    return {ValidationResult::Valid, true, to_compact_json(message->at("id"))};
}

MessageFacts read_message(const std::string &text)
{
    // A text that can't be parsed is treated as null, from which every lookup below gives its
    // default.
    const Json message = parse(text).value_or(Json::null());
    const Json &params = member(message, "params");
    const Json &meta = member(params, "_meta");

    MessageFacts facts;
    facts.is_json_rpc = is_json_rpc(message);
    facts.is_response =
        message.contains("id") && (message.contains("result") || message.contains("error"));
    // A missing id is written as "null", the very text that has_id() tests for.
    facts.id_json = to_compact_json(member(message, "id"));
    facts.method = as_text(member(message, "method"));
    if (const auto version = as_text(member(meta, "io.modelcontextprotocol/protocolVersion")))
        facts.protocol_version = *version;
    // For "tools/call" with the params {"name":"search"} the subject is "search". A message
    // without a method matches no entry.
    for (const Subject &subject : subjects)
        if (facts.method == subject.method)
            facts.subject = as_text(member(params, subject.parameter));
    if (params.contains("requestId"))
        facts.request_id_json = to_compact_json(params["requestId"]);
    return facts;
}

bool is_same_id(const std::string &id_json, const std::string &other_id_json)
{
    // Settles equal strings and spares equal numbers the parsing. Beyond this only two numbers can
    // match, so 1 and 1.0 are the same id, while 1 and "1" are not.
    if (id_json == other_id_json)
        return true;
    const std::optional<Json> id = parse(id_json), other = parse(other_id_json);
    return id && other && id->is_number() && other->is_number() && *id == *other;
}

std::string make_parse_error_reply()
{
    return make_reply(make_error_object(ParseErrorCode, "Parse error"));
}

std::string make_invalid_request_reply(const std::string &message)
{
    return make_reply(make_error_object(InvalidRequestCode, message));
}

std::string make_error_reply(const ValidationResult &request, const std::string &message,
                             const std::string &category, std::optional<std::int64_t> http_status,
                             const std::optional<std::string> &details)
{
    Json data;
    data["category"] = category;
    if (http_status)
        data["httpStatus"] = *http_status;
    if (details)
        data["details"] = *details;
    Json error = make_error_object(InternalErrorCode, message);
    error["data"] = data;
    // An empty id_json, as a notification has, does not parse, and the reply then gets a null id.
    return make_reply(error, parse(request.id_json).value_or(Json::null()));
}

} // namespace mcp_stdio_http
