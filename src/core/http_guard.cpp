/*
 * Holds a second descriptor of a request's socket and shuts the connection down from outside the
 * thread that uses it. A timer thread wakes every 250 ms to compare the clock and the received
 * bytes with the limits, and a stop callback breaks the connection directly. Both end in
 * breakOff(), whose flag outlives any one socket.
 */
#include "core/http_guard.h"

#include <fcntl.h>
#include <linux/tcp.h> // the C library's tcp_info lacks the count of received bytes
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr std::chrono::milliseconds checkInterval(250);

// Headers and encryption included
std::uint64_t receivedBytes(int socket)
{
    // Zeroed first: with no socket yet the call fails and the count is 0.
    tcp_info info{};
    socklen_t size = sizeof info;
    getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
    return info.tcpi_bytes_received;
}

} // namespace

HttpGuard::HttpGuard(std::uint64_t mostBytes, Clock::time_point end, const std::stop_token &stop)
    : m_end(end), m_mostBytes(mostBytes),
      m_timer([this](const std::stop_token &requestEnded) { breakInTime(requestEnded); })
{
    m_onStop.emplace(stop, [this] { breakOff(); });
}

HttpGuard::~HttpGuard()
{
    // Order matters: both users of the socket are finished before it closes.
    m_onStop.reset();
    m_timer = {};
    close(m_socket);
}

void HttpGuard::watch(int socket)
{
    const std::lock_guard lock(m_mutex);
    close(m_socket);
    m_socket = fcntl(socket, F_DUPFD_CLOEXEC, 0);
    // A stop may come before there is a socket.
    if (m_isBroken)
        shutdown(m_socket, SHUT_RDWR);
}

void HttpGuard::allow(std::uint64_t mostBytes)
{
    const std::lock_guard lock(m_mutex);
    m_mostBytes = mostBytes;
}

bool HttpGuard::hasBroken()
{
    const std::lock_guard lock(m_mutex);
    return m_isBroken || isExceeded();
}

void HttpGuard::breakOff()
{
    const std::lock_guard lock(m_mutex);
    m_isBroken = true;
    shutdown(m_socket, SHUT_RDWR);
}

void HttpGuard::breakInTime(const std::stop_token &requestEnded)
{
    std::unique_lock lock(m_mutex);
    std::condition_variable_any ended;
    while (!requestEnded.stop_requested() && Clock::now() < m_end && !isExceeded())
        ended.wait_until(lock, requestEnded, std::min(Clock::now() + checkInterval, m_end),
                         [] { return false; });
    // breakOff() takes the same mutex.
    lock.unlock();
    if (!requestEnded.stop_requested())
        breakOff();
}

bool HttpGuard::isExceeded() const { return receivedBytes(m_socket) > m_mostBytes; }
