/*
 * Drives browser sign-ins from start to end against a scripted account service and checks what
 * they leave behind. A TestAccount joins the service, the client, the secret store and the saved
 * state. Tests intercept or refuse one of the service's routes, sign in, and then compare the
 * outcome, the saved state, the secrets and the service's log of requests. Several begin with a
 * declined sign-in, which stays pending, to see whether the next one resumes it or starts afresh.
 * What a broken-off sign-in obtained from the service has to be revoked there, at once or by a
 * later sync.
 */
#include "account/account_guards.h"
#include "account/account_store.h"
#include "account/tests/outcomes.h"
#include "testing/services/test_account.h"

#include <QTest>

using namespace zxaccount;
using Reply = AccountService::Reply;

class SignInTest : public QObject
{
    Q_OBJECT

    // Leaves a sign-in that waits for the browser.
    static void decline(TestAccount &account)
    {
        // The flag is reset at the end, because the callers go on to a sign-in that has to
        // succeed.
        account.service.userDeclines = true;
        QCOMPARE(told(account.signIn()), "login_failed: Browser sign-in was declined.");
        account.service.userDeclines = false;
    }

private slots:
    void signsIn()
    {
        TestAccount account;
        ScriptedBrowser browser;
        QStringList progress;
        QJsonObject meanwhile;
        const auto openBrowser = [&](const QString &url) {
            // Taken while login is still running, to show that the state reads as signing in but
            // not yet as signed in.
            meanwhile = account.snapshot();
            browser.open(url);
        };
        // Without the leading space the name has 119 + 2 = 121 bytes, as "é" takes two in UTF-8.
        // That is one more than the limit of 120, and the name is cut before the "é", not through
        // it: 119 letters remain.
        const QString longName = " " + QString(119, 'a') + "é";
        QCOMPARE(told(account.client.login(
                     longName, false, [&](const QString &text) { progress += text; }, openBrowser)),
                 "ok");

        QCOMPARE(browser.lastPage(), account.service.origin() + "/result");
        QCOMPARE(progress.join('|'),
                 "Waiting for browser sign-in…|Signing in…|Registering this installation…");
        // The order is part of the contract: the token is fetched after the browser is done, and a
        // challenge precedes both "complete" and "login-completion".
        QCOMPARE(account.service.routes().join(' '),
                 "authorizations browser openid-configuration token jwks challenge complete "
                 "challenge login-completion result");
        QVERIFY(meanwhile["signingIn"].toBool() && !meanwhile["signedIn"].toBool());
        // The null takes the revision out of the comparison. The rest has to match exactly, so a
        // member newly added to the snapshot makes this fail until it is listed here.
        QCOMPARE(patched(account.snapshot(), json("{'revision': null}")),
                 json("{'signedIn': true, 'generation': '0', 'signInPending': false, "
                      "'serverLogoutPending': false, 'name': 'Ada Example', 'nameRevision': 1, "
                      "'installationName': '" +
                      QByteArray(119, 'a') + "'}"));
        QVERIFY(!account.stored().state.contains("loginOutcome"));
        QCOMPARE(codeOf(account.signIn()), "already_signed_in");
    }

    void refusesBeforeAskingTheService()
    {
        TestAccount account;
        QCOMPARE(told(signInThroughBrowser(account.client, " \t")),
                 "invalid_label: Installation name must contain 1–120 UTF-8 bytes.");
        QCOMPARE(told(signInThroughBrowser(account.client, "a\tb")),
                 "invalid_label: Installation name contains control characters.");
        // The cancel flag is already set, so login returns before it needs either of the
        // callbacks, which are empty here.
        QCOMPARE(codeOf(account.client.login("Studio", true, {}, {})), "cancelled");
        account.secrets.isAvailable = false;
        QCOMPARE(codeOf(account.signIn()), "secret_store_unavailable");
        // The secret store is still unavailable at this point, yet the outcome is "account_busy":
        // the lock is tried before the store is looked at.
        const auto lock = tryLockAccount(account.config);
        QCOMPARE(codeOf(account.signIn()), "account_busy");
        QCOMPARE(account.service.routes(), {});
    }

    void distrustsAnswer_data()
    {
        QTest::addColumn<QString>("route");
        QTest::addColumn<QJsonObject>(
            "changes"); // to a token's claims, where an object replaces one
        QTest::addColumn<QString>("failure");
        // The text of the change doubles as the name of the row, so a failing row shows what was
        // altered.
        const auto row = [](const char *route, const char *changes, const QString &failure) {
            QTest::newRow(changes) << route << json(changes) << failure;
        };
        const QString authorization = "invalid_response: Box returned an invalid authorization";
        row("authorizations", "{'browserUrl': 'https://elsewhere.example/'}", authorization);
        row("authorizations", "{'authFlow': {'resultUrl': 'http://127.0.0.1/'}}", authorization);
        row("authorizations", "{'logoutCredential': null}", authorization);
        row("openid-configuration", "{'issuer': 'https://elsewhere.example'}", "invalid_discovery");
        row("openid-configuration", "{'token_endpoint': 'http://127.0.0.1:1/'}",
            "invalid_discovery");
        row("openid-configuration", "{'jwks_uri': 'http://127.0.0.1:1/'}", "invalid_discovery");
        row("jwks", "{'keys': []}", "invalid_token: Auth access token");
        row("token", "{'token_type': 'DPoP'}", "invalid_token: Auth access token");
        row("token", "{'access_token': {'aud': 'other'}}", "invalid_token: Auth access token");
        row("token", "{'id_token': {'nonce': 'other'}}", "invalid_token: Auth identity token");
        row("token", "{'id_token': {'sid': 'other'}}", "invalid_token: Auth identity token");
        row("token", "{'refresh_token': null}", "invalid_token: Auth did not return a refresh");
        row("complete", "{'installation': {'keyThumbprint': 'other'}}",
            "invalid_response: Box installation binding");
    }

    void distrustsAnswer()
    {
        QFETCH(QString, route);
        QFETCH(QJsonObject, changes);
        QFETCH(QString, failure);
        TestAccount account;
        account.service.intercept(route, [&](Reply &reply) {
            const QString member = changes.keys().first();
            // The old value is read before the patch overwrites it. For {'access_token': {'aud':
            // 'other'}} it is a string and the change an object, so the token is made anew with
            // that claim changed. For {'authFlow': {...}} the old value is no string, and the
            // plain patch stands. Just the first member is looked at, so a row should change a
            // single one.
            const QJsonValue before = reply.body.value(member), change = changes.value(member);
            reply.body = patched(reply.body, changes);
            if (before.isString() && change.isObject())
                reply.body[member] = account.service.forged(before.toString(), change.toObject());
        });
        // The expected text is a prefix; the rest of the message is left open.
        QCOMPARE(told(account.signIn()).left(failure.size()), failure);
        QCOMPARE(account.snapshot()["signedIn"], false);

        account.service.restore(route);
        QCOMPARE(told(account.signIn()), "ok");
        // One visit in both attempts together. If the first attempt failed after the browser step,
        // the second resumed with what the browser had brought; if the authorization itself was
        // refused, the browser was not opened until the second.
        QCOMPARE(account.service.requests("browser").size(), 1);
    }

    void resumesOnItsPortOnly()
    {
        TestAccount account;
        decline(account);
        QCOMPARE(account.snapshot()["signingIn"], false);
        {
            // Occupies the port named in the pending sign-in's redirect address. The sign-in
            // reports this instead of moving to another port, and works once the block has ended
            // and the port is free again.
            LoopbackServer squatter;
            squatter.start(
                QUrl(account.service.installation().request["redirectUri"].toString()).port());
            QCOMPARE(codeOf(account.signIn()), "callback_unavailable");
        }
        QCOMPARE(told(account.signIn()), "ok");
        // A single authorization for three sign-ins: the pending one was kept through the failure
        // as well.
        QCOMPARE(account.service.requests("authorizations").size(), 1);
    }

    void startsAfresh_data()
    {
        QTest::addColumn<QJsonObject>("changes"); // none: the key is lost
        // One second more than a day, so the row lies just past the limit.
        QTest::newRow("a day old") << QJsonObject{
            {"pendingLogin", QJsonObject{{"createdAt", nowSeconds() - 86401}}}
        };
        QTest::newRow("expired") << json(
            "{'pendingLogin': {'authFlow': {'expiresAt': '2001-01-01T00:00:00Z'}}}");
        QTest::newRow("another key") << json("{'jkt': 'other'}");
        QTest::newRow("another generation") << json("{'generation': '7'}");
        // An empty change makes the test below remove the signing key from the secret store and
        // leave the state as it is.
        QTest::newRow("key lost") << QJsonObject();
    }

    void startsAfresh()
    {
        QFETCH(QJsonObject, changes);
        TestAccount account;
        decline(account);
        // Has to be read before the next sign-in, after which the service's installation is the
        // new one.
        const QString abandoned = account.service.installation().logoutCredential;
        account.store(patched(account.stored().state, changes));
        if (changes.isEmpty())
            account.secrets.remove(account.stored().signer);

        QCOMPARE(told(account.signIn()), "ok");
        // The signing key of the abandoned attempt must be gone, leaving the new one and the vault
        // key.
        QCOMPARE(account.secrets.ids(),
                 (QStringList{account.stored().signer, account.stored().vault}));
        QCOMPARE(told(account.client.syncAccount(false)), "ok");
        // The sync hands in the credential of the abandoned attempt, so the service can end that
        // installation. value(0) gives an empty object instead of failing if there was no such
        // request.
        QCOMPARE(account.service.requests("logout").value(0).value("credential"), abandoned);
        QCOMPARE(account.service.liveInstallations(), 1);
    }

    void startsAfreshIfAnAuthorizationWasNotSaved()
    {
        TestAccount account;
        // Writes to the store while the answer is on its way, so what the sign-in read is outdated
        // when it tries to save the authorization.
        account.service.intercept("authorizations", [&](Reply &) { account.store({}); });
        QCOMPARE(codeOf(account.signIn()), "storage_error");
        account.service.restore("authorizations");

        QCOMPARE(told(account.signIn()), "ok");
        QCOMPARE(told(account.client.syncAccount(false)), "ok");
        QCOMPARE(account.snapshot()["serverLogoutPending"], false);
        // The authorization that could not be saved is revoked too; otherwise two installations
        // would stay alive.
        QCOMPARE(account.service.requests("logout").size(), 1);
        QCOMPARE(account.service.liveInstallations(), 1);
    }

    void timesOut()
    {
        TestAccount account;
        account.service.intercept("authorizations", [](Reply &reply) {
            reply.body = patched(reply.body, json("{'authFlow': {'expiresAt': 'soon'}}"));
        });
        // Serves as both callbacks, so nobody opens the page and the wait can end just by running
        // out.
        const auto ignore = [](const QString &) {};
        QCOMPARE(told(account.client.login("Studio", false, ignore, ignore)),
                 "login_failed: Browser sign-in timed out.");
    }

    void givesUpAfterFinalRefusal()
    {
        TestAccount account;
        account.service.refuse("token", 400, "invalid_grant");
        QCOMPARE(told(account.signIn()),
                 "invalid_grant: invalid_grant. Start a new sign-in attempt.");
        // Unlike a declined sign-in, a refused grant leaves nothing to resume: the pending attempt
        // is dropped and its installation revoked.
        QCOMPARE(account.snapshot()["signInPending"], false);
        QVERIFY(account.service.installation().isRevoked);
    }

    void undoesWhenCancelled_data()
    {
        QTest::addColumn<QString>("route");
        // Points from the first request to the last report at which a sign-in can be interrupted.
        // Another test below uses the same rows.
        for (const char *const route :
             {"authorizations", "browser", "token", "complete", "login-completion"})
            QTest::newRow(route) << route;
    }

    void undoesWhenCancelled()
    {
        QFETCH(QString, route);
        TestAccount account;
        std::atomic<bool> cancel = false;
        // The flag is set from within the service's handling of a request, while login is running,
        // hence the atomic.
        account.service.intercept(route, [&](Reply &) { cancel = true; });
        ScriptedBrowser browser;
        QCOMPARE(told(account.client.login(
                     "Studio", cancel, [](const QString &) {},
                     [&](const QString &url) { browser.open(url); })),
                 "cancelled: Sign-in cancelled.");

        // Nothing of the attempt is left in the state, and the generation is still 0. Among the
        // secrets just the vault key remains.
        QCOMPARE(account.stored().state, json("{'generation': '0'}"));
        QCOMPARE(account.secrets.ids(), QStringList{account.stored().vault});
        QCOMPARE(account.service.requests("cancel").size(), 1);
        QCOMPARE(account.service.requests("logout").size(), 1);
    }

    // Whoever cancels also invalidates what the sign-in has read.
    void endsQuietlyWhenCancelledEarly()
    {
        // A secret store that runs a hook before it writes, which lets the test step in at the
        // moment the sign-in saves its first key. The secret is still written afterwards, so the
        // sign-in has something to clean up.
        struct Keyring : MemorySecrets {
            std::function<void()> beforeWrite;
            Result<> write(const QString &id, const QByteArray &secret) override
            {
                beforeWrite();
                return MemorySecrets::write(id, secret);
            }
        } keyring;
        TestAccount account{&keyring};
        std::atomic<bool> cancel = false;
        // Set after the account has been built. A write before this point would call an empty
        // std::function, which throws.
        keyring.beforeWrite = [&] {
            cancel = true;
            QVERIFY(AccountStore(account.config).invalidateContext());
        };
        // The invalidated context would be a failure of its own, but the cancellation takes
        // precedence in what is told.
        QCOMPARE(codeOf(account.client.login("Studio", cancel, {}, {})), "cancelled");
        QCOMPARE(keyring.ids(), {});
    }

    // Qt Test looks for rows under the test's own name with _data added, so the shared rows need
    // this forwarding function.
    void revokesWhatSignOutHasOvertaken_data() { undoesWhenCancelled_data(); }

    void revokesWhatSignOutHasOvertaken()
    {
        QFETCH(QString, route);
        TestAccount account;
        account.service.intercept(route, [&](Reply &) { account.client.logout(); });
        // The outcome is left unchecked. What counts is that the sign-out wins, and that after one
        // sync the service has revoked the installation.
        account.signIn();
        QCOMPARE(account.snapshot()["signedIn"], false);
        QCOMPARE(told(account.client.syncAccount(false)), "ok");
        QVERIFY(account.service.installation().isRevoked);
    }
};

QTEST_GUILESS_MAIN(SignInTest)
#include "sign_in_test.moc"
