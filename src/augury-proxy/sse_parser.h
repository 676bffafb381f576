#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace mcp_stdio_http {

// The most that is held of one answer: of a whole body, or of one event of a stream.
constexpr std::size_t max_answer_bytes = 16 * 1024 * 1024;

// Takes the text of one message; false stops the reading.
using MessageHandler = std::function<bool(const std::string &)>;

// Turns a stream of server-sent events, arriving in any chunks, into the data of its message
// events. Both calls give false for an event that is refused or too long; the parser is then spent.
class SseParser
{
public:
    explicit SseParser(MessageHandler on_message) : m_on_message(std::move(on_message)) {}

    bool feed(std::string_view chunk);
    bool finish(); // delivers a last event that lacks its blank line

private:
    bool process_line();
    bool dispatch_event();

    const MessageHandler m_on_message;
    std::string m_line;
    std::string m_data; // the data lines of the pending event, each with a line feed
    std::string m_event_type;
    bool m_after_carriage_return = false;
};

struct SseParseResult {
    bool ok = true;
    std::vector<std::string> messages;
    std::string error;
};

SseParseResult parse_sse_messages(std::string_view text);

} // namespace mcp_stdio_http
