/*
 * Has a client replace rows through the local API while the window is in the middle of something:
 * an open menu, editor, list or dialog, a drag, a half-typed description, or after it has closed.
 * Desk puts up a window with a known document, sends the patch and checks that the document is
 * still sound. The remaining tests follow the discovery record, by which a client finds a window,
 * as the switch for AI tools is turned and windows come and go. A patch names the revision it
 * expects, so an edit it has not seen makes it fail with 409.
 */
#include "app/main_window.h"
#include "automation/api_account.h"
#include "automation/tests/api_bench.h"
#include "engine/kind_params.h"
#include "engine/midi_pipeline.h"
#include "model/pipes/edit_values.h"
#include "testing/api_client.h"
#include "testing/modal_dialog.h"
#include "views/grid/pipeline_view.h"
#include "views/properties/properties_pane.h"

#include <QtWidgets>

namespace {

// The window with a pipe selected, and a client that is about to replace all rows.
struct Desk {
    explicit Desk(const QByteArray &rows = "[]") : rows(rows)
    {
        window.startLocalApi({[] { return false; }, {}});
        window.show();
        reset();
    }

    void reset()
    {
        window.workbench().installDocument(PresetContent(), {});
        addRows(document, {"# Lead", "Input > Transpose > Output"});
        // Row 0 is the comment and row 1 the pipeline, so Transpose is pipe 2 in cell (1, 1). The
        // mapping is the one undo step that the tests find at the start.
        document.mapParameter(2, 74, {.parameter = 1});
        grid.setCurrentIndex(document.index(1, 1));
    }
    void patch(int status = 200)
    {
        // The revision is read just before the call, so a 409 can only come from something that
        // the window commits while it handles the patch.
        const QByteArray body =
            "{'expectedRevision': " + QByteArray::number(apiRevision(document)) +
            ", 'patch': [{'op': 'add', 'path': '/rows', 'value': " + rows + "}]}";
        COMPARE_REPLY(ApiClient().call("apply-preset-patch", jsonText(body)), status, "{}");
    }
    bool isSound()
    {
        return MidiPipeline::check(document.getPipes()) == MidiPipeline::Ok &&
               ApiClient().call("document-snapshot").status == 200;
    }

    const QByteArray rows;
    MainWindow window;
    // These references reach into window and are set in the order of declaration, so they must
    // stay below it.
    PipelineModel &document = window.document();
    PipelineView &grid = *window.findChild<PipelineView *>();
    PropertiesPane &properties = *window.findChild<PropertiesPane *>();
};

void switchAiTools(Desk &at, bool isOn)
{
    answerAndClose([isOn](QWidget &dialog) {
        dialog.findChild<QCheckBox *>()->setChecked(isOn);
        static_cast<QDialog &>(dialog).accept();
    });
    at.window.findChild<QAction *>("actionConfigureAiTools")->trigger();
}

// Chooses an entry of the grid's menu after a patch. False when there are not as many.
bool patchUnderMenu(Desk &at, int entry)
{
    bool hasEntry = false;
    // The menu runs its own event loop inside sendEvent() below, and this fires in there, when the
    // menu is already open.
    QTimer::singleShot(0, [&] {
        auto &menu = dynamic_cast<QMenu &>(*QApplication::activePopupWidget());
        at.patch();
        hasEntry = entry < menu.actions().size();
        // Past the last entry value() gives null, so nothing is chosen and only the patch takes
        // place; the caller learns it from the false result.
        menu.setActiveAction(menu.actions().value(entry));
        QTest::keyClick(&menu, Qt::Key_Return);
        // The first Return may have opened a submenu instead of ending the menu; the second one
        // then chooses in it.
        if (QWidget *const below = QApplication::activePopupWidget(); below && below != &menu)
            QTest::keyClick(below, Qt::Key_Return);
        menu.close();
    });
    // A chosen entry may open a dialog, which would hold up sendEvent() for good; this closes
    // whichever is active.
    QTimer closer;
    closer.callOnTimeout([] {
        if (QWidget *const dialog = QApplication::activeModalWidget())
            dialog->close();
    });
    closer.start(10);
    QContextMenuEvent event(QContextMenuEvent::Keyboard, {});
    QApplication::sendEvent(at.grid.viewport(), &event);
    return hasEntry;
}

void patchUnderEditor(Desk &at, QAbstractItemView &view, const QModelIndex &cell)
{
    QApplication::setActiveWindow(&at.window);
    view.setCurrentIndex(cell);
    view.edit(cell);
    const QPointer<QWidget> editor = view.indexWidget(cell);
    QVERIFY(editor);
    QTest::keyClicks(editor, "7");
    // The entry becomes an undo step, which the client has not seen yet.
    const int steps = at.document.getUndoStack().count();
    at.patch(409);
    QCOMPARE(at.document.getUndoStack().count(), steps + 1);
    at.patch();
}

} // namespace

class LocalApiInWindowTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void followsTheSwitch();
    void isFoundOnceTheOtherWindowHasClosed();
    void survivesPatchAtAnyTime_data();
    void survivesPatchAtAnyTime();
    void keepsTypedDescription();
    void takesNoPatchOnceClosed();
};

void LocalApiInWindowTest::followsTheSwitch()
{
    Desk at;
    const ApiClient client;
    COMPARE_REPLY(client.call("document-snapshot"), 200, "{'selectedItem': [[1, 1]]}");
    for (const bool isOn : {false, true}) {
        switchAiTools(at, isOn);
        QCOMPARE(EditorDiscoveryRecord::load().has_value(), isOn);
        // The client made before the switch was touched stays shut out even when the switch is on
        // again; one made afterwards gets through.
        QVERIFY(client.call("status").status != 200);
    }
    QCOMPARE(ApiClient().call("status").status, 200);
}

void LocalApiInWindowTest::isFoundOnceTheOtherWindowHasClosed()
{
    Desk first;
    const QString owner = EditorDiscoveryRecord::load()->ownerId;
    auto second = std::make_unique<Desk>();
    QVERIFY(apiRevision(first.document) != apiRevision(second->document)); // after the same edits
    switchAiTools(*second, false);
    QTest::qWait(100);
    QVERIFY(!EditorDiscoveryRecord::load()); // The user wants no AI client in any window.
    switchAiTools(first, true);              // as it was
    QCOMPARE(EditorDiscoveryRecord::load()->ownerId, owner);
    switchAiTools(*second, true);
    QVERIFY(EditorDiscoveryRecord::load()->ownerId != owner);
    second.reset();
    QTRY_VERIFY(EditorDiscoveryRecord::load());
    QCOMPARE(EditorDiscoveryRecord::load()->ownerId, owner);

    const Desk third; // which clients find now
    switchAiTools(first, false);
    QTest::qWait(100);
    const bool isAnyFound = EditorDiscoveryRecord::load().has_value();
    // Turned back before the check, because QVERIFY returns at once when it fails and would leave
    // the switch off.
    switchAiTools(first, true);
    QVERIFY(!isAnyFound);
}

void LocalApiInWindowTest::survivesPatchAtAnyTime_data()
{
    QTest::addColumn<QByteArray>("rows");
    QTest::newRow("nothing left") << QByteArray("[]");
    QTest::newRow("other kinds") << QByteArray(
        "[{'rowType': 'pipeline', 'pipes': [{'type': 'Input'}, {'type': 'Output'}]},"
        " {'rowType': 'pipeline', 'pipes': [{'type': 'Clock'}, {'type': 'Sustain'}]}]");
    // Here the old cells hold pipes of the same kinds again, so something left over from before
    // the patch finds a place that looks right, and the number of undo steps has to give it away.
    QTest::newRow("other pipes of the same kinds") << QByteArray(
        "[{'rowType': 'comment', 'comment': 'Bass'}, {'rowType': 'pipeline', 'pipes': ["
        "{'type': 'Input', 'parameters': {'source': 'USB B'}},"
        "{'type': 'Transpose', 'parameters': {'semitones': -12}}, {'type': 'Output'}]}]");
}

void LocalApiInWindowTest::survivesPatchAtAnyTime()
{
    QFETCH(QByteArray, rows);
    Desk at(rows);
    PipeModel &parameters = at.properties.model();
    // What was opened before the patch must not change what the patch has put there.
    const auto next = [&at](int steps = 2) { // the mapping that is there at first, and the patch
        QVERIFY(at.isSound());
        QCOMPARE(at.document.getUndoStack().count(), steps);
        at.reset();
    };
    QTimer messages;
    messages.callOnTimeout([] {
        if (auto *const message = qobject_cast<QMessageBox *>(QApplication::activeModalWidget()))
            message->close();
    });
    messages.start(10);
    for (int entry = 0; patchUnderMenu(at, entry); ++entry)
        next();
    // The call that ended the loop has patched as well, with no entry chosen.
    next();

    patchUnderEditor(at, at.grid, at.document.index(0, 0));
    next(3);
    patchUnderEditor(at, at.properties.view(), parameters.index(1, 1));
    next(3);

    at.grid.setCurrentIndex(at.document.index(1, 0));
    at.properties.view().edit(parameters.indexOfParam(io_param::port).siblingAtColumn(1));
    QTRY_VERIFY(QApplication::activePopupWidget());
    at.patch();
    // The patch may have closed the list. If not, choosing from it must add no undo step, so
    // next() still expects two.
    if (QWidget *const ports = QApplication::activePopupWidget()) {
        QTest::keyClick(ports->focusWidget(), Qt::Key_Down);
        QTest::keyClick(ports->focusWidget(), Qt::Key_Return);
    }
    next();

    answerAndClose([&at](QWidget &dialog) {
        at.patch();
        static_cast<QDialog &>(dialog).accept();
    });
    parameters.startMapping(parameters.index(1, 0), property::AddMapping);
    next();

    const std::unique_ptr<QMimeData> dragged(at.document.mimeData({at.document.index(1, 1)}));
    at.patch();
    at.document.dropMimeData(dragged.get(), Qt::MoveAction, -1, -1, at.document.index(0, 1));
    // A drop may change the new rows, so the undo steps are not counted here.
    QVERIFY(at.isSound());
}

void LocalApiInWindowTest::keepsTypedDescription()
{
    Desk at;
    const auto describe = [&at](int status) {
        const QByteArray body =
            "{'expectedRevision': " + QByteArray::number(apiRevision(at.document)) +
            ", 'patch': [{'op': 'replace', 'path': '/description', 'value': 'By the client'}]}";
        COMPARE_REPLY(ApiClient().call("apply-preset-patch", jsonText(body)), status, "{}");
    };
    QApplication::setActiveWindow(&at.window);
    at.window.findChild<QToolButton *>("editDescription")->click();
    QTest::keyClicks(at.window.findChild<QPlainTextEdit *>("descriptionEdit"), "Typed");
    QApplication::setActiveWindow(nullptr); // The user goes to the client.
    at.patch();
    QCOMPARE(at.document.getDescription(), QString()); // The rows are another matter.
    // This patch touches the text being typed, so the window commits that first and the revision
    // in the patch is out of date; the repeated one below knows the new revision.
    describe(409);
    QCOMPARE(at.document.getDescription(), QString("Typed"));
    describe(200);
    QCOMPARE(at.document.getDescription(), QString("By the client"));
    at.document.getUndoStack().undo();
    QCOMPARE(at.document.getDescription(), QString("Typed"));
}

// A client may have sent it with the user's click on Discard.
void LocalApiInWindowTest::takesNoPatchOnceClosed()
{
    Desk at;
    answerDialog([](QWidget &question) {
        question.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Discard)->click();
    });
    QVERIFY(at.window.close());
    // Zero is no HTTP status: the call must stay without an answer.
    at.patch(0);
}

QTEST_MAIN(LocalApiInWindowTest)
#include "local_api_in_window_test.moc"
