/*
 * Receives a single sign-in callback over local HTTP and holds the browser's request open until
 * the owner is done. The owner calls open, then waitForCallback, and must call setResultUrl before
 * destroying the object, because the redirect is sent only then. A listener thread runs the
 * server, a pool thread sits in answer, and a watcher thread stops the server. They meet through
 * one mutex and one condition variable, so each wait tests its own condition.
 */
#include "account/callback_server.h"

#include "account/account_log.h"
#include "core/http.h"

#include <QUrlQuery>

#include <httplib.h>

using namespace std::chrono_literals;

namespace zxaccount {
namespace {

constexpr char host[] = "127.0.0.1";
constexpr char route[] = "/auth_callback";
constexpr auto longestBrowserWait = 90s;
constexpr auto cancelCheckInterval = 50ms; // the flag wakes nobody by itself

QString parameter(const httplib::Request &request, const char *name)
{
    return QString::fromStdString(request.get_param_value(name));
}

bool isWellFormed(const httplib::Request &request)
{
    // The library's own list has dropped parameters that are repeated with the same value.
    const QUrlQuery query(QString::fromStdString(request.target).section('?', 1));
    const auto count = [&](const char *name) { return query.allQueryItemValues(name).size(); };
    // Exactly one of code and error may be present. "state=a&code=b" passes;
    // "state=a&code=b&error=c" counts two and fails, as does a repeated state.
    return count("state") == 1 && count("code") + count("error") == 1;
}

void redirect(httplib::Response &response, const QString &url)
{
    // With 303 the browser fetches the next page by GET. The headers keep this address, which
    // contains the code, out of caches and out of the Referer sent onward.
    response.status = 303;
    response.set_header("Cache-Control", "no-store");
    response.set_header("Content-Security-Policy", "default-src 'none'");
    response.set_header("Referrer-Policy", "no-referrer");
    response.set_header("Location", url.toStdString());
}

} // namespace

CallbackServer::CallbackServer(const QString &state, const std::atomic<bool> &cancel)
    : m_state(state), m_cancel(cancel), m_signInOperation(currentOperation()),
      m_server(std::make_unique<httplib::Server>())
{
    keepPortExclusive(*m_server);
    reserveStackForRequests();
    // The end of the sign-in waits for every connection that the browser keeps open.
    m_server->set_keep_alive_max_count(1);
    m_server->set_keep_alive_timeout(1);
    m_server->set_pre_routing_handler([this](const auto &request, auto &response) {
        if (request.method == "GET" && request.path == route)
            answer(request, response);
        else
            response.status = 404;
        return httplib::Server::HandlerResponse::Handled;
    });
}

CallbackServer::~CallbackServer()
{
    // Without a successful open there are no threads to end.
    if (!m_listener.joinable())
        return;
    {
        const std::lock_guard lock(m_mutex);
        m_isFinished = true;
    }
    m_wakeup.notify_all();
    // The watcher goes first, because its call to stop is what lets the listener return.
    m_watcher.join();
    m_listener.join();
}

std::optional<QString> CallbackServer::open(int port)
{
    if (port == 0)
        port = m_server->bind_to_any_port(host);
    else if (!m_server->bind_to_port(host, port))
        port = 0;
    // Both ways of binding report failure here as a port below 1.
    if (port < 1) {
        logEvent(LogArea::callback, LogOutcome::failed);
        return {};
    }
    logEvent(LogArea::callback, LogOutcome::started, LogReason::none, {.port = port});
    m_listener = std::thread([this] {
        m_server->listen_after_bind();
        // Without this flag the loop below would spin forever if listening ended before the server
        // was seen running.
        m_hasListenerExited = true;
    });
    while (!m_server->is_running() && !m_hasListenerExited) // until then, stopping would do nothing
        std::this_thread::yield();
    m_watcher = std::thread(&CallbackServer::stopInTime, this);
    return QString("http://%1:%2%3").arg(host, QString::number(port), route);
}

void CallbackServer::setResultUrl(const QString &url)
{
    const std::lock_guard lock(m_mutex);
    m_resultUrl = url;
}

// Returns on a code, an error or a cancel. After a cancel or when patience runs out, both texts
// may be empty, so the caller must check them.
CallbackServer::Callback CallbackServer::waitForCallback(std::chrono::seconds patience)
{
    std::unique_lock lock(m_mutex);
    // Much more would overflow the clock's nanoseconds.
    m_wakeup.wait_for(
        lock, std::min<std::chrono::seconds>(patience, std::chrono::years(1)),
        [this] { return !m_callback.code.isEmpty() || !m_callback.error.isEmpty() || m_cancel; });
    return m_callback;
}

// On a thread of the server's pool.
void CallbackServer::answer(const httplib::Request &request, httplib::Response &response)
{
    OperationScope scope(LogArea::callback, OperationScope::Quiet, m_signInOperation);
    std::unique_lock lock(m_mutex);
    // Once a code has come, later callbacks get 400, so a reloaded page can't replace it. An
    // earlier error doesn't block a later callback.
    if (m_cancel || !m_callback.code.isEmpty() || !isWellFormed(request) ||
        parameter(request, "state") != m_state) {
        logEvent(LogArea::callback, LogOutcome::rejected, LogReason::invalid_callback, {},
                 Repeats::Folded);
        response.status = 400;
        response.set_content("Invalid or expired sign-in callback.", "text/plain");
        return;
    }
    logEvent(LogArea::callback, LogOutcome::accepted);
    m_callback = {parameter(request, "code"), parameter(request, "error")};
    m_wakeup.notify_all();
    // Waiting releases the mutex, which lets waitForCallback return and setResultUrl store the
    // address. After 90 seconds the browser is sent on with whatever address is set by then.
    m_wakeup.wait_for(lock, longestBrowserWait, [this] { return m_isFinished || m_cancel; });

    redirect(response, m_resultUrl);
    m_isAnswered = true;
    m_wakeup.notify_all();
    scope.succeed();
}

// The watcher's thread, which alone stops the server, and wakes whoever waits after a cancel.
void CallbackServer::stopInTime()
{
    std::unique_lock lock(m_mutex);
    while (!m_isFinished && !m_cancel)
        m_wakeup.wait_for(lock, cancelCheckInterval);
    // Gives answer a moment to fill in the redirect before the server stops. If no browser ever
    // came, ending takes these full 250 ms; a cancel skips them.
    m_wakeup.wait_for(lock, 250ms, [this] { return m_isAnswered || m_cancel; });
    m_server->stop();
    m_wakeup.notify_all();
}

} // namespace zxaccount
