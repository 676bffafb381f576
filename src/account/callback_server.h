#pragma once

#include <QString>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

namespace httplib {
class Server;
struct Request;
struct Response;
} // namespace httplib

namespace zxaccount {

// Where the browser brings the result of a sign-in, on 127.0.0.1. The browser is kept waiting until
// this object ends, so that the page it goes on to can tell how the sign-in went.
class CallbackServer
{
public:
    struct Callback {
        QString code, error; // both empty: none has come
    };

    // Only a callback with this `state` is accepted. Setting `cancel` stops the server.
    CallbackServer(const QString &state, const std::atomic<bool> &cancel);
    ~CallbackServer();

    // Listens on the port, or on any free one for 0, and returns the redirect URI.
    std::optional<QString> open(int port);
    void setResultUrl(const QString &url); // where the browser goes on to
    Callback waitForCallback(std::chrono::seconds patience);

private:
    void answer(const httplib::Request &request, httplib::Response &response);
    void stopInTime();

    const QString m_state;
    const std::atomic<bool> &m_cancel;
    const quint64 m_signInOperation; // in the log
    const std::unique_ptr<httplib::Server> m_server;
    std::thread m_listener, m_watcher;
    std::atomic<bool> m_hasListenerExited = false;

    std::mutex m_mutex; // guards the members below
    std::condition_variable m_wakeup;
    QString m_resultUrl;
    Callback m_callback;
    bool m_isFinished = false;
    bool m_isAnswered = false;
};

} // namespace zxaccount
