#include "core/http.h"

#include <QDir>
#include <QFileInfo>

#include <httplib.h>

#include <pthread.h>

namespace {

QByteArray findCaBundle()
{
    // Qt tells the program's folder only once there is an application object.
    const QString folder = QFileInfo(QFile::symLinkTarget("/proc/self/exe")).path();
    for (const char *const place : {"/", "/../Resources/", "/../share/doc/zentrix-editor/"}) {
        const QString path = folder + place + "ca-bundle.crt";
        if (QFileInfo(path).isFile())
            return QFile::encodeName(path);
    }
    return {};
}

} // namespace

QByteArray caBundlePath()
{
    static const QByteArray path = findCaBundle();
    return path;
}

QByteArray makeUserAgent(QByteArray application, const QByteArray &version,
                         const QByteArray &organization)
{
    return application.replace('/', '_') + '/' + version + " ['" + organization + "'] Linux x64";
}

std::unique_ptr<httplib::Client> makeHttpClient(const QByteArray &origin,
                                                const HttpClientOptions &options)
{
    if (!origin.startsWith("http://") && !origin.startsWith("https://"))
        return nullptr;
    std::unique_ptr<httplib::Client> client;
    try {
        client = std::make_unique<httplib::Client>(origin.toStdString());
    } catch (const std::exception &) { // a port that is too large for an int
        return nullptr;
    }
    if (!options.userAgent.isEmpty())
        client->set_default_headers({
            {"User-Agent", options.userAgent.toStdString()}
        });
    if (!options.caBundle.isEmpty())
        client->set_ca_cert_path(options.caBundle.toStdString());
    client->enable_server_certificate_verification(true);
    client->set_connection_timeout(options.connectTimeout);
    client->set_read_timeout(options.readTimeout);
    client->set_write_timeout(options.writeTimeout);
    client->set_follow_location(options.followsRedirects);
    return client;
}

void keepPortExclusive(httplib::Server &server)
{
    server.set_socket_options([](socket_t socket) {
        const int on = 1;
        setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    });
}

void reserveStackForRequests()
{
    constexpr std::size_t needed = 8 << 20;
    pthread_attr_t attributes;
    if (pthread_getattr_default_np(&attributes) != 0)
        return;
    std::size_t size = 0;
    pthread_attr_getstacksize(&attributes, &size);
    pthread_attr_setstacksize(&attributes, std::max(size, needed));
    pthread_setattr_default_np(&attributes);
    pthread_attr_destroy(&attributes);
}
