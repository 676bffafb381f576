#include "core/http.h"

#include "testing/services/loopback_server.h"

#include <QTest>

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

        const httplib::Result trusted = makeHttpClient(server.origin())->Get("/");
        QVERIFY(trusted && trusted->body == "hello");
        QVERIFY(!makeHttpClient(server.origin(), {.caBundle = {}})->Get("/"));
        QVERIFY(!makeHttpClient(server.origin().replace("127.0.0.1", "localhost"))->Get("/"));
    }

    void refusesOddAddresses()
    {
        for (const char *const origin : {"", "ftp://host", "http://host:99999999999999999999"})
            QVERIFY2(!makeHttpClient(origin), origin);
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
