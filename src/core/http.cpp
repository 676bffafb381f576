#include "core/http.h"

#include <QDir>
#include <QFileInfo>
#include <QUrl>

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

struct Address {
    QByteArray origin, target; // "https://host:1", "/path?query"
};

// Leaves escapes as they are, since a signature may cover them. QUrl would write "%7E" as "~".
Address addressOf(const QByteArray &url)
{
    int end = url.indexOf("//") + 2;
    while (end < url.size() && !QByteArray("/?#").contains(url.at(end)))
        ++end;
    const QByteArray target = url.mid(end).split('#').first();
    return {url.left(end),
            (target.startsWith('/') ? "" : "/") + target.toPercentEncoding("%!$&'()*+,/:;=?@[]")};
}

// The "Location" of a response, encoded. Debian 12's version of the library has decoded it, but
// left each plus. One in "attachment;+filename" stands for a blank; any other was "%2B", as in a
// signature.
QByteArray locationOf(const httplib::Response &response)
{
    const QByteArray location = QByteArray::fromStdString(response.get_header_value("Location"));
    if (!QByteArray(CPPHTTPLIB_VERSION).startsWith("0.11."))
        return location;
    return location.toPercentEncoding("!$&()*/:=?@[]").replace("%3B%2B", "%3B%20");
}

QByteArray resolve(const QByteArray &url, const QByteArray &location)
{
    const QUrl from = QUrl::fromEncoded(url), to = QUrl::fromEncoded(location);
    if (!to.isRelative())
        return location;
    if (location.startsWith("//"))
        return from.scheme().toLatin1() + ':' + location;
    if (location.startsWith('/'))
        return addressOf(url).origin + location;
    return from.resolved(to).toEncoded();
}

struct Answer {
    httplib::Result result;
    QByteArray location; // of a redirect, whose body nobody reads
};

Answer getOnce(const QByteArray &url, httplib::Request request, const HttpClientOptions &options)
{
    const auto [origin, target] = addressOf(url);
    const std::unique_ptr<httplib::Client> client = makeHttpClient(origin, options);
    if (!client)
        return {httplib::Result(nullptr, httplib::Error::Unknown), ""};
    client->set_url_encode(false);
    request.method = "GET";
    request.path = target.toStdString();

    QByteArray location;
    const auto goesOn = std::move(request.response_handler);
    request.response_handler = [&](const httplib::Response &response) {
        if (goesOn && !goesOn(response))
            return false;
        if (response.status / 100 == 3)
            location = locationOf(response);
        return location.isEmpty();
    };
    httplib::Result result = client->send(request);
    return {std::move(result), location};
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
    client->set_socket_options(options.onSocket);
    return client;
}

httplib::Result httpGet(QByteArray url, const httplib::Request &request,
                        const HttpClientOptions &options)
{
    constexpr int maxRedirects = 20;
    for (int redirects = 0; redirects <= maxRedirects; ++redirects) {
        auto [result, location] = getOnce(url, request, options);
        if (result)
            result->location = url.toStdString();
        if (location.isEmpty())
            return std::move(result);
        const QByteArray next = resolve(url, location);
        if (url.startsWith("https:") && !next.startsWith("https:"))
            return {nullptr, httplib::Error::Unknown};
        url = next;
    }
    return {nullptr, httplib::Error::ExceedRedirectCount};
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
