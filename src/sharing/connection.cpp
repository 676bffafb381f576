#include "sharing/connection.h"

#include "core/http.h"
#include "sharing/formats.h"

#include <httplib.h>

#include <condition_variable>
#include <thread>

namespace presetgarden {

namespace {

constexpr std::size_t largestBody = 16 << 20; // bytes, unpacked

// Breaks a connection when a stop is asked for, whether it is being made or in use. The library's
// own way waits until the connection stands.
class Breaker
{
public:
    // The library may close its descriptor at any time: the breaker has a duplicate.
    Breaker(int socket, const std::stop_token &stop) : m_socket(fcntl(socket, F_DUPFD_CLOEXEC, 0))
    {
        m_onStop.emplace(stop, [this] { shutdown(m_socket, SHUT_RDWR); });
    }
    ~Breaker()
    {
        m_onStop.reset();
        close(m_socket);
    }

private:
    const int m_socket;
    std::optional<std::stop_callback<std::function<void()>>> m_onStop;
};

// A thread that stops `request` after `limit`, or when it is destroyed. The library's time-outs
// hold for one read each, so an answer that trickles in would never end.
std::jthread stopAfter(std::chrono::milliseconds limit, std::stop_source request)
{
    return std::jthread([limit, request](const std::stop_token &early) mutable {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait_for(lock, early, limit, [] { return false; });
        request.request_stop();
    });
}

std::optional<quint64> readHeaderNumber(const httplib::Response &response, const char *name)
{
    if (!response.has_header(name))
        return {};
    return parseUnsignedPrefix(response.get_header_value(name).c_str());
}

std::optional<Response> receive(const QByteArray &url, const HttpClientOptions &options)
{
    QByteArray body;
    httplib::Request request;
    request.set_header("Accept-Encoding", "gzip, deflate");
    request.content_receiver = [&body](const char *data, std::size_t size, auto...) {
        body.append(data, int(size));
        return std::size_t(body.size()) <= largestBody;
    };
    const httplib::Result answer = httpGet(url, request, options);
    if (!answer)
        return {};
    return Response{answer->status, readHeaderNumber(*answer, "X-WP-Total"),
                    readHeaderNumber(*answer, "X-WP-TotalPages"), body};
}

} // namespace

std::optional<Response> Connection::get(const QByteArray &target, const std::stop_token &stop) const
{
    if (stop.stop_requested())
        return {};
    std::stop_source request;
    const std::stop_callback onStop(stop, [&request] { request.request_stop(); });
    const std::jthread timer = stopAfter(timeLimit, request);
    std::optional<Breaker> breaker;
    const HttpClientOptions options{
        .userAgent = userAgent, .caBundle = caBundle, .onSocket = [&](int socket) {
            breaker.emplace(socket, request.get_token());
        }};
    const std::optional<Response> response = receive(origin + target, options);
    // A body without a length looks complete when its connection is broken.
    return request.stop_requested() ? std::nullopt : response;
}

Answer<Response> Connection::getList(const QByteArray &target, const std::stop_token &stop) const
{
    const std::optional<Response> response = get(target, stop);
    if (!response || response->status != 200 || !response->total || !response->totalPages)
        return failed(RESULT_REQUEST_FAILED);
    return *response;
}

} // namespace presetgarden
