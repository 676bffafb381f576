/*
 * Cuts arriving bytes into lines, gathers an event's fields from them, and hands over its data at
 * the blank line that ends it. Lines and fields stay in the parser between calls, so a chunk may
 * end anywhere. finish() must follow the last feed().
 */
#include "augury-proxy/sse_parser.h"

#include <utility>

namespace mcp_stdio_http {

bool SseParser::feed(std::string_view chunk)
{
    for (const char byte : chunk) {
        const bool after_carriage_return = std::exchange(m_after_carriage_return, byte == '\r');
        // CR LF is one break: the CR has ended the line, and the LF, even in the next chunk, would
        // count as a blank one.
        if (byte == '\n' && after_carriage_return)
            continue;
        if (byte != '\n' && byte != '\r')
            m_line += byte;
        else if (!process_line())
            return false;
        if (m_data.size() + m_line.size() > max_answer_bytes)
            return false;
    }
    return true;
}

bool SseParser::finish() { return (m_line.empty() || process_line()) && dispatch_event(); }

bool SseParser::process_line()
{
    if (m_line.empty())
        return dispatch_event();

    // A comment starts with the colon, and so is a field without a name.
    const std::string_view field = std::string_view(m_line).substr(0, m_line.find(':'));
    std::string_view value = std::string_view(m_line).substr(field.size());
    value.remove_prefix(value.starts_with(": ") ? 2 : value.starts_with(':') ? 1 : 0);
    if (field == "event")
        m_event_type = value;
    else if (field == "data")
        m_data.append(value) += '\n';
    // Not before here, as field and value point into this buffer.
    m_line.clear();
    return true;
}

bool SseParser::dispatch_event()
{
    std::string data = std::exchange(m_data, {});
    const std::string type = std::exchange(m_event_type, {});
    // Data lines a and b wait as "a\nb\n" and go out as "a\nb".
    if (!data.empty())
        data.pop_back();
    if (data.empty() || (!type.empty() && type != "message"))
        return true;
    return m_on_message(data);
}

SseParseResult parse_sse_messages(std::string_view text)
{
    SseParseResult result;
    SseParser parser([&](const std::string &data) {
        result.messages.push_back(data);
        return true;
    });
    result.ok = parser.feed(text) && parser.finish();
    if (!result.ok)
        result.error = "invalid or oversized SSE event";
    return result;
}

} // namespace mcp_stdio_http
