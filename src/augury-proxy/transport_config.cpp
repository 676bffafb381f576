/*
 * Splits an http or https URL into scheme, host, port and path by plain text search, and joins the
 * parts with the options they came from. A URL that cannot be split gives an error, which
 * make_transport_config passes on.
 */
#include "augury-proxy/transport_config.h"

#include <stdexcept>

namespace mcp_stdio_http {

Result<UpstreamEndpoint> parse_upstream_url(const std::string &url)
{
    const bool secure = url.starts_with("https://");
    if (!secure && !url.starts_with("http://"))
        return failed("upstream URL must start with http:// or https://");

    const std::string rest = url.substr(url.find("//") + 2);
    const std::string authority = rest.substr(0, rest.find('/'));
    const std::size_t colon = authority.rfind(':');
    UpstreamEndpoint endpoint{
        .scheme = secure ? "https" : "http",
        .host = authority.substr(0, colon),
        .port = secure ? 443 : 80,
        .path = rest == authority ? "/" : rest.substr(authority.size()),
    };
    // std::stoi throws for text without leading digits and for a number beyond int; both
    // exceptions are logic errors.
    try {
        if (colon != std::string::npos)
            endpoint.port = std::stoi(authority.substr(colon + 1));
    } catch (const std::logic_error &error) {
        return failed(error.what());
    }
    if (endpoint.host.empty())
        return failed("upstream URL host is empty");
    return endpoint;
}

Result<TransportConfig> make_transport_config(const UpstreamOptions &options)
{
    return parse_upstream_url(options.upstream_url).map([&](const UpstreamEndpoint &endpoint) {
        return TransportConfig{options, endpoint};
    });
}

} // namespace mcp_stdio_http
