#pragma once

#include <QString>

#include <future>
#include <memory>
#include <optional>

class ApiRun;
namespace httplib {
class Server;
}

// Serves the routes of a run over HTTP, at a free port of the loopback address. It has threads of
// its own, which keep alive what they use.
class ApiListener
{
public:
    static std::optional<ApiListener> start(const std::shared_ptr<ApiRun> &run);

    QString baseUrl() const { return QString("http://127.0.0.1:%1").arg(m_port); }

    void stop(); // The port closes at once; open connections end within seconds.
    bool hasEnded() const;
    void awaitEnd() const { m_ended.wait(); }

private:
    std::shared_ptr<httplib::Server> m_server;
    int m_port = 0;
    std::future<void> m_ended;
};
