/*
 * Drives a real client against a fake service and, where renewal matters, a fake editor. A test
 * compares the gist of an answer or the category of a failure, then often the service's log of the
 * requests that reached it and the list of operations it executed. Hooks given to onNext() change
 * what the service does the next time it reaches a stage, so they are queued before the call that
 * is to meet them. Reading the log empties it, so a check covers only what came since the last
 * one.
 */
#include "augury-proxy/client.h"

#include "augury-proxy/tests/json_text.h"
#include "augury-proxy/tests/user.h"
#include "mcp-common/discovery_record.h"
#include "testing/services/gate.h"

#include <QTest>

#include <future>

using namespace zxaugury;

namespace {

// An upper bound for polling, not a delay: a wait ends as soon as its condition holds.
constexpr int patienceMs = 60000;
const QString signIn = "Open Zentrix Editor and sign in to use Zentrix Augury.";
const QString notice = "MCP Sync error occurred. Please sign in again in Zentrix Editor.";

// A hook that returns true breaks the answer off; with false the service carries on as usual.
bool breakOff(httplib::Response &) { return true; }

// Keeps the request at its stage until the test opens the gate, which the hook holds by reference
// and which must therefore outlive the request.
FakeAugury::Hook heldAt(Gate &gate)
{
    return [&](httplib::Response &) {
        gate.pass();
        return false;
    };
}

// The editor's route for renewals.
struct FakeEditor {
    FakeEditor(User &user, const QString &address = "http://127.0.0.1:%1/ignored")
    {
        server->Post("/api/v1/account/augury/renew", [&](const auto &request, auto &response) {
            const std::lock_guard lock(mutex);
            requests << readable(request.body);
            response.status = request.get_header_value("X-Zentrix-Auth") == "secret" ? status : 401;
            if (response.status == 200)
                user.renew();
        });
        server.start();
        // Saved last, because the port is known only once the server runs. The path in the default
        // address plays no part: renewals still arrive at the route above.
        EditorDiscoveryRecord{"owner", "secret", address.arg(server.port()), 1, 1}.save();
    }

    // Without this, the client of a later test would find the record of an editor that is gone.
    ~FakeEditor() { removeDiscoveryRecordIfOwned("owner"); }

    std::mutex mutex;
    QStringList requests;
    int status = 200;
    // Declared last and so destroyed first, while the mutex and the list that its handler uses
    // still exist.
    LoopbackServer server;
};

} // namespace

class AuguryClientTest : public QObject
{
    Q_OBJECT

    void startClient()
    {
        // Called again within a test, this stands for a new run of the program: the client is new,
        // the stored account and secrets are the same.
        m_client.emplace(m_user->config, FolderSecrets::factory(m_user->keyFolder));
    }

    // The gist of the answer, or the category of the failure.
    QString send(const std::string &line, const SharedCancellation &cancellation = {})
    {
        const UpstreamResponse response = m_client->forward(line, {.cancellation = cancellation});
        QString gist = response.ok ? "" : response.category.c_str();
        for (const std::string &message : response.messages)
            gist += gistOf(message);
        return gist;
    }

    std::future<QString> sendAside(const std::string &line, const SharedCancellation &token = {})
    {
        // Copies the line and the token, since the caller's temporaries may be gone before the
        // thread reads them.
        return std::async(std::launch::async, [=, this] { return send(line, token); });
    }

    // With a nonce at hand, and an empty log.
    void signInAndCall()
    {
        m_user->signIn();
        QCOMPARE(send(toolCall("first")), "first");
        // The first call has no nonce yet and fetches one by a challenge; later calls in a test
        // start without it.
        QCOMPARE(log(), "challenge call");
    }

    FakeAugury &service() { return m_user->service; }
    QString log() { return service().takeLog().join(' '); }

    std::optional<User> m_user;
    std::optional<Client> m_client;

private slots:
    void initTestCase() { LoopbackServer::trustIn(QCoreApplication::applicationDirPath()); }

    void init()
    {
        // The old client goes first, as it was made from the user that is replaced next.
        m_client.reset();
        m_user.emplace();
        startClient();
    }

    void routesWithoutSignIn_data()
    {
        QTest::addColumn<QString>("line");
        QTest::addColumn<QString>("gist");
        QTest::addColumn<QString>("log");

        // These go out unsigned and need no account. A tool call is refused without any request,
        // hence the empty log, and so is "Ping": method names are compared with their case.
        for (const char *const method :
             {"initialize", "ping", "tools/list", "resources/list", "resources/templates/list",
              "prompts/list", "notifications/initialized"})
            QTest::newRow(method) << QString("{'id':1,'method':'%1'}").arg(method) << ""
                                  << "unsigned";
        QTest::newRow("help") << readable(toolCall("a", "zentrix_augury_access_help")) << "Sign in."
                              << "unsigned";
        QTest::newRow("tool") << readable(toolCall("a")) << signIn << "";
        QTest::newRow("letter case") << "{'id':1,'method':'Ping'}"
                                     << "authorization_required"
                                     << "";
        QTest::newRow("no object") << "[]"
                                   << "invalid_request"
                                   << "";
    }

    void routesWithoutSignIn()
    {
        QFETCH(QString, line);
        QTEST(send(json(line)), "gist");
        QTEST(log(), "log");
    }

    void shapesRefusalByMethod()
    {
        const auto replies = [this](const QString &line) {
            const auto messages = m_client->forward(json(line), {}).messages;
            return messages.empty() ? "none" : readable(messages.front()).replace(signIn, "TEXT");
        };
        // The id is 2^53 + 1, which a double cannot hold, so it must come back without a detour
        // through one. A refused tool call is a result marked as an error, which other methods get
        // as a JSON-RPC error; a message without an id gets no reply.
        QCOMPARE(replies("{'id':9007199254740993,'method':'tools/call'}"),
                 "{'id':9007199254740993,'jsonrpc':'2.0','result':"
                 "{'content':[{'text':'TEXT','type':'text'}],'isError':true}}");
        QCOMPARE(replies("{'id':'a','method':'resources/read'}"),
                 "{'error':{'code':-32001,'data':{'category':'authorization_required'},"
                 "'message':'TEXT'},'id':'a','jsonrpc':'2.0'}");
        QCOMPARE(replies("{'method':'tools/call'}"), "none");
    }

    // The steps build on each other: each damages the state that the one before has left, and the
    // category shows which trouble is told first.
    void tellsWhyAccountIsOfNoUse()
    {
        const std::string read = json("{'id':1,'method':'resources/read'}");
        m_user->changeAccount(
            [&](auto &account) { account.state["installation_id"] = m_user->installation; });
        QCOMPARE(send(read), "augury_unavailable");
        m_user->signIn();
        // An expiry at this very second counts as passed, and no editor is there to renew the
        // credential.
        m_user->changeAugury("expiresAt", zxaccount::nowSeconds());
        QCOMPARE(send(toolCall("a")), "authorization_required");
        m_user->changeAugury("token", "");
        QCOMPARE(send(toolCall("a")), signIn);

        m_user->renew();
        must(m_user->secrets->remove("signer"));
        QCOMPARE(send(read), "signer_unavailable");
        // The signer is still missing here, so the failure of the storage takes precedence over
        // it; the lost setup below takes precedence over both.
        must(m_user->secrets->remove(m_user->augury()->keyRef));
        QCOMPARE(send(read), "storage_unavailable");
        m_user->changeAccount([](auto &account) { account.state["augurySetupLost"] = true; });
        QCOMPARE(send(read), "augury_setup_lost");
        QVERIFY(service().executed().isEmpty());
    }

    void passesLongAnswer()
    {
        signInAndCall();
        const QString text(2'000'000, 'x');
        service().onNext(FakeAugury::Admitted,
                         FakeAugury::answering(200, json("{'jsonrpc':'2.0','id':'a','result':"
                                                         "{'content':[{'text':'" +
                                                         text + "'}]}}")));
        // Two million characters are far below the 16 MiB allowed for an answer and must arrive
        // whole. QVERIFY spares the output the two texts if they differ.
        QVERIFY(send(toolCall("a")) == text);
    }

    void followsNonce()
    {
        signInAndCall();
        service().changeNonce();
        QCOMPARE(send(toolCall("a")), "a");
        // The refusal itself brings the new nonce, so the call is repeated without a challenge.
        QCOMPARE(log(), "use_dpop_nonce call");

        // This refusal carries no nonce, so the client has to fetch one by a challenge before it
        // repeats the call.
        service().onNext(FakeAugury::Received,
                         FakeAugury::answering(401, R"({"error":"use_dpop_nonce"})"));
        QCOMPARE(send(toolCall("b")), "b");
        QCOMPARE(log(), "challenge call");

        // The nonce changes just before each check, so every attempt comes with a stale one. The
        // client gives up after three; the fourth hook would refuse a further attempt as well, and
        // the log would show it.
        for (int attempt = 0; attempt < 4; ++attempt)
            service().onNext(FakeAugury::Received, [this](auto &) {
                service().changeNonce();
                return false;
            });
        QCOMPARE(send(toolCall("c")), "admission_unavailable");
        QCOMPARE(log(), "use_dpop_nonce use_dpop_nonce use_dpop_nonce");
    }

    void failsWhereChallengeBringsNoNonce()
    {
        m_user->signIn();
        // A challenge answered with 200 and no nonce leaves nothing to sign with, so the call
        // fails.
        service().onNext(FakeAugury::Challenged, FakeAugury::answering(200));
        QCOMPARE(send(toolCall("a")), "admission_unavailable");
    }

    void recoversAfterHeadThatDoesNotFit_data()
    {
        QTest::addColumn<QString>("header");
        QTest::addColumn<QString>("value");

        // The first call took position 1, so the head of the next must say 2: "3" skips one and
        // "2x" is no number. A token is 43 characters, 258 bits for 32 bytes, so the last two bits
        // must be zero; a final B sets one of them.
        const QString token = zxaccount::randomToken();
        QTest::newRow("skipped position") << "Zentrix-Chain-Position"
                                          << "3";
        QTest::newRow("no number") << "Zentrix-Chain-Position"
                                   << "2x";
        QTest::newRow("short token") << "Zentrix-Chain-Next" << token.left(42);
        QTest::newRow("stray bits") << "Zentrix-Chain-Next" << token.left(42) + 'B';
        QTest::newRow("repeated") << "zentrix-chain-next" << token;
        QTest::newRow("other operation") << "Zentrix-Operation-Id" << token;
    }

    void recoversAfterHeadThatDoesNotFit()
    {
        QFETCH(QString, header);
        QFETCH(QString, value);
        signInAndCall();
        service().onNext(FakeAugury::Admitted, [&](httplib::Response &response) {
            // A capitalised name replaces the service's header. The lower-case one is added beside
            // it, which makes the header appear twice, as names are compared without case.
            if (header.front().isUpper())
                response.headers.erase(header.toStdString());
            response.set_header(header.toStdString(), value.toStdString());
            return false;
        });
        QCOMPARE(send(toolCall("a")), "header_rejected");
        // The service did execute "a", though its answer was rejected. The client must first
        // recover the head of the chain, and only then may "b" follow.
        QCOMPARE(send(toolCall("b")), "b");
        QCOMPARE(log(), "call recovery call");
        QCOMPARE(service().executed().join(' '), "first a b");
    }

    void sendsNothingNewWhileRecoveryFails()
    {
        signInAndCall();
        // The two hooks meet different requests: the 503 meets the call "a", whose outcome stays
        // unknown, and the 410 meets the recovery that has to come before "b". So "b" is never
        // sent, and with the recovery expired "c" can start afresh.
        service().onNext(FakeAugury::Received, FakeAugury::answering(503, "<html>"));
        service().onNext(FakeAugury::Received,
                         FakeAugury::answering(410, R"({"error":"recovery_expired"})"));
        QCOMPARE(send(toolCall("a")), "http_error");
        QCOMPARE(send(toolCall("b")), "recovery_expired");
        QCOMPARE(send(toolCall("c")), "c");
        QCOMPARE(service().executed().join(' '), "first c");
    }

    void replaysBrokenAnswerThoughChainWentOn()
    {
        signInAndCall();
        Gate broken;
        service().onNext(FakeAugury::Streaming, [&](auto &) {
            broken.pass();
            return true;
        });
        auto slow = sendAside(toolCall("a"));
        // Makes sure that the answer to "a" is already streaming before "b" moves the chain on.
        // The replay then asks for an operation that is no longer the latest.
        QVERIFY(broken.waitForArrivals());
        QCOMPARE(send(toolCall("b")), "b");
        broken.open();
        QCOMPARE(slow.get(), "a");
        QCOMPARE(send(toolCall("c")), "c");
        QCOMPARE(log(), "call call replay call");
    }

    void replacesOnlyHarmlessCallOfUnknownOutcome()
    {
        signInAndCall();
        // With the answers forgotten, a replay cannot tell the outcome. The reading tool is then
        // sent again as a new operation; the other call might take effect twice, so its state is
        // reported instead.
        service().forgetAnswers();
        service().onNext(FakeAugury::Streaming, breakOff);
        QCOMPARE(send(toolCall("a", "zentrix_get_pipe")), "a");
        QCOMPARE(log(), "call replay replacement");

        service().onNext(FakeAugury::Streaming, breakOff);
        QCOMPARE(send(toolCall("b")), "execution_status");
        QCOMPARE(log(), "call replay");
    }

    void forgetsOldestAdmission()
    {
        m_user->signIn();
        QJsonObject admissions;
        // Entry 100 gets position (100 + 156) % 256 = 0, the lowest, while entry 0 gets 156. The
        // new call makes 257 entries, and the one dropped must be the oldest by position, not the
        // first by key.
        for (int count = 0; count < 256; ++count)
            admissions[QString::number(count)] = QJsonObject{
                {"position", (count + 156) % 256}
            };
        m_user->changeAugury("admissions", admissions);
        QCOMPARE(send(toolCall("a")), "a");
        const QJsonObject kept = m_user->augury()->state.value("admissions").toObject();
        QCOMPARE(kept.size(), 256);
        QVERIFY(!kept.contains("100"));
    }

    void withholdsAnswerAfterSignOut()
    {
        signInAndCall();
        int delivered = 0;
        // Signs out in the middle of the call, while its first message is being delivered. The
        // real answer must then not reach the handler; the sign-in text comes back in its place.
        const auto signOut = [&](const std::string &) {
            must(zxaccount::AccountStore(m_user->config).invalidateContext());
            ++delivered;
            return true;
        };
        const UpstreamResponse response = m_client->forward(toolCall("a"), {.on_message = signOut});
        QCOMPARE(delivered, 1); // the progress
        QCOMPARE(gistOf(response.messages.at(0)), signIn);
    }

    void signsOutWhenRevoked_data()
    {
        QTest::addColumn<QString>("body");
        QTest::addColumn<bool>("whileRecovering");
        QTest::addColumn<QString>("told");
        QTest::addColumn<QString>("toldInNextRun");

        // The sync error is kept for the next run, which tells it once more; a plain sign-out is
        // told only in the run that met it.
        const QString syncError = "{'error':'installation_revoked','reason':'mcp_sync_error'}";
        QTest::newRow("sync error") << syncError << false << notice << notice;
        QTest::newRow("in recovery") << syncError << true << notice << notice;
        QTest::newRow("signed out")
            << "{'error':'installation_unavailable'}" << false
            << "This installation was signed out. Please sign in again in Zentrix Editor."
            << signIn;
    }

    void signsOutWhenRevoked()
    {
        QFETCH(QString, body);
        QFETCH(bool, whileRecovering);
        signInAndCall();
        if (whileRecovering) {
            // Leaves the outcome of "lost" unknown, so that the next request is a recovery and the
            // 403 below meets that instead of a call.
            service().onNext(FakeAugury::Received, FakeAugury::answering(503));
            send(toolCall("lost"));
        }
        service().onNext(FakeAugury::Received, FakeAugury::answering(403, json(body)));
        QTEST(send(toolCall("a")), "told");
        QVERIFY(!m_user->augury() && !m_user->secrets->read("signer"));

        startClient();
        QTEST(send(toolCall("b")), "toldInNextRun");
        // The stored notice is used up by the call before, so the usual text returns.
        QCOMPARE(send(toolCall("c")), signIn);
    }

    void renewsExpiringCredentialOnce()
    {
        // With 300 seconds left the credential still works but is due for renewal. Four calls find
        // that at the same time, and the editor must see a single request.
        m_user->signIn(300);
        const FakeEditor editor(*m_user);
        std::vector<std::future<QString>> calls;
        for (const char *const text : {"a", "b", "c", "d"})
            calls.push_back(sendAside(toolCall(text)));
        QString answers;
        // Collected in the order of the calls, so the text is "abcd" whichever of them ends first.
        for (std::future<QString> &call : calls)
            answers += call.get();
        QCOMPARE(answers, "abcd");
        QCOMPARE(editor.requests,
                 QStringList{QString("{'credentialRevision':'1','force':false,'generation':'%1',"
                                     "'installation':'%2'}")
                                 .arg(m_user->augury()->generation)
                                 .arg(m_user->installation)});
    }

    void renewsRefusedCredential()
    {
        signInAndCall();
        FakeEditor editor(*m_user);
        // By its expiry the credential still looks good, so the client must force the renewal that
        // it asks for after the refusal.
        service().acceptOnly("another");
        QCOMPARE(send(toolCall("a")), "a");
        QCOMPARE(log(), "invalid_token call");
        QVERIFY(editor.requests.size() == 1 && editor.requests[0].contains("'force':true"));

        // Now the editor renews nothing, so the call is not repeated and the service's 401 is what
        // the caller gets.
        editor.status = 503;
        service().acceptOnly("another");
        QCOMPARE(m_client->forward(toolCall("b"), {}).http_status.value_or(0), 401);
        QCOMPARE(log(), "invalid_token");
    }

    void asksEditorOnlyAtPlainLoopbackAddress()
    {
        m_user->signIn(300);
        // Each address departs from the accepted form in one respect: a host name, another scheme,
        // a user name, a query. The call still succeeds, as the credential has not yet expired.
        for (const char *const address : {"http://localhost:%1", "https://127.0.0.1:%1",
                                          "http://a@127.0.0.1:%1", "http://127.0.0.1:%1?a"}) {
            const FakeEditor editor(*m_user, address);
            QCOMPARE(send(toolCall("a")), "a");
            QVERIFY2(editor.requests.isEmpty(), address);
        }
    }

    void cancelsAtService_data()
    {
        QTest::addColumn<QString>("failure");
        QTest::addColumn<QString>("log");

        // The row names are data: they go into the call as its protocol version. Under the first,
        // the client sends a cancel and the call ends without failure; under the second, it closes
        // the connection.
        QTest::newRow("2025-11-25") << ""
                                    << "call cancel";
        QTest::newRow("2026-07-28") << "transport_error"
                                    << "call hangup";
    }

    void cancelsAtService()
    {
        QFETCH(QString, log);
        signInAndCall();
        const auto token = std::make_shared<mcp_stdio_http::Cancellation>();
        // Cancels at the first progress message, when the operation is certainly running, and only
        // once.
        const auto onProgress = [&, first = true](const std::string &) mutable {
            if (std::exchange(first, false))
                m_client->cancel(cancelOf("a"), token);
            return true;
        };
        const UpstreamResponse response =
            m_client->forward(toolCall("a", "wait", QTest::currentDataTag()),
                              {.on_message = onProgress, .cancellation = token});
        QTEST(readable(response.category), "failure");
        // The service may notice a hangup after the client has returned, and each look empties the
        // log, so the pieces are added up until they match.
        QStringList seen;
        QTRY_COMPARE_WITH_TIMEOUT((seen += service().takeLog()).join(' '), log, patienceMs);
    }

    void repeatsCancelThatCameBeforeAdmission()
    {
        signInAndCall();
        Gate admission;
        // Holds the call before it is admitted, so the first cancel names an operation that the
        // service does not know yet. Once the gate opens, the client must send the cancel again by
        // itself.
        service().onNext(FakeAugury::Received, heldAt(admission));
        const auto token = std::make_shared<mcp_stdio_http::Cancellation>();
        auto call = sendAside(toolCall("a", "wait"), token);
        QVERIFY(admission.waitForArrivals());
        m_client->cancel(cancelOf("a"), token);
        QStringList seen;
        QTRY_VERIFY_WITH_TIMEOUT((seen += service().takeLog()).contains("unknown_operation"),
                                 patienceMs);
        admission.open();
        QCOMPARE(call.get(), "a");
        QCOMPARE(log(), "call cancel");
    }

    void neverRunsCallCancelledWhileItWaited()
    {
        signInAndCall();
        const auto token = std::make_shared<mcp_stdio_http::Cancellation>();
        // Nothing is running yet, so the token alone has to carry the cancellation to the call
        // that follows. The chain is left as it was, and "b" goes through.
        m_client->cancel(cancelOf("a"), token);
        QCOMPARE(send(toolCall("a"), token), "cancelled");
        QCOMPARE(send(toolCall("b")), "b");
        QCOMPARE(service().executed().join(' '), "first b");
    }
};

QTEST_GUILESS_MAIN(AuguryClientTest)
#include "augury_client_test.moc"
