/*
 * Tests the desktop's keyring and the recovery of programs that were killed halfway. The binary
 * plays two parts: started with "operate" it runs one operation and exits, otherwise it runs the
 * tests. resumesAfterKill starts it in the first part, holds it at a gate in the test service,
 * kills it and then repeats the operation in its own process. The tests share one private keyring,
 * so each has to leave it running and unlocked.
 */
#include "account/augury_context.h"
#include "account/tests/outcomes.h"
#include "testing/services/gate.h"
#include "testing/services/private_keyring.h"
#include "testing/services/test_account.h"

#include <QElapsedTimer>

using namespace zxaccount;

namespace {

// What this program does when the test starts it with arguments. Doing it again finishes it.
Outcome<> operate(const QString &operation, const Client &client)
{
    if (operation == "login") {
        const Outcome<> signedIn = signInThroughBrowser(client);
        // A program killed late may already have stored its sign-in. Repeating the login then
        // counts as finished if the account can be synchronized.
        return codeOf(signedIn) == "already_signed_in" ? client.syncAccount(true) : signedIn;
    }
    if (operation == "augury")
        return client.setupAuguryCredentials();
    return operation == "logout" ? client.logout() : client.syncAccount(true);
}

} // namespace

// The desktop's keyring, and programs that share it.
class RealKeyringTest : public QObject
{
    Q_OBJECT

    const std::unique_ptr<SecretStore> m_secrets = createPlatformSecrets();
    // Empty at first, because initTestCase must look at a session without any bus before the
    // keyring starts.
    std::optional<PrivateKeyring> m_keyring;

private slots:
    void initTestCase()
    {
        // m_secrets already exists at this point, so it has to look up the bus when it is used and
        // not when it is made.
        qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
        QVERIFY(!m_secrets->read("item").error().isMissing); // or the account would be reset
        m_keyring.emplace();
    }

    void keepsSecrets()
    {
        const QByteArray secret = randomBytes(32);
        QVERIFY(m_secrets->read("item").error().isMissing);
        QVERIFY(m_secrets->write("item", "before") && m_secrets->write("item", secret));
        QCOMPARE(m_secrets->read("item").value(), secret);
        // Removing an item that is already gone succeeds too.
        QVERIFY(m_secrets->remove("item") && m_secrets->remove("item"));
        QVERIFY(m_secrets->read("item").error().isMissing);
    }

    void findsRestartedKeyring()
    {
        QVERIFY(m_secrets->write("kept", "secret"));
        // After each restart another operation comes first, so reading, writing and removing each
        // have to cope with a connection that has died.
        m_keyring->restart();
        QCOMPARE(m_secrets->read("kept").value_or(""), "secret");
        m_keyring->restart();
        QVERIFY(m_secrets->write("kept", "changed"));
        m_keyring->restart();
        QVERIFY(m_secrets->remove("kept") && m_secrets->read("kept").error().isMissing);
    }

    // A lost key would end the sign-in.
    void tellsLockedFromLost()
    {
        QVERIFY(m_secrets->write("kept", "secret"));
        m_keyring->restart(true);
        // A locked keyring cannot vouch that an item does not exist, so even the unknown one must
        // not be reported as missing.
        const auto locked = m_secrets->read("kept"), unknown = m_secrets->read("unknown");
        // Unlocked before the checks, since a failing check leaves the test at once and would
        // leave a locked keyring to the later ones.
        m_keyring->restart();
        QVERIFY(!locked && !locked.error().isMissing);
        QVERIFY(!unknown && !unknown.error().isMissing);
        QCOMPARE(m_secrets->read("kept").value_or(""), "secret");
        QVERIFY(m_secrets->read("unknown").error().isMissing);
    }

    void resumesAfterKill_data()
    {
        QTest::addColumn<QString>("operation");
        QTest::addColumn<QString>("route");
        const auto rows = [](const char *operation, std::initializer_list<const char *> routes) {
            for (const char *const route : routes)
                QTest::addRow("%s at %s", operation, route) << operation << route;
        };
        // The routes are the points at which the program is killed, one per row.
        rows("login", {"authorizations", "browser", "openid-configuration", "token", "jwks",
                       "challenge", "complete", "login-completion"});
        rows("sync", {"token", "userinfo", "activity"});
        rows("augury", {"augury-credentials"});
        rows("logout", {"logout"});
    }

    // The program dies when the service has done its part and before the answer arrives.
    void resumesAfterKill()
    {
        QFETCH(QString, operation);
        QFETCH(QString, route);
        // Declared before the account, so that it outlives the service whose interceptor uses it.
        Gate gate;
        TestAccount account{m_secrets.get()};
        if (operation != "login") {
            QCOMPARE(told(account.signIn()), "ok");
            // An expired access token makes the operation ask for a new one, or the program would
            // never arrive at the "token" route.
            account.store({
                {"access_exp", 0}
            });
        }
        account.service.intercept(route, [&](AccountService::Reply &) { gate.pass(); });
        QProcess program;
        program.start(QCoreApplication::applicationFilePath(),
                      {"operate", operation, account.service.origin(), account.config.stateDir});
        QVERIFY(gate.waitForArrivals());
        program.kill();
        QVERIFY(program.waitForFinished());
        // Opened only once the program is gone, so the answer cannot reach it. The repeated
        // operation below uses the same route and must find the gate open.
        gate.open();

        // The killed attempt may have put off the next one, and the repeat must not be turned away
        // for that.
        account.store({
            {"auguryRetryAt", 0}
        });
        QCOMPARE(told(operate(operation, account.client)), "ok");
        const bool isSignedIn = operation != "logout";
        QCOMPARE(account.snapshot()["signedIn"], isSignedIn);
        QCOMPARE(account.snapshot()["serverLogoutPending"], false);
        // A repeated login must not leave a second installation on the service, and a logout must
        // leave none.
        QCOMPARE(account.service.liveInstallations(), int(isSignedIn));
        QCOMPARE(loadAuguryState(account.client).has_value(), operation == "augury");
    }

    void givesUpOnHangingKeyring()
    {
        m_keyring->setHanging(true);
        QElapsedTimer clock;
        clock.start();
        // The three calls run side by side because each one blocks until it gives up; one after
        // another, their waits would add up.
        auto writing =
            std::async(std::launch::async, [this] { return m_secrets->write("a", "b"); });
        auto removing = std::async(std::launch::async, [this] { return m_secrets->remove("a"); });
        const auto read = m_secrets->read("a");
        QVERIFY(!read && !read.error().isMissing && !writing.get() && !removing.get());
        // The bus itself would give up after 25 seconds.
        QVERIFY2(clock.elapsed() >= 10'000 && clock.elapsed() < 24'000,
                 QByteArray::number(clock.elapsed()));
        // The same object must work again as soon as the keyring answers.
        m_keyring->setHanging(false);
        QCOMPARE(told(m_secrets->write("a", "b")), "ok");
    }
};

// Written out in place of a QTest macro, because resumesAfterKill starts this same program as its
// victim.
int main(int argc, char *argv[])
{
    const QCoreApplication application(argc, argv);
    const QStringList arguments = application.arguments();
    // value gives an empty text when there is no argument, where an index would be out of range.
    if (arguments.value(1) == "operate") {
        const auto secrets = createPlatformSecrets();
        // The order is that of program.start in resumesAfterKill: operation, origin of the
        // service, state folder.
        return operate(arguments[2], {configFor(arguments[3], arguments[4]), *secrets}) ? 0 : 1;
    }
    RealKeyringTest test;
    return QTest::qExec(&test, arguments);
}

#include "real_keyring_test.moc"
