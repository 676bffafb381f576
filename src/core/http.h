#pragma once

#include <QByteArray>

#include <chrono>
#include <functional>
#include <stop_token>

// Only the files that send or serve requests include <httplib.h>, which is slow to compile.
namespace httplib {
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

// What an answer may cost. Whoever wants one has to name both.
struct HttpLimits {
    HttpLimits(std::size_t bytes, std::chrono::milliseconds time)
        : bytes(bytes), end(std::chrono::steady_clock::now() + time)
    {}

    std::size_t bytes; // of the body, unpacked
    std::chrono::steady_clock::time_point end;
};

struct HttpClientOptions {
    QByteArray userAgent = {}; // empty: the library's
    QByteArray caBundle = caBundlePath();
    std::chrono::milliseconds connectTimeout = std::chrono::seconds(15);
    std::chrono::milliseconds readTimeout = std::chrono::seconds(5); // for each part that arrives
    std::chrono::milliseconds writeTimeout = std::chrono::seconds(5);
    std::stop_token stop = {};          // ends the request at once
    std::function<bool()> maySend = {}; // asked when the connection stands; without it, yes
};

// The only way by which the programs get anything over HTTP. It sends one request to
// "scheme://host[:port]", whose server it verifies for HTTPS, and blocks until the answer is there
// or breaks a limit. `request.path` goes out as it is. The body is in the result, unless the
// request has a receiver of its own. The program must ignore SIGPIPE, which a write to a broken
// connection raises.
httplib::Result httpSend(const QByteArray &origin, httplib::Request request,
                         const HttpLimits &limits, const HttpClientOptions &options = {});

// Gets an address in this way and follows up to 20 redirects, though never from HTTPS to plain
// HTTP. The time limit holds for all of them together. Each host on the way gets the headers of
// `request`, so none may be a secret, and each response its callbacks; the body of a redirect is
// not read. The response's `location` is the address that it came from.
httplib::Result httpGet(QByteArray url, const httplib::Request &request, const HttpLimits &limits,
                        const HttpClientOptions &options = {});

// Call before binding. The library would let other programs of the user listen on the same port,
// and they would get a share of the requests.
void keepPortExclusive(httplib::Server &server);

// Call before a server starts its threads. The library matches a "Range" header by recursion, which
// takes up to 5 MiB of stack; a thread gets only 2 MiB where the user's stack limit is "unlimited".
void reserveStackForRequests();
