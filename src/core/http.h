#pragma once

#include <QByteArray>

#include <chrono>
#include <functional>
#include <memory>

// Only the files that send or serve requests include <httplib.h>, which is slow to compile.
namespace httplib {
class Client;
class Result;
class Server;
struct Request;
} // namespace httplib

// The certificates that the programs trust, where a bundle is installed beside them. Empty: the
// system's are trusted.
QByteArray caBundlePath();

// "Zentrix Editor/1.17.0 ['Vornik'] Linux x64"
QByteArray makeUserAgent(QByteArray application, const QByteArray &version,
                         const QByteArray &organization);

struct HttpClientOptions {
    QByteArray userAgent = {}; // empty: the library's
    QByteArray caBundle = caBundlePath();
    std::chrono::milliseconds connectTimeout = std::chrono::seconds(15);
    std::chrono::milliseconds readTimeout = std::chrono::seconds(5);
    std::chrono::milliseconds writeTimeout = std::chrono::seconds(5);
    std::function<void(int socket)> onSocket = {}; // called before it connects
};

// A client for "scheme://host[:port]" that verifies the server of every HTTPS connection. Null for
// any other address than one of HTTP or HTTPS. The program must ignore SIGPIPE, which a write to a
// broken connection raises.
std::unique_ptr<httplib::Client> makeHttpClient(const QByteArray &origin,
                                                const HttpClientOptions &options = {});

// Gets an address and follows up to 20 redirects, though never from HTTPS to plain HTTP. Each host
// on the way gets the headers of `request`, so none may be a secret, and each response its
// callbacks; the body of a redirect is not read. The response's `location` is the address that it
// came from.
httplib::Result httpGet(QByteArray url, const httplib::Request &request,
                        const HttpClientOptions &options);

// Call before binding. The library would let other programs of the user listen on the same port,
// and they would get a share of the requests.
void keepPortExclusive(httplib::Server &server);

// Call before a server starts its threads. The library matches a "Range" header by recursion, which
// takes up to 5 MiB of stack; a thread gets only 2 MiB where the user's stack limit is "unlimited".
void reserveStackForRequests();
