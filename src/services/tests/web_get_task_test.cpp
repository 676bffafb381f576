/*
 * Runs WebGetTask against web hosts inside the test process and compares the response, the
 * progress signals and the requests that the hosts have received. A test registers its pages
 * first, then calls run(), which blocks in an event loop until the transfer ends or is cancelled,
 * and only then reads the recorded requests. The status it compares is 0 for success, the HTTP
 * status of a refusal, or the number of an httplib error. Date parsing is tested apart, without a
 * host.
 */
#include "services/web_get_task.h"

#include "product.h"
#include "testing/services/web_host.h"

#include <QSignalSpy>
#include <QTest>

Q_DECLARE_METATYPE(WebHost::Page)
Q_DECLARE_METATYPE(WebRequest)

namespace {

// The same instant as the Last-Modified header of the dated page in ends_data(), so shifting it by
// one second decides between newer and not modified.
const QDateTime noon({2030, 1, 1}, {12, 0}, Qt::UTC);
const HttpLimits generous(1 << 20, std::chrono::hours(1));

// The body is four bytes whatever the status, so a test with an error status also shows that the
// body of a refusal does not reach the response.
WebHost::Page withHeader(int status, const char *name, const std::string &value)
{
    WebHost::Page page{"file", status};
    page.headers.emplace(name, value);
    return page;
}

} // namespace

class WebGetTaskTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { LoopbackServer::trustIn(QCoreApplication::applicationDirPath()); }
    void downloadsThroughARedirect();
    void ends_data();
    void ends();
    void failsWithoutAServer_data();
    void failsWithoutAServer();
    void logsWhoRefusedTheCatalog();
    void cancellingDoesNotWaitForTheServer();
    void readsHttpDate_data();
    void readsHttpDate();
};

void WebGetTaskTest::downloadsThroughARedirect()
{
    const QByteArray file(300'000, 'x');
    // Two hosts, so that the redirect leads to another origin and each host records its own
    // requests.
    WebHost host(LoopbackServer::Tls), storage(LoopbackServer::Tls);
    host.put("/a b", withHeader(302, "Location", storage.url("/file").toStdString()));
    storage.put("/file", {file});

    WebGetTask task({QUrl(host.url("/a b?c=d"))});
    // The spies have to exist before run(), which emits the signals from its own event loop.
    const QSignalSpy maximum(&task, &WebGetTask::progressMaximumChanged);
    const QSignalSpy progress(&task, &WebGetTask::progressChanged);
    const WebResponse response = task.run(generous).value();

    QCOMPARE(response.status, 0);
    QCOMPARE(response.body, file);
    // Exactly one maximum: the body of the redirect page is not counted, as onProgress() ignores
    // what comes with a status other than 2xx.
    QCOMPARE(maximum, QList<QVariantList>{{file.size()}});
    QCOMPARE(progress.last(), QVariantList{file.size()});
    QCOMPARE(host.requests().at(0).target, "/a%20b?c=d");
    // The request after the redirect is examined, since the headers have to survive the change of
    // host.
    const httplib::Request request = storage.requests().at(0);
    QCOMPARE(request.get_header_value("User-Agent"),
             std::string("Zentrix Editor/") + product::version + " ['Vornik'] Linux x64");
    QCOMPARE(request.get_header_value("Accept-Encoding"), "gzip, deflate");
    QVERIFY(!request.has_header("Cache-Control"));
}

void WebGetTaskTest::ends_data()
{
    QTest::addColumn<WebHost::Page>("page");
    QTest::addColumn<WebRequest>("request");
    QTest::addColumn<int>("maxSize");
    QTest::addColumn<int>("status");
    QTest::addColumn<QString>("body");
    QTest::addColumn<int>("requests");

    using Page = WebHost::Page;
    // Without an announced length the size limit has to act on the bytes that arrive.
    const Page chunks{.body = "file", .hasLength = false};
    const Page dated = withHeader(200, "Last-Modified", "Tue, 01 Jan 2030 12:00:00 GMT");
    const WebRequest plain, catalog{{}, {}, true};
    const auto since = [](const QDateTime &time) { return WebRequest{{}, time}; };

    QTest::newRow("not found") << Page{"text", 404} << plain << 4 << 404 << "" << 1;
    QTest::newRow("size unknown") << chunks << plain << 4 << 0 << "file" << 1;
    QTest::newRow("just fits") << Page{"file"} << plain << 4 << 0 << "file" << 1;
    // One byte less than the body. The row above allows 4 bytes for 4, so the limit itself still
    // fits.
    QTest::newRow("too large") << Page{"file"} << plain << 3 << 7 << "" << 1;
    QTest::newRow("too large, size unknown") << chunks << plain << 3 << 7 << "" << 1;
    QTest::newRow("newer") << dated << since(noon.addSecs(-1)) << 4 << 0 << "file" << 1;
    // A page dated exactly at modifiedSince counts as not modified: success with an empty body.
    QTest::newRow("as old") << dated << since(noon) << 4 << 0 << "" << 1;
    QTest::newRow("without a date") << Page{"file"} << since(noon) << 4 << 0 << "file" << 1;
    QTest::newRow("refused") << Page{"", 403} << plain << 4 << 403 << "" << 1;
    // The catalog flag and a 403 that names no reason to wait lead to one second try, hence two
    // requests. Each of the next two rows adds a header that rules it out.
    QTest::newRow("catalog refused") << Page{"", 403} << catalog << 4 << 403 << "" << 2;
    QTest::newRow("catalog refused for a while")
        << withHeader(403, "Retry-After", "60") << catalog << 4 << 403 << "" << 1;
    QTest::newRow("catalog asked for too often")
        << withHeader(403, "X-RateLimit-Remaining", "0") << catalog << 4 << 403 << "" << 1;
    QTest::newRow("redirect to a port beyond all numbers")
        << withHeader(302, "Location", "http://localhost:99999999999/") << plain << 4 << 1 << ""
        << 1;
}

void WebGetTaskTest::ends()
{
    QFETCH(WebHost::Page, page);
    QFETCH(WebRequest, request);
    QFETCH(int, maxSize);
    WebHost host;
    host.put("/file", page);
    // Filled in here because the table is built before any host exists.
    request.url = host.url("/file");

    const WebResponse response =
        WebGetTask(request).run({std::size_t(maxSize), std::chrono::minutes(1)}).value();
    QTEST(response.status, "status");
    QTEST(QString(response.body), "body");
    QTEST(static_cast<int>(host.requests().size()), "requests");
    // Holds because each page that succeeds in the table has a body. A row with an empty 200 page
    // would need its own expectation.
    QCOMPARE(response.notModified, response.status == 0 && response.body.isEmpty());
}

void WebGetTaskTest::failsWithoutAServer_data()
{
    QTest::addColumn<QString>("url");
    QTest::addColumn<int>("status");
    QTest::newRow("other scheme") << "ftp://127.0.0.1/file" << 1;
    QTest::newRow("no address") << "" << 1;
    QTest::newRow("nobody listens") << "http://127.0.0.1:1/file" << 2;
}

void WebGetTaskTest::failsWithoutAServer()
{
    QFETCH(QString, url);
    QTEST(WebGetTask({url}).run(generous)->status, "status");
}

void WebGetTaskTest::logsWhoRefusedTheCatalog()
{
    WebHost host;
    // The same server under a second name, so the logged host shows that the address after the
    // redirect is meant.
    const QByteArray storage = host.url("/storage").replace("127.0.0.1", "localhost");
    host.put("/file", withHeader(302, "Location", storage.toStdString()));
    WebHost::Page refusal = withHeader(403, "X-Ms-Error-Code", "Expired");
    // Prevents the second try, which would log the warning again, while ignoreMessage() covers one
    // message.
    refusal.headers.emplace("Retry-After", "1");
    host.put("/storage", refusal);

    QTest::ignoreMessage(QtWarningMsg,
                         R"(Catalog download HTTP 403 from "localhost" request ID "" )"
                         R"(storage request ID "" storage error "Expired")");
    QCOMPARE(WebGetTask({QUrl(host.url("/file")), {}, true}).run(generous)->status, 403);
    QCOMPARE(host.requests().at(1).get_header_value("Cache-Control"), "no-cache");
}

void WebGetTaskTest::cancellingDoesNotWaitForTheServer()
{
    WebHost host;
    host.put("/file", {.isAnswered = false});
    const WebRequest request{QUrl(host.url("/file"))};
    {
        WebGetTask task(request);
        QTimer user;
        // Polls from the event loop of run() until the host has the request, so the cancellation
        // hits a transfer that waits for its answer.
        user.callOnTimeout([&] {
            if (!host.requests().empty())
                task.cancel();
        });
        user.start(5);
        QVERIFY(!task.run(generous));
    }
    // The task is gone by now, but its transfer may still be on the pool thread. QTRY_COMPARE
    // waits five seconds, less than the read timeout of 15, so the timeout cannot be what ends the
    // transfer.
    QTRY_COMPARE(QThreadPool::globalInstance()->activeThreadCount(), 0);

    WebGetTask unwanted(request);
    unwanted.cancel();
    QVERIFY(!unwanted.run(generous));
    // Still the one request from above: a task cancelled before run() sends nothing.
    QCOMPARE(host.requests().size(), 1u);
}

void WebGetTaskTest::readsHttpDate_data()
{
    QTest::addColumn<QByteArray>("text");
    QTest::addColumn<QDateTime>("date");
    // Without a date the row expects an invalid QDateTime, which means that the text is rejected.
    const auto row = [](const char *text, const QDateTime &date = {}) {
        QTest::newRow(text) << QByteArray(text) << date;
    };
    row("Sat, 01 Mar 2025 12:00:00 GMT", QDateTime({2025, 3, 1}, {12, 0}, Qt::UTC));
    // Daylight saving skips this hour in Berlin.
    row("Sun, 30 Mar 2025 02:30:00 GMT", QDateTime({2025, 3, 30}, {2, 30}, Qt::UTC));
    row("Sat, 01 Mar 2025 12:00:00 CET");
    row("Sat, 01 Mar 2025 24:00:00 GMT");
    row("Saturday, 01-Mar-25 12:00:00 GMT");
    row("2025-03-01T12:00:00Z");
    row("");
}

void WebGetTaskTest::readsHttpDate()
{
    QFETCH(QByteArray, text);
    // Makes the local zone one where 02:30 on 30 March 2025 does not exist, so parsing by way of
    // local time would show.
    qputenv("TZ", "Europe/Berlin");
    QTEST(parseHttpDate(text), "date");
}

QTEST_MAIN(WebGetTaskTest)
#include "web_get_task_test.moc"
