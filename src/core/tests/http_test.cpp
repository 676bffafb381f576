/*
 * Runs the HTTP client against servers on the loopback interface, over plain HTTP and TLS. The
 * tests cover certificate checks, odd addresses, the limits on size, redirects and the exclusive
 * use of a port. Certificates are set up once before the first test, and the servers of a test
 * live only as long as it does.
 */
#include "core/http.h"

#include "testing/services/loopback_server.h"

#include <QTest>

using Handler = httplib::Server::Handler;
// Lets a handler be a column of test data.
Q_DECLARE_METATYPE(Handler)

namespace {

constexpr int mostBytes = 10'000;
constexpr char moved[] = "/old/file";

// Sends whoever asks for the moved file to `location`, and tells others what they have asked for.
void redirect(LoopbackServer &server, const QByteArray &location)
{
    // "HERE" is filled in when a request arrives, so that a row of test data can refer to a server
    // that doesn't exist yet. Other requests are answered with host and target, which shows where
    // the client ended up.
    server->Get(".*", [&server, location](const auto &request, auto &reply) {
        if (request.target == moved)
            reply.set_redirect(QByteArray(location).replace("HERE", server.origin()).toStdString());
        else
            reply.body = request.get_header_value("Host") + request.target;
    });
    server.start();
}

// The hour runs from the start of the program, as HttpLimits turns it into a fixed end when it is
// constructed.
const HttpLimits generous(1 << 20, std::chrono::hours(1));

httplib::Result get(const QByteArray &origin, const HttpClientOptions &options = {})
{
    return httpGet(origin + '/', {}, generous, options);
}

} // namespace

class HttpTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { LoopbackServer::trustIn(QCoreApplication::applicationDirPath()); }

    void verifiesServer()
    {
        LoopbackServer server(LoopbackServer::Tls);
        server->Get("/", [](const auto &, auto &reply) { reply.body = "hello"; });
        server.start();

        const httplib::Result trusted = get(server.origin());
        QVERIFY(trusted && trusted->body == "hello");
        // With an empty bundle only the system's certificates count, and the test server's is not
        // among them.
        QVERIFY(!get(server.origin(), {.caBundle = {}}));
        // The same server under another name must fail too.
        QVERIFY(!get(server.origin().replace("127.0.0.1", "localhost")));
    }

    void refusesOddAddresses()
    {
        // No scheme, a foreign scheme, and a port too large even for 64 bits: each must give a
        // failed result.
        for (const char *const origin : {"", "ftp://host", "http://host:99999999999999999999"})
            QVERIFY2(!httpSend(origin, {}, generous), origin);
    }

    void holdsLimits_data()
    {
        QTest::addColumn<Handler>("answer");
        QTest::addColumn<bool>("isRead");
        const auto body = [](int size) {
            return Handler([size](const auto &, auto &reply) {
                reply.set_content(std::string(size, 'x'), "application/json"); // gets packed
            });
        };
        // The limit is inclusive: 10,000 bytes pass and 10,001 don't. A row of equal letters packs
        // into far less, so only the unpacked size can tell the two apart.
        QTest::newRow("just fits") << body(mostBytes) << true;
        QTest::newRow("too long when unpacked") << body(mostBytes + 1) << false;
        // The provider never reports that it is done, so the client has to break off by itself.
        QTest::newRow("without end") << Handler([](const auto &, auto &reply) {
            reply.set_chunked_content_provider("text/plain",
                                               [](auto, auto &sink) { return sink.write("x", 1); });
        }) << false;
        // About 2 MB of headers with an empty body: counting the body alone would let this
        // through.
        QTest::newRow("many headers") << Handler([](const auto &, auto &reply) {
            for (int i = 0; i < 1000; ++i)
                reply.headers.emplace("Many", std::string(2000, 'x'));
        }) << false;
    }

    void holdsLimits()
    {
        QFETCH(Handler, answer);
        LoopbackServer server;
        server->Get("/", answer);
        server.start();
        httplib::Request request;
        request.set_header("Accept-Encoding", "gzip");
        const httplib::Result result =
            httpGet(server.origin() + '/', request, {mostBytes, std::chrono::minutes(1)});
        QTEST(bool(result), "isRead");
    }

    void followsRedirects_data()
    {
        QTest::addColumn<QByteArray>("location");
        QTest::addColumn<QByteArray>("target");
        const auto row = [](const char *location, const char *target) {
            QTest::newRow(location) << QByteArray(location) << QByteArray(target);
        };
        row("HERE/new", "/new");
        // An address without a path gets "/", and the escapes in the query must survive unchanged,
        // as a signature may depend on them.
        row("HERE?signature=a%2Bb~", "/?signature=a%2Bb~");
        row("/new?name=attachment%3B+file%20%25", "/new?name=attachment%3B%20file%20%25");
        // The space and the flat sign (UTF-8 E2 99 AD) get escaped, while %23 must stay: a bare
        // "#" would begin a fragment.
        row("/F%23 \u266D", "/F%23%20%E2%99%AD");
        // Relative to /old/file, where the redirect comes from.
        row("../new", "/new");
        row("?new", "/old/file?new");
    }
    void followsRedirects()
    {
        QFETCH(QByteArray, location);
        QFETCH(QByteArray, target);
        // With two servers, a relative location resolved against the first one instead of the
        // second would show in the host.
        LoopbackServer first(LoopbackServer::Tls), second(LoopbackServer::Tls);
        redirect(second, location);
        redirect(first, second.origin() + moved);
        const httplib::Result result = httpGet(first.origin() + moved, {}, generous);
        QVERIFY(result);
        const QByteArray here = second.origin();
        // A plus sign and %20 both mean a space in a query, so either spelling is accepted.
        QCOMPARE("https://" + QByteArray::fromStdString(result->body).replace('+', "%20"),
                 here + target);
        QVERIFY(result->location.starts_with(here.toStdString()));
    }

    void refusesRedirects()
    {
        LoopbackServer plain, safe(LoopbackServer::Tls), circle;
        redirect(plain, "/new");
        redirect(safe, plain.origin() + "/new");
        redirect(circle, moved);
        const auto errorAt = [](const QByteArray &origin) {
            return httpGet(origin + moved, {}, generous).error();
        };
        QCOMPARE(errorAt(plain.origin()), httplib::Error::Success);
        // Schemes ignore case, so capitals must neither block an allowed redirect nor, below, hide
        // a step down from HTTPS.
        QCOMPARE(errorAt(plain.origin().replace("http", "HTTP")), httplib::Error::Success);
        QCOMPARE(errorAt(safe.origin()), httplib::Error::Unknown);
        QCOMPARE(errorAt(safe.origin().replace("https", "HTTPS")), httplib::Error::Unknown);
        // This server redirects to itself until the count runs out.
        QCOMPARE(errorAt(circle.origin()), httplib::Error::ExceedRedirectCount);
    }

    void sharesNoPort()
    {
        LoopbackServer server;
        server.start();
        QVERIFY(!httplib::Server().bind_to_port("127.0.0.1", server.port()));
    }
};

QTEST_GUILESS_MAIN(HttpTest)
#include "http_test.moc"
