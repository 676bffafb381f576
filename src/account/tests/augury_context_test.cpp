/*
 * Tests how Augury credentials are set up, renewed, saved and withdrawn against a test service.
 * init signs in a new account before each test, and setUp adds credentials where a test needs
 * them. The tests change or refuse the service's replies, call the client, and then look at the
 * failure, the stored state and the requests that were sent. Revisions tie the steps together: a
 * state that was loaded before a later change is stale and must not be saved over it.
 */
#include "account/augury_context.h"

#include "account/account_guards.h"
#include "account/account_store.h"
#include "account/augury_tools.h"
#include "account/tests/outcomes.h"
#include "testing/services/test_account.h"

#include <QTest>

using namespace zxaccount;
using Reply = AccountService::Reply;

class AuguryContextTest : public QObject
{
    Q_OBJECT

    static constexpr char route[] = "augury-credentials";

    const Client &client() const { return m_account->client; }
    const Config &config() const { return m_account->config; }
    AccountService &service() { return m_account->service; }
    int requestCount() { return service().requests(route).size(); }

    // Runs the client's own setup and loads what it has stored. A second call returns the same
    // revision while the credentials are not yet due.
    AuguryState setUp()
    {
        if (const Outcome<> outcome = client().setupAuguryCredentials(); !outcome)
            qFatal("%s", qPrintable(told(outcome)));
        return loadAuguryState(client()).value();
    }

    // heldRevision is the credential revision that the caller last saw. If the stored one is
    // already newer, even a forced renewal sends nothing.
    Outcome<> renew(const QString &heldRevision, bool force)
    {
        return client().renewAuguryCredentials(service().installation().id, "0", heldRevision,
                                               force);
    }

    // Reads the installation at the moment of the call, so the service must have made it by then.
    // takesBootstrapOfSignIn therefore calls this inside its interceptor.
    QJsonObject bootstrap()
    {
        const AccountService::Installation made = service().installation();
        return {
            {"chainToken",     made.chainToken   },
            {"installationId", made.id           },
            {"keyThumbprint",  made.keyThumbprint},
            {"chainPosition",  0                 },
        };
    }

    void changeReplies(const QJsonObject &changes)
    {
        // The changes are captured by value because the interceptor runs later, when a request
        // arrives.
        service().intercept(route,
                            [changes](Reply &reply) { reply.body = patched(reply.body, changes); });
    }

    // Optional so that emplace can replace the account with a new one, as init does before each
    // test.
    std::optional<TestAccount> m_account;

private slots:
    void init() { QCOMPARE(told(m_account.emplace().signIn()), "ok"); }

    void setsUpAndSigns()
    {
        // An empty failure text means that nothing is stored yet, as opposed to a real fault.
        QCOMPARE(told(loadAuguryState(client())), "");
        QVERIFY(auguryAvailability(config()) == AuguryAvailability::Registered);
        const AuguryState augury = setUp();
        QCOMPARE(augury.state["token"], service().installation().auguryToken);
        QCOMPARE(augury.state["chain"], service().installation().chainToken);
        QCOMPARE(setUp().revision, augury.revision); // not due again

        const QString proof =
            makeAuguryDpopProof(client(), augury, json("{'htm': 'POST'}")).value();
        // The proof carries its own public key, so a good signature alone would prove nothing
        // about whose it is. The thumbprint ties that key to the one the service has registered.
        const QJsonObject key = jose::headerOf(proof).value("jwk").toObject();
        QVERIFY(jose::isSignedBy(proof, key));
        QCOMPARE(jose::thumbprintOf(key), service().installation().keyThumbprint);
        // With another key under the signer's name, the client must refuse instead of signing a
        // proof that does not match the registration.
        m_account->secrets.write(augury.signer, randomBytes(32));
        QVERIFY(!makeAuguryDpopProof(client(), augury, {}));
    }

    void renewalKeepsRunningChain()
    {
        AuguryState augury = setUp();
        // These values stand for progress that was saved after the setup, which a renewal must not
        // undo.
        augury.state["chain"] = "running";
        augury.state["pending"] = "own";
        QCOMPARE(told(saveAuguryState(client(), augury)), "ok");
        // Neither call sends a request: the first is not forced and not due, and the second holds
        // revision 0 while 1 is stored. The one request counted is that of setUp.
        QVERIFY(renew("1", false) && renew("0", true));
        QCOMPARE(requestCount(), 1);

        // The service offers the starting chain token again. Taking it would throw back a chain
        // that is already running.
        changeReplies({
            {"bootstrap", bootstrap()}
        });
        QCOMPARE(told(renew("1", true)), "ok");
        const QJsonObject renewed = loadAuguryState(client())->state;
        QCOMPARE(renewed["token"], service().installation().auguryToken);
        QVERIFY(renewed["chain"] == "running" && renewed["pending"] == "own");
        // This copy was loaded before the renewal, so saving it would bring back the old token.
        QCOMPARE(told(saveAuguryState(client(), augury)),
                 "Augury account context changed; stale state discarded.");

        // The caller now holds revision 2, so a reply with revision 1 would be a step back.
        changeReplies({
            {"credentialRevision", 1}
        });
        QCOMPARE(told(renew("2", true)), "stale_context: Invalid Augury credential response.");
    }

    // The tag of each row is the change itself, which refusesReply parses again, so it must be
    // valid for json. Replies of the wrong shape or for another installation give
    // invalid_response, while credentials or a bootstrap with unacceptable values give
    // stale_context.
    void refusesReply_data()
    {
        QTest::addColumn<QString>("failure");
        for (const char *const changes : {"{'credentialRevision': '5'}",
                                          "{'installation': {'id': 'other'}}", "{'augury': null}"})
            QTest::newRow(changes)
                << "invalid_response: Zentrix Augury returned an invalid credential response.";
        // The expiry is limited on both sides: 1 is long past and 1e12 is too far ahead. A
        // revision of 1.5 is a number, unlike the text '5' above, but not a whole one.
        for (const char *const changes :
             {"{'augury': {'token': 'zxa_short'}}", "{'augury': {'tokenType': 'Bearer'}}",
              "{'augury': {'audience': 'other'}}", "{'augury': {'expiresAt': 1}}",
              "{'augury': {'expiresAt': 1e12}}", "{'credentialRevision': 1.5}"})
            QTest::newRow(changes) << "stale_context: Invalid Augury credential response.";
        for (const char *const changes : {"{'bootstrap': {'keyThumbprint': 'other'}}",
                                          "{'bootstrap': {'installationId': 'other'}}",
                                          "{'bootstrap': {'chainPosition': null}}"})
            QTest::newRow(changes) << "stale_context: Invalid Augury chain bootstrap.";
    }

    void refusesReply()
    {
        changeReplies(json(QTest::currentDataTag()));
        QTEST(told(client().setupAuguryCredentials()), "failure");
        // A refused reply must leave no state behind.
        QCOMPARE(told(loadAuguryState(client())), "");
    }

    void leavesNoKeyAfterLostRace()
    {
        // Even an empty change stored while the request is under way makes the client's context
        // stale. It must then drop the reply and delete the signing key it had made for it.
        service().intercept(route, [this](Reply &) { m_account->store({}); });
        QCOMPARE(codeOf(client().setupAuguryCredentials()), "stale_context");
        QCOMPARE(m_account->secrets.ids().filter("augury"), {});
    }

    void needsBootstrap()
    {
        changeReplies(json("{'bootstrap': null}"));
        QCOMPARE(codeOf(client().setupAuguryCredentials()), "augury_setup_lost");
        QVERIFY(auguryAvailability(config()) == AuguryAvailability::SetupLost);
        // Clearing the retry time shows that it is not mere pacing which holds the next request
        // back. The lost setup is remembered, so the later call returns ok without asking again
        // and the count stays 1.
        m_account->store({
            {"auguryRetryAt", 0}
        });
        QCOMPARE(told(client().setupAuguryCredentials()), "ok");
        QCOMPARE(requestCount(), 1);
    }

    void takesBootstrapOfSignIn()
    {
        // The account is made anew because the interceptor must be in place before the sign-in.
        // The setup reply below has no bootstrap, so the one kept from the sign-in has to serve.
        m_account.emplace().service.intercept(
            "complete", [this](Reply &reply) { reply.body["augury"] = bootstrap(); });
        changeReplies(json("{'bootstrap': null}"));
        QCOMPARE(told(m_account->signIn()), "ok");
        QCOMPARE(setUp().state.value("chain"), service().installation().chainToken);
    }

    void pacesAttempts()
    {
        setUp();
        service().forgetRequests();
        service().refuse(route, 500, {}, 10);
        // The wait doubles with each failure in a row, from 60 to 1920 seconds; the next step
        // would be 3840 and is cut to 3600. The 10 seconds that the service asks for are shorter
        // and change nothing.
        for (const int wait : {60, 120, 240, 480, 960, 1920, 3600, 3600}) {
            // Lets the next attempt through at once. The number of failures must survive this, or
            // the wait would start at 60 again.
            m_account->store({
                {"auguryRetryAt", 0}
            });
            QCOMPARE(codeOf(renew("1", true)), "unavailable");
            // This second call is turned away with 429 by the client itself, which also tells how
            // long is left.
            const Failure deferred = renew("1", true).error();
            QCOMPARE(deferred.httpStatus, 429);
            QVERIFY(liesAhead(nowSeconds() + deferred.retryAfter, wait));
        }
        // Of the sixteen calls only eight reached the service, and all eight requests are equal: a
        // retry repeats the first request and does not make a new one.
        QCOMPARE(service().requests(route).count(service().requests(route).first()), 8);

        // A wait that the service itself demands may exceed the 3600 seconds above.
        service().refuse(route, 409, "conflict", 7200);
        m_account->store({
            {"auguryRetryAt", 0}
        });
        QCOMPARE(renew("1", true).error().retryAfter, 7200);
        QVERIFY(liesAhead(m_account->stored().state.value("auguryRetryAt"), 7200));
        QVERIFY(!m_account->stored().state.contains("pendingAugury"));
    }

    void renewsForThisAccountOnly()
    {
        const AuguryState augury = setUp();
        QCOMPARE(client().renewAuguryCredentials("other", "0", "1", true).error().httpStatus, 409);
        // While the account is locked, a renewal fails at once with 409.
        if (const auto lock = tryLockAccount(config()))
            QCOMPARE(renew("1", true).error().httpStatus, 409);
        service().revokeInstallation();
        // The first call learns of the revocation from the service and ends the local context, so
        // the second one finds that context already gone.
        QCOMPARE(codeOf(renew("1", true)), "installation_revoked");
        QCOMPARE(codeOf(renew("1", true)), "stale_context");
        QVERIFY(!isAuguryContextCurrent(config(), augury) &&
                !makeAuguryDpopProof(client(), augury, {}));
    }

    void loadsWhateverWasSaved()
    {
        AuguryState augury = setUp();
        augury.state["pending"] = "";
        // Measured with an empty pending, so its name and quotes are already counted and each x
        // adds exactly one byte. The largest JSON is 2,097,152 - 28 = 2,097,124 bytes; it must be
        // saved and load again, while one byte more is refused when saving.
        const int room = (2 << 20) - 28 - compactJson(augury.state).size();
        augury.state["pending"] = QString(room, 'x');
        QCOMPARE(told(saveAuguryState(client(), augury)), "ok");
        QVERIFY(loadAuguryState(client()).value().state == augury.state);
        augury.state["pending"] = QString(room + 1, 'x');
        QCOMPARE(told(saveAuguryState(client(), augury)), "Augury recovery state is too large.");
    }

    void revocationLeavesNotice()
    {
        AuguryState augury = setUp();
        // A revocation must take effect even when the keyring cannot be reached.
        m_account->secrets.isAvailable = false;
        QCOMPARE(told(invalidateAuguryInstallation(client(), augury, true)), "ok");
        // The first call has ended this context, so there is nothing left to revoke.
        QVERIFY(!invalidateAuguryInstallation(client(), augury, true));
        QVERIFY(auguryAvailability(config()) == AuguryAvailability::Absent);
        // With false the notice is only shown and stays; with true it is taken, so the third call
        // finds none.
        QCOMPARE(takeAuguryNotice(config(), false), auguryNoticeMessage());
        QCOMPARE(takeAuguryNotice(config(), true), auguryNoticeMessage());
        QCOMPARE(takeAuguryNotice(config(), true), "");

        m_account->secrets.isAvailable = true;
        QCOMPARE(m_account->snapshot()["signedIn"], false);
        QVERIFY(!saveAuguryState(client(), augury));
        // The key outlived the revocation because the keyring was away, and is deleted now that it
        // can be reached.
        purgeAugurySecrets(client());
        QVERIFY(!m_account->secrets.ids().contains(augury.keyRef));
    }
};

QTEST_GUILESS_MAIN(AuguryContextTest)
#include "augury_context_test.moc"
