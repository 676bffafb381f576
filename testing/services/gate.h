#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

// Holds threads up until the test lets them through. Where a test has failed before it does,
// they go on after a minute.
class Gate
{
public:
    void pass()
    {
        std::unique_lock lock(m_mutex);
        ++m_arrivals;
        m_changed.notify_all();
        m_changed.wait_for(lock, patience, [this] { return m_open; });
    }

    bool waitForArrivals(int count = 1)
    {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, patience, [&] { return m_arrivals >= count; });
    }

    void open()
    {
        const std::lock_guard lock(m_mutex);
        m_open = true;
        m_changed.notify_all();
    }

private:
    static constexpr std::chrono::minutes patience{1};

    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_arrivals = 0;
    bool m_open = false;
};
