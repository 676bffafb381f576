/*
 * Runs the local HTTP server over a Workbench and talks to it from outside: through ApiClient with
 * the advertised address and token, through raw bytes for unusual or unfinished requests, and
 * through httplib. Served puts the parts together. Requests are answered on threads of the server,
 * while edits come over to the thread of the test, so long polls are begun as futures, and what
 * the renewal callback shares with a test is kept under a mutex.
 */
#include "automation/zentrix_local_api_server.h"

#include "automation/tests/api_bench.h"
#include "base/finish_editing.h"
#include "testing/api_client.h"
#include "testing/recorded_usage.h"

namespace {

const QByteArray renewal =
    jsonText("{'installation': 'i', 'generation': '1', 'credentialRevision': '2', 'force': true}");

// The bench and the members that the renewal callback uses are declared before the server, so they
// are still there while the server is destroyed.
struct Served {
    Served()
    {
        addRows(bench.document(), {"Input > Output"});
        start();
    }

    // May be called again, also while the server runs. The new client must come last: it takes the
    // address and token that are advertised when it is made.
    void start()
    {
        const auto renew = [this](const QString &installation, const QString &generation,
                                  const QString &revision, bool force) {
            const std::lock_guard lock(mutex);
            lastRenewal = installation + generation + revision + (force ? "!" : "");
            return outcome;
        };
        server.start({[] { return true; }, renew});
        client = {};
    }
    void failRenewals(const zxaccount::Failure &failure)
    {
        const std::lock_guard lock(mutex);
        outcome = failed(failure);
    }
    QString renewed()
    {
        const std::lock_guard lock(mutex);
        return lastRenewal;
    }
    QString newSession()
    {
        return client.call("mcp-sessions/register", "")["sessionId"].toString();
    }
    // Returns when the poll waits: of two at a time, one is refused.
    std::future<ApiClient::Reply> beginPoll(const QString &session, const QString &sinceSeq)
    {
        const QString path = "mcp-sessions/resource-changes?timeoutMs=60000&sessionId=" + session +
                             "&sinceSeq=" + sinceSeq;
        // Two equal polls are begun, because one alone would not show when it has arrived. The
        // server refuses one of them, and that refusal proves that the other is waiting.
        std::future<ApiClient::Reply> polls[] = {client.begin(path), client.begin(path)};
        // i goes 0, 1, 0 and so on, with a millisecond for each look. The accepted poll has a
        // timeout of 60 seconds, so the one that is ready first is the refused one.
        for (int i = 0;; i = 1 - i) {
            if (polls[i].wait_for(std::chrono::milliseconds(1)) != std::future_status::ready)
                continue;
            refusedPoll = polls[i].get();
            return std::move(polls[1 - i]);
        }
    }
    QString latestSeq() { return client.call("mcp-resource-changes")["latestSeq"].toString(); }

    Workbench bench;
    std::mutex mutex; // renewals run on the server's threads
    zxaccount::Outcome<> outcome;
    QString lastRenewal;
    ZentrixLocalApiServer server{bench, [] { return QModelIndex(); }};
    ApiClient client;
    ApiClient::Reply refusedPoll;
};

// All that a server says to the bytes of a stranger until it closes their connection.
QByteArray answerTo(const QByteArray &bytes, const ApiClient &client)
{
    QProcess stranger;
    // The script gets the port as $0 and the bytes as $1, and /dev/tcp needs bash. Ignoring
    // SIGPIPE keeps the shell alive for cat when the server closes the connection before printf is
    // done. The bytes serve as the format of printf, so they must not contain percent signs or
    // backslashes.
    stranger.start(
        "bash", {"-c", R"(trap '' PIPE; exec 3<>/dev/tcp/127.0.0.1/$0; printf "$1" >&3; cat <&3)",
                 QString::number(QUrl(client.editor.baseUrl).port()), bytes});
    return stranger.waitForFinished() ? stranger.readAll() : "nothing";
}

QString header(const ApiClient::Reply &reply, const char *name)
{
    const auto found = reply.headers.find(name);
    return found == reply.headers.end() ? QString() : found->second.c_str();
}

} // namespace

class LocalApiServerTest : public QObject
{
    Q_OBJECT

private slots:
    void opensToItsTokenAlone();
    void readsNoLargeBodyOfAStranger_data();
    void readsNoLargeBodyOfAStranger();
    void takesNoBodyForARequest();
    void answers_data();
    void answers();
    void endsTheUsersEntryOnlyToEdit();
    void survivesLongRangeHeader();
    void renewsCredential();
    void tellsSessionsOfChanges();
    void answersBesideManyWaitingClients();
    void stopsWhateverWaits();
    void leavesOtherEditorAdvertised();
    void recordsUsage();
};

void LocalApiServerTest::opensToItsTokenAlone()
{
    Served at;
    const EditorDiscoveryRecord first = at.client.editor;
    at.start();
    QCOMPARE(at.client.editor, first);
    httplib::Server thief;
    QVERIFY(!thief.bind_to_port("127.0.0.1", QUrl(first.baseUrl).port()));

    at.server.stop();
    QVERIFY(!EditorDiscoveryRecord::load());
    QCOMPARE(at.client.call("/healthz").status, 0);
    at.start();
    COMPARE_REPLY(at.client.call("status"), 200,
                  "{'ok': true, 'signedIn': true, 'connected': false, 'rowCount': 1}");
    // No token, the token from before the restart, and the current one in another case. So a
    // restart has to bring a new token, and the comparison has to be exact.
    for (const QString &token :
         {QString(), first.authToken, at.client.editor.authToken.toUpper()}) {
        ApiClient stranger;
        stranger.editor.authToken = token;
        COMPARE_REPLY(stranger.call("/healthz"), 200, "{'ok': true}");
        COMPARE_REPLY(stranger.call("current-preset"), 401, "{'error': 'Unauthorized.'}");
        QCOMPARE(stranger.call("mcp-sessions/register", "").status, 401);
        QCOMPARE(header(stranger.call("account/augury/renew", renewal), "Cache-Control"),
                 "no-store");
    }
    QCOMPARE(at.renewed(), "");
}

void LocalApiServerTest::readsNoLargeBodyOfAStranger_data()
{
    QTest::addColumn<QByteArray>("header");
    QTest::newRow("packed") << QByteArray("Content-Encoding: gzip\r\n");
    QTest::newRow("in chunks") << QByteArray("Transfer-Encoding: chunked\r\n");
    QTest::newRow("without a length") << QByteArray();
    QTest::newRow("16 MB") << QByteArray("Content-Length: 16000000\r\n");
    QTest::newRow("in parts") << QByteArray(
        "Content-Type: multipart/form-data; boundary=a\r\nContent-Length: 100\r\n");
}

// The answer comes although the body never does.
void LocalApiServerTest::readsNoLargeBodyOfAStranger()
{
    QFETCH(QByteArray, header);
    const Served at;
    // This path needs the token, and none is sent, so the headers alone suffice for a 401. A
    // server that read the body first would wait for bytes that do not come.
    const QByteArray answer =
        answerTo("POST /api/v1/connect HTTP/1.1\r\n" + header + "\r\n", at.client);
    QVERIFY2(answer.startsWith("HTTP/1.1 401 Unauthorized\r\n"), answer);
}

void LocalApiServerTest::takesNoBodyForARequest()
{
    const Served at;
    // One such request has 25 bytes, so 400 of them make the 10000 of Content-Length. If the
    // server went on reading after it has refused the long path, it could take the body for 400
    // further requests. A single status line in the answer shows that it does not.
    const QByteArray body = QByteArray("GET /healthz HTTP/1.1\r\n\r\n").repeated(400);
    const QByteArray answer = answerTo("POST /" + QByteArray(9000, 'a') +
                                           " HTTP/1.1\r\nContent-Length: 10000\r\n\r\n" + body,
                                       at.client);
    QVERIFY2(answer.startsWith("HTTP/1.1 414 "), answer);
    QCOMPARE(answer.count("HTTP/1.1"), 1);
}

void LocalApiServerTest::answers_data()
{
    QTest::addColumn<QString>("path");
    QTest::addColumn<QByteArray>("body");
    QTest::addColumn<int>("status");
    QTest::addColumn<QString>("error");
    const auto row = [](const char *name, const QString &path, const QByteArray &body, int status,
                        const QString &error) {
        // A null body has to stay null, because the client then uses another method, on which the
        // row "other method" depends.
        QTest::newRow(name) << path << (body.isNull() ? body : jsonText(body)) << status << error;
    };
    const QString noObject = "Request body must be a JSON object.";
    const QString badNumber = "%1 query parameter must be a non-negative integer.";
    const QString poll = "mcp-sessions/resource-changes";
    // clang-format off
    row("no route", "nothing", {}, 404, "");
    row("other method", "connect", {}, 404, "");
    row("array", "connect", "[]", 400, noObject);
    // A million open brackets must end in a reply. A parser that recursed for each of them would
    // use up its stack.
    row("deep", "apply-preset-patch", QByteArray(1000000, '['), 400, noObject);
    row("huge number", "apply-preset-patch", "{'expectedRevision': 1e999}", 400, noObject);
    row("broken text", "set-port-names", "{'destination': '\xC3\x28'}", 400, noObject);
    row("too long", "apply-preset-patch", QByteArray((16 << 20) + 1, ' '), 413, "");
    row("no slot", "probe-events", {}, 400, badNumber.arg("slot"));
    // The first value counts: 4 is out of range, although the 1 after it would do.
    row("first of two slots", "probe-events?slot=4&slot=1", {}, 400, "Probe slot is out of range.");
    row("negative cursor", "probe-events?slot=1&sinceSeq=-1", {}, 400, badNumber.arg("sinceSeq"));
    row("no groups", "probe-events?slot=1&maxGroups=0", {}, 400, "maxGroups query parameter must be greater than zero.");
    row("no address", "pipe-mappings", {}, 400, "address query parameter must contain a JSON array of coordinate pairs.");
    row("address", "pipe-port-options?address=%5B%5B0%2C1%5D%5D", {}, 200, "");
    row("no such pipe", "pipe-mappings?address=%5B%5B0%2C2%5D%5D", {}, 400, "Pipe address column is out of range.");
    row("no session", poll, {}, 400, "sessionId query parameter is required.");
    row("bad time", poll + "?sessionId=a&timeoutMs=x", {}, 400, badNumber.arg("timeoutMs"));
    row("unknown session", "mcp-sessions/delete", "{'sessionId': 'a'}", 404, "Unknown MCP session.");
    row("blank resource", "mcp-sessions/subscriptions", "{'sessionId': 'a', 'subscribedUris': [' ']}", 400, "subscribedUris entries must be non-empty strings.");
    // Padding with spaces leaves the JSON valid, so its 1025 bytes are the only thing wrong with
    // it.
    row("long renewal", "account/augury/renew", renewal.leftJustified(1025), 400, "invalid_request");
    row("renewal with more", "account/augury/renew", "{'x': 1," + renewal.mid(1), 400, "invalid_request");
    row("renewal for nobody", "account/augury/renew", QByteArray(renewal).replace("\"i\"", "''"), 400, "invalid_request");
    // clang-format on
}

void LocalApiServerTest::answers()
{
    QFETCH(QString, path);
    QFETCH(QByteArray, body);
    Served at;
    const ApiClient::Reply reply = at.client.call(path, body);
    QTEST(reply["error"].toString(), "error");
    QTEST(reply.status, "status");
}

void LocalApiServerTest::endsTheUsersEntryOnlyToEdit()
{
    Served at;
    QObject cell;
    QString path;
    QStringList edits;
    onFinishEditing(&cell, [&] { edits << path; });
    const QByteArray describe = "{'op': 'add', 'path': '/description', 'value': ";
    const QByteArray name = "'destination': 'preset', 'portNames': {'inputs': {'USB A': ";
    // The order matters, as the document starts at revision 2. The first patch is stale, the
    // second has a number for a text, the third leaves the empty description empty, and the fourth
    // changes it and leads to revision 3. That makes the first set-port-names stale, null names
    // nothing, and the last one really edits.
    const std::pair<const char *, QByteArray> requests[] = {
        {"connect-assessment", "{}"                                                      },
        {"connect",            "{}"                                                      },
        {"probe-slots",        "{}"                                                      },
        {"current-preset",     {}                                                        },
        {"apply-preset-patch", "{'expectedRevision': 1, 'patch': [" + describe + "'A'}]}"},
        {"apply-preset-patch", "{'expectedRevision': 2, 'patch': [" + describe + "1}]}"  },
        {"apply-preset-patch", "{'expectedRevision': 2, 'patch': [" + describe + "''}]}" },
        {"apply-preset-patch", "{'expectedRevision': 2, 'patch': [" + describe + "'A'}]}"},
        {"set-port-names",     "{'expectedRevision': 2, " + name + "'A'}}}"              },
        {"set-port-names",     "{'expectedRevision': 3, " + name + "null}}}"             },
        {"set-port-names",     "{'expectedRevision': 3, " + name + "'A'}}}"              },
    };
    for (const auto &[route, body] : requests) {
        path = route;
        at.client.call(path, body.isNull() ? body : jsonText(body));
    }
    // One entry for each route: requests that are refused or change nothing must leave the user's
    // open entry alone.
    QCOMPARE(edits.join(' '), "apply-preset-patch set-port-names");
}

void LocalApiServerTest::survivesLongRangeHeader()
{
    pthread_attr_t smallStack; // as under "ulimit -s unlimited"
    pthread_attr_init(&smallStack);
    pthread_attr_setstacksize(&smallStack, 2 << 20);
    // Applies to threads created from now on, so it has to come before the server starts its own.
    QCOMPARE(pthread_setattr_default_np(&smallStack), 0);
    Served at;
    httplib::Headers headers;
    // A position of 8000 digits fits no integer type, and a matcher that recursed for each
    // character could run out of the 2 MiB stack.
    headers.emplace("Range", "bytes=" + std::string(8000, '1') + '-');
    QVERIFY(httplib::Client(at.client.editor.baseUrl.toStdString()).Get("/healthz", headers));
}

void LocalApiServerTest::renewsCredential()
{
    Served at;
    const auto renew = [&at] { return at.client.call("account/augury/renew", renewal); };
    COMPARE_REPLY(renew(), 200, "{'updated': true}");
    QCOMPARE(at.renewed(), "i12!");
    // The code, the status and the waiting time reach the client, but the message does not: the
    // whole body is compared and holds only the error.
    at.failRenewals({"renewal_deferred", "Not for clients", 429, 30});
    QCOMPARE(renew().body, json("{'error': 'renewal_deferred'}").toObject());
    QCOMPARE(renew().status, 429);
    QCOMPARE(header(renew(), "Retry-After"), "30");
    // A failure without a status of its own is reported as 503, and without a waiting time there
    // is no Retry-After.
    at.failRenewals({"network", ""});
    QCOMPARE(renew().status, 503);
    QCOMPARE(header(renew(), "Retry-After"), "");
}

void LocalApiServerTest::tellsSessionsOfChanges()
{
    Served at;
    const QString session = at.newSession();
    const QByteArray ofSession = "{\"sessionId\": \"" + session.toUtf8() + '"';
    COMPARE_REPLY(
        at.client.call("mcp-sessions/subscriptions",
                       ofSession + jsonText(", 'subscribedUris': ['zentrix-mcp://port-names']}")),
        200, "{'subscribedUris': ['zentrix-mcp://port-names']}");
    // Each document change in this test moves the sequence on by 5: 10 after two pipes, 15 after
    // the description, 20 after the undo.
    QCOMPARE(at.latestSeq(), "10"); // two pipes
    auto poll = at.beginPoll(session, "10");
    QCOMPARE(at.refusedPoll.status, 409);
    at.bench.document().setDescription("changed");
    COMPARE_REPLY(poll.get(), 200,
                  "{'latestSeq': '15', 'changedResources': ['zentrix-mcp://port-names'], "
                  "'timedOut': false}");

    poll = at.beginPoll(session, "15");
    QCOMPARE(at.client.call("mcp-sessions/delete", ofSession + '}').status, 200);
    QCOMPARE(poll.get().status, 404);

    at.server.stop();
    // Undone while the server is stopped. The sequence still reaches 20, so a client that has kept
    // an older number can tell that something changed.
    at.bench.undoStack().undo();
    at.start();
    QCOMPARE(at.latestSeq(), "20");
}

void LocalApiServerTest::answersBesideManyWaitingClients()
{
    Served at;
    std::vector<std::future<ApiClient::Reply>> polls;
    // Each poll gets a session of its own, since a session takes one at a time. With a small fixed
    // pool of threads, 20 waiting polls could leave none for the status request.
    for (int i = 0; i < 20; ++i)
        polls.push_back(at.beginPoll(at.newSession(), at.latestSeq()));
    QCOMPARE(at.client.call("status").status, 200);
    for (const auto &poll : polls)
        QVERIFY(poll.wait_for(std::chrono::seconds(0)) == std::future_status::timeout);
    at.server.stop();
}

void LocalApiServerTest::stopsWhateverWaits()
{
    Served at;
    auto poll = at.beginPoll(at.newSession(), at.latestSeq());
    // It stops at the moment when the patch has come over to this thread.
    struct Stopper : QObject {
        bool eventFilter(QObject *server, QEvent *event) override
        {
            // A MetaCall event carries a queued call, here the one from a thread of the server.
            // The server is stopped just before the call runs, and returning false lets it run all
            // the same.
            if (event->type() == QEvent::MetaCall)
                static_cast<ZentrixLocalApiServer *>(server)->stop();
            return false;
        }
    } stopper;
    at.server.installEventFilter(&stopper);
    // The revision is right and the row exists, so the 503 comes from the stop. Had the patch been
    // carried out, the document would be empty.
    const QByteArray patch =
        jsonText("{'expectedRevision': 2, 'patch': [{'op': 'remove', 'path': '/rows/0'}]}");
    QCOMPARE(at.client.call("apply-preset-patch", patch).status, 503);
    QCOMPARE(poll.get().status, 404);
    QVERIFY(!at.bench.document().isEmpty());
}

void LocalApiServerTest::leavesOtherEditorAdvertised()
{
    Served first, second;
    // The second server started last and owns the record, so this call must not overwrite it.
    first.server.advertiseAgain();
    QCOMPARE(EditorDiscoveryRecord::load(), second.client.editor);
    second.server.stop();
    first.server.advertiseAgain();
    QCOMPARE(EditorDiscoveryRecord::load()->ownerId, first.client.editor.ownerId);

    second.start();
    first.server.stop();
    QCOMPARE(EditorDiscoveryRecord::load(), second.client.editor);

    // /dev/null is no directory, so nothing can be created below it. A server that cannot
    // advertise itself does not stay running.
    qputenv("ZENTRIX_MCP_STATE_DIR", "/dev/null/nowhere");
    first.start();
    qunsetenv("ZENTRIX_MCP_STATE_DIR");
    QVERIFY(!first.server.isRunning());
}

void LocalApiServerTest::recordsUsage()
{
    const RecordedUsage usage;
    Served at;
    at.server.setTelemetryEnabled(true);
    // A request is counted after its reply, but before its connection is closed.
    for (const char *const path : {"/api/v1/status", "/api/v1/status", "/healthz"})
        answerTo(QByteArray("GET ") + path + " HTTP/1.1\r\n\r\n", at.client);
    at.server.stop();

    QVariantMap request{
        {"mt", "GET"           },
        {"ep", "/api/v1/status"},
        {"sc", 401             }
    };
    // Of the two equal requests, one is recorded by itself and the other only counted, so n is 1
    // in the sum. The request for /healthz appears in neither list.
    QCOMPARE(usage.named("la_req"), QList{request});
    request["n"] = 1;
    QCOMPARE(usage.named("la_req_sum").value(0)["rows"].toList(), QVariantList{request});
}

QTEST_GUILESS_MAIN(LocalApiServerTest)
#include "local_api_server_test.moc"
