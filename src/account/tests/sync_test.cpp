/*
 * Exercises the client once an account is signed in: periodic syncs, renaming and signing out.
 * Before each test init signs in a fresh account. The tests then shift the times saved in the
 * state instead of waiting, call sync, and compare the code returned with the routes the service
 * was asked for. An empty list of routes shows that a wait was respected. Syncs come in two kinds,
 * a startup one, which passes over the daily interval, and a poll, which keeps to it.
 */
#include "account/account_guards.h"
#include "account/tests/outcomes.h"
#include "testing/services/test_account.h"

#include <QJsonArray>
#include <QTest>

using namespace zxaccount;
using Reply = AccountService::Reply;

// What follows a sign-in: syncs, a new name, the sign-out.
class SyncTest : public QObject
{
    Q_OBJECT

    static constexpr bool startup = true, poll = false;

    // Forgets earlier requests first, so routes() afterwards covers this sync and whatever the
    // test calls next.
    QString sync(bool isStartup)
    {
        m_account->service.forgetRequests();
        return codeOf(m_account->client.syncAccount(isStartup));
    }

    QString routes() const { return m_account->service.routes().join(' '); }
    // Reads the saved state, whereas shown reads the snapshot. A missing member gives an undefined
    // value in both.
    QJsonValue stored(const char *member) const { return m_account->stored().state.value(member); }
    QJsonValue shown(const char *member) const { return m_account->snapshot().value(member); }

    std::optional<TestAccount> m_account;

private slots:
    // Qt Test calls this before each test function and each data row. emplace destroys the
    // previous account, so nothing carries over.
    void init() { QCOMPARE(told(m_account.emplace().signIn()), "ok"); }

    void needsNoAccount()
    {
        // Replaces the account that init has signed in by one that never was.
        const TestAccount &nobody = m_account.emplace();
        QCOMPARE(told(nobody.client.setupAuguryCredentials()), "ok");
        QCOMPARE(sync(startup), "ok");
        QCOMPARE(told(nobody.client.logout()), "ok");
        QCOMPARE(routes(), "");
    }

    void bringsNamesOnceADay()
    {
        m_account->service.setUserName(" ");
        m_account->service.renameInstallation("Stage");
        QCOMPARE(sync(poll), "ok");
        QCOMPARE(routes(), "openid-configuration userinfo challenge activity");
        QCOMPARE(m_account->service.requests("activity").first(),
                 json("{'editorVersion': '1.17.0'}"));
        QCOMPARE(shown("name"), "Vornik Account");
        QCOMPARE(shown("installationName"), "Stage");
        QVERIFY(stored("email").isUndefined());
        // The next sync is due in a day, give or take less than 1900 seconds, so between 84500 and
        // 88300 seconds from now.
        QVERIFY(std::abs(stored("nextAccountSync").toDouble() - nowSeconds() - 86400) < 1900);

        m_account->service.setUserName(QString(100'000, 'a'));
        // The day has not passed, so the poll asks for nothing and the new name goes unnoticed
        // until the startup sync, which cuts it to 200 characters.
        QCOMPARE(sync(poll), "ok");
        QCOMPARE(routes(), "");
        QCOMPARE(sync(startup), "ok");
        QVERIFY(routes().endsWith("activity"));
        QCOMPARE(shown("name"), QString(200, 'a'));
    }

    void repeatsRefreshWhoseAnswerWasLost()
    {
        // A token with 60 seconds left is already renewed by the sync below.
        m_account->store({
            {"access_exp", nowSeconds() + 60}
        });
        // The service has made its answer by the time this runs, so just the client misses the new
        // tokens.
        m_account->service.intercept("token", [](Reply &reply) { reply.status = 0; });
        QCOMPARE(sync(poll), "unavailable");
        // Waits after a failure hold for a startup sync too, unlike the daily interval.
        QCOMPARE(sync(startup), "ok");
        QCOMPARE(routes(), "");

        m_account->service.restore("token");
        // A time of 1 lies long past, so both waits are over.
        m_account->store({
            {"profileNextAttempt", 1},
            {"nextAttempt",        1}
        });
        QCOMPARE(sync(poll), "ok");
        // Client and service agree on the refresh token again, although the first renewal went
        // unanswered.
        QCOMPARE(stored("refresh_token"), m_account->service.installation().refreshToken);
        QVERIFY(stored("renewalFailures").isUndefined());
    }

    void refusesAnotherUser()
    {
        AccountService &service = m_account->service;
        service.intercept("userinfo", [](Reply &reply) { reply.body["sub"] = "other"; });
        QCOMPARE(sync(startup), "invalid_profile");
        service.intercept("token", [&](Reply &reply) {
            reply.body["access_token"] =
                service.forged(reply.body["access_token"].toString(), json("{'sid': 'other'}"));
        });
        // The expiry of 0 forces a renewal, which brings the forged token. The other member ends
        // the wait that the failed profile request left.
        m_account->store({
            {"access_exp",         0},
            {"profileNextAttempt", 0}
        });
        QCOMPARE(told(m_account->client.syncAccount(startup)),
                 "invalid_token: Refresh changed the account or grant.");
    }

    void backsOff()
    {
        m_account->service.refuse("activity", 500);
        // The wait doubles from 60 seconds: 60 × 2^5 = 1920 at the sixth failure, and the seventh
        // stays there. Resetting nextAttempt in each round lets the poll try again at once.
        for (const int wait : {60, 120, 240, 480, 960, 1920, 1920}) {
            m_account->store({
                {"nextAttempt", 0}
            });
            QCOMPARE(sync(poll), "unavailable");
            QVERIFY(liesAhead(stored("nextAttempt"), wait));
        }
        QCOMPARE(sync(poll), "ok");
        QCOMPARE(routes(), "");
        QCOMPARE(sync(startup), "ok");
        // A startup sync fetches the profile again but leaves out "activity", whose own wait is
        // still running.
        QCOMPARE(routes(), "openid-configuration userinfo");

        m_account->service.refuse("activity", 429, "slow", 3600);
        m_account->store({
            {"nextAttempt", 0}
        });
        QCOMPARE(sync(poll), "slow");
        // A wait asked for by the service applies even though it is longer than the 1920 seconds
        // reached above.
        QVERIFY(liesAhead(stored("nextAttempt"), 3600));
    }

    void forgetsWaitsOfAWrongClock()
    {
        // The client's own daily wait is nowhere near thirty days, so such times are disregarded
        // and the poll runs through to its last request.
        const qint64 nextMonth = nowSeconds() + 30 * 86400;
        m_account->store({
            {"profileNextAttempt", nextMonth},
            {"nextAttempt",        nextMonth},
            {"nextAccountSync",    nextMonth}
        });
        QCOMPARE(sync(poll), "ok");
        QVERIFY(routes().endsWith("activity"));
    }

    void signsOutWhenRefused_data()
    {
        QTest::addColumn<QString>("route");
        QTest::addColumn<int>("status");
        QTest::addColumn<QString>("code");
        QTest::addColumn<bool>("staysSignedIn");
        // The code alone does not decide: "invalid_grant" ends the sign-in when it comes from
        // "token", but not when it comes from "userinfo".
        QTest::newRow("grant ended") << "token" << 400 << "invalid_grant" << false;
        QTest::newRow("token service down") << "token" << 503 << "server_error" << true;
        QTest::newRow("profile wants a sign-in") << "userinfo" << 401 << "invalid_token" << false;
        QTest::newRow("profile refused") << "userinfo" << 400 << "invalid_grant" << true;
        QTest::newRow("revoked") << "challenge" << 403 << "installation_revoked" << false;
        QTest::newRow("proof refused") << "activity" << 401 << "invalid_proof" << false;
    }

    void signsOutWhenRefused()
    {
        QFETCH(QString, route);
        QFETCH(int, status);
        QFETCH(QString, code);
        QFETCH(bool, staysSignedIn);
        // Without the expired token the sync would not ask "token", and the rows for that route
        // would test nothing.
        m_account->store({
            {"access_exp", 0}
        });
        m_account->service.refuse(route, status, code);
        QCOMPARE(sync(poll), code);
        QCOMPARE(shown("signedIn"), staysSignedIn);
        QCOMPARE(sync(poll), "ok");
        // After a forced sign-out the next poll has one thing left to do, telling the service. If
        // still signed in, it waits and sends nothing.
        QCOMPARE(routes(), staysSignedIn ? "" : "logout");
    }

    void followsUpTenTimes()
    {
        // Gets the daily sync out of the way, so the follow-ups are what makes the later polls
        // send something.
        QCOMPARE(sync(poll), "ok");
        // The account is in generation 0, so a request made for generation 1 is turned down.
        QCOMPARE(codeOf(m_account->client.scheduleCheckIn("1")), "stale_context");
        for (int i = 0; i < 10; ++i) {
            QCOMPARE(told(m_account->client.scheduleCheckIn("0")), "ok");
            const double wait = shown("accountFollowupDue").toDouble() - nowSeconds();
            QVERIFY(wait > 20 && wait <= 70);
            // The state keeps the time under this name, while the snapshot shows it as
            // accountFollowupDue. Moving it into the past makes the follow-up due now.
            m_account->store({
                {"accountFollowupAt", 1}
            });
            QCOMPARE(sync(poll), "ok");
            QVERIFY(routes().endsWith("activity"));
        }
        QVERIFY(shown("accountFollowupDue").isUndefined());
    }

    void reportsSignInLater()
    {
        // A new account, because the refusal has to be in place before the sign-in; the one from
        // init has already reported.
        m_account.emplace().service.refuse("login-completion", 500);
        QCOMPARE(told(m_account->signIn()), "ok");
        m_account->service.restore("login-completion");
        // The first sync makes up for the missing report and the second must not repeat it. As
        // sync forgets earlier requests, the counts are per sync.
        for (const int reports : {1, 0}) {
            QCOMPARE(sync(startup), "ok");
            QCOMPARE(m_account->service.requests("login-completion").size(), reports);
        }
    }

    void renames()
    {
        const Client &client = m_account->client;
        // The arguments after the name are the generation and the revision the change is based on.
        // This one moves the revision from 1 to 2, so the next call, still based on 1, is in
        // conflict.
        QCOMPARE(told(client.renameInstallation(" Stage ", "0", 1)), "ok");
        QCOMPARE(codeOf(client.renameInstallation("Outdated", "0", 1)), "name_conflict");
        QCOMPARE(codeOf(client.renameInstallation("Other account", "1", 2)), "stale_context");
        // An answer about another installation does not confirm the change, so name and revision
        // stay as they were.
        m_account->service.intercept("name", [](Reply &reply) {
            reply.body = patched(reply.body, json("{'installation': {'id': 'other'}}"));
        });
        QCOMPARE(codeOf(client.renameInstallation("Unconfirmed", "0", 2)), "invalid_response");
        QCOMPARE(shown("installationName"), "Stage");
        QCOMPARE(shown("nameRevision"), 2);
    }

    void ignoresUnfitNames()
    {
        AccountContext context = m_account->stored();
        // Three records to pass over: a revision below the current 1, a control character, and a
        // blank name. The last two have a newer revision, so it is the name that rules them out.
        for (const char *const record :
             {"{'name': 'Older', 'nameRevision': 0}", "{'name': 'a\\tb', 'nameRevision': 2}",
              "{'name': ' ', 'nameRevision': 2}"})
            adoptInstallationName(context, json("{'installation': " + QByteArray(record) + '}'));
        QCOMPARE(stateString(context, "installationName"), "Studio");
    }

    void signsOutOffline()
    {
        QCOMPARE(told(m_account->client.setupAuguryCredentials()), "ok");
        m_account->service.isOnline = false;
        QCOMPARE(told(m_account->client.logout()), "ok");
        // Signing out twice succeeds and, as the size checked below shows, does not queue a second
        // entry.
        QCOMPARE(told(m_account->client.logout()), "ok");
        QCOMPARE(shown("signedIn"), false);
        QCOMPARE(shown("serverLogoutPending"), true);
        QCOMPARE(m_account->secrets.ids(), QStringList{m_account->stored().vault});
        QCOMPARE(m_account->stored().state.keys().join(' '), "generation logoutOutbox");

        m_account->service.isOnline = true;
        QCOMPARE(sync(poll), "ok");
        QCOMPARE(routes(), "");
        QJsonArray outbox = stored("logoutOutbox").toArray();
        // Being online again is not enough: the entry waits about 60 seconds after the failed
        // attempt, so the poll before this sent nothing.
        QVERIFY(outbox.size() == 1 && liesAhead(outbox.at(0)["nextAttempt"], 60));
        // The array is a copy, so the changed entry has to be stored back with the whole outbox.
        outbox[0] = patched(outbox[0].toObject(), json("{'nextAttempt': 1}"));
        m_account->store({
            {"logoutOutbox", outbox}
        });
        QCOMPARE(sync(poll), "ok");
        QCOMPARE(m_account->service.liveInstallations(), 0);
        QCOMPARE(shown("serverLogoutPending"), false);
        QCOMPARE(told(m_account->signIn()), "ok");
    }

    void signsOutWhileAnotherProgramWorks()
    {
        QCOMPARE(told(m_account->client.setupAuguryCredentials()), "ok");
        {
            // Stands for another program holding the account. The sign-out reports that it is
            // busy, yet the account already shows as signed out. The block ends the lock, and the
            // next poll revokes the installation and removes the leftover secrets.
            const auto lock = tryLockAccount(m_account->config);
            QCOMPARE(codeOf(m_account->client.logout()), "account_busy");
            QCOMPARE(shown("signedIn"), false);
        }
        QCOMPARE(sync(poll), "ok");
        QCOMPARE(m_account->service.liveInstallations(), 0);
        QCOMPARE(m_account->secrets.ids(), QStringList{m_account->stored().vault});
    }
};

QTEST_GUILESS_MAIN(SyncTest)
#include "sync_test.moc"
