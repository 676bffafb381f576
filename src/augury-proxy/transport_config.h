#pragma once

#include "core/result.h"

#include <string>

namespace mcp_stdio_http {

struct UpstreamOptions {
    std::string upstream_url = "http://127.0.0.1:1/mcp"; // nothing listens there
    std::string client_name = "mcp-stdio-http";
    std::string bearer_token = {};
    int connect_timeout_ms = 10000;
    int read_timeout_ms = 30000;
    int write_timeout_ms = 30000;
    std::string ca_cert_path = {}; // empty: the system's certificates are trusted
};

struct UpstreamEndpoint {
    std::string scheme;
    std::string host;
    int port = 0;
    std::string path; // with the query
};

// Where an upstream MCP endpoint is, and how to talk to it.
struct TransportConfig : UpstreamOptions {
    UpstreamEndpoint endpoint;
};

Result<UpstreamEndpoint> parse_upstream_url(const std::string &url);
Result<TransportConfig> make_transport_config(const UpstreamOptions &options = {});

} // namespace mcp_stdio_http
