#pragma once

#include "augury-proxy/json_rpc.h"
#include "augury-proxy/transport_config.h"

#include <vector>

// The HTTP headers that go with a forwarded message.
namespace mcp_stdio_http {

using Headers = std::vector<std::pair<std::string, std::string>>; // name, value

Headers make_default_headers(const TransportConfig &config);
void add_mcp_headers(Headers &headers, const MessageFacts &message);

// Printable ASCII as it is, anything else as "=?base64?...?=".
std::string encode_header_value(const std::string &value);

} // namespace mcp_stdio_http
