/*
 * Starts the editor again and again while a service, the keyring or a lock on its database keeps
 * it waiting, and checks that it still ends normally and in time. A step holds something up, calls
 * startEditor, closes the window and waits for the process with a limit. The telemetry queue and
 * the stored sign-in carry over between steps: the number of queued runs grows, and the final
 * check needs the token that the step before it saved.
 */
#include "account/account_store.h"
#include "account/secret_store.h"
#include "account/service_request.h"
#include "core/http.h"
#include "product.h"
#include "sqlite/database.h"
#include "testing/eventually.h"
#include "testing/services/collector.h"
#include "testing/services/gate.h"
#include "testing/services/private_keyring.h"
#include "testing/services/test_account.h"
#include "testing/services/web_host.h"
#include "testing/system/tests/desktop.h"

#include <QSettings>

// The real editor, signed in, while those that it asks never answer. Each step builds on those
// before it.
class SilentHostsTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase();
    void endsDuringATokenRenewal();
    void endsDuringAnUploadAndWithAHangingKeyring();
    void endsWhileAnotherProgramLocksTheQueue();
    void savesATokenThatComesLate();
    void isStillSignedIn();

private:
    void startEditor();
    void closeWindow();
    void awaitEnd(std::chrono::milliseconds limit);
    void closeEditor();
    sqlite::Database openQueue() const;
    qint64 runsWithQueuedEvents() const;

    const Desktop m_desktop;
    PrivateKeyring m_keyring;
    const std::unique_ptr<zxaccount::SecretStore> m_secrets = zxaccount::createPlatformSecrets();
    const zxaccount::Config m_config = zxaccount::defaultConfig();
    const zxaccount::Client m_account{m_config, *m_secrets};
    // Declared before the account service, whose interceptors use them, so they are destroyed
    // after it.
    Gate m_tokenAnswer, m_lateTokenAnswer;
    AccountService m_accounts{portOf(product::accountSite)};
    WebHost m_webHost{LoopbackServer::Plain, portOf(product::updateSite)};
    Collector m_collector{KeyPair("keys/telemetry.pem"), LoopbackServer::Plain,
                          portOf(product::telemetrySite)};
    // Held as long as the test object lives, so no upload is answered. Declared after the
    // collector, it is released before that is destroyed.
    const std::unique_lock<std::mutex> m_collectorIsSilent = m_collector.hold();
    QProcess m_editor;
};

void SilentHostsTest::startEditor()
{
    // Requests of earlier runs stay in the list, so only one beyond this number shows that the new
    // editor is asking.
    const std::size_t requests = m_webHost.requests().size();
    m_editor.setProcessChannelMode(QProcess::ForwardedChannels);
    m_editor.start("bin/zentrix-editor", QStringList());
    EVENTUALLY(m_webHost.requests().size() > requests);
    // awaitEnd has checked that the previous record is gone, so this one belongs to the new run.
    EVENTUALLY(QFile::exists(m_desktop.discoveryRecord()));
    QCOMPARE(Desktop::windowCount(), 1);
}

// Waits for the window only; the process may go on working afterwards, and awaitEnd deals with
// that.
void SilentHostsTest::closeWindow()
{
    QVERIFY(Desktop::press("ctrl+q", "Zentrix Editor$"));
    EVENTUALLY(Desktop::windowCount() == 0);
}

void SilentHostsTest::awaitEnd(std::chrono::milliseconds limit)
{
    QVERIFY(m_editor.waitForFinished(int(limit.count())));
    QCOMPARE(m_editor.exitStatus(), QProcess::NormalExit);
    QCOMPARE(m_editor.exitCode(), 0);
    QVERIFY(!QFile::exists(m_desktop.discoveryRecord()));
}

// Sooner than the last upload would give up by itself
void SilentHostsTest::closeEditor()
{
    closeWindow();
    // A timeout of 10 s, for example, would leave the editor 9 s, so an editor that merely waits
    // for the timeout fails.
    awaitEnd(HttpClientOptions().readTimeout * 9 / 10);
}

sqlite::Database SilentHostsTest::openQueue() const
{
    return {m_desktop.editorData("EditorTelemetry.db"), sqlite::Database::Access::ReadWrite};
}

// Each run records "launch" and "exit"; "on_initialized" only if its configurator was quick enough.
qint64 SilentHostsTest::runsWithQueuedEvents() const
{
    const sqlite::Database queue = openQueue();
    // Groups of 2 and 3 rows count as two runs; a run with a single event is left out.
    sqlite::Statement runs(
        queue,
        "SELECT count(*) FROM (SELECT 1 FROM telemetry GROUP BY key_id HAVING count(*) >= 2)");
    return runs.next() ? runs.integer(0) : 0;
}

void SilentHostsTest::initTestCase()
{
    QSettings(m_desktop.settingsFile(), QSettings::IniFormat)
        .setValue("version3/editorVersion", product::version); // no "What's New?"
    // The request is still recorded, which startEditor relies on, but gets no answer.
    m_webHost.put(WebHost::feedPath, {.isAnswered = false});
    // Must precede the sign-in, which obtains the first token.
    m_accounts.accessTokenSeconds = 30; // due for renewal at once
    QVERIFY(signInThroughBrowser(m_account));
}

// The service has replaced the refresh token, and the editor never learns the new one.
void SilentHostsTest::endsDuringATokenRenewal()
{
    m_accounts.intercept("token", [this](auto &) { m_tokenAnswer.pass(); });
    // Opens the gate on every way out, also after a failed check, and not before the editor's end
    // has been checked.
    const auto answerTooLate = qScopeGuard([this] { m_tokenAnswer.open(); });
    startEditor();
    // Without this wait the window could close before the renewal has begun.
    QVERIFY(m_tokenAnswer.waitForArrivals());
    closeWindow();
    awaitEnd(zxaccount::ServiceRequest().timeout * 9 / 10); // sooner than the request gives up
    QCOMPARE(runsWithQueuedEvents(), 1);
}

void SilentHostsTest::endsDuringAnUploadAndWithAHangingKeyring()
{
    const int uploads = m_collector.requestCount();
    m_keyring.setHanging(true);
    const auto recover = qScopeGuard([this] { m_keyring.setHanging(false); });
    startEditor();
    EVENTUALLY(m_collector.requestCount() > uploads);
    closeEditor();
    // The run of the previous step is still queued, and this one adds the second.
    QCOMPARE(runsWithQueuedEvents(), 2);
}

void SilentHostsTest::endsWhileAnotherProgramLocksTheQueue()
{
    startEditor();
    sqlite::Database queue = openQueue();
    // Takes SQLite's write lock at once, and is repeated because the editor may hold it just then.
    // The lock lasts until the connection is destroyed, after closeEditor.
    EVENTUALLY(queue.execute("BEGIN IMMEDIATE"));
    closeEditor();
}

// Later than the editor waits for anything else
void SilentHostsTest::savesATokenThatComesLate()
{
    m_accounts.intercept("token", [this](auto &) { m_lateTokenAnswer.pass(); });
    startEditor();
    QVERIFY(m_lateTokenAnswer.waitForArrivals());
    closeWindow();
    // The window has long gone when the answer arrives, so the process must have stayed for it.
    QTest::qSleep(1500);
    m_lateTokenAnswer.open();
    awaitEnd(std::chrono::milliseconds(patience));
    const auto stored = zxaccount::AccountStore(m_config).load(*m_secrets);
    // The service has already replaced the token, so the old one in the store would be of no more
    // use.
    QCOMPARE(stored->state["refresh_token"], m_accounts.installation().refreshToken);
}

void SilentHostsTest::isStillSignedIn()
{
    // Works with what the editor stored, in this process, and so shows that the saved token is
    // accepted.
    QVERIFY(m_account.syncAccount(true));
    QCOMPARE(m_account.snapshotState().value()["signedIn"], true);
}

QTEST_GUILESS_MAIN(SilentHostsTest)
#include "silent_hosts_test.moc"
