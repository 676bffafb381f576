#include "automation/api_listener.h"

#include "account/account_log.h"
#include "automation/api_run.h"
#include "automation/routes.h"
#include "core/compact_json.h"
#include "core/http.h"
#include "mcp-common/discovery_record.h"

#include <QThreadPool>

#include <httplib.h>

#include <ranges>

namespace {

constexpr std::size_t maxBodyBytes = 16 << 20;
// After a refusal, the library would take an unread body for further requests.
constexpr int requestsPerConnection = 1;

// The threads that serve, one for each connection. They are made when they are needed, while the
// library's own pool has all of them from the start.
class Workers : public httplib::TaskQueue
{
    // Nothing or true, by the version of the library.
    using Accepted = decltype(std::declval<httplib::TaskQueue>().enqueue({}));

public:
    Workers() { m_pool.setMaxThreadCount(64); } // each AI client has one wait for changes

    Accepted enqueue(std::function<void()> connection) override
    {
        m_pool.start(std::move(connection));
        return Accepted(true);
    }
    void shutdown() override { m_pool.waitForDone(); }

private:
    QThreadPool m_pool;
};

bool checkAuthToken(const ApiRun &run, const httplib::Request &request)
{
    if (request.get_header_value(authTokenHeader) == run.authToken.toStdString())
        return true;
    using namespace zxaccount;
    logEvent(LogArea::local_proof, LogOutcome::rejected, LogReason::local_transport_rejected, {},
             Repeats::Folded);
    return false;
}

ApiReply unauthorized() { return apiError(HttpStatus::Unauthorized, "Unauthorized."); }

ApiReply answer(ApiRun &run, const Route &route, const httplib::Request &http)
{
    if (!(route.flags & Route::Open) && !checkAuthToken(run, http))
        return unauthorized();
    if (run.isStopped())
        return ApiRun::stoppedReply();
    ApiRequest request{{}, QByteArray::fromStdString(http.body)};
    // Backwards, so that the first value of a repeated name stays.
    for (const auto &[name, value] : http.params | std::views::reverse)
        request.query[QString::fromStdString(name)] = QString::fromStdString(value);
    return route.answer(run, request);
}

void writeJsonReply(httplib::Response &response, const ApiReply &reply)
{
    response.status = static_cast<int>(reply.status);
    if (reply.retryAfter > 0)
        response.set_header("Retry-After", std::to_string(reply.retryAfter));
    const QByteArray body = compactJson(reply.body);
    response.set_content(body.constData(), body.size(), "application/json");
}

// The library's size limit holds neither for a body without a length nor for a compressed one once
// unpacked.
bool hasBodyOfUnknownSize(const httplib::Request &request)
{
    const bool isBodyRead = request.method != "GET" && request.method != "HEAD";
    return request.has_header("Content-Encoding") || request.has_header("Transfer-Encoding") ||
           (isBodyRead && !request.has_header("Content-Length"));
}

// A route checks the token after the body was read, and any web page can send bodies. The library
// takes minutes to parse a small one that is made of parts.
bool hasSmallBody(const httplib::Request &request)
{
    constexpr std::size_t small = 64 << 10;
    const std::string size = request.get_header_value("Content-Length");
    return !hasBodyOfUnknownSize(request) && !request.is_multipart_form_data() &&
           std::strtoull(size.c_str(), nullptr, 10) <= small;
}

void configureRoutes(httplib::Server &server, const std::shared_ptr<ApiRun> &run)
{
    server.set_logger([run](const httplib::Request &request, const httplib::Response &response) {
        run->statistics.recordRequest(QString::fromStdString(request.method),
                                      QString::fromStdString(request.path), response.status);
    });
    server.set_pre_routing_handler([run](const httplib::Request &in, httplib::Response &out) {
        if (hasSmallBody(in) || checkAuthToken(*run, in))
            return httplib::Server::HandlerResponse::Unhandled;
        writeJsonReply(out, unauthorized());
        return httplib::Server::HandlerResponse::Handled;
    });
    for (const Route &route : apiRoutes()) {
        const auto serve = [run, &route](const httplib::Request &in, httplib::Response &out) {
            if (route.flags & Route::NoStore)
                out.set_header("Cache-Control", "no-store");
            writeJsonReply(out, answer(*run, route, in));
        };
        if (route.method == std::string_view("GET"))
            server.Get(route.path, serve);
        else
            server.Post(route.path, serve);
    }
}

} // namespace

std::optional<ApiListener> ApiListener::start(const std::shared_ptr<ApiRun> &run)
{
    const auto server = std::make_shared<httplib::Server>();
    keepPortExclusive(*server);
    reserveStackForRequests();
    server->set_payload_max_length(maxBodyBytes);
    server->set_keep_alive_max_count(requestsPerConnection);
    server->new_task_queue = [] { return new Workers; };
    server->set_tcp_nodelay(true); // A reply is two writes; the second would wait 40 ms.
    configureRoutes(*server, run);

    ApiListener listener;
    listener.m_server = server;
    listener.m_port = server->bind_to_any_port("127.0.0.1");
    if (listener.m_port <= 0)
        return {};
    std::promise<void> ended;
    listener.m_ended = ended.get_future();
    std::thread([server = server, ended = std::move(ended)]() mutable {
        server->listen_after_bind(); // returns after all its workers
        server.reset();              // whoever awaits the end deletes the server
        ended.set_value();
    }).detach();
    while (!server->is_running()) { // Until then, stopping would do nothing.
        if (listener.m_ended.wait_for(std::chrono::microseconds(100)) == std::future_status::ready)
            return {};
    }
    return listener;
}

void ApiListener::stop() { m_server->stop(); }

bool ApiListener::hasEnded() const
{
    return m_ended.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}
