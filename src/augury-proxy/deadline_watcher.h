#pragma once

#include "augury-proxy/upstream.h"

#include <chrono>
#include <condition_variable>
#include <thread>

namespace mcp_stdio_http {

// Stops an exchange that is cancelled or late, for as long as the watcher lives. It does so on a
// thread of its own, because stopping blocks while the HTTP client connects, and again and again,
// because stopping does nothing before the request is under way.
class DeadlineWatcher
{
public:
    DeadlineWatcher(const ForwardOptions &options, std::function<void()> stop);
    ~DeadlineWatcher();

    void on_stream_started() { raise(m_stream_started); }

private:
    using Clock = std::chrono::steady_clock;

    void raise(bool &flag);
    std::optional<Clock::time_point> deadline() const;
    void watch();

    const ForwardOptions &m_options;
    const std::function<void()> m_stop;
    const Clock::time_point m_start = Clock::now();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_stream_started = false;
    bool m_cancelled = false;
    bool m_done = false;

    std::jthread m_thread;
};

} // namespace mcp_stdio_http
