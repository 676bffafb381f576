/*
 * Tests the encrypted account database on real files in a temporary folder, with the keys held in
 * memory. Each test builds its own Stored, writes through put or an AccountStore and reads back
 * through load, which makes a new AccountStore for each call, so what it returns comes from the
 * file. Raw SQL on the same file damages or ages it between the two. The tests of rival programs
 * fork real processes, and failures are mostly compared by their text.
 */
#include "account/account_store.h"

#include "account/account_database.h"
#include "account/account_guards.h"
#include "account/tests/outcomes.h"
#include "testing/files.h"
#include "testing/full_disk.h"
#include "testing/services/memory_secrets.h"

#include <QTemporaryDir>
#include <QTest>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace zxaccount;

namespace {

// Expected both from a save after an invalidation and from ensureVault with a context that was
// never loaded.
constexpr char stale[] = "Account changed in another process; stale result discarded.";

// The same marker text sits in the main state, the pending login and the logout outbox. These are
// stored in three separate encrypted columns, so a search of the files for the marker covers each
// of them.
const QJsonObject signedIn =
    json("{'generation': '0', 'installation_id': 'i', 'access_token': 'very secret', "
         "'pendingLogin': {'verifier': 'very secret'}, 'logoutOutbox': "
         "[{'requestId': 'r', 'operation': 'revoke_installation', 'credential': 'very secret'}]}");

struct Stored {
    // Neither level of this path exists yet, so the first open has to create the folder, and its
    // mode can be tested.
    Stored() { config.stateDir = folder.filePath("state/account"); }

    // Needs a database to which nothing was saved, because it starts from a default context and a
    // second one would be stale. The returned context holds the new vault and can be used for a
    // later save. A failure ends the program, since QVERIFY cannot leave a function that returns a
    // value.
    AccountContext put(const QJsonObject &state)
    {
        AccountContext context;
        context.state = state;
        if (const Result<> saved = AccountStore(config).ensureVault(context, secrets); !saved)
            qFatal("%s", qPrintable(saved.error()));
        return context;
    }

    Result<AccountContext> load() { return AccountStore(config).load(secrets); }
    // Opens the database anew for each call, which also upgrades an old schema before the
    // statement runs.
    bool run(const QByteArray &sql) const { return openAccountDatabase(config)->execute(sql); }
    QString file(const char *suffix = "") const { return config.stateDir + "/account.db" + suffix; }

    const QTemporaryDir folder;
    Config config;
    MemorySecrets secrets;
};

// How many of the processes, which all start at one moment, say that their work has succeeded.
int succeedingProcesses(int count, const std::function<bool()> &work)
{
    // The pipe is the starting signal, and no byte is ever written to it. Every child blocks in
    // read until the last write end is closed, and then all of them see the end of the file, a
    // read of 0, together.
    int start[2];
    if (pipe(start) != 0)
        return 0;
    for (int i = 0; i < count; ++i) {
        if (char byte; fork() == 0) {
            // Without this the child would hold a write end itself and its read would never end.
            // The _exit below keeps the child from returning into the test, where it would run
            // destructors such as the one that deletes the shared folder.
            close(start[1]);
            _exit(read(start[0], &byte, 1) == 0 && work() ? 0 : 1);
        }
    }
    close(start[0]);
    close(start[1]);
    int successes = 0;
    // wait returns -1 once no child is left. The status is 0 only after a normal exit with code 0,
    // so a crashed child counts as a failure.
    for (int status; wait(&status) > 0;)
        successes += status == 0;
    return successes;
}

// For a missing file the zeroed status gives 0, which equals none of the modes expected here.
int modeOf(const QString &path)
{
    struct stat status = {};
    stat(qPrintable(path), &status);
    return status.st_mode & 0777;
}

} // namespace

class AccountStoreTest : public QObject
{
    Q_OBJECT

private slots:
    void keepsStatePrivate()
    {
        Stored stored;
        QCOMPARE(stored.load()->state, {});
        // SQLite deletes the -wal and -shm files when the last connection closes. This open
        // connection keeps them there for the checks below.
        const auto keepsCompanions = openAccountDatabase(stored.config);
        stored.put(signedIn);
        QCOMPARE(stored.load()->state, signedIn);
        QCOMPARE(modeOf(stored.config.stateDir), 0700);
        for (const char *const suffix : {"", "-wal", "-shm"}) {
            QCOMPARE(modeOf(stored.file(suffix)), 0600);
            // A fresh write may still be only in the write-ahead log, so the database file alone
            // would prove little.
            QVERIFY(!fileBytes(stored.file(suffix)).contains("very secret"));
        }
    }

    // Sealed by Node.js.
    void readsStoredRows()
    {
        Stored stored;
        stored.secrets.write(
            "vault-x", QByteArray::fromHex(
                           "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"));
        // The vault column names the key written above. An UPDATE is enough because opening the
        // database has already given account_context its row.
        QVERIFY(stored.run(
            "UPDATE account_context SET vault='vault-x', encrypted_state="
            "X'05a729976643637748e7c3b712bdc2ea59d2daaa8d042bb67e2a04c47be3532fb097ff';"
            "INSERT INTO pending_operations VALUES('pendingLogin',"
            "X'4301d350182bea4fadee626153e88e35568d1a23068fe2a9fa98546e54a61342aea4c0');"
            "INSERT INTO logout_outbox VALUES('r','revoke_installation',"
            "X'7b8a5b7c19756a382a51c8a9c7e590ce5a441828cb43cb29199968e9c10d66e6bd78d9')"));
        // Rows of the other two tables come back as members of the state: the pending one under
        // its kind, the outbox as an array.
        QCOMPARE(stored.load().value().state,
                 json("{'a': 1, 'pendingLogin': {'b': 2}, 'logoutOutbox': [{'c': 3}]}"));
    }

    // SQLite opens the companion files by name beside the database, so a link in any of the three
    // places could lead its writes to a file elsewhere. The load has to fail and the target has to
    // stay empty.
    void followsNoLink()
    {
        for (const char *const suffix : {"", "-wal", "-shm"}) {
            Stored stored;
            const QString target = stored.folder.filePath("target");
            putFile(target, {});
            QVERIFY(QDir().mkpath(stored.config.stateDir) &&
                    QFile::link(target, stored.file(suffix)));
            QCOMPARE(told(stored.load()), sentence::storageUnavailable);
            QCOMPARE(fileBytes(target), "");
        }
    }

    void upgradesButNeverDowngrades()
    {
        Stored stored;
        stored.put(signedIn);
        QVERIFY(stored.run("DROP TABLE augury_availability; PRAGMA user_version=3"));
        // Nothing asks for an upgrade here. Opening alone must have made the table again, or this
        // SELECT would fail.
        QVERIFY(stored.run("SELECT status FROM augury_availability"));
        QCOMPARE(stored.load()->state, signedIn);
        // The statement succeeds because the version is checked on opening, before it changes. The
        // load after it is the first to meet version 5.
        QVERIFY(stored.run("PRAGMA user_version=5"));
        QCOMPARE(told(stored.load()), "Account database belongs to a newer Editor. Please update.");
    }

    void eightProgramsOpenFreshFile()
    {
        // Only the first open creates the file and its tables, so each round needs a new folder. A
        // race shows itself only now and then, hence ten rounds.
        for (int round = 0; round < 10; ++round) {
            Stored stored;
            QCOMPARE(succeedingProcesses(8, [&] { return stored.load().has_value(); }), 8);
            QCOMPARE(told(stored.load()), "ok");
        }
    }

    void twoProgramsLoseNoWrite()
    {
        Stored stored;
        stored.put({});
        // A save is refused when the other process has saved since the load. It then adds 0 to
        // written, and the loop loads the newer count and tries again. Two processes with 25
        // accepted saves each must reach 50, and one overwritten save would leave less.
        const auto countTo25 = [&] {
            for (int written = 0; written < 25;) {
                AccountContext context = stored.load().value();
                context.state["count"] = stateNumber(context, "count") + 1;
                written += AccountStore(stored.config).save(context, stored.secrets).has_value();
            }
            return true;
        };
        QCOMPARE(succeedingProcesses(2, countTo25), 2);
        QCOMPARE(stateNumber(*stored.load(), "count"), 50);
    }

    void invalidationEndsEarlierWork()
    {
        Stored stored;
        AccountContext context = stored.put(signedIn);
        AccountStore store(stored.config);
        // The stored generation is 0, so a request to end generation 7 is refused and the account
        // stays signed in.
        QCOMPARE(told(store.invalidateContext(7)), "Could not invalidate account state.");
        QVERIFY(isSignedIn(*stored.load()));

        QCOMPARE(told(store.invalidateContext(0)), "ok");
        // The context still belongs to generation 0, while the invalidation has moved the database
        // on to 1.
        QCOMPARE(told(store.save(context, stored.secrets)), stale);
        QVERIFY(!isSignedIn(*stored.load()));
        // The generation has to be readable without the key, even while the keyring cannot be
        // reached.
        stored.secrets.isAvailable = false;
        QCOMPARE(store.readGeneration()->generation, 1);
    }

    void failedSaveLeavesNothing()
    {
        Stored stored;
        AccountContext late, context = stored.put(signedIn);
        AccountStore store(stored.config);
        // This context is like that of a second program which began before put had saved. Its
        // refused attempt must not leave a new key behind, so the only id is that of the first
        // vault.
        QCOMPARE(told(store.ensureVault(late, stored.secrets)), stale);
        QCOMPARE(stored.secrets.ids(), QStringList{context.vault});
        // The entry lacks its requestId and credential. The refusal must undo the whole save, and
        // the old state is still there afterwards.
        context.state = json("{'logoutOutbox': [{'operation': 'revoke_installation'}]}");
        QCOMPARE(told(store.save(context, stored.secrets)), "Invalid logout operation.");
        QCOMPARE(stored.load()->state, signedIn);
    }

    void resetsOnlyWhatIsLost_data()
    {
        QTest::addColumn<QByteArray>("damage"); // none: the key is lost
        QTest::addColumn<QString>("failure");
        QTest::addColumn<QString>("membersLeft");
        // The encrypted bytes stay as they are. The other kind they are filed under must be enough
        // to make them unreadable.
        const QByteArray moveRow = "UPDATE pending_operations SET kind='pendingAuth';";
        QTest::newRow("key") << QByteArray() << "To sync your account"
                             << "";
        QTest::newRow("state") << QByteArray("UPDATE account_context SET encrypted_state=X'00'")
                               << "Account secrets cannot be unlocked."
                               << "";
        // The main state can still be unlocked, so pendingLogin alone is given up and the four
        // other members stay.
        QTest::newRow("pending row") << moveRow << "Pending account operation cannot"
                                     << "access_token generation installation_id logoutOutbox";
        // The state still says generation 0 while its row now says 1, so the account counts as
        // signed out and nothing is worth keeping.
        QTest::newRow("pending row, signed out")
            << moveRow + "UPDATE account_context SET generation=1"
            << "Pending account operation cannot"
            << "";
    }

    void resetsOnlyWhatIsLost()
    {
        QFETCH(QByteArray, damage);
        QFETCH(QString, failure);
        Stored stored;
        const QString vault = stored.put(signedIn).vault;
        // A keyring that cannot be reached is no proof of a lost key. loadOrReset must fail here
        // and change nothing.
        stored.secrets.isAvailable = false;
        QCOMPARE(told(AccountStore(stored.config).loadOrReset(stored.secrets)),
                 sentence::keyringUnavailable);
        stored.secrets.isAvailable = true;
        QCOMPARE(stored.load()->state, signedIn);

        QVERIFY(damage.isEmpty() ? stored.secrets.remove(vault).has_value() : stored.run(damage));
        // The failure column holds only the start of the message.
        QCOMPARE(told(stored.load()).left(failure.size()), failure);
        const AccountContext left = AccountStore(stored.config).loadOrReset(stored.secrets).value();
        QTEST(left.state.keys().join(' '), "membersLeft");
        // The key goes when the whole state was reset and stays when a part was saved.
        QCOMPARE(stored.secrets.ids().isEmpty(), left.state.isEmpty());
        // The reset must be in the database too, under the revision that was returned.
        QCOMPARE(stored.load().value().revision, left.revision);
    }

    void waitsForNoLockOnFullDisk()
    {
        Stored stored;
        stored.put(signedIn);
        // The disk is full only until the lambda returns. If that error were taken for a lock held
        // by someone else, the call would wait for an hour instead of failing at once.
        const auto tryOnFullDisk = [&] {
            const FullDisk full(0);
            return waitForLock(stored.config, auguryLock, std::chrono::hours(1));
        };
        QVERIFY(!tryOnFullDisk());
        QVERIFY(waitForLock(stored.config, auguryLock, {}));
    }
};

QTEST_GUILESS_MAIN(AccountStoreTest)
#include "account_store_test.moc"
