#pragma once

#include <atomic>
#include <functional>
#include <mutex>

namespace mcp_stdio_http {

// Says that the answer to one forwarded message is no longer wanted. Any thread may use it. The
// hook runs under the token's mutex, so it has ended for good once clear_on_cancel() returns.
class Cancellation
{
public:
    bool cancelled() const { return m_cancelled; }

    void cancel()
    {
        const std::lock_guard lock(m_mutex);
        m_cancelled = true;
        if (m_on_cancel)
            m_on_cancel();
    }

    // A hook that comes after the cancel runs at once.
    void set_on_cancel(std::function<void()> hook)
    {
        const std::lock_guard lock(m_mutex);
        m_on_cancel = std::move(hook);
        if (m_cancelled && m_on_cancel)
            m_on_cancel();
    }

    void clear_on_cancel() { set_on_cancel({}); }

private:
    std::atomic<bool> m_cancelled = false;
    std::mutex m_mutex;
    std::function<void()> m_on_cancel;
};

} // namespace mcp_stdio_http
