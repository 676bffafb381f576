/*
 * Sends HTTP requests with limits on size and time, and follows redirects for GET. httpGet()
 * splits an address, sends it through getOnce() and httpSend(), and repeats this for each
 * "Location" it gets. httpSend() makes a new client for each request and wraps the caller's
 * handlers in its own, which count the bytes, while a guard watches the socket. Addresses stay
 * encoded bytes on nearly the whole way, since decoding and encoding again could change them.
 */
#include "core/http.h"

#include "core/http_guard.h"
#include "product.h"

#include <QFileInfo>
#include <QUrl>

#include <httplib.h>

#include <pthread.h>

namespace {

QByteArray findCaBundle()
{
    // Qt tells the program's folder only once there is an application object.
    const QString folder = QFileInfo(QFile::symLinkTarget("/proc/self/exe")).path();
    // The first place that has the file wins, beginning with the program's own folder.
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
    return {url.left(end).toLower(), // certificates are compared letter by letter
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
    // A plus is not among the spared characters and becomes "%2B"; only behind a semicolon it is
    // then turned into a blank. "a;+b+c" gives "a%3B%20b%2Bc".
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

// Null for any other address than one of HTTP or HTTPS.
std::unique_ptr<httplib::Client> makeClient(const QByteArray &origin,
                                            const HttpClientOptions &options)
{
    // Expects lower case, as addressOf() gives it.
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
    // The target is already encoded by addressOf(); a second pass in the library could alter it.
    client->set_url_encode(false);
    return client;
}

// The library asks a provider for the body only when the connection stands.
void sendBodyIf(const std::function<bool()> &maySend, httplib::Request &request)
{
    // The length has to be taken before the body moves into the provider below.
    request.content_length_ = request.body.size();
    // Holds maySend by reference, so the function must live until the request is done. A false
    // from it ends the sending before any byte of that piece is written.
    request.content_provider_ =
        [&maySend, body = std::exchange(request.body, {})](std::size_t offset, std::size_t length,
                                                           httplib::DataSink &sink) {
            return maySend() && sink.write(body.data() + offset, length);
        };
}

struct Answer {
    httplib::Result result;
    QByteArray location; // of a redirect, whose body nobody reads
};

Answer getOnce(const QByteArray &url, httplib::Request request, const HttpLimits &limits,
               const HttpClientOptions &options)
{
    const auto [origin, target] = addressOf(url);
    request.method = "GET";
    request.path = target.toStdString();

    QByteArray location;
    const auto goesOn = std::move(request.response_handler);
    // The caller's handler goes first and may refuse the response. For a redirect, false breaks
    // off the transfer, so the result is then an error although the location is known. A status
    // such as 304 without a location goes on as a normal response.
    request.response_handler = [&](const httplib::Response &response) {
        if (goesOn && !goesOn(response))
            return false;
        if (response.status / 100 == 3)
            location = locationOf(response);
        return location.isEmpty();
    };
    httplib::Result result = httpSend(origin, std::move(request), limits, options);
    return {std::move(result), location};
}

} // namespace

QByteArray caBundlePath()
{
    // Searched for once; an empty result is kept, too.
    static const QByteArray path = findCaBundle();
    return path;
}

// A slash separates name and version, so one within the name is replaced: "A/B" in version 1
// starts with "A_B/1".
QByteArray makeUserAgent(QByteArray application, const QByteArray &version,
                         const QByteArray &organization)
{
    return application.replace('/', '_') + '/' + version + " ['" + organization + "'] " +
           product::platform;
}

httplib::Result httpSend(const QByteArray &origin, httplib::Request request,
                         const HttpLimits &limits, const HttpClientOptions &options)
{
    constexpr std::uint64_t largestHead = 1 << 20;
    if (options.stop.stop_requested())
        return {nullptr, httplib::Error::Canceled};
    const std::unique_ptr<httplib::Client> client = makeClient(origin, options);
    if (!client)
        return {nullptr, httplib::Error::Unknown};
    // Until the headers are in, 1 MiB may pass; the handler below raises this once it knows that a
    // body follows.
    HttpGuard guard(largestHead, limits.end, options.stop);
    client->set_socket_options([&guard](int socket) { guard.watch(socket); });
    if (options.maySend)
        sendBodyIf(options.maySend, request);

    request.response_handler =
        [&, goesOn = std::move(request.response_handler)](const httplib::Response &head) {
            guard.allow(largestHead + 2 * limits.bytes); // chunks and encryption have a cost, too
            const std::string length = head.get_header_value("Content-Length");
            // Without a Content-Length the text is empty and counts as 0, so the response passes
            // here and the receiver below has to enforce the limit. A number too large for the
            // type becomes the largest possible one.
            return (!goesOn || goesOn(head)) &&
                   std::strtoull(length.c_str(), nullptr, 10) <= limits.bytes;
        };
    std::string body;
    request.content_receiver = [&body, left = limits.bytes,
                                receive = std::move(request.content_receiver)](
                                   const char *bytes, std::size_t size, auto... progress) mutable {
        // Compared before subtracting, as the unsigned remainder would wrap around.
        if (size > left)
            return false;
        left -= size;
        // With a receiver of the caller's own, the body in the result stays empty.
        if (receive)
            return receive(bytes, size, progress...);
        body.append(bytes, size);
        return true;
    };

    httplib::Result result = client->send(request);
    // When the guard has cut the connection, whatever the library reports is replaced: Canceled if
    // a stop was requested, otherwise Read.
    if (guard.hasBroken())
        return {nullptr,
                options.stop.stop_requested() ? httplib::Error::Canceled : httplib::Error::Read};
    if (result)
        result->body = std::move(body);
    return result;
}

httplib::Result httpGet(QByteArray url, const httplib::Request &request, const HttpLimits &limits,
                        const HttpClientOptions &options)
{
    constexpr int maxRedirects = 20;
    const auto isSafe = [](const QByteArray &address) {
        return addressOf(address).origin.startsWith("https:");
    };
    // Up to 20 redirects are followed, which makes 21 requests. Each one gets a fresh copy of the
    // request, as getOnce() moves the handlers out of it, and the limit on bytes starts anew.
    for (int redirects = 0; redirects <= maxRedirects; ++redirects) {
        auto [result, location] = getOnce(url, request, limits, options);
        // Tells the caller which address gave the final answer.
        if (result)
            result->location = url.toStdString();
        // Looked at before the result, which is an error for every redirect. The move is needed
        // because a structured binding is not moved by itself and a Result cannot be copied.
        if (location.isEmpty())
            return std::move(result);
        const QByteArray next = resolve(url, location);
        // From HTTPS a redirect may not lead to an unencrypted address; from HTTP to HTTPS it may.
        if (isSafe(url) && !isSafe(next))
            return {nullptr, httplib::Error::Unknown};
        url = next;
    }
    return {nullptr, httplib::Error::ExceedRedirectCount};
}

// Replaces the library's own socket options, which on Linux set SO_REUSEPORT and would let a
// second server share the port. SO_REUSEADDR still lets a restarted server bind while old
// connections run out. To be called before the server binds.
void keepPortExclusive(httplib::Server &server)
{
    server.set_socket_options([](socket_t socket) {
        const int on = 1;
        setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    });
}

// Raises the default stack size to 8 MiB for threads created later without attributes of their
// own; running threads keep theirs. A larger default stays, and if the default cannot be read,
// nothing changes.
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
