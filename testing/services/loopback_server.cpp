/*
 * Runs an HTTP or HTTPS server on the loopback address, with a listener thread of its own. Routes
 * go in between construction and start(), which returns only once the server runs; stop() ends and
 * joins the thread. The TLS servers of a run share one set of certificates, made by the openssl
 * program at first use.
 */
#include "testing/services/loopback_server.h"

#include "core/http.h"
#include "testing/files.h"

#include <QProcess>
#include <QTemporaryDir>

#include <csignal>

namespace {

constexpr char host[] = "127.0.0.1";

// An authority and a server's certificate that it has signed, made anew for each run.
class Certificates
{
public:
    Certificates()
    {
        // The authority comes first, as its certificate and key sign the server's. Clients connect
        // by address, so the server's certificate has to name the IP.
        make("authority", {});
        make("server", {"-CA", file("authority.crt"), "-CAkey", file("authority.key"), "-addext",
                        "subjectAltName=IP:127.0.0.1", "-addext", "basicConstraints=CA:FALSE"});
    }

    QByteArray file(const QString &name) const { return m_folder.filePath(name).toUtf8(); }

private:
    void make(const QString &name, const QStringList &arguments) const
    {
        QProcess openssl;
        openssl.start("openssl",
                      QStringList{"req", "-x509", "-newkey", "ec", "-pkeyopt",
                                  "ec_paramgen_curve:P-256", "-noenc", "-subj", "/CN=" + name,
                                  "-keyout", file(name + ".key"), "-out", file(name + ".crt")} +
                          arguments);
        // This also catches an openssl that is not installed or does not finish in time.
        if (!openssl.waitForFinished() || openssl.exitCode() != 0)
            qFatal("No certificate: %s", openssl.readAllStandardError().constData());
    }

    const QTemporaryDir m_folder;
};

const Certificates &certificates()
{
    // Made once, even if several threads ask at the same time. The folder and its files last until
    // the program exits.
    static const Certificates made;
    return made;
}

std::unique_ptr<httplib::Server> makeServer(LoopbackServer::Security security)
{
    if (security == LoopbackServer::Plain)
        return std::make_unique<httplib::Server>();
    return std::make_unique<httplib::SSLServer>(certificates().file("server.crt"),
                                                certificates().file("server.key"));
}

} // namespace

LoopbackServer::LoopbackServer(Security security)
    : m_security(security), m_server(makeServer(security))
{
    // Otherwise writing to a connection that the client has closed could end the whole test
    // program. The setting applies to the process, not just to this server.
    std::signal(SIGPIPE, SIG_IGN);
    keepPortExclusive(*m_server);
    m_server->set_keep_alive_timeout(1); // stop() waits that long for an idle connection
}

LoopbackServer::~LoopbackServer() { stop(); }

void LoopbackServer::start(int port)
{
    if (port == 0)
        m_port = m_server->bind_to_any_port(host);
    else
        m_port = m_server->bind_to_port(host, port) ? port : -1;
    if (m_port < 0)
        qFatal("Cannot listen on port %d", port);
    m_listener = std::thread([this] { m_server->listen_after_bind(); });
    while (!m_server->is_running()) // until then, stopping would do nothing
        std::this_thread::yield();
}

void LoopbackServer::stop()
{
    // Covers a server that was never started and a second call, such as the destructor's after an
    // explicit stop().
    if (!m_listener.joinable())
        return;
    m_server->stop();
    m_listener.join();
}

QByteArray LoopbackServer::origin() const
{
    // The port is 0 until start() has run, so ask for the origin only after that.
    return (m_security == Tls ? "https://" : "http://") + QByteArray(host) + ':' +
           QByteArray::number(m_port);
}

QByteArray LoopbackServer::authorityFile() { return certificates().file("authority.crt"); }

void LoopbackServer::trustIn(const QString &programFolder)
{
    putFile(programFolder + "/ca-bundle.crt", fileBytes(authorityFile()));
}
