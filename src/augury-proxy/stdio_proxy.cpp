/*
 * Moves JSON-RPC lines between one reading thread and a fixed set of workers. The reader checks a
 * line, then refuses it, acts on it as a cancellation or queues it; a worker takes it from its
 * queue, forwards it and writes what comes back through one locked writer. A table of the ids in
 * flight leads a cancellation to its request's token and turns away an id that is still in use.
 * When the input ends, the workers drain the queues and are joined before the exit code is
 * settled.
 */
#include "augury-proxy/stdio_proxy.h"

#include <condition_variable>
#include <deque>
#include <iostream>
#include <map>
#include <thread>

namespace mcp_stdio_http {
namespace {

constexpr int request_workers = 8;
constexpr std::size_t max_waiting = 64; // in each queue

// Writes whole lines, for any thread. After the first failure it writes nothing more.
class LineWriter
{
public:
    explicit LineWriter(std::ostream &out) : m_out(out) {}

    bool write(std::string message)
    {
        // A server may spread its JSON over several lines; the breaks are mere white space.
        std::erase_if(message, [](char byte) { return byte == '\n' || byte == '\r'; });
        const std::lock_guard lock(m_mutex);
        // The failure sticks, and later callers get false for it too, which as the result of a
        // MessageHandler also stops the reading of an answer.
        m_failed = m_failed || !(m_out << message << '\n' << std::flush);
        return !m_failed;
    }

    bool has_failed() const { return m_failed; }

private:
    std::mutex m_mutex;
    std::ostream &m_out;
    std::atomic<bool> m_failed = false;
};

// Copies share one token, so the copy in the queue and the one in the in-flight table are
// cancelled together, and the token tells two messages with the same id apart.
struct PendingMessage {
    std::string line;
    ValidationResult validation;
    bool cancels_by_closing = false;
    std::shared_ptr<Cancellation> cancellation = std::make_shared<Cancellation>();
};

using Queue = std::deque<PendingMessage>;

class Proxy
{
public:
    Proxy(std::ostream &out, const ProxyOptions &options) : m_options(options), m_writer(out) {}

    int run(std::istream &in);

private:
    bool read_lines(std::istream &in);
    void take_line(const std::string &line);
    bool admit(const PendingMessage &message);
    void cancel_request(const PendingMessage &notification, const MessageFacts &facts);
    void stop();

    std::optional<PendingMessage> next_of(Queue &queue);
    void serve(Queue &queue);
    void answer(const PendingMessage &message);
    UpstreamResponse forward(const PendingMessage &message, const MessageHandler &deliver) const;
    void release_id(const PendingMessage &message);

    // Only a reference: the options must outlive the proxy and its workers.
    const ProxyOptions &m_options;
    LineWriter m_writer;

    // Guards the two queues, the table and the stop flag.
    std::mutex m_mutex;
    std::condition_variable m_changed;
    Queue m_requests;
    Queue m_cancellations; // have their own worker, so as not to wait behind the requests
    std::map<std::string, PendingMessage> m_in_flight; // waiting or running requests, by id
    bool m_stopping = false;
};

// The order matters: stop() lets the workers leave their wait, clear() joins them, and only then
// is it settled whether a write failed.
int Proxy::run(std::istream &in)
{
    std::vector<std::jthread> workers;
    for (int count = 0; count < request_workers; ++count)
        workers.emplace_back([this] { serve(m_requests); });
    workers.emplace_back([this] { serve(m_cancellations); });

    const bool well_framed = read_lines(in);
    stop();
    workers.clear();
    return well_framed && !m_writer.has_failed() ? 0 : 1;
}

// False where an empty line ends the input.
bool Proxy::read_lines(std::istream &in)
{
    in.tie(nullptr); // or reading would flush the output behind the writer's back
    for (std::string line; std::getline(in, line);) {
        if (line.ends_with('\r'))
            line.pop_back();
        if (line.empty())
            return false;
        take_line(line);
    }
    return true;
}

void Proxy::take_line(const std::string &line)
{
    const ValidationResult validation = validate_request(line);
    if (validation.status != ValidationResult::Valid) {
        m_writer.write(validation.status == ValidationResult::ParseError
                           ? make_parse_error_reply()
                           : make_invalid_request_reply("Invalid Request"));
        return;
    }
    const MessageFacts facts = read_message(line);
    const PendingMessage message{line, validation, facts.cancels_by_closing()};
    if (facts.method == "notifications/cancelled")
        cancel_request(message, facts);
    else if (!admit(message) && validation.has_id)
        m_writer.write(make_error_reply(validation, "request cannot be accepted", "request_busy"));
}

bool Proxy::admit(const PendingMessage &message)
{
    const std::lock_guard lock(m_mutex);
    // Counts only what waits, so with 8 requests running and 64 queued the next is refused. This
    // comes before the table is touched, as an id entered for a refused request would stay there.
    if (m_requests.size() >= max_waiting)
        return false;
    const ValidationResult &request = message.validation;
    if (request.has_id && !m_in_flight.emplace(request.id_json, message).second)
        return false;
    m_requests.push_back(message);
    // Wakes all, since both kinds of worker wait on this one condition and a single wake-up could
    // reach the wrong kind.
    m_changed.notify_all();
    return true;
}

void Proxy::cancel_request(const PendingMessage &notification, const MessageFacts &facts)
{
    std::unique_lock lock(m_mutex);
    const auto request = m_in_flight.find(facts.request_id_json.value_or(""));
    const auto token = request == m_in_flight.end() ? nullptr : request->second.cancellation;
    if (m_options.cancel) {
        // The token is a copy of the shared pointer and outlives the table entry, so the lock need
        // not be held while other code runs.
        lock.unlock();
        m_options.cancel(notification.line, token);
    } else if (token && request->second.cancels_by_closing) {
        lock.unlock();
        token->cancel();
    } else if (token && m_cancellations.size() < max_waiting) {
        m_cancellations.push_back(notification);
        m_changed.notify_all();
    }
}

// The workers still empty their queues, so that every request gets an answer.
void Proxy::stop()
{
    // Collected under the lock, cancelled after it. The table covers running requests, the queues
    // add messages without an id; a waiting request with an id is listed twice.
    std::vector<std::shared_ptr<Cancellation>> unfinished;
    {
        const std::lock_guard lock(m_mutex);
        m_stopping = true;
        for (const auto &[id, request] : m_in_flight)
            unfinished.push_back(request.cancellation);
        for (const Queue *const queue : {&m_requests, &m_cancellations})
            for (const PendingMessage &message : *queue)
                unfinished.push_back(message.cancellation);
    }
    if (m_options.cancel_in_flight_on_eof)
        for (const auto &cancellation : unfinished)
            cancellation->cancel();
    m_changed.notify_all();
}

std::optional<PendingMessage> Proxy::next_of(Queue &queue)
{
    std::unique_lock lock(m_mutex);
    // Stopping alone does not end a worker: it gets nothing only once its queue is empty too.
    m_changed.wait(lock, [&] { return m_stopping || !queue.empty(); });
    if (queue.empty())
        return {};
    PendingMessage message = std::move(queue.front());
    queue.pop_front();
    return message;
}

void Proxy::serve(Queue &queue)
{
    while (const std::optional<PendingMessage> message = next_of(queue))
        answer(*message);
}

// The id is released before the response is written: whoever has read it may use the id again.
void Proxy::answer(const PendingMessage &message)
{
    const ValidationResult &request = message.validation;
    std::atomic<bool> delivered = false;
    const MessageHandler deliver = [&](const std::string &text) {
        const MessageFacts facts = read_message(text);
        if (facts.is_response && facts.id_json == request.id_json) {
            delivered = true;
            release_id(message);
        }
        return m_writer.write(text);
    };

    const UpstreamResponse response = forward(message, deliver);
    for (const std::string &text : response.messages)
        deliver(text);
    release_id(message);
    // A progress message does not count as delivered, but after a real response no error may
    // follow, or the id would be answered twice.
    if (!response.ok && request.has_id && !delivered)
        m_writer.write(
            make_error_reply(request, response.message, response.category, response.http_status));
}

UpstreamResponse Proxy::forward(const PendingMessage &message, const MessageHandler &deliver) const
{
    // An exception that left a worker thread would end the whole process.
    try {
        return m_options.forward(message.line,
                                 {.on_message = deliver, .cancellation = message.cancellation});
    } catch (...) {
        return UpstreamResponse::failure("upstream request failed", "transport_error");
    }
}

// Example: request 7 is answered and released, and the client sends a new 7 before the first call
// has returned. The release at the end of that call then finds the new entry with another token
// and leaves it alone.
void Proxy::release_id(const PendingMessage &message)
{
    const std::lock_guard lock(m_mutex);
    const auto entry = m_in_flight.find(message.validation.id_json);
    // By now the id may belong to a later request.
    if (entry != m_in_flight.end() && entry->second.cancellation == message.cancellation)
        m_in_flight.erase(entry);
}

} // namespace

Result<int> run_proxy(std::istream &in, std::ostream &out, const ProxyOptions &options)
{
    const Result<TransportConfig> config = make_transport_config(options);
    if (!config)
        return failed(config.error());
    ProxyOptions complete = options;
    if (!complete.forward)
        complete.forward = std::bind_front(forward_upstream, *config);
    return Proxy(out, complete).run(in);
}

Result<int> run_proxy(std::istream &in, std::ostream &out)
{
    ProxyOptions options;
    options.cancel_in_flight_on_eof = false;
    return run_proxy(in, out, options);
}

// Keeps the default of true for cancel_in_flight_on_eof, unlike the overload above.
Result<int> run_proxy() { return run_proxy(std::cin, std::cout, {}); }

} // namespace mcp_stdio_http
