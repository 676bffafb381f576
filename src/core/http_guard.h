#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <optional>
#include <thread>

// Breaks the connection of one request, whether it is being made or in use, when its time is up,
// when more has arrived than it may bring, or as soon as another thread asks to stop. The time-outs
// of the HTTP library hold for one read each, and it takes any number of headers.
class HttpGuard
{
public:
    using Clock = std::chrono::steady_clock;

    HttpGuard(std::uint64_t mostBytes, Clock::time_point end, const std::stop_token &stop);
    ~HttpGuard();

    void watch(int socket); // in place of an earlier one; call it before the socket connects
    void allow(std::uint64_t mostBytes);

    // To be asked at the end: an answer without a length looks complete when it was cut off.
    bool hasBroken();

private:
    void breakOff();
    void breakInTime(const std::stop_token &requestEnded);
    bool isExceeded() const;

    const Clock::time_point m_end;

    std::mutex m_mutex; // guards the next three
    std::uint64_t m_mostBytes;
    int m_socket = -1; // a duplicate: the library may close its own at any time
    bool m_isBroken = false;

    std::jthread m_timer;
    std::optional<std::stop_callback<std::function<void()>>> m_onStop;
};
