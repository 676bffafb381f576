/*
 * Starts the built editor as a separate process and judges it by its exit status, its standard
 * error and the files it leaves. The tests that render go through configuration(), which writes a
 * JSON file beside the preset from initTestCase(), and then read the pictures and report.json
 * under pictures/. All tests share one temporary folder, so a run may find what earlier runs have
 * left there. The status tells failures apart: 2 for wrong arguments, 1 for an unknown scene or a
 * report that cannot be written.
 */
#include "app/tests/handwritten_preset.h"
#include "testing/files.h"

#include <QDir>
#include <QImage>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTest>

namespace {

struct Ended {
    int status;
    QString errors;
};

// A status of -1 covers whatever is no ordinary exit: a program that does not start, one that
// crashes, and one still running after 120 seconds, which the destructor of QProcess then kills.
// In the first and last case errors holds Qt's own text instead of the program's.
Ended runEditor(const QStringList &arguments)
{
    QProcess editor;
    editor.start(QCoreApplication::applicationDirPath() + "/../bin/zentrix-editor", arguments);
    if (!editor.waitForFinished(120'000))
        return {-1, editor.errorString()};
    return {editor.exitStatus() == QProcess::NormalExit ? editor.exitCode() : -1,
            editor.readAllStandardError()};
}

} // namespace

// Starts the program itself.
class EditorProgramTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { putFile(m_folder.filePath("by-hand.zxp"), handwrittenPreset()); }
    void refusesWrongArguments_data();
    void refusesWrongArguments();
    void opensAPresetAndRendersScenes();
    void rendersSharedPresets();
    void rendersTheAccount_data();
    void rendersTheAccount();
    void refusesUnknownScenes();
    void tellsWhenTheReportIsNotWritten();

private:
    QString configuration(const QString &scene) const;

    const QTemporaryDir m_folder;
};

void EditorProgramTest::refusesWrongArguments_data()
{
    QTest::addColumn<QStringList>("arguments");
    QTest::addColumn<QString>("error");
    QTest::newRow("no scenes") << QStringList{"--ui-test-config"}
                               << "--ui-test-config requires a file.\n";
    QTest::newRow("no database") << QStringList{"--nrpndb", "/nowhere.db"}
                                 << "Cannot load parameter database /nowhere.db: ";
}

void EditorProgramTest::refusesWrongArguments()
{
    QFETCH(QStringList, arguments);
    QFETCH(QString, error);
    const Ended ended = runEditor(arguments);
    QCOMPARE(ended.status, 2);
    // The database row ends at the colon, so the reason that follows the path is left open.
    QVERIFY2(ended.errors.startsWith(error), qPrintable(ended.errors));
}

QString EditorProgramTest::configuration(const QString &scene) const
{
    // From the second call on the link is already there and this fails, which changes nothing.
    QFile::link(ZX_FIXTURES "/presetgarden", m_folder.filePath("presetgarden"));
    // Relative names are expected to count from the folder of this file, not from the working
    // directory, which the program inherits from the test.
    const QJsonObject json{
        {"fixtureRoot",  "."              },
        {"outputFolder", "pictures"       },
        {"scenes",       QJsonArray{scene}},
        {"preset",       "by-hand.zxp"    },
        {"width",        900              },
    };
    QFile file(m_folder.filePath(scene + ".json"));
    file.open(QIODevice::WriteOnly);
    file.write(QJsonDocument(json).toJson());
    return file.fileName();
}

void EditorProgramTest::opensAPresetAndRendersScenes()
{
    const QDir settings = QStandardPaths::writableLocation(QStandardPaths::ConfigLocation);
    const Ended ended = runEditor({"--ui-test-config", configuration("main")});
    QVERIFY2(ended.status == 0, qPrintable(ended.errors));
    QCOMPARE(QImage(m_folder.filePath("pictures/main.png")).size(), QSize(900, 800));
    QVERIFY(QFile::exists(m_folder.filePath("pictures/report.json")));
    QVERIFY(!settings.exists("Vornik"));
}

void EditorProgramTest::rendersSharedPresets()
{
    QList<QImage> pictures;
    for (const QString state : {"loading", "loaded", "more", "error"}) {
        const QString scene = "presetgarden-" + state;
        const Ended ended = runEditor({"--ui-test-config", configuration(scene)});
        QVERIFY2(ended.status == 0, qPrintable(ended.errors));
        const QImage picture(m_folder.filePath("pictures/" + scene + ".png"));
        // A state that is drawn just like an earlier one fails here, for instance "more" showing
        // the same picture as "loaded".
        QVERIFY2(!picture.isNull() && !pictures.contains(picture), qPrintable(scene));
        pictures += picture;
    }
    QVERIFY(fileBytes(m_folder.filePath("pictures/report.json")).contains("capturedAt"));
}

void EditorProgramTest::rendersTheAccount_data()
{
    QTest::addColumn<bool>("showsWindow");
    QTest::addColumn<bool>("offersSignIn");
    QTest::addColumn<QString>("firstEntry");
    QTest::newRow("account-signed-out") << true << true << "&Sign In";
    QTest::newRow("account-signing-in") << false << true << "&Sign In";
    QTest::newRow("account-cancelling") << false << true << "&Sign In";
    QTest::newRow("account-keyring-unavailable") << false << false << "&Sign In";
    QTest::newRow("account-signed-in") << false << false << "Signed in as: Test User";
}

void EditorProgramTest::rendersTheAccount()
{
    const Ended ended = runEditor({"--ui-test-config", configuration(QTest::currentDataTag())});
    QVERIFY2(ended.status == 0, qPrintable(ended.errors));
    const QDir output = m_folder.filePath("pictures");
    const QJsonValue scene =
        QJsonDocument::fromJson(fileBytes(output.filePath("report.json")))["scenes"][0];
    const QImage picture(output.filePath(scene["image"].toString()));
    QVERIFY(!picture.isNull());
    // A picture of the full 900 configured pixels stands for the whole window; the scenes without
    // it must have another width.
    QTEST(picture.width() == 900, "showsWindow");
    QTEST(scene["signInVisible"].toBool(), "offersSignIn");
    QTEST(scene["accountMenu"][0].toString(), "firstEntry");
}

void EditorProgramTest::refusesUnknownScenes()
{
    const Ended ended = runEditor({"--ui-test-config", configuration("moon")});
    QCOMPARE(ended.status, 1);
    QVERIFY2(ended.errors.contains("Unknown scene: moon"), qPrintable(ended.errors));
}

void EditorProgramTest::tellsWhenTheReportIsNotWritten()
{
    const QString report = m_folder.filePath("pictures/report.json");
    QVERIFY(QDir(m_folder.path()).mkpath("pictures"));
    // A link cannot be made over an existing file, so a report from an earlier test has to go
    // first. When this test runs alone there is none to remove.
    QFile::remove(report);
    // /dev/full can be opened like other files, but writing to it fails as on a full disk.
    QVERIFY(QFile::link("/dev/full", report));
    const Ended ended = runEditor({"--ui-test-config", configuration("main")});
    QCOMPARE(ended.status, 1);
    QVERIFY2(ended.errors.contains("Cannot write " + report), qPrintable(ended.errors));
}

QTEST_GUILESS_MAIN(EditorProgramTest)
#include "editor_program_test.moc"
