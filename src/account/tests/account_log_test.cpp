/*
 * Tests the account log by running code while standard error points to a temporary file or a pipe.
 * The captured lines are parsed and compared as records, or searched for secrets; the description
 * of URLs is checked from a table. initTestCase has to come first, because it switches on the log
 * that later tests capture.
 */
#include "account/account_log.h"

#include "account/augury_context.h"
#include "account/service_urls.h"
#include "account/tests/outcomes.h"
#include "testing/files.h"
#include "testing/services/test_account.h"

#include <QTemporaryFile>
#include <QTest>

#include <csignal>
#include <unistd.h>

using namespace zxaccount;

namespace {

// Swaps the descriptor itself, so output is caught whichever way the code writes to standard
// error. The duplicate keeps the old target open until it is put back.
void withStandardError(int descriptor, const std::function<void()> &work)
{
    const int before = dup(STDERR_FILENO);
    dup2(descriptor, STDERR_FILENO);
    work();
    dup2(before, STDERR_FILENO);
    close(before);
}

QByteArray logOf(const std::function<void()> &work)
{
    QTemporaryFile file;
    file.open();
    withStandardError(file.handle(), work);
    // The bytes must be read here, as QTemporaryFile deletes the file when it goes out of scope.
    return fileBytes(file.fileName());
}

// Without the times.
QList<QJsonObject> recordsOf(const QByteArray &log)
{
    QList<QJsonObject> records;
    // Each line is one record. Trimming drops the last line break, which would otherwise yield an
    // empty record at the end.
    for (const QByteArray &line : log.trimmed().split('\n'))
        records += patched(json(line).value("zx_account").toObject(),
                           json("{'elapsed_ms': null, 'duration_ms': null, 'schema': null}"));
    return records;
}

} // namespace

// The log is switched on once for the program, by the first test.
class AccountLogTest : public QObject
{
    Q_OBJECT

    TestAccount m_account;

private slots:
    void initTestCase()
    {
        const auto start = [this] { startAccountLog(m_account.config); };
        qputenv("ZX_ACCOUNT_LOG", "true");
        // The value "true" must not switch the log on: neither the start nor a sync may write
        // anything. Only "1" does so below.
        QCOMPARE(logOf(start) + logOf([this] { m_account.client.syncAccount(true); }), "");
        qputenv("ZX_ACCOUNT_LOG", "1");
        QCOMPARE(recordsOf(logOf(start)).first()["box_resource"], m_account.config.serviceUrl);
    }

    void stampsNestedOperations()
    {
        const QString id = "zxi_" + randomToken();
        const QList<QJsonObject> records = recordsOf(logOf([&] {
            OperationScope outer(LogArea::login);
            // A malformed id must leave no trace: the expected records show only the one attached
            // later.
            outer.attachInstallationId("no id");
            // A quiet success writes no record but still takes number 2, which is why the keyring
            // operation below is number 3.
            OperationScope(LogArea::storage, OperationScope::Quiet).succeed();
            // Three equal skips give a single record, with the number of the first.
            for (int i = 0; i < 3; ++i) // folded
                OperationScope(LogArea::keyring, OperationScope::Quiet).skip(LogReason::not_due, 0);
            outer.attachInstallationId(id);
            // The failure code "account_busy" is expected in the log as the reason "lock_busy".
            outer.endWith<void>(failed(Failure{"account_busy", {}}));
        }));
        const QList<QJsonObject> expected{
            json("{'event': 'login.started', 'operation': 1}"),
            json("{'event': 'keyring.skipped', 'operation': 3, 'parent_operation': 1, 'reason': "
                 "'not_due', 'retry_in_s': 0}"),
            json("{'event': 'login.failed', 'operation': 1, 'reason': 'lock_busy', "
                 "'installation_id': '" +
                 id.toUtf8() + "'}"),
        };
        QCOMPARE(records, expected);
    }

    void tellsNoSecret()
    {
        QStringList secrets{"Ada", "ada@", "Studio", "leaked"};
        const QByteArray log = logOf([&] {
            // A failed QVERIFY leaves only this lambda, but the test is still marked as failed.
            QVERIFY(m_account.signIn() && m_account.client.setupAuguryCredentials());
            // The parts of the token are searched for one by one, so a leak of a single part is
            // found too. They are collected now, while the user is signed in.
            secrets += m_account.stored().state.value("access_token").toString().split('.');
            for (const QString &id : m_account.secrets.ids())
                secrets += base64UrlEncode(*m_account.secrets.read(id));
            m_account.store({
                {"access_exp", 0}
            });
            // The service's error code is itself one of the forbidden words, so a code copied from
            // a response into the log would be noticed.
            m_account.service.refuse("activity", 400, "leaked");
            QVERIFY(!m_account.client.syncAccount(true));
            QVERIFY(m_account.client.renameInstallation("Studio 2", "0", 1) &&
                    m_account.client.logout());
        });
        // Without these events, the search for secrets could pass on an empty log.
        for (const char *const event : {"login.succeeded", "callback.accepted", "activity.rejected",
                                        "revocation.succeeded", "http.completed"})
            QVERIFY2(log.contains(event), event);
        for (const QString &secret : secrets)
            QVERIFY2(!log.contains(secret.toUtf8()), qPrintable(secret));
        // Every code, credential, handle and nonce is a run of 43 such characters.
        const QString rest =
            QString(log).remove("\"installation_id\":\"" + m_account.service.installation().id);
        // Finds secrets that are not in the list. The installation's id may appear in the log and
        // is cut out beforehand.
        QCOMPARE(QRegularExpression("[\\w-]{43}").match(rest).captured(), "");
    }

    void survivesClosedStandardError()
    {
        int ends[2];
        QCOMPARE(pipe(ends), 0);
        // With the reading end closed, a write to the pipe raises SIGPIPE.
        close(ends[0]);
        // The default action would end the process, so the log has to cope with the signal itself.
        // Nothing is compared afterwards: reaching the end is the result.
        const auto before = std::signal(SIGPIPE, SIG_DFL);
        withStandardError(ends[1], [] { logEvent(LogArea::sync, LogOutcome::started); });
        std::signal(SIGPIPE, before);
        close(ends[1]);
    }

    void describesEndpoint_data()
    {
        // The name of each row is the URL under test, which describesEndpoint reads back as the
        // current tag.
        QTest::addColumn<QString>("description");
        QTest::newRow("https://a.example/token?code=x#y") << "auth https://a.example/token";
        QTest::newRow("https://a.example/box/v1/installations/x/activity")
            << "box https://a.example/box/v1/installations/%7Binstallation%7D/activity";
        QTest::newRow("https://a.example/box/v1/other") << "box {redacted}";
        // Not under "/box", so it falls to the base without a path, where the route is unknown.
        QTest::newRow("https://a.example/boxes") << "auth {redacted}";
        // In turn: a "/v1/" route outside the account service's base, a port that the base does
        // not spell out, a user name, and a base that was itself refused. The leading space stands
        // after an empty service name.
        for (const char *const url : {"https://a.example/v1/logout", "https://a.example:443/token",
                                      "https://user@a.example/token", "http://localhost/"})
            QTest::newRow(url) << " {redacted}";
    }

    void describesEndpoint()
    {
        Config config;
        config.authIssuer = "https://a.example";
        config.serviceUrl = "https://a.example/box/";
        config.accountPageUrl = "http://localhost/";
        const QJsonObject found = KnownServices(config).describeEndpoint(QTest::currentDataTag());
        QTEST(found["service"].toString() + ' ' + found["endpoint"].toString(), "description");
    }
};

// Runs with a core application only, so the tests need no display.
QTEST_GUILESS_MAIN(AccountLogTest)
#include "account_log_test.moc"
