/*
 * Tests the local HTTP server to which the browser returns after a sign-in. init opens it for the
 * state "s" on a free port chosen by the system, and httplib plays the browser. waitForCallback
 * hands the code to the waiting sign-in, while the browser's own request stays open until the
 * server is destroyed.
 */
#include "account/callback_server.h"

#include <QTest>
#include <QUrl>

#include <httplib.h>

#include <future>

using namespace zxaccount;
using namespace std::chrono_literals;

class CallbackServerTest : public QObject
{
    Q_OBJECT

    httplib::Client browser() const
    {
        httplib::Client client("127.0.0.1", m_port);
        client.set_read_timeout(60s);
        return client;
    }

    int statusOf(const std::string &target) const
    {
        const httplib::Result page = browser().Get(target);
        // 0 stands for no answer at all, such as a refused connection.
        return page ? page->status : 0;
    }

    // Declared before the server, which watches it, so that it is destroyed after it.
    std::atomic<bool> m_cancel;
    std::optional<CallbackServer> m_server;
    int m_port = 0;

private slots:
    void init()
    {
        m_cancel = false;
        m_port = QUrl(m_server.emplace("s", m_cancel).open(0).value()).port();
        m_server->setResultUrl("https://auth.example/result");
    }

    void cleanup() { m_server.reset(); }

    void refusesStrangers()
    {
        // A callback needs the right state exactly once, and either a code or an error but not
        // both.
        for (const std::string query : {"code=c", "state=&code=c", "state=x&code=c", "state=s",
                                        "state=s&state=s&code=c", "state=s&code=c&error=e"})
            QVERIFY2(statusOf("/auth_callback?" + query) == 400, query.c_str());
        QCOMPARE(statusOf("/?state=s&code=c"), 404);
        QCOMPARE(browser().Head("/auth_callback?state=s&code=c")->status, 404);
        // None of the refused visits may have counted as the callback.
        QCOMPARE(m_server->waitForCallback(0s).code, "");
    }

    void holdsBrowserUntilTheEnd()
    {
        auto visit = std::async(std::launch::async, [this] {
            return browser().Get("/auth_callback?state=s&code=%C3%A9");
        });
        QCOMPARE(m_server->waitForCallback(60s).code, "é");
        // The first valid callback is final, even for a visitor who knows the state.
        QCOMPARE(statusOf("/auth_callback?state=s&code=second"), 400);
        QVERIFY(visit.wait_for(0s) == std::future_status::timeout);

        // Destroying the server releases the held visit with its redirect, and the port is free
        // again at once.
        m_server.reset();
        const httplib::Result page = visit.get();
        QCOMPARE(page->status, 303);
        QCOMPARE(page->get_header_value("Location"), "https://auth.example/result");
        QCOMPARE(page->get_header_value("Referrer-Policy"), "no-referrer");
        QVERIFY(m_server.emplace("s", m_cancel).open(m_port));
    }

    void sharesNoPort() { QVERIFY(!CallbackServer("s", m_cancel).open(m_port)); }

    void stopsWhenCancelled()
    {
        auto waiting = std::async(std::launch::async, [this] { m_server->waitForCallback(1h); });
        // An answer proves that the server was running before the cancellation.
        QCOMPARE(statusOf("/"), 404);
        m_cancel = true;
        waiting.get();
        // The server must stop listening by itself, which may take a moment after the wait has
        // ended.
        QTRY_COMPARE_WITH_TIMEOUT(statusOf("/"), 0, 60'000);
    }
};

QTEST_GUILESS_MAIN(CallbackServerTest)
#include "callback_server_test.moc"
