/*
 * Checks how requests to the account service are sent and how their results are put into words.
 * The tests run against loopback servers: a complete account service over TLS for a whole sign-in,
 * and bare servers whose handlers return what a test asks for. serviceRequest brings back a status
 * and a body, checkResponse turns these into an outcome, and told makes that a line of text to
 * compare. A status of 0 stands for a request that got no HTTP answer.
 */
#include "account/service_request.h"

#include "account/service_urls.h"
#include "account/tests/outcomes.h"
#include "testing/services/test_account.h"

#include <QTest>

using namespace zxaccount;

class ServiceRequestTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { LoopbackServer::trustIn(QCoreApplication::applicationDirPath()); }

    void signsInOverTls()
    {
        const AccountService service(0, LoopbackServer::Tls);
        const QTemporaryDir folder;
        MemorySecrets secrets;
        QCOMPARE(told(signInThroughBrowser({configFor(service.origin(), folder.path()), secrets})),
                 "ok");

        const QString otherName = service.origin().replace("127.0.0.1", "localhost");
        QCOMPARE(told(checkResponse(serviceRequest({otherName + "/jwks"}))),
                 "unavailable: Could not reach the account service at " + otherName +
                     ". Check the service and network connection.");
    }

    void sendsOnlyWhereCredentialsAreSafe()
    {
        LoopbackServer server;
        // Echoes the target as it arrived, so the comparisons below show that "+", "," and "%2B"
        // travel unchanged and that a bare origin asks for "/".
        server->Get(".*", [](const auto &request, auto &reply) {
            reply.body = "{\"target\": \"" + request.target + "\"}";
        });
        server.start();
        const QString origin = server.origin();
        QCOMPARE(serviceRequest({origin}).body.value("target"), "/");
        QCOMPARE(serviceRequest({origin + "/a+b,c?d=%2B"}).body.value("target"), "/a+b,c?d=%2B");
        // The handler matches GET requests for whatever path, so a status of 0 here does not come
        // from a missing route.
        for (const QString &url : {QString(origin).replace("127.0.0.1", "localhost"),
                                   QString(origin).replace("//", "//user@"), origin + "/#part"})
            QCOMPARE(serviceRequest({url}).status, 0);
    }

    void comparesOrigins()
    {
        QVERIFY(sameOrigin("https://a.example/path?query", "https://a.example/other"));
        // The comparison is strict: even ":443", the default port of https, makes another origin,
        // and so does an empty fragment.
        for (const char *const url :
             {"http://a.example", "https://a.example:443", "https://a.example.org",
              "https://user@a.example", "https://a.example/#", ""})
            QVERIFY2(!sameOrigin(url, "https://a.example"), url);
        QVERIFY(sameOrigin("https://a.example/" + QString(20'000, 'a'), "https://a.example"));
        // Qt would take seconds for a far longer one.
        const QString longHost = "https://" + QString("a.").repeated(1001);
        // The host has 2,002 characters. The lone low surrogate after it is not valid Unicode, so
        // the answer is no although the text before the slash is the same.
        QVERIFY(!sameOrigin(longHost + '/' + QChar(0xdc00), longHost));
    }

    void tellsRefusal_data()
    {
        QTest::addColumn<int>("status");
        QTest::addColumn<QString>("body");
        QTest::addColumn<QString>("retryAfter");
        QTest::addColumn<QString>("told");
        const QString unavailable = ": The Vornik Account service is temporarily unavailable. ";
        QTest::newRow("no content") << 204 << ""
                                    << ""
                                    << "ok";
        // "tomorrow" is not a number of seconds, so no advice to retry is added.
        QTest::newRow("code") << 400 << R"({"error": "invalid_grant"})"
                              << "tomorrow"
                              << "invalid_grant: invalid_grant";
        QTest::newRow("throttled") << 429 << R"({"error": "slow"})"
                                   << "60"
                                   << "slow: slow. Retry after 60 seconds.";
        // The advised wait is capped at a day: 2147483647 seconds become 86400.
        QTest::newRow("throttled for ever") << 429 << R"({"error": "slow"})"
                                            << "2147483647"
                                            << "slow: slow. Retry after 86400 seconds.";
        QTest::newRow("down") << 503 << R"({"error": "server_error"})"
                              << "30"
                              << "server_error" + unavailable + "Retry after 30 seconds.";
        // The 302 itself is the answer that gets told, although the test's server has a handler
        // for the redirect's target.
        QTest::newRow("redirect") << 302 << ""
                                  << ""
                                  << "unavailable" + unavailable + "Please try again in a moment.";
        QTest::newRow("a web page") << 200 << "<html>"
                                    << ""
                                    << "invalid_response: The account service at ORIGIN returned a "
                                       "non-JSON or invalid response (HTTP 200). Check that this "
                                       "build uses the intended account service environment.";
    }

    void tellsRefusal()
    {
        QFETCH(int, status);
        QFETCH(QString, body);
        QFETCH(QString, retryAfter);
        LoopbackServer server;
        server->Get("/", [&](const auto &, auto &reply) {
            reply.status = status;
            reply.body = body.toStdString();
            reply.set_header("Retry-After", retryAfter.toStdString());
            reply.set_header("Location", "/elsewhere");
        });
        server->Get("/elsewhere", [](const auto &, auto &) {});
        server.start();
        // The rows cannot know the address of a server that starts later, so it is replaced by the
        // word they use.
        QTEST(told(checkResponse(serviceRequest({server.origin()})))
                  .replace(server.origin(), "ORIGIN"),
              "told");
    }
};

QTEST_GUILESS_MAIN(ServiceRequestTest)
#include "service_request_test.moc"
