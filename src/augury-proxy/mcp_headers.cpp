/*
 * Builds the HTTP headers of a forwarded message: a basic set from the configuration, then those
 * that repeat parts of the message. The latter pass through encode_header_value(), since a JSON
 * string may hold line breaks or other bytes that would break a header.
 */
#include "augury-proxy/mcp_headers.h"

#include <QByteArray>

#include <algorithm>

namespace mcp_stdio_http {

Headers make_default_headers(const TransportConfig &config)
{
    Headers headers{
        {"Content-Type", "application/json"                   },
        {"Accept",       "application/json, text/event-stream"},
        {"User-Agent",   config.client_name + "/1.0"          },
    };
    if (!config.bearer_token.empty())
        headers.emplace_back("Authorization", "Bearer " + config.bearer_token);
    return headers;
}

void add_mcp_headers(Headers &headers, const MessageFacts &message)
{
    headers.emplace_back("MCP-Protocol-Version", encode_header_value(message.protocol_version));
    if (message.protocol_version != protocol_2026_07_28)
        return;
    if (message.method)
        headers.emplace_back("Mcp-Method", encode_header_value(*message.method));
    if (message.subject)
        headers.emplace_back("Mcp-Name", encode_header_value(*message.subject));
}

std::string encode_header_value(const std::string &value)
{
    constexpr char prefix[] = "=?base64?";
    const auto is_printable = [](unsigned char byte) { return byte >= 0x20 && byte <= 0x7e; };
    // A plain value that begins with the prefix is encoded as well, or a reader would take it for
    // an encoded one. "é", the bytes C3 A9, becomes "=?base64?w6k=?=".
    if (std::ranges::all_of(value, is_printable) && !value.starts_with(prefix))
        return value;
    return prefix + QByteArray::fromStdString(value).toBase64().toStdString() + "?=";
}

} // namespace mcp_stdio_http
