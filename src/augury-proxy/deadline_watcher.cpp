/*
 * Runs a thread that calls the stop function once the exchange is cancelled or its time is up, and
 * repeats the call until the watcher is destroyed. Other threads only raise flags under the mutex
 * and wake it.
 */
#include "augury-proxy/deadline_watcher.h"

namespace mcp_stdio_http {

constexpr std::chrono::milliseconds stop_interval{50};

DeadlineWatcher::DeadlineWatcher(const ForwardOptions &options, std::function<void()> stop)
    : m_options(options), m_stop(std::move(stop))
{
    // An earlier cancel runs the hook right here, so the flag is set before the thread starts.
    if (m_options.cancellation)
        m_options.cancellation->set_on_cancel([this] { raise(m_cancelled); });
    if (m_options.cancellation || m_options.response_timeout_ms > 0)
        m_thread = std::jthread([this] { watch(); });
}

DeadlineWatcher::~DeadlineWatcher()
{
    // The hook goes first, as it uses this object.
    if (m_options.cancellation)
        m_options.cancellation->clear_on_cancel();
    raise(m_done);
}

void DeadlineWatcher::raise(bool &flag)
{
    const std::lock_guard lock(m_mutex);
    flag = true;
    m_changed.notify_one();
}

// Call with the mutex held. Both limits count from m_start: with 1000 and 5000 ms, the stream's
// start moves the end from 1000 to 5000. Without a response limit the stream limit is off too.
std::optional<DeadlineWatcher::Clock::time_point> DeadlineWatcher::deadline() const
{
    if (m_cancelled)
        return m_start;
    const int timeout_ms =
        m_stream_started ? m_options.stream_timeout_ms : m_options.response_timeout_ms;
    if (m_options.response_timeout_ms < 1 || timeout_ms < 1)
        return {};
    return m_start + std::chrono::milliseconds(timeout_ms);
}

void DeadlineWatcher::watch()
{
    std::unique_lock lock(m_mutex);
    while (!m_done) {
        const auto end = deadline();
        if (!end) {
            m_changed.wait(lock);
        } else if (Clock::now() < *end) {
            m_changed.wait_until(lock, *end);
        } else {
            // Stopping can block, and raise() needs the mutex meanwhile.
            lock.unlock();
            m_stop();
            lock.lock();
            m_changed.wait_for(lock, stop_interval, [this] { return m_done; });
        }
    }
}

} // namespace mcp_stdio_http
