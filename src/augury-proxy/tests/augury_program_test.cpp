/*
 * Runs the proxy as separate processes and talks to them over standard input and output, one JSON
 * message per line. A Program is either the installed binary or augury_on_loopback, which takes
 * its service, state folder and keys from a User. Programs made from one User share that state, so
 * a test can kill one in the middle of a call and check what the next one makes of the remains.
 * The User's service records the requests and the calls executed, which shows whether a call was
 * lost or ran twice.
 */
#include "augury-proxy/tests/user.h"
#include "product.h"
#include "testing/services/gate.h"
#include "testing/services/private_keyring.h"

#include <QProcess>
#include <QTest>

#include <unistd.h>

namespace {

// An upper bound for a single wait. It is used up only when something fails to arrive.
constexpr int patienceMs = 60000;
// Relative, so the tests must run in the folder that contains bin.
const QString installed = "bin/zentrix-augury";

// A program that speaks in lines. It is killed with the object.
class Program : public QProcess
{
public:
    // start() returns before the program runs. QProcess keeps what is written in the meantime and
    // passes it on later.
    Program(const QString &path, const QStringList &arguments) { start(path, arguments); }

    // Leaving out the third argument is what makes augury_on_loopback turn to the desktop's
    // keyring.
    explicit Program(const User &user, bool withKeyring = false)
        : Program(QCoreApplication::applicationDirPath() + "/augury_on_loopback",
                  QStringList{user.config.auguryMcpUrl, user.config.stateDir} +
                      (withKeyring ? QStringList() : QStringList{user.keyFolder}))
    {}

    ~Program() override
    {
        // Waiting after the kill ensures that a Program created next on the same folders does not
        // overlap with this one.
        kill();
        waitForFinished();
    }

    void say(const std::string &line)
    {
        write((line + '\n').c_str());
        // No event loop is running here, so the bytes leave only when something waits for them.
        waitForBytesWritten();
    }

    std::string nextLine()
    {
        // One read can bring several lines, so the buffer is asked before waiting. After a
        // time-out or the program's end, readLine() returns what is left, perhaps nothing.
        while (!canReadLine() && waitForReadyRead(patienceMs)) {
        }
        return readLine().trimmed().toStdString();
    }

    // Skips notifications. Empty if no response comes.
    QJsonObject nextResponse()
    {
        QJsonObject message;
        // Text that is no JSON object, such as the empty line after a time-out, gives an object
        // without "method", so the loop ends there too.
        do
            message = QJsonDocument::fromJson(nextLine().c_str()).object();
        while (message.contains("method"));
        return message;
    }

    QString nextGist() { return gistOf(QJsonDocument(nextResponse()).toJson().toStdString()); }

    QString call(const QString &text)
    {
        say(toolCall(text));
        return nextGist();
    }

    // Ends the input and gives the exit code, or -1 if the program crashed or is still running
    // when patience runs out.
    int end()
    {
        closeWriteChannel();
        waitForFinished(patienceMs);
        return state() == NotRunning && exitStatus() == NormalExit ? exitCode() : -1;
    }
};

} // namespace

class AuguryProgramTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { LoopbackServer::trustIn(QCoreApplication::applicationDirPath()); }

    void startsAndEnds_data()
    {
        QTest::addColumn<QStringList>("arguments");
        QTest::addColumn<QString>("input");
        QTest::addColumn<QString>("output");
        QTest::addColumn<int>("exitCode");

        // The option counts in any position, here after an unknown one.
        QTest::newRow("version") << QStringList{"-x", "--version"} << ""
                                 << QString(product::version) + '\n'
                                 << 0;
        // Neither spelling is taken for the option, so the program serves its input, finds it
        // empty and ends with 0.
        QTest::newRow("no option") << QStringList{"--Version", "--version=1"} << ""
                                   << "" << 0;
        QTest::newRow("empty line") << QStringList() << "\n"
                                    << "" << 1;
    }

    void startsAndEnds()
    {
        QFETCH(QStringList, arguments);
        QFETCH(QString, input);
        Program program(installed, arguments);
        // Not say(), whose added line break would turn the empty input into an empty line, which
        // ends the program with 1.
        program.write(input.toUtf8());
        QTEST(program.end(), "exitCode");
        QTEST(QString(program.readAll()), "output");
    }

    void makesNoFolderOfAnUnexpandedVariable()
    {
        const QTemporaryDir home;
        // No shell is involved, so the variable keeps its literal text. Taken for a relative path,
        // it would show up as a folder in home, the current folder. The changed folder is also why
        // the program needs its absolute path.
        Program program("env", {"--chdir=" + home.path(), "HOME=" + home.path(),
                                "XDG_DATA_HOME=${XDG_DATA_HOME}",
                                QFileInfo(installed).absoluteFilePath()});
        program.say(toolCall("signed out"));
        // By the time of the response the program has created its folders, so the listing below is
        // not too early.
        QVERIFY(!program.nextResponse().isEmpty());
        QCOMPARE(
            QDir(home.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
            {".local"});
    }

    void survivesClosedOutput()
    {
        int ends[2];
        QCOMPARE(pipe(ends), 0);
        // With no reader left, each write to the other end fails and raises SIGPIPE.
        close(ends[0]);
        // Restores the signal's deadly default, even if the test itself was started with the
        // signal ignored. A program that does nothing about it would die, and end() would give -1
        // instead of 1.
        Program program("env", {"--default-signal=PIPE", "bash", "-c",
                                QString("exec %1 >&%2").arg(installed).arg(ends[1])});
        close(ends[1]);
        program.say("{}");
        QCOMPARE(program.end(), 1);
    }

    void givesEveryCallOfTwoProgramsItsOwnAnswer()
    {
        constexpr int callsEach = 20;
        User user;
        user.signIn();
        Program one(user), other(user);
        for (int count = 0; count < callsEach; ++count) {
            // All calls are written before any answer is read, so the two programs compete for the
            // service with many calls under way.
            one.say(toolCall("one" + QString::number(count)));
            other.say(toolCall("other" + QString::number(count)));
        }
        QSet<QString> answered;
        for (int count = 0; count < 2 * callsEach; ++count) {
            const QJsonValue response = (count % 2 ? one : other).nextResponse();
            // The text of each answer repeats the id of its call, so a mixed-up pair shows here.
            // The set then reveals an id answered twice: 40 answers must give 40 ids.
            QCOMPARE(response["result"]["content"][0]["text"], response["id"]);
            answered << response["id"].toString();
        }
        QCOMPARE(answered.size(), 2 * callsEach);
        QCOMPARE(user.service.executed().size(), 2 * callsEach);
        QCOMPARE(one.end(), 0);
    }

    void recoversFromKill_data()
    {
        QTest::addColumn<int>("stage");
        QTest::addColumn<QString>("log");
        QTest::addColumn<QString>("executed");

        // The log lists the requests as the service noted them, and the last column the calls it
        // ran. In the first two rows the killed call never runs; in the last two it had been
        // admitted and runs despite the kill.
        const auto row = [](const char *name, FakeAugury::Stage stage) -> QTestData & {
            return QTest::newRow(name) << int(stage);
        };
        row("in the challenge", FakeAugury::Challenged) << "challenge recovery call challenge"
                                                        << "next";
        row("before the admission", FakeAugury::Received) << "challenge recovery call replay"
                                                          << "next";
        row("before the head", FakeAugury::Admitted) << "challenge call recovery call"
                                                     << "killed next";
        row("in the answer", FakeAugury::Streaming) << "challenge call call"
                                                    << "killed next";
    }

    // The service gets to the killed program's request only after the next program's.
    void recoversFromKill()
    {
        QFETCH(int, stage);
        QFETCH(QString, log);
        // Declared before the user, so that it outlives the service whose handler refers to it.
        Gate gate;
        User user;
        user.signIn();
        user.service.onNext(FakeAugury::Stage(stage), [&](auto &) {
            gate.pass();
            return false;
        });
        {
            Program killed(user);
            killed.say(toolCall("killed"));
            // The kill at the end of this block must not come before the service has reached the
            // stage.
            QVERIFY(gate.waitForArrivals());
            // Reading a line proves that the answer had begun to reach the program before it is
            // killed.
            if (stage == FakeAugury::Streaming)
                killed.nextLine(); // progress
        }
        QCOMPARE(Program(user).call("next"), "next");
        gate.open();
        QStringList seen;
        // The macro evaluates its expression repeatedly, so the pieces of the log are gathered in
        // seen until they add up to the whole.
        QTRY_COMPARE_WITH_TIMEOUT((seen += user.service.takeLog()).join(' '), log, patienceMs);
        QTEST(user.service.executed().join(' '), "executed");
    }

    void recoversFromKillAtAnyMoment()
    {
        User user;
        user.signIn();
        for (int round = 0; round < 25; ++round) {
            Program program(user);
            const QString name = QString::number(round);
            QCOMPARE(program.call(name), name);
            // These answers are not read. The calls only keep the program busy when it is killed
            // at the end of the round.
            for (const char *const suffix : {"a", "b", "c"})
                program.say(toolCall(name + suffix));
            // The pause grows from 0 to 96 ms, which spreads the kills over the course of the
            // three calls.
            QThread::msleep(round * 4);
        }
        // removeDuplicates() returns how many it removed, so 0 means that no call ran twice.
        QCOMPARE(user.service.executed().removeDuplicates(), 0);
        QVERIFY(!user.service.takeLog().contains("chain_broken"));
    }

    // A program that is killed between making the lock file and writing its name there.
    void takesOverLockWithoutOwner()
    {
        User user;
        user.signIn();
        putFile(user.config.stateDir + "/augury.lock", "");
        QCOMPARE(Program(user).call("a"), "a");
    }

    void cancelsAtServiceAndAtEndOfInput()
    {
        User user;
        user.signIn();
        Program program(user);
        program.say(toolCall("a", "wait"));
        // Waiting for progress makes sure that the call is under way before it is cancelled.
        program.nextLine(); // progress
        program.say(cancelOf("a"));
        QCOMPARE(program.nextGist(), "a");

        program.say(toolCall("b", "wait"));
        program.nextLine();
        QCOMPARE(program.end(), 0);
        // The call cut off by the end of input still gets its answer. QProcess keeps the output
        // readable after the exit.
        QCOMPARE(program.nextGist(), "transport_error");
    }

    void readsDesktopKeyring()
    {
        const PrivateKeyring keyring;
        User user;
        user.secrets = zxaccount::createPlatformSecrets();
        user.signIn();
        QCOMPARE(Program(user, true).call("a"), "a");

        // A program takes its environment at the start, so this affects only the second one, whose
        // answer must then explain the problem.
        qputenv("DBUS_SESSION_BUS_ADDRESS", "disabled:");
        QVERIFY(Program(user, true).call("b").contains("passthrough environment variables"));
    }
};

QTEST_GUILESS_MAIN(AuguryProgramTest)
#include "augury_program_test.moc"
