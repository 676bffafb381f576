#pragma once

#include "augury-proxy/upstream.h"

#include <iosfwd>

// An MCP proxy that knows no particular service: it reads JSON-RPC messages line by line, forwards
// them on worker threads, and writes what comes back in the order in which it comes.
namespace mcp_stdio_http {

struct ProxyOptions : UpstreamOptions {
    // Runs on a worker. Empty: the message is posted to `upstream_url`.
    std::function<UpstreamResponse(const std::string &line, const ForwardOptions &)> forward = {};
    // Runs on the reading thread for each "notifications/cancelled", with the token of the request
    // that it names; null where no such request waits or runs. Empty: the proxy cancels by itself.
    std::function<void(const std::string &line, const std::shared_ptr<Cancellation> &)> cancel = {};
    bool cancel_in_flight_on_eof = true;
};

// Runs until the input ends. The exit code is 1 after an empty line or a failed write, else 0.
// Fails, before it reads anything, for an upstream URL that is malformed.
Result<int> run_proxy(std::istream &in, std::ostream &out, const ProxyOptions &options);
Result<int> run_proxy(std::istream &in, std::ostream &out); // lets running requests finish
Result<int> run_proxy();                                    // on standard input and output

} // namespace mcp_stdio_http
