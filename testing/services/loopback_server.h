#pragma once

#include <QByteArray>
#include <QString>

#include <httplib.h>

#include <memory>
#include <thread>

// A web server on 127.0.0.1, the ground that the stand-ins for the maker's services stand on. Its
// handlers run on threads of its own: declare it after the members that they use.
class LoopbackServer
{
public:
    enum Security { Plain, Tls };

    explicit LoopbackServer(Security security = Plain);
    ~LoopbackServer();

    httplib::Server *operator->() { return m_server.get(); } // to add routes, before start()
    void start(int port = 0);                                // 0: any free port
    void stop();

    int port() const { return m_port; }
    QByteArray origin() const; // such as "https://127.0.0.1:40123"

    // The certificate that signs every TLS server of this test run, as a PEM file.
    static QByteArray authorityFile();
    // Makes the programs in the folder trust that certificate alone. A test that passes its own
    // folder needs zx_own_folder(), and calls this before its first request.
    static void trustIn(const QString &programFolder);

private:
    const Security m_security;
    std::unique_ptr<httplib::Server> m_server;
    std::thread m_listener;
    int m_port = 0;
};
