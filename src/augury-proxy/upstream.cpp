/*
 * Posts one JSON-RPC message and turns whatever comes back into an UpstreamResponse.
 * forward_upstream builds the request, and forward_stream sends it under its deadlines and a stop
 * source that a cancellation can trigger too. While the call blocks, its callbacks feed a
 * ReplyReader, first with the head and then with the chunks. Afterwards the reader gives the
 * outcome: finish() for an exchange that ran to its end, broken_off() for one that did not.
 */
#include "augury-proxy/upstream.h"

#include "core/http.h"

#include <QScopeGuard>

#include <httplib.h>

#include <condition_variable>
#include <thread>

namespace mcp_stdio_http {
namespace {

constexpr std::size_t max_stream_bytes = 4 * max_answer_bytes; // of all events together

// Reads the reply to one message as it arrives, and says at the end what came of it.
class ReplyReader
{
public:
    // The request and the options are kept as references and must outlive the reader. The parser's
    // handler holds `this`, so the reader must stay where it was made.
    ReplyReader(const MessageFacts &request, const ForwardOptions &options)
        : m_request(request), m_options(options),
          m_events([this](const std::string &text) { return take_message(text); })
    {}

    // 0 stands for no head yet.
    bool has_head() const { return m_status != 0; }
    bool take_head(const httplib::Response &head);
    bool take_chunk(std::string_view chunk);
    UpstreamResponse broken_off() const;
    UpstreamResponse finish();

private:
    bool is_acceptable(const MessageFacts &message);
    bool take_message(const std::string &text);

    const MessageFacts &m_request;
    const ForwardOptions &m_options;
    SseParser m_events;
    std::string m_body;
    std::vector<std::string> m_messages;
    int m_status = 0;
    bool m_reads_events = false;
    bool m_head_refused = false;
    bool m_invalid = false;
    bool m_has_result = false;
};

bool ReplyReader::take_head(const httplib::Response &head)
{
    m_status = head.status;
    // A raw response and an HTTP error are collected as a plain body even if they are event
    // streams.
    m_reads_events =
        !m_options.raw_response && is_success(m_status) &&
        head.get_header_value("Content-Type").find("text/event-stream") != std::string::npos;
    // Without a handler every head is accepted. The refusal is remembered because broken_off
    // reports it under a category of its own.
    m_head_refused =
        m_options.on_response_headers &&
        !m_options.on_response_headers(m_status, Headers(head.headers.begin(), head.headers.end()));
    return !m_head_refused;
}

bool ReplyReader::take_chunk(std::string_view chunk)
{
    if (m_reads_events)
        return m_events.feed(chunk);
    // Checked before the chunk is added, so the collected body never exceeds the limit. Events do
    // not pass through here; max_stream_bytes bounds their total.
    m_invalid = m_body.size() + chunk.size() > max_answer_bytes;
    if (!m_invalid)
        m_body += chunk;
    return !m_invalid;
}

// Notifications and requests of the server may come in any number, the result only once.
bool ReplyReader::is_acceptable(const MessageFacts &message)
{
    if (!message.is_json_rpc)
        return false;
    // A message without an id expects no result, so any JSON-RPC message may follow it.
    if (!m_request.has_id() || !message.is_response)
        return true;
    // The order counts: a response with another id is refused before the flag is touched. The
    // first response with the right id finds false, sets the flag and passes; a second finds true
    // and is refused.
    return is_same_id(message.id_json, m_request.id_json) && !std::exchange(m_has_result, true);
}

bool ReplyReader::take_message(const std::string &text)
{
    m_invalid = !is_acceptable(read_message(text));
    if (m_invalid)
        return false;
    // A refusal by the handler does not set m_invalid, which is for messages that break the
    // protocol's rules.
    if (m_options.on_message)
        return m_options.on_message(text);
    m_messages.push_back(text);
    return true;
}

UpstreamResponse ReplyReader::broken_off() const
{
    if (m_head_refused)
        return UpstreamResponse::failure("upstream headers rejected", "header_rejected");
    // A deadline or a cancellation that stops the exchange also ends here, as a transport_error,
    // unless the reply was found invalid before.
    return UpstreamResponse::failure("upstream transport failed",
                                     m_invalid ? "invalid_response" : "transport_error");
}

UpstreamResponse ReplyReader::finish()
{
    // Comes before the check for a raw response, so an HTTP error is reported as a failure with
    // its body in either mode.
    if (!is_success(m_status))
        return UpstreamResponse::http_error(m_status, std::move(m_body));
    if (m_options.raw_response)
        return {.ok = true, .body = std::move(m_body), .http_status = m_status};
    if (m_reads_events && !m_events.finish())
        return UpstreamResponse::failure("invalid SSE response", "sse_parse_error");
    // An empty body is no error yet. For a message without an id, a 202 with nothing in it is a
    // success without messages; for one with an id, the next check reports response_incomplete.
    if (!m_body.empty() && !take_message(m_body))
        return UpstreamResponse::failure("invalid JSON response", "invalid_response");
    if (m_request.has_id() && !m_has_result)
        return UpstreamResponse::failure("upstream response ended before a result",
                                         "response_incomplete");
    return {.ok = true, .messages = std::move(m_messages)};
}

httplib::Headers request_headers(const TransportConfig &config, const MessageFacts &message,
                                 const Headers &extra)
{
    Headers defaults = make_default_headers(config);
    add_mcp_headers(defaults, message);
    httplib::Headers headers(defaults.begin(), defaults.end());
    for (const auto &[name, value] : extra) {
        // The library's headers are a multimap that ignores case in names. Without the erase, the
        // default would be sent beside its replacement.
        headers.erase(name);
        headers.emplace(name, value);
    }
    return headers;
}

// Gives the limit for the whole exchange; the wait for the head has its own timer. Deadlines of
// 10000 and 60000 ms give 60000, and 30000 with 0 gives the 24 hours. The larger one is taken so
// that the total never ends before the head's own deadline.
HttpLimits limits_of(const ForwardOptions &options)
{
    constexpr std::chrono::hours longest_stream(24);
    const int timeout_ms = std::max(options.response_timeout_ms, options.stream_timeout_ms);
    const bool has_deadline = options.response_timeout_ms > 0 && options.stream_timeout_ms > 0;
    return {max_stream_bytes,
            has_deadline ? std::chrono::milliseconds(timeout_ms) : longest_stream};
}

// A thread that stops `exchange` after a while, unless it is stopped itself before.
std::jthread stop_after(int timeout_ms, std::stop_source exchange)
{
    return std::jthread([timeout_ms, exchange](const std::stop_token &head_came) mutable {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        // The predicate is always false, so a spurious wake-up goes back to waiting. Only the
        // timeout or a stop of this thread ends the wait, and the check below tells them apart.
        std::condition_variable_any().wait_for(
            lock, head_came, std::chrono::milliseconds(timeout_ms), [] { return false; });
        if (!head_came.stop_requested())
            exchange.request_stop();
    });
}

UpstreamResponse forward_stream(const TransportConfig &config, httplib::Request &request,
                                const MessageFacts &message, const ForwardOptions &options)
{
    using std::chrono::milliseconds;
    const UpstreamEndpoint &endpoint = config.endpoint;
    const std::string origin =
        endpoint.scheme + "://" + endpoint.host + ':' + std::to_string(endpoint.port);

    // Shared by the cancellation and the timer for the head; httpSend gets its token.
    std::stop_source exchange;
    if (options.cancellation)
        options.cancellation->set_on_cancel([&exchange] { exchange.request_stop(); });
    // The cancel handler refers to the local `exchange`, so it must be gone before that is.
    // Declared after it, this guard runs first, on every way out.
    const QScopeGuard forget([&options] {
        if (options.cancellation)
            options.cancellation->clear_on_cancel();
    });
    // Without a deadline this stays an empty jthread, on which request_stop does nothing. Its
    // destructor stops and joins a running timer, so leaving early does not wait for the timeout.
    std::jthread head_timer;
    if (options.response_timeout_ms > 0)
        head_timer = stop_after(options.response_timeout_ms, exchange);

    ReplyReader reader(message, options);
    request.response_handler = [&](const httplib::Response &head) {
        // The timer runs on after an error's head, so the body of an error has to arrive within
        // the first deadline as well.
        if (is_success(head.status))
            head_timer.request_stop();
        return reader.take_head(head);
    };
    // The trailing `auto...` takes the further arguments of the library's receiver, which are not
    // needed here.
    request.content_receiver = [&](const char *bytes, std::size_t size, auto...) {
        return reader.take_chunk({bytes, size});
    };
    const httplib::Result reply =
        httpSend(QByteArray::fromStdString(origin), request, limits_of(options),
                 {.caBundle = QByteArray::fromStdString(config.ca_cert_path),
                  .connectTimeout = milliseconds(config.connect_timeout_ms),
                  .readTimeout = milliseconds(config.read_timeout_ms),
                  .writeTimeout = milliseconds(config.write_timeout_ms),
                  .stop = exchange.get_token()});
    // For a 204 the library does not call the response handler.
    if (!reply || (!reader.has_head() && !reader.take_head(*reply)))
        return reader.broken_off();
    return reader.finish();
}

} // namespace

// `ok` keeps its default of false, and http_status stays empty.
UpstreamResponse UpstreamResponse::failure(std::string message, std::string category)
{
    return {.message = std::move(message), .category = std::move(category)};
}

UpstreamResponse UpstreamResponse::http_error(std::int64_t status, std::string body)
{
    return {.body = std::move(body),
            .message = "upstream server returned an HTTP error",
            .category = "http_error",
            .http_status = status};
}

UpstreamResponse forward_upstream(const TransportConfig &config, const std::string &body,
                                  const ForwardOptions &options)
{
    // A request cancelled by now is never sent, and is the one case here with the category
    // "cancelled".
    if (options.is_cancelled())
        return UpstreamResponse::failure("request cancelled", "cancelled");

    const MessageFacts message = read_message(body);
    httplib::Request request;
    request.method = "POST";
    request.path = config.endpoint.path;
    request.headers = request_headers(config, message, options.headers);
    request.body = body;
    return forward_stream(config, request, message, options);
}

} // namespace mcp_stdio_http
