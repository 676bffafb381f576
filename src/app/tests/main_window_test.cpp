/*
 * Drives a MainWindow as a user would: the tests type into dialogs, trigger actions, send key and
 * drop events, and then check the document, the modified mark and the bytes on disk. A modal
 * dialog blocks the call that opens it, so a test first leaves its reply with answerDialog and
 * only then calls the method that asks. Replies are small functions on the dialog, and operator>>
 * chains them for questions that follow each other. The tests share one temporary folder, so their
 * file names differ from test to test.
 */
#include "app/main_window.h"

#include "app/tests/handwritten_preset.h"
#include "base/editor_window.h"
#include "base/settings.h"
#include "base/zoom.h"
#include "engine/pipe_kind.h"
#include "model/pipes/kind_table.h"
#include "testing/files.h"
#include "testing/full_disk.h"
#include "testing/modal_dialog.h"
#include "testing/probed_events.h"
#include "views/grid/pipeline_view.h"
#include "views/monitor/event_monitor.h"
#include "views/properties/property_roles.h"

#include <QDialogButtonBox>
#include <QDockWidget>
#include <QDropEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QMessageBox>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QTableView>
#include <QTemporaryDir>
#include <QTest>
#include <QToolButton>
#include <QTreeView>

namespace {

// A window with an unsaved pipeline in it.
struct EditedWindow : MainWindow {
    // Tests rely on this start: one pipeline, one undo step and a window that counts as modified,
    // so that opening, closing or replacing the document raises the question about unsaved
    // changes.
    EditedWindow() { addPipeline(); }

    // The last row of the model lies past the pipelines of the table, so each call starts a
    // pipeline instead of adding to one. After the constructor, a second call brings
    // pipelineCount() from 1 to 2.
    void addPipeline()
    {
        const int row = document().rowCount() - 1;
        document().addNewPipe({*pipeFromTypeName("Input"), {}, {}}, document().index(row, 0), true);
    }
    int pipelineCount() { return document().table().getRowCount(); }
};

std::function<void(QWidget &)> press(QDialogButtonBox::StandardButton button)
{
    // Returns a reply instead of clicking, because the dialog doesn't exist yet when a test names
    // its button. The button must be in the dialog, as the result of the lookup is used unchecked.
    return [button](QWidget &dialog) {
        dialog.findChild<QDialogButtonBox *>()->button(button)->click();
    };
}

// Types a name where the window asks for one.
std::function<void(QWidget &)> enterFileName(const QString &name)
{
    return [name](QWidget &dialog) {
        // The object name belongs to Qt's own file dialog. A native dialog has no such child
        // widget, so this works only where Qt draws the dialog itself.
        dialog.findChild<QLineEdit *>("fileNameEdit")->setText(name);
        QTest::keyClick(&dialog, Qt::Key_Return);
    };
}

// Answers one dialog after the other.
std::function<void(QWidget &)> operator>>(const std::function<void(QWidget &)> &first,
                                          const std::function<void(QWidget &)> &next)
{
    // The reply for the next dialog is left only after the first has run, since the first is what
    // makes the next one open. Both functions are captured by value because the arguments are
    // often temporaries. The chain a >> b >> c groups from the left: it runs a, leaves b and then
    // leaves c, so answerDialog has to accept a reply while another one waits.
    return [first, next](QWidget &dialog) {
        first(dialog);
        answerDialog(next);
    };
}

void cancel(QWidget &dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); }

} // namespace

class MainWindowTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase()
    {
        registerEditorValueTypes();
        // Settings outlive the process. The last test triggers actionShowTooltips once and expects
        // tooltips to be off afterwards, which fails if an earlier run has left them off.
        createSettings()->clear();
    }
    void savesAndOpens_data();
    void savesAndOpens();
    void writesTheBytesThatItOpened();
    void fullDiskKeepsTheOldFile_data() { savesAndOpens_data(); }
    void fullDiskKeepsTheOldFile();
    void opensADroppedFile();
    void damagedFileChangesNothing_data();
    void damagedFileChangesNothing();
    void asksBeforeItReplacesAFileThatNobodyTyped();
    void asksBeforeItReplacesWhatSomebodyElseSaved();
    void enterKeepsTheFileThatIsOpenedAgain_data();
    void enterKeepsTheFileThatIsOpenedAgain();
    void editAfterUndoIsUnsaved();
    void closesWhenTheUserAgrees();
    void savesTheValueThatIsBeingTyped();
    void keepsAnEntryOpenWhileAMenuHasTheKeys();
    void keepsTheDescriptionThatIsBeingTyped();
    void tabLeavesOutHiddenPanes();
    void forgetsEventsOfPipesThatGo();
    // Leaves the zoom and the tooltips changed, and nothing sets them back. A test declared after
    // it would start from there, as Qt Test runs the slots in the order of their declaration.
    void remembersSettings();

private:
    QString path(const QString &name) const { return m_folder.filePath(name); }

    // Lives as long as the test object, so files that one test or data row writes are still there
    // for the next. The folder and its content are deleted at the end.
    const QTemporaryDir m_folder;
};

void MainWindowTest::savesAndOpens_data()
{
    QTest::addColumn<QString>("name");
    QTest::newRow("binary") << "one.zxp";
    // The title is compared with the name exactly as typed, so saving may neither change the
    // capitals nor append a suffix of its own.
    QTest::newRow("JSON") << "one.JSON";
}

void MainWindowTest::savesAndOpens()
{
    QFETCH(QString, name);
    EditedWindow window;
    window.document().setDescription("Bass and pad");
    answerDialog(enterFileName(path(name)));
    QVERIFY(window.saveDocument());
    // windowTitle() returns the raw text, in which [*] is Qt's placeholder for the modified mark,
    // whether the mark is shown or not.
    QCOMPARE(window.windowTitle(), name + "[*] - Zentrix Editor");
    QVERIFY(!window.isWindowModified());

    const std::size_t version = window.document().getVersion();
    window.newDocument();
    QCOMPARE(window.pipelineCount(), 0);
    QVERIFY(window.openPreset(path(name)));
    QCOMPARE(window.pipelineCount(), 1);
    QCOMPARE(window.document().getDescription(), QString("Bass and pad"));
    QVERIFY(!window.isWindowModified());
    // Versions must go on rising over a change of document. If they started again, somebody who
    // remembers a version could take the new document for the old one.
    QVERIFY(window.document().getVersion() > version);
}

void MainWindowTest::writesTheBytesThatItOpened()
{
    putFile(path("by-hand.zxp"), handwrittenPreset());
    MainWindow window;
    QVERIFY(window.openPreset(path("by-hand.zxp")));
    // Without this the comparison below would also pass if the save wrote nothing. No reply is
    // waiting, so saving has to reuse the opened path without a question.
    QVERIFY(QFile::remove(path("by-hand.zxp")));
    QVERIFY(window.saveDocument());
    QCOMPARE(fileBytes(path("by-hand.zxp")).toHex(), handwrittenPreset().toHex());
}

void MainWindowTest::fullDiskKeepsTheOldFile()
{
    QFETCH(QString, name);
    const QString file = path("full-" + name);
    putFile(file, "precious");
    EditedWindow window;
    const QStringList messages = chooseFile(file, [&window] {
        // The limit holds only while this object lives, so it covers the save and ends with the
        // lambda, before the file is read back.
        const FullDisk disk(16);
        window.saveDocument();
    });
    // value(0) yields an empty string if no message came, so the check fails instead of reading
    // past the end of the list.
    QVERIFY(messages.value(0).contains("couldn't be saved!"));
    QCOMPARE(fileBytes(file), QByteArray("precious"));
    QVERIFY(window.isWindowModified());
}

void MainWindowTest::opensADroppedFile()
{
    EditedWindow window;
    window.show();
    answerDialog(enterFileName(path("dropped.zxp")));
    QVERIFY(window.saveDocument());

    window.findChild<QToolButton *>("editDescription")->click();
    // Both targets handle drops themselves: the grid takes pipes, and a text edit that is open for
    // typing would insert the address as text. A file has to get past both to the window.
    QWidget *const places[] = {
        window.findChild<PipelineView *>()->viewport(),
        window.findChild<QPlainTextEdit *>("descriptionEdit")->viewport(),
    };
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(path("dropped.zxp"))});
    // Copy and move are both on offer while Shift asks for a move, so the window has to choose the
    // copy by itself.
    const Qt::DropActions offered = Qt::CopyAction | Qt::MoveAction;
    for (QWidget *const place : places) {
        // The window has no unsaved changes in either round, so this asks nothing. It brings the
        // count to 0, so that the 1 below can only come from the drop.
        window.newDocument();
        QDragEnterEvent enter({5, 5}, offered, &data, Qt::LeftButton, Qt::ShiftModifier);
        QApplication::sendEvent(place, &enter);
        QDropEvent drop({5, 5}, offered, &data, Qt::LeftButton, Qt::ShiftModifier);
        QApplication::sendEvent(place, &drop);
        QCOMPARE(drop.dropAction(), Qt::CopyAction); // or the file would be deleted
        // Waits because the file need not be open yet when the drop event returns.
        QTRY_COMPARE(window.pipelineCount(), 1);
    }

    // One window can't show two files, so the drag has to be refused on entry. The text gives the
    // description something it could insert, and it must refuse as well.
    data.setUrls({QUrl("file:///one.zxp"), QUrl("file:///two.zxp")});
    data.setText("/one.zxp /two.zxp");
    for (QWidget *const place : places) {
        QDragEnterEvent enter({5, 5}, Qt::MoveAction, &data, Qt::LeftButton, Qt::ShiftModifier);
        QApplication::sendEvent(place, &enter);
        QVERIFY(!enter.isAccepted());
    }
}

void MainWindowTest::damagedFileChangesNothing_data()
{
    QTest::addColumn<QString>("name");
    QTest::newRow("binary") << "damaged.zxp";
    QTest::newRow("JSON") << "damaged.json";
    QTest::newRow("missing") << "missing.zxp";
}

void MainWindowTest::damagedFileChangesNothing()
{
    QFETCH(QString, name);
    // The text breaks off inside a JSON object, so parsing fails under either suffix. The
    // "missing" row gets no file, so there it is the reading that fails.
    if (!name.startsWith("missing"))
        putFile(path(name), "{\"rows\": 7");
    EditedWindow window;
    const std::size_t version = window.document().getVersion();
    QString message;
    // Takes the text while the message box is open, then closes it. The cast to a reference throws
    // if some other dialog comes up here.
    const auto read = [&message](QWidget &dialog) {
        message = dynamic_cast<QMessageBox &>(dialog).text();
        cancel(dialog);
    };
    answerDialog(press(QDialogButtonBox::Discard) >> read);
    QVERIFY(!window.openPreset(path(name)));
    QVERIFY2(message.contains("couldn't be"), qPrintable(message));
    // The user has already agreed to discard the changes, and still nothing may be lost: the file
    // has to be read completely before the document is touched.
    QCOMPARE(window.pipelineCount(), 1);
    QCOMPARE(window.document().getVersion(), version);
    QVERIFY(window.document().getUndoStack().canUndo());
    QVERIFY(window.isWindowModified());
}

void MainWindowTest::asksBeforeItReplacesAFileThatNobodyTyped()
{
    putFile(path("song.zxp"), "precious");
    EditedWindow window;
    // The typed name lacks the suffix, so the file dialog sees no existing file called "song".
    // Only the window knows that song.zxp would be replaced, and it has to ask itself.
    answerDialog(enterFileName(path("song")) >> press(QDialogButtonBox::No));
    QVERIFY(!window.saveDocumentAs());
    QCOMPARE(fileBytes(path("song.zxp")), QByteArray("precious"));

    answerDialog(enterFileName(path("song")) >> press(QDialogButtonBox::Yes));
    QVERIFY(window.saveDocumentAs());
    QVERIFY(fileBytes(path("song.zxp")) != "precious");
}

void MainWindowTest::asksBeforeItReplacesWhatSomebodyElseSaved()
{
    const QString file = path("shared.json");
    putFile(file, "{\"rows\": [],  \"version\": 1}\n"); // not as the editor writes it
    EditedWindow first;
    MainWindow second;
    // One reply is enough for both windows: the first has its unsaved pipeline, while the second
    // is empty and unmodified and opens the file without a question.
    answerDialog(press(QDialogButtonBox::Discard));
    QVERIFY(first.openPreset(file) && second.openPreset(file));
    first.addPipeline();
    QVERIFY(first.saveDocument());
    const QByteArray saved = fileBytes(file);

    answerDialog(press(QDialogButtonBox::No));
    QVERIFY(!second.saveDocument());
    QCOMPARE(fileBytes(file), saved);

    // The first window saves once more while the question of the second is open. The agreement
    // then refers to content that is no longer in the file, so a second question has to follow.
    // The click comes last because it lets the waiting save go on.
    const auto saveAgainAndAgree = [&first](QWidget &dialog) {
        first.addPipeline();
        first.saveDocument();
        press(QDialogButtonBox::Yes)(dialog);
    };
    answerDialog(saveAgainAndAgree >> press(QDialogButtonBox::Yes));
    QVERIFY(second.saveDocument());
    QVERIFY(fileBytes(file) != saved);
    // No reply is left here. After its own save the window has to know the file again and must not
    // ask.
    QVERIFY(second.saveDocument());
}

void MainWindowTest::enterKeepsTheFileThatIsOpenedAgain_data()
{
    QTest::addColumn<QString>("name");
    QTest::newRow("by its name") << "again.zxp";
    QTest::newRow("by a link") << "link.zxp";
}

// The user wants back what it holds.
void MainWindowTest::enterKeepsTheFileThatIsOpenedAgain()
{
    QFETCH(QString, name);
    EditedWindow window;
    const QString copy = path("copy-of-" + name);
    chooseFile(path("again.zxp"), [&window] { QVERIFY(window.saveDocument()); });
    // In the second data row the link from the first still exists. QFile::link then returns false
    // without replacing it, and the old link leads to the same file.
    QFile::link(path("again.zxp"), path("link.zxp"));
    const QByteArray saved = fileBytes(path("again.zxp"));
    const auto pressEnter = [](QWidget &dialog) { QTest::keyClick(&dialog, Qt::Key_Return); };

    window.addPipeline();
    // The first Enter answers the question about unsaved changes, the second the dialog for a file
    // name that follows it. Cancelling the third dialog has to call off the opening, so both
    // pipelines stay in the window.
    answerDialog(pressEnter >> pressEnter >> cancel);
    QVERIFY(!window.openPreset(path(name)));
    QCOMPARE(window.pipelineCount(), 2);
    answerDialog(pressEnter >> enterFileName(copy));
    QVERIFY(window.openPreset(path(name)));
    QCOMPARE(window.pipelineCount(), 1);
    QCOMPARE(fileBytes(path("again.zxp")), saved);
    // The two pipelines went into the copy, while again.zxp kept its one: the edits are saved, but
    // not over the file that was asked for.
    QVERIFY(window.openPreset(copy));
    QCOMPARE(window.pipelineCount(), 2);
}

void MainWindowTest::editAfterUndoIsUnsaved()
{
    EditedWindow window;
    answerDialog(enterFileName(path("undone.zxp")));
    QVERIFY(window.saveDocument());
    // Saved at undo step 1, back to 0, then a new edit makes step 1 again. The position on the
    // stack equals the saved one, so comparing positions alone would call the document saved.
    window.document().getUndoStack().undo();
    window.addPipeline();
    QVERIFY(window.isWindowModified());
}

void MainWindowTest::closesWhenTheUserAgrees()
{
    EditedWindow window;
    window.show();
    answerDialog(press(QDialogButtonBox::Cancel));
    QVERIFY(!window.close());
    // The document has no file yet, so Save leads to the dialog for a name. Cancelling that has to
    // keep the window open, or the pipeline would be lost.
    answerDialog(press(QDialogButtonBox::Save) >> cancel);
    QVERIFY(!window.close());
    answerDialog(press(QDialogButtonBox::Discard));
    QVERIFY(window.close());
}

void MainWindowTest::savesTheValueThatIsBeingTyped()
{
    EditedWindow window;
    window.show();
    PipelineModel &document = window.document();
    const QModelIndex pipe =
        document.addNewPipe({*pipeFromTypeName("Transpose"), {}, {}}, document.index(0, 1), false);
    const auto semitones = [&document, pipe] {
        return static_cast<int>(
            pipe_get_param(document.getPipeById(document.getPipeIdAt(pipe)), 1));
    };
    answerDialog(enterFileName(path("typed.zxp")));
    QVERIFY(window.saveDocument());

    window.activateWindow();
    // QApplication::focusWidget() is null without an active window, and the keys below are sent to
    // the widget it returns.
    QVERIFY(QTest::qWaitForWindowActive(&window));
    auto *const properties = window.findChild<QTreeView *>("propertiesView");
    properties->setFocus();
    properties->setCurrentIndex(properties->model()->index(1, property::ValueColumn));
    QTest::keyClick(properties, Qt::Key_Return);
    QTest::keyClicks(QApplication::focusWidget(), "7");
    // The editor is still open with the 7 in it, so saving has to take the value over first. It
    // has to become one undo step, which the undo below turns back to 0.
    QVERIFY(window.saveDocument());
    QCOMPARE(semitones(), 7);
    QVERIFY(!window.isWindowModified());
    window.findChild<QAction *>("actionUndo")->trigger();
    QCOMPARE(semitones(), 0);

    // A stepped value has reached the pipe, but is no undo step before its editor closes.
    properties->setCurrentIndex(properties->model()->index(1, property::ValueColumn));
    QTest::keyClick(properties, Qt::Key_Return);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Up);
    // Removing has to close the editor first, which puts the value on the undo stack before the
    // removal. The first undo then brings the pipe back with 1, and the second leads to 0.
    for (const char *const name : {"actionRemove", "actionUndo"})
        window.findChild<QAction *>(name)->trigger();
    QCOMPARE(semitones(), 1);
    window.findChild<QAction *>("actionUndo")->trigger();
    QCOMPARE(semitones(), 0);
}

void MainWindowTest::keepsAnEntryOpenWhileAMenuHasTheKeys()
{
    EditedWindow window;
    window.show();
    QVERIFY(QTest::qWaitForWindowActive(&window));
    PipelineModel &document = window.document();
    document.addComment(document.index(0, 0), "Bass", false);
    // The comment takes row 0 and moves the Input pipe to row 1, where this pipe is the second
    // column. The menu check below counts these two columns to see that Delete has removed
    // nothing.
    document.addNewPipe({*pipeFromTypeName("Transpose"), {}, {}}, document.index(1, 1), false);
    auto *const grid = window.findChild<PipelineView *>();
    auto *const properties = window.findChild<QTreeView *>("propertiesView");
    const auto useMenuBar = [&] {
        // Becomes null if the editor is deleted, so a closed entry shows up as a failed check and
        // not as a dangling pointer.
        const QPointer<QWidget> editor = QApplication::focusWidget();
        window.menuBar()->setFocus(Qt::MenuBarFocusReason);
        QTest::keyClick(window.menuBar(), Qt::Key_Delete);
        QCOMPARE(document.table().getColumnCount(1), 2);
        QVERIFY(editor && editor->isVisible());
        editor->setFocus(Qt::MenuBarFocusReason);
    };
    const QModelIndex value = properties->model()->index(1, property::ValueColumn);
    properties->edit(value);
    useMenuBar();
    window.menuBar()->setFocus(Qt::MenuBarFocusReason);
    auto &menu = *window.findChild<QMenu *>("menu_View");
    menu.popup({});
    menu.setFocus(); // as when a choice closes the menu Notes in it
    menu.hide();
    QVERIFY(properties->indexWidget(value));
    // The editor has no focus to lose at this point, so the move from the menu bar to the grid has
    // to end the entry without a focus event of its own.
    window.menuBar()->setFocus(Qt::MenuBarFocusReason);
    grid->setFocus(); // by a click, say, which ends the entry as ever
    QVERIFY(!properties->indexWidget(value));

    grid->setCurrentIndex(document.index(0, 0));
    grid->edit(document.index(0, 0));
    useMenuBar();
    QCOMPARE(document.table().getComment(0), QString("Bass"));
}

void MainWindowTest::keepsTheDescriptionThatIsBeingTyped()
{
    MainWindow window;
    window.show();
    auto *const edit = window.findChild<QPlainTextEdit *>("descriptionEdit");
    window.findChild<QToolButton *>("editDescription")->click();
    QTest::keyClicks(edit, "Bass");
    QVERIFY(window.isWindowModified());
    answerDialog(enterFileName(path("described.zxp")));
    QVERIFY(window.saveDocument());
    QCOMPARE(window.document().getDescription(), QString("Bass"));

    QTest::keyClicks(edit, "oon");
    answerDialog(press(QDialogButtonBox::Discard));
    // The letters typed since the save are discarded, so they may show up neither in the text
    // field nor as a change of the new document.
    window.newDocument();
    QVERIFY(edit->toPlainText().isEmpty());
    QVERIFY(!window.isWindowModified());
}

// An Enter in the pane of pipes would add one.
void MainWindowTest::tabLeavesOutHiddenPanes()
{
    MainWindow window;
    window.show();
    QVERIFY(QTest::qWaitForWindowActive(&window));
    // The raised pane covers the others in its tab group, and Tab must not reach a pane that
    // nobody sees.
    window.findChild<QDockWidget *>("presetgardenWidget")->raise();
    QApplication::processEvents();
    for (int i = 0; i < 40; ++i) {
        QTest::keyClick(window.focusWidget(), Qt::Key_Tab);
        QVERIFY(
            !window.findChild<QDockWidget *>("pipesWidget")->isAncestorOf(window.focusWidget()));
    }

    window.findChild<QAction *>("actionHelp")->trigger();
    window.findChild<QDockWidget *>("eventMonitorWidget")->raise();
    QApplication::processEvents();
    // Sent to the window handle and not to a widget, so that Qt finds the receiver as it does for
    // a real key.
    QTest::keyClick(window.windowHandle(), Qt::Key_Tab);
    QVERIFY(window.focusWidget()->isVisible());
}

void MainWindowTest::forgetsEventsOfPipesThatGo()
{
    MainWindow window;
    auto &monitor = *window.findChild<EventMonitor *>();
    const QAbstractItemModel &events = *monitor.findChild<QTableView *>()->model();
    for (const auto command : {&MainWindow::newDocument, &MainWindow::deviceDisconnect}) {
        monitor.addEvents(probedEvents("0 in on 60"));
        QTRY_COMPARE(events.rowCount(), 1);
        (window.*command)();
        // Checked without waiting, unlike the arrival above: the rows must be gone when the
        // command returns.
        QCOMPARE(events.rowCount(), 0);
    }
}

void MainWindowTest::remembersSettings()
{
    {
        // The first window has to be gone before the second is made, so that whatever it stores at
        // its end counts too.
        MainWindow window;
        window.setZoom(100);
        for (const char *const step :
             {"actionZoomIn", "actionZoomOut", "actionZoomIn", "actionZoomIn"})
            window.findChild<QAction *>(step)->trigger();
        window.findChild<QAction *>("actionShowTooltips")->trigger();
    }
    const MainWindow window;
    // In, out, in and in are two steps up from 100, which gives 150 percent. Dividing by the
    // screen's dpi and multiplying by 96 takes the resolution out, so the result is 1.5 on any
    // screen.
    QCOMPARE(zoomedScale() / logicalDpi() * 96, 1.5);
    QVERIFY(!showTooltipsEnabled());
}

QTEST_MAIN(MainWindowTest)
#include "main_window_test.moc"
