/*
 * Tests how the configurator's JSON reports are parsed, and how that program is found and run. The
 * parsing tests feed in literal reports; the last test puts a shell script in the place of an
 * AppImage and lets loadManualInstructionsBlocking start it. That test changes APPIMAGE, APPDIR
 * and the folders step by step, so its checks hold only in their order.
 */
#include "mcp-common/configurator.h"

#include "testing/files.h"

#include <QTemporaryDir>
#include <QTest>

namespace {

// The texts here have ' for ".
QByteArray json(QString text) { return text.replace('\'', '"').toUtf8(); }

} // namespace

class ConfiguratorTest : public QObject
{
    Q_OBJECT

private slots:
    void takesWellFormedTools_data()
    {
        // The name of a row is also its data: the test puts it into the entry of the report, so
        // the column need only say whether that entry is taken.
        QTest::addColumn<bool>("taken");
        QTest::newRow("'id':'a'") << true;
        QTest::newRow("'id':''") << false;
        // The limit counts bytes of UTF-8, not characters: ten € of 3 bytes and "ab" make 32 and
        // pass, while the eleven € below are fewer characters but 33 bytes.
        QTest::newRow("'id':'€€€€€€€€€€ab'") << true;
        QTest::newRow("'id':'€€€€€€€€€€€'") << false;
        QTest::newRow("'id':'a','restart_to_apply':null") << true;
        QTest::newRow("'id':'a','restart_to_apply':'yes'") << false;
        QTest::newRow("'id':'a','config_paths':['p',1]") << false;
        QTest::newRow("'id':'a','website':1") << false;
    }
    void takesWellFormedTools()
    {
        QFETCH(bool, taken);
        const QString report = "{'tools':[{%1,'name':'A','status':'outdated'}]}";
        const auto reply = parseToolsReply(json(report.arg(QTest::currentDataTag())), "status");
        QCOMPARE(reply.value().tools.size(), int(taken));
        QCOMPARE(reply->ignoredCount, int(!taken));
    }

    void sortsTheFirstTwentyEntries()
    {
        // With the 23 names from w down to a, the list has 25 entries. The first twenty end at f,
        // so five are cut off; the bare 5 and the failed entry bring the ignored to 7. The shared
        // id "i" does not matter.
        QString tools = "5, {'id':'e','name':'%2','mcp_state':'error','error':'why'}";
        for (char name = 'w'; name >= 'a'; --name)
            tools += QString(",{'id':'i','name':'%1','mcp_state':'configured'}").arg(name);
        const QByteArray report = json("{'tools':[" + tools + "]}");
        const auto reply = parseToolsReply(report, checkStateKey).value();
        QCOMPARE(reply.ignoredCount, 7);
        // The name "%2" must come through unchanged; filling in a message's placeholders one after
        // another would replace it with the error text.
        QCOMPARE(reply.failures, {"%2 cannot be linked or unlinked: why"});
        QCOMPARE(reply.tools.first().name + reply.tools.last().name, "fw");
        QCOMPARE(parseToolsReply(report, changeStateKey).value().ignoredCount, 25);
    }

    void refusesOtherReports()
    {
        QVERIFY(parseToolsReply("[]", checkStateKey).error().contains("returned invalid JSON: "));
        QVERIFY(
            parseToolsReply(json("{'tools':{}}"), checkStateKey).error().contains("tools array"));
        // An accepted report gives an empty text, so it fails the checks below instead of passing
        // unseen.
        const auto refusal = [](const char *report) {
            const auto reply = parseManualReply(json(report));
            return reply ? QString() : reply.error();
        };
        QVERIFY(refusal("{'zentrix_mcp':['']}").contains("valid zentrix_mcp command"));
        QVERIFY(refusal("{'zentrix_mcp':'m','zentrix_augury_mcp':['a',1]}")
                    .contains("valid zentrix_augury_mcp command"));
        QVERIFY(refusal("{'zentrix_mcp':'m','zentrix_augury_mcp':'a'}").contains("incomplete"));
    }

    void runsThroughAnAppImage()
    {
        const QTemporaryDir folder;
        const QString image = folder.filePath("Zentrix.AppImage");
        qputenv("APPIMAGE", image.toUtf8());
        qunsetenv("APPDIR");
        // No file exists at the image's path yet, so the arguments stay as they are. Once load has
        // put a program there, they get "--mcp-config --" in front.
        QCOMPARE(configuratorArguments({"check"}), QStringList{"check"});

        const auto load = [&image](const QByteArray &script, int limitMs = 30'000) {
            putFile(image, "#!/bin/sh\n" + script);
            QFile::setPermissions(image, QFile::permissions(image) | QFile::ExeOwner);
            return loadManualInstructionsBlocking(limitMs);
        };
        // The END mark is unquoted, so the shell replaces $* and the reply's help shows the
        // arguments that the script was given.
        const auto reply = load(json("cat <<END\n{'help':'$*','zentrix_mcp':['m','-a','-b'],"
                                     "'zentrix_augury_mcp':'a'}\nEND\n"));
        QCOMPARE(reply.value().help, "--mcp-config -- manual");
        QCOMPARE(reply->mcpArguments, (QStringList{"-a", "-b"}));
        QCOMPARE(load("echo out; echo ' why ' >&2; exit 1").error(), "why");
        // With nothing on the error stream, the message falls back to the normal output.
        QCOMPARE(load("echo out; kill -9 $$").error(), "out");
        QVERIFY(!load("exec sleep 600", 200));

        const QString mount = folder.filePath("mount");
        qputenv("APPDIR", mount.toUtf8()); // of a terminal that has ended
        QVERIFY(findConfigurator() != image);
        QDir().mkdir(mount);
        QVERIFY(findConfigurator() != image);
        QCOMPARE(configuratorArguments({"check"}), QStringList{"check"});
        // The empty folder has to go first, because a link cannot be made under a name in use.
        // APPDIR then leads to the folder of this test program, and only now does the image count
        // as its own.
        QDir().rmdir(mount);
        QFile::link(QCoreApplication::applicationDirPath(), mount);
        QCOMPARE(findConfigurator(), image);
    }
};

QTEST_GUILESS_MAIN(ConfiguratorTest)
#include "configurator_test.moc"
