/*
 * Loads a recorded snapshot into the model and checks that the model then answers from it, and
 * which error a damaged snapshot gives. The intact cases read the fixture folder directly. The
 * damaged ones write a changed manifest to a temporary folder and leave the fixture as it is.
 */
#include "sharing/presetgarden_snapshot_source.h"

#include "sharing/presentation.h"
#include "sharing/presetgarden_model.h"
#include "testing/files.h"
#include "testing/services/fake_presetgarden.h"

#include <QTemporaryDir>
#include <QTest>

using Model = PresetgardenModel;
using PresetgardenSnapshotSource::load;

class SnapshotSourceTest : public QObject
{
    Q_OBJECT

    const QString m_fixture = FakePresetgarden::snapshotFolder();

private slots:
    // Qt Test calls this before each test and each row, so the test that removes the property
    // doesn't disturb the others.
    void init() { qApp->setProperty("editorUiTestMode", true); }

    void needsSceneMode()
    {
        // An invalid QVariant removes a dynamic property.
        qApp->setProperty("editorUiTestMode", {});
        Model model({});
        QCOMPARE(load(model, m_fixture).error(), "Snapshot loading requires UI test mode.");
    }

    void answersWithoutNetwork()
    {
        Model model({});
        QVERIFY(load(model, m_fixture));
        model.initialize({});
        model.search({});
        model.fetchMore();
        // Searching and fetching more must not change the 8 rows, even though the total says that
        // there are 42 items.
        QCOMPARE(model.rowCount(), 8);
        QCOMPARE(model.data({}, Model::ROLE_TOTAL_ITEMS), 42u);
        const auto patch = model.index(0).data(Model::ROLE_PATCH).value<presetgarden::Patch>();
        QCOMPARE(modifiedText(patch), "2 days ago");

        QByteArray file;
        connect(&model, &Model::fileDownloaded, [&](auto, auto download) { file = download.data; });
        model.downloadPatch(model.index(7));
        // No event loop runs after the request, so the signal has to come before downloadPatch()
        // returns.
        QCOMPARE(file, fileBytes(m_fixture + "/octave_up.zxp"));
    }

    void tellsWhatIsWrong_data()
    {
        QTest::addColumn<QString>("before");
        QTest::addColumn<QString>("after");
        QTest::addColumn<QString>("error");
        QTest::addColumn<int>("rows");
        const char manifest[] = "Invalid Presetgarden snapshot manifest/page.";
        QTest::newRow("version") << ": 1,"
                                 << ": 2," << manifest << 0;
        QTest::newRow("time") << "2024-06"
                              << "June" << manifest << 0;
        QTest::newRow("sizes") << "["
                               << "[{}," << manifest << 0;
        // Loading stops at the first bad patch and keeps the rows before it. Patch 103 is the
        // third, so 2 rows stay; 102 is the second, so 1 stays.
        QTest::newRow("id") << ": 103"
                            << ": 9"
                            << "Snapshot patch is missing from its API page." << 2;
        QTest::newRow("detail") << "102.json"
                                << "102.png"
                                << "Invalid snapshot patch fields." << 1;
        QTest::newRow("artwork") << "102.png"
                                 << "102.json"
                                 << "Invalid snapshot artwork/preset." << 1;
        QTest::newRow("file") << "octave_up"
                              << "gone"
                              << "Cannot read snapshot asset: " + m_fixture + "/gone.zxp" << 7;
    }

    void tellsWhatIsWrong()
    {
        QFETCH(QString, before);
        QFETCH(QString, after);
        QString manifest = fileBytes(m_fixture + "/snapshot.json");
        // This replaces all occurrences, so a short text like "[" changes each list. It comes
        // before the paths are added, or it could change the fixture's path too.
        manifest.replace(before, after);
        // The manifest moves to another folder but the files it names don't, so their paths are
        // made absolute.
        for (const QString key : {"detail", "artwork", "preset"})
            manifest.replace(key + "\": \"", key + "\": \"" + m_fixture + '/');
        const QTemporaryDir folder;
        putFile(folder.filePath("snapshot.json"), manifest.toUtf8());
        putFile(folder.filePath("page.json"), fileBytes(m_fixture + "/page.json"));

        Model model({});
        const Result<> loaded = load(model, folder.path());
        QTEST(loaded ? QString() : loaded.error(), "error");
        QTEST(model.rowCount(), "rows");
    }
};

QTEST_MAIN(SnapshotSourceTest)
#include "snapshot_source_test.moc"
