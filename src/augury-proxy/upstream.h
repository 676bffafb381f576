#pragma once

#include "augury-proxy/cancellation.h"
#include "augury-proxy/mcp_headers.h"
#include "augury-proxy/sse_parser.h"

#include <memory>

namespace mcp_stdio_http {

// Both deadlines count from the start of the request; below 1 there is none but that of a day. The
// handlers run on the thread that forwards, and abort the exchange by answering false.
struct ForwardOptions {
    bool raw_response = false;   // hand back the body of a 2xx reply unread
    int response_timeout_ms = 0; // until a 2xx head has come
    int stream_timeout_ms = 0;   // from then on; counts only where the first deadline is set
    Headers headers = {};        // each replaces a default header of its name
    std::function<bool(std::int64_t status, const Headers &)> on_response_headers = {};
    MessageHandler on_message = {}; // empty: the response collects the messages
    std::shared_ptr<Cancellation> cancellation = {};

    bool is_cancelled() const { return cancellation && cancellation->cancelled(); }
};

struct UpstreamResponse {
    bool ok = false;
    std::vector<std::string> messages = {};
    std::string body = {};                        // of a raw response or an HTTP error
    std::string message = {};                     // of a failure, for people
    std::string category = {};                    // of a failure, for programs
    std::optional<std::int64_t> http_status = {}; // of a raw response or an HTTP error

    static UpstreamResponse failure(std::string message, std::string category);
    static UpstreamResponse http_error(std::int64_t status, std::string body);
};

constexpr bool is_success(std::int64_t http_status) { return http_status / 100 == 2; }

// Posts one JSON-RPC message on a connection of its own and reads the reply, a JSON body or an
// event stream, to its end. Blocks.
UpstreamResponse forward_upstream(const TransportConfig &config, const std::string &body,
                                  const ForwardOptions &options = {});

} // namespace mcp_stdio_http
