/*
 * Drives a real main window against a fake preset service and checks what dropping or activating a
 * shared preset does to the preview dialog, the pipeline table and the recorded usage events.
 * init() gives each test cleared settings, a new service and a window with one pipeline, so row 0
 * is there to drop on. A typical test runs finds(), then a drop or activation, then answers(),
 * which closes the dialog and leaves its text in m_shown. These steps are asynchronous inside the
 * window, so the helpers wait for a result and return false on timeout.
 */
#include "app/main_window.h"

#include "base/settings.h"
#include "base/usage.h"
#include "model/pipes/kind_table.h"
#include "sharing/presetgarden_browser.h"
#include "testing/files.h"
#include "testing/modal_dialog.h"
#include "testing/services/fake_presetgarden.h"
#include "views/grid/pipeline_view.h"

#include <QDropEvent>
#include <QListView>
#include <QMimeData>
#include <QTest>
#include <QTextBrowser>

using Model = PresetgardenModel;
using Work = void (*)(MainWindow &window);
// Lets the data table of workGoesOnDuringDownload() carry function pointers, since Qt Test keeps
// column values by metatype.
Q_DECLARE_METATYPE(Work)

namespace {

void addPipeline(MainWindow &window)
{
    PipelineModel &document = window.document();
    // The new pipeline goes above an existing first row, so calling this again moves the old row 0
    // to row 1.
    document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, document.index(0, 0), true);
}

// Straight after init() this takes back addPipeline() and leaves the table empty.
void undo(MainWindow &window) { window.workbench().undoStack().undo(); }
void openOther(MainWindow &window) { window.workbench().installDocument(PresetContent(), {}); }
void takeFromDevice(MainWindow &window) { emit window.workbench().devicePresetTaken(); }

void saveAndClose(MainWindow &window)
{
    // Marked as saved first so that the window has no unsaved work when asked to close. The closed
    // window still lives in m_window, so a test can go on using its model.
    window.workbench().markSaved("/song.zxp");
    window.close();
}

} // namespace

// Qt Test runs init() before and cleanup() after each test, and again for every row of a _data
// slot.
class SharedPresetsInWindowTest : public QObject
{
    Q_OBJECT

    static constexpr int patience = 60'000, timeToOpen = 500; // ms

    // Declared before m_window and so destroyed after it: the service outlives the window that
    // talks to it.
    std::optional<FakePresetgarden> m_service;
    std::optional<MainWindow> m_window;
    // Holds the last values by event name; a repeated event replaces the earlier one.
    QMap<QString, QVariantMap> m_usage;
    QString m_shown; // the title and the text of the last dialog

    Model &model() { return m_window->findChild<PresetgardenBrowser *>()->model(); }
    const MidiPipelineTableModel &table() { return m_window->document().table(); }

    bool isDownloaded(int row) { return model().index(row).data(Model::ROLE_PATCH_EX).isValid(); }

    // True means that the search came to rest, not that it found anything. It relies on the model
    // not idling yet: a second search in the same test could return before its results are in.
    bool finds(const QString &text)
    {
        presetgarden::QueryParams params;
        params.search = text;
        model().setQuery(params);
        m_window->findChild<QDockWidget *>("presetgardenWidget")->raise();
        return QTest::qWaitFor([this] { return model().state() == Model::STATE_IDLING; }, patience);
    }

    // Sends the events straight to the viewport, without a real drag, and takes the first search
    // result. sendEvent() is synchronous, so the mime data only has to live until the loop ends.
    bool dropFirstPresetOn(int row)
    {
        auto *const grid = m_window->findChild<PipelineView *>("pipelineView");
        const QPoint place = grid->visualRect(grid->model()->index(row, 0)).center();
        const std::unique_ptr<QMimeData> data(model().createMimeData(model().index(0)));
        QDragEnterEvent enter(place, Qt::CopyAction, data.get(), Qt::LeftButton, {});
        QDragMoveEvent move(place, Qt::CopyAction, data.get(), Qt::LeftButton, {});
        QDropEvent drop(place, Qt::CopyAction, data.get(), Qt::LeftButton, {});
        for (QEvent *const event : std::initializer_list<QEvent *>{&enter, &move, &drop})
            QApplication::sendEvent(grid->viewport(), event);
        return move.isAccepted() && drop.isAccepted();
    }

    // Waits for the preview or a message.
    bool answers(QDialog::DialogCode answer)
    {
        // The handler is set before the wait, as the dialog opens while qWaitFor() runs the event
        // loop. Only a QDialog may turn up here because of the cast below.
        answerDialog([this, answer](QWidget &dialog) {
            const auto *const description = dialog.findChild<QTextBrowser *>("previewDescription");
            // The preview has a description browser, a message box only its "text" property. The
            // line break keeps m_shown from being empty even if both parts are, so the wait below
            // ends.
            m_shown =
                dialog.windowTitle() + '\n' +
                (description ? description->toPlainText() : dialog.property("text").toString());
            static_cast<QDialog &>(dialog).done(answer);
        });
        // Text left from an earlier dialog would end this wait at once, so clear m_shown before a
        // second call.
        return QTest::qWaitFor([this] { return !m_shown.isEmpty(); }, patience);
    }

private slots:
    void init()
    {
        // Settings outlive a window, so without this the panes of one test would shape the next.
        createSettings()->clear();
        m_shown.clear();
        m_usage.clear();
        // The argument is evaluated first: the service is up before the window gets its origin.
        m_window.emplace(m_service.emplace(FakePresetgarden::Plain).origin());
        setUsageRecorder(
            [this](const QString &name, const auto &values) { m_usage[name] = values; });
        addPipeline(*m_window);
        m_window->show();
        QVERIFY(QTest::qWaitForWindowActive(&*m_window));
    }

    void cleanup() { m_window.reset(); }

    void staysOffLineBehindPalette()
    {
        QCOMPARE(model().state(), Model::STATE_NONE);
        // Takes back the pipeline from init(), so there is no change left that could hold up
        // close().
        m_window->workbench().undoStack().undo();
        QVERIFY(m_window->close());
        m_window.emplace(m_service->origin()); // with the panes as they were left
        m_window->show();
        QVERIFY(QTest::qWaitForWindowActive(&*m_window));
        QCOMPARE(model().state(), Model::STATE_NONE);
    }

    void paletteGetsItsWidthBack()
    {
        auto *const palette = m_window->findChild<QDockWidget *>("pipesWidget");
        const int width = palette->width();
        QVERIFY(finds(""));
        // The sharing pane needs more room and pushes the grid aside: with a palette 200 wide, the
        // grid must start beyond 300. Layout follows later, hence the retrying check.
        QTRY_VERIFY(m_window->findChild<PipelineView *>("pipelineView")->x() > 3 * width / 2);
        palette->raise();
        QTRY_COMPARE(palette->width(), width);
    }

    void insertsDroppedBinaryPresetAboveRow()
    {
        QVERIFY(finds("early editor") && dropFirstPresetOn(0) && answers(QDialog::Accepted));
        QVERIFY(m_shown.startsWith("Insert Octave up") && m_shown.contains("by Otto"));
        // The preset's three pipes take row 0 and the lone Input from init() moves down to row 1.
        QCOMPARE(table().getColumnCount(0), 3);
        QCOMPARE(table().getColumnCount(1), 1);
        const QVariantMap event{
            {"i", 108                                         },
            {"t", "Octave up"                                 },
            {"u", m_service->origin() + QString("/octave-up/")},
            {"d", false                                       },
            {"r", 0                                           },
        };
        // Compares the whole map, so an additional key fails the test as well as a wrong value.
        QCOMPARE(m_usage["pg_patch_imported"], event);
    }

    void appendsActivatedJsonPreset()
    {
        QVERIFY(finds("split"));
        // Activation names no target row, so the preset goes below the one existing pipeline, to
        // row 1.
        emit m_window->findChild<QListView *>("pgview")->activated(model().index(0));
        QVERIFY(answers(QDialog::Accepted));
        QVERIFY(m_shown.startsWith("Append Split keyboard"));
        QVERIFY(table().getComment(1).startsWith("Left hand"));
        QCOMPARE(m_usage["pg_patch_shown"]["d"], true);
    }

    void showsTextsOfServiceAsTheyAre()
    {
        QByteArray record = fileBytes(FakePresetgarden::snapshotFolder() + "/107.json");
        // Points the links of the stored record at the fake service, so that the download goes
        // there too.
        record.replace("https://presetgarden.example", m_service->origin());
        // The escaped tag must show up as text instead of a ruler, and "%1" must survive any
        // filling in of placeholders.
        m_service->answer("/patches/107", {200, record.replace("<b>", "&lt;hr&gt;%1")});
        QVERIFY(finds("split") && dropFirstPresetOn(0) && answers(QDialog::Rejected));
        QVERIFY(m_shown.contains("into <hr>%1MIDI A"));
        QCOMPARE(table().getRowCount(), 1);
        QVERIFY(m_usage.contains("pg_patch_shown") && !m_usage.contains("pg_patch_imported"));
    }

    void workGoesOnDuringDownload_data()
    {
        QTest::addColumn<Work>("work");
        QTest::addColumn<QString>("preview"); // how its title starts; empty: none opens
        QTest::addColumn<int>("row");         // where the preset begins
        // The drop was on row 0, which the new pipeline pushes to row 1; the preset has to follow
        // it there.
        QTest::newRow("row moves") << Work(addPipeline) << "Insert" << 1;
        // With its target row gone the preset is appended to an empty table, so it begins at row
        // 0.
        QTest::newRow("row goes") << Work(undo) << "Append" << 0;
        // From here on the drop has lost its document or window, so no preview may open and the
        // row is unused.
        QTest::newRow("other preset") << Work(openOther) << "" << 0;
        QTest::newRow("device's preset") << Work(takeFromDevice) << "" << 0;
        QTest::newRow("window closes") << Work(saveAndClose) << "" << 0;
    }

    void workGoesOnDuringDownload()
    {
        QFETCH(Work, work);
        QFETCH(QString, preview);
        QFETCH(int, row);
        QVERIFY(finds("split"));
        m_service->hold(".json");
        QVERIFY(dropFirstPresetOn(0));
        // The request has arrived but its answer is held back, so the work below surely falls into
        // the download.
        QTRY_VERIFY_WITH_TIMEOUT(!m_service->targets(".json").isEmpty(), patience);
        work(*m_window);
        m_service->behave();
        if (preview.isEmpty()) {
            // The dropped preset's download ends early if nobody waits for it. The next one
            // follows.
            const std::unique_ptr<QMimeData> next(model().createMimeData(model().index(0)));
            QTRY_VERIFY_WITH_TIMEOUT(isDownloaded(0), patience);
            // A dialog that must not open can't be waited for, so it gets some time to appear by
            // mistake.
            QTest::qWait(timeToOpen);
            QVERIFY(!QApplication::activeModalWidget());
            return;
        }
        QVERIFY(answers(QDialog::Accepted));
        QVERIFY2(m_shown.startsWith(preview), qPrintable(m_shown));
        QVERIFY(table().getComment(row).startsWith("Left hand"));
    }

    // In the middle of a drag the preview would get no input.
    void previewsOpenOneByOneWhenUserIsFree()
    {
        QVERIFY(finds("split"));
        QWindow *const window = m_window->windowHandle();
        // The button stays down until the release below, which makes the user look busy while both
        // downloads finish.
        QTest::mousePress(window, Qt::LeftButton, {}, {1, 1});
        QVERIFY(dropFirstPresetOn(0) && dropFirstPresetOn(0));
        QTRY_VERIFY_WITH_TIMEOUT(isDownloaded(0), patience);
        QTest::qWait(timeToOpen);
        QVERIFY(!QApplication::activeModalWidget());

        QTest::mouseRelease(window, Qt::LeftButton, {}, {1, 1});
        QVERIFY(answers(QDialog::Accepted));
        const int rows = table().getRowCount();
        m_shown.clear();
        QVERIFY(answers(QDialog::Accepted));
        // The first preset brought rows - 1 rows to the single one, and the second must bring as
        // many: with two rows each, 1 becomes 3, then 5, and 5 - 3 equals 3 - 1.
        QCOMPARE(table().getRowCount() - rows, rows - 1);
    }

    void tellsOfBadDownload_data()
    {
        QTest::addColumn<int>("status");
        QTest::addColumn<QString>("message");
        QTest::newRow("refused") << 503 << "Error\nDownloading the preset failed with error -6!";
        // The download itself succeeds here, but its HTML body is no preset.
        QTest::newRow("no preset") << 200 << "Error\nPreset couldn't be loaded!";
    }

    void tellsOfBadDownload()
    {
        QFETCH(int, status);
        QFETCH(QString, message);
        m_service->answer(".json", {status, "<h1>Sorry</h1>"});
        QVERIFY(finds("split") && dropFirstPresetOn(1) && answers(QDialog::Accepted));
        QVERIFY2(m_shown.startsWith(message), qPrintable(m_shown));
        QCOMPARE(table().getRowCount(), 1);
    }

    void closesInMiddleOfDownload()
    {
        QVERIFY(finds("split"));
        // Never released, so the request is still open when the window is destroyed.
        m_service->hold(".json");
        emit m_window->findChild<QListView *>("pgview")->activated(model().index(0));
        QTRY_VERIFY_WITH_TIMEOUT(!m_service->targets(".json").isEmpty(), patience);
        m_window.reset(); // would never return if it told of the broken download
    }
};

QTEST_MAIN(SharedPresetsInWindowTest)
#include "shared_presets_in_window_test.moc"
