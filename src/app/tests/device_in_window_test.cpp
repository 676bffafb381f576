/*
 * Drives a whole main window against a simulated device and compares what the window shows with
 * what the device plays, stores or was asked. The tests build a Studio, connect it, then act
 * either through the window or, inside device.with(), at the device. What happens at the device
 * reaches the window only after a while, so such results are awaited with the QTRY macros. A modal
 * dialog blocks the call that opens it; its answer is therefore arranged before that call.
 */
#include "app/document_questions.h"
#include "app/main_window.h"
#include "base/editor_window.h"
#include "base/finish_editing.h"
#include "engine/kind_params.h"
#include "engine/kinds/cc_pipes.h"
#include "engine/kinds/clock_pipe.h"
#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/edit_values.h"
#include "testing/attentive_user.h"
#include "testing/modal_dialog.h"
#include "testing/preset_difference.h"
#include "testing/preset_rows.h"
#include "testing/simulator/simulated_device.h"
#include "views/grid/pipeline_view.h"
#include "views/properties/properties_pane.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QSignalSpy>
#include <QStatusBar>
#include <QTableView>
#include <QTemporaryDir>
#include <QTest>
#include <QTreeView>

using Fault = SimulatedDevice::Fault;
using Button = QDialogButtonBox::StandardButton;
// addColumn() and QFETCH pass values through QVariant, which has to know these types.
Q_DECLARE_METATYPE(Button)
Q_DECLARE_METATYPE(Opcode)

namespace {

// Lets a temporary document lay out the rows, then copies its pipes and list heads under the same
// ids. The ids start at 1, since 0 means no pipe. Unused ids are copied too, so pipes that the
// store held before are overwritten.
void fill(HeapPipes &store, const QStringList &rows)
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    addRows(document, rows);
    for (int id = 1; id < MidiPipes::maxSlots; ++id)
        store.setPipe(id, document.getPipes().pipe(id));
    for (int list = 0; list < MidiPipes::listCount; ++list)
        store.setPortHead(list, document.getPipes().getPortHead(list));
}

// The editor with a device on the table that plays its second preset.
struct Studio {
    Studio()
    {
        // The device counts its slots from 0 and the window's messages from 1: stored(1) is
        // "preset 2". It holds 2 pipelines with 5 pipes, slot 0 has 1 pipeline with 2. load()
        // comes last, so that the device plays the slot as it has been filled.
        device.with([](SimulatedMemory &memory) {
            fill(memory.stored(0).store, {"Input > Output"});
            fill(memory.stored(1).store, {"Input > Transpose > Output", "Input > Output"});
            memory.stored(1).name = "Bass and pad";
            memory.stored(1).portNames[2] = "KEYS";
            memory.load(1);
        });
    }

    HeapPipes playedPreset()
    {
        // The lambda returns by value, so the caller gets a copy made inside with(), not a
        // reference to what the device goes on changing.
        return device.with([](SimulatedMemory &memory) { return memory.live().store; });
    }
    // Empty while the device plays what the window shows.
    QString difference() { return ::difference(window.document().content().store, playedPreset()); }
    // Appends a lone Input as a pipeline of its own, which takes preset 2 from 2 pipelines to 3.
    // Tests use it to get unsaved work.
    void addPipeline()
    {
        PipelineModel &document = window.document();
        document.addNewPipe({*pipeFromTypeName("Input"), {}, {}},
                            document.index(document.rowCount() - 1, 0), true);
    }
    void select(int row, int column)
    {
        auto &grid = *window.findChild<PipelineView *>();
        grid.setCurrentIndex(window.document().index(row, column));
    }
    // Inserts into an existing pipeline and selects the place that the document reports. The
    // selection brings the new pipe into the properties pane, where valueCell() looks for its
    // parameters.
    pipe_id_t add(const pipe_t &pipe, int row, int column)
    {
        PipelineModel &document = window.document();
        const QModelIndex place =
            document.addNewPipe({pipe, {}, {}}, document.index(row, column), false);
        select(place.row(), place.column());
        return document.getPipeIdAt(place);
    }
    QTreeView &properties() { return *window.findChild<QTreeView *>("propertiesView"); }
    // Belongs to the pipe that the pane shows at the moment. Select the pipe first, and ask again
    // after another one has been shown.
    QModelIndex valueCell(ParamIndex param)
    {
        const PipeModel &properties = window.findChild<PropertiesPane *>()->model();
        return properties.indexOfParam(param).siblingAtColumn(property::ValueColumn);
    }
    // Once, since it was asked last.
    bool hasSent(const BoxComMessage &request)
    {
        // This takes the requests of every kind, not just the one in question. Two questions about
        // the same stretch of time can't both be answered, and a request that was sent twice
        // counts as a failure.
        const auto requests = device.takeRequests();
        return std::ranges::count(requests, request) == 1;
    }
    void play(midi_event_t event)
    {
        device.with([event](SimulatedMemory &memory) { memory.receive(event); });
    }
    int pipelineCount() { return window.document().table().getRowCount(); }
    QString status() { return window.findChild<QLabel *>("syncStatusText")->text(); }
    bool isPossible(const char *action) { return window.findChild<QAction *>(action)->isEnabled(); }

    // Declared before the window and therefore destroyed after it, so the device still exists
    // while the window is taken down.
    SimulatedDevice device;
    MainWindow window;
};

// At the first input
constexpr midi_event_t controlChange{
    {0x0B, 0xB0, 74, 100}
};

using Command = std::function<void(Studio &)>;

// Clicks the real button, so the dialog goes through its own handling. The box must contain that
// button, as button() returns null otherwise.
void answer(QWidget &dialog, Button button)
{
    dialog.findChild<QDialogButtonBox *>()->button(button)->click();
}

} // namespace

// Outside the unnamed namespace, because the macro specializes a template of Qt's and can't do so
// from within another namespace.
Q_DECLARE_METATYPE(Command)

class DeviceInWindowTest : public QObject
{
    Q_OBJECT

private slots:
    // QTest runs this once, before the first test.
    void initTestCase() { registerEditorValueTypes(); }
    void opensThePresetOfTheOnlyDevice();
    void storesAndLoads();
    void endsNotesForAnotherPreset();
    void followsTheKnobsOfTheDevice();
    void keepsTheNumberTypedForAName();
    void sendsAlsoTheValueThatIsShown();
    void tappedTempoIsUnsaved();
    void nudgeEndsWithItsButton_data();
    void nudgeEndsWithItsButton();
    void followsThePresetSwitchOfTheDevice_data();
    void followsThePresetSwitchOfTheDevice();
    void asksNobodyWhoTypes();
    void editsOfAnOpenDialogStayHere();
    void learnsMappings();
    void watchesTheSelectedPipe();
    void tellsOnceThatTheLinkIsLost_data();
    void tellsOnceThatTheLinkIsLost();
    void opensNoBoxDuringADragOrAText();
    void exportsAndImportsTheWholeDevice();
    void enterStoresOnlyThePresetOfTheDevice();
    void asksAgainWhenTheDeviceGoes();
    void enterKeepsSlotAfterARestart();
    void enterStoresAlsoBeforeAnotherPresetIsLoaded();
    void asksBeforeItReplacesAStoredPreset();
    void keepsClientsWaitingWhileACommandAsks_data();
    void keepsClientsWaitingWhileACommandAsks();
};

void DeviceInWindowTest::opensThePresetOfTheOnlyDevice()
{
    Studio studio;
    QCOMPARE(studio.status(), QString("Not connected."));
    QVERIFY(!studio.isPossible("actionConfigureTheButton"));
    studio.window.deviceConnect();
    QCOMPARE(studio.status(), QString("Zentrix is in sync, active preset 2."));
    QVERIFY(studio.isPossible("actionConfigureTheButton"));
    QVERIFY(!studio.isPossible("actionConnect"));
    QCOMPARE(studio.difference(), QString());
    const PipelineModel &document = studio.window.document();
    QCOMPARE(document.getDescription(), QString("Bass and pad"));
    QCOMPARE(document.getPortName(PresetNames, PortDir::Input, 2), QString("KEYS"));
    QVERIFY(!studio.window.isWindowModified());

    // The edit reaches the device at once, hence no difference. It still counts as unsaved,
    // because the slot keeps the 2 pipelines that it had.
    studio.addPipeline();
    QCOMPARE(studio.pipelineCount(), 3);
    QCOMPARE(studio.difference(), QString());
    QVERIFY(studio.window.isWindowModified());
}

void DeviceInWindowTest::storesAndLoads()
{
    Studio studio;
    studio.window.deviceConnect();
    studio.addPipeline();
    studio.window.document().setDescription("Three");
    QVERIFY(studio.window.deviceStore(4));
    QCOMPARE(studio.window.statusBar()->currentMessage(), "Stored on the device as preset 5.");
    QVERIFY(!studio.window.isWindowModified());

    // Puts the single pipeline of preset 1 into the window, so the 3 pipelines and the name
    // afterwards can only come from slot 4. No question comes up, since storing has left nothing
    // unsaved.
    studio.window.deviceLoad(0);
    QCOMPARE(studio.pipelineCount(), 1);
    QCOMPARE(studio.difference(), QString());
    studio.window.deviceLoad(4);
    QCOMPARE(studio.pipelineCount(), 3);
    QCOMPARE(studio.window.document().getDescription(), QString("Three"));
    QCOMPARE(studio.difference(), QString());
}

// A key may still be held when its preset goes. The pipes that would have passed on its release
// are gone by then, so the note must be ended along with the preset, whether another is loaded or
// a new one begun.
void DeviceInWindowTest::endsNotesForAnotherPreset()
{
    Studio studio;
    studio.window.deviceConnect();
    // Looks at the last event sent and nothing before it: ask before anything else is played, and
    // only after something was sent.
    const auto isEnded = [&studio](int note) {
        return studio.device.with([note](SimulatedMemory &memory) {
            return memory.sentEvents().back() == midi_event_t::noteOff(0, note);
        });
    };
    studio.play(midi_event_t::noteOn(0, 62, 90));
    studio.window.deviceLoad(0);
    QVERIFY(isEnded(62));
    studio.play(midi_event_t::noteOn(0, 60, 90));
    studio.window.findChild<QAction *>("actionNew")->trigger();
    // An empty preset counts 1 here, not 0. Other checks of usedCount() include that one as well.
    QCOMPARE(studio.playedPreset().usedCount(), 1);
    QVERIFY(isEnded(60));
}

void DeviceInWindowTest::followsTheKnobsOfTheDevice()
{
    constexpr ParamIndex semitones = 1;
    Studio studio;
    studio.window.deviceConnect();
    const PipelineModel &document = studio.window.document();
    const QModelIndex transpose = document.index(0, 1);
    studio.select(0, 1);
    studio.device.with([&](SimulatedMemory &memory) {
        memory.turnKnob(document.getPipeIdAt(transpose), semitones, 7);
    });
    // The document is awaited first and the pane last, as each may lag behind the device. The
    // comparison in between shows that the window has taken the value over and not written an old
    // one back.
    QTRY_COMPARE(pipe_get_param(document.getPipeById(document.getPipeIdAt(transpose)), semitones),
                 7u);
    QCOMPARE(studio.difference(), QString());
    const QAbstractItemModel &properties = *studio.properties().model();
    QTRY_COMPARE(properties.index(1, property::ValueColumn).data().toString(), QString("+7"));
}

// The edit is announced before the device has told its new value.
void DeviceInWindowTest::keepsTheNumberTypedForAName()
{
    Studio studio;
    // Typing needs an active window: without the focus, the editor might close or miss its keys.
    studio.window.show();
    QVERIFY(QTest::qWaitForWindowActive(&studio.window));
    studio.window.deviceConnect();
    pipe_t wave = make_cc_pipe(true);
    pipe_set_param(wave, cc_param::msb, 20);
    cc_set_catalog_id(wave, 7);
    const pipe_id_t id = studio.add(wave, 0, 1);

    QTreeView &view = studio.properties();
    const QModelIndex value = studio.valueCell(cc_param::firstValue);
    view.edit(value);
    // Becomes null when the view destroys the editor. That happens later than the key that ends
    // the edit, so the test waits for it before it looks at the result.
    const QPointer<QWidget> editor = view.indexWidget(value);
    QVERIFY(editor);
    QTest::keyClicks(editor, "100");
    QTest::keyClick(editor, Qt::Key_Return);
    QTRY_VERIFY(!editor);
    // Asked through the sync rather than the model, which could show 100 without having passed it
    // on.
    QCOMPARE(studio.window.workbench().sync().fetchPipeParam(id, cc_param::firstValue), 100u);
}

// A slot shows 0 also when the device has sent nothing yet.
void DeviceInWindowTest::sendsAlsoTheValueThatIsShown()
{
    constexpr ParamIndex slot = cc_bank_param::firstValue;
    Studio studio;
    studio.window.show();
    QVERIFY(QTest::qWaitForWindowActive(&studio.window));
    studio.window.deviceConnect();
    const pipe_id_t id = studio.add(*pipeFromTypeName("CC Table"), 0, 1);
    // Two edits of a cell that shows 0. The first is left without typing and must send nothing;
    // the second types the 0 that is already there and must send it. In the check below, *typed is
    // the first character: the terminator for "", which gives false, and the digit '0', a nonzero
    // code, for "0".
    for (const char *const typed : {"", "0"}) {
        studio.properties().edit(studio.valueCell(slot));
        const QPointer<QWidget> editor = studio.properties().indexWidget(studio.valueCell(slot));
        QTest::keyClicks(editor, typed);
        QTest::keyClick(editor, Qt::Key_Tab);
        QTRY_VERIFY(!editor);
        QCOMPARE(studio.hasSent(request::writePipeParam(id, slot, 0)), *typed != 0);
    }
}

// A tempo turned at the device is followed by the window but is no unsaved work. A tempo tapped in
// the window is, both for the window and for what the sync knows of the device.
void DeviceInWindowTest::tappedTempoIsUnsaved()
{
    Studio studio;
    studio.window.deviceConnect();
    const pipe_id_t clock = studio.add(make_bpm_pipe(true), 0, 1);
    // Clears the modified mark that adding the clock has set. Without this the checks below could
    // not tell where a change came from.
    QVERIFY(studio.window.deviceStore(1));
    studio.device.with(
        [clock](SimulatedMemory &memory) { memory.turnKnob(clock, clock_param::bpm, 3000); });
    const QModelIndex tempo = studio.valueCell(clock_param::bpm);
    QTRY_COMPARE(tempo.data().toString(), QString("93.8"));
    QVERIFY(!studio.window.isWindowModified());

    PipeModel &properties = studio.window.findChild<PropertiesPane *>()->model();
    properties.setData(studio.valueCell(clock_param::tapTempo), true);
    QVERIFY(!studio.window.isWindowModified()); // One tap makes no tempo.
    properties.setData(studio.valueCell(clock_param::tapTempo), true);
    QVERIFY(studio.window.isWindowModified());
    QVERIFY(studio.window.workbench().sync().device().modified); // Exit proposes to store it.
}

// Ways in which a held nudge button can come to its end, beyond the plain release. Each command
// runs while the mouse holds nudgeUp of the clock pipe, and after each the device must have been
// sent exactly one write of 0, or the tempo would stay nudged.
void DeviceInWindowTest::nudgeEndsWithItsButton_data()
{
    QTest::addColumn<Command>("end");
    QTest::newRow("released") << Command([](Studio &studio) {
        QTest::mouseRelease(studio.properties().viewport(), Qt::LeftButton);
    });
    // The dialog opens under the pressed mouse, so the view never hears of the release.
    QTest::newRow("a dialog gets the release") << Command([](Studio &studio) {
        answerDialog([](QWidget &dialog) { dialog.close(); });
        studio.window.findChild<QAction *>("actionOpen")->trigger();
    });
    // Takes back the bypass that the test has toggled on the pipe in column 2, which moves the
    // pane away from the clock.
    QTest::newRow("undo shows another pipe") << Command(
        [](Studio &studio) { studio.window.findChild<QAction *>("actionUndo")->trigger(); });
    QTest::newRow("hidden") << Command([](Studio &studio) { studio.window.hide(); });
    QTest::newRow("another pipe") << Command([](Studio &studio) { studio.select(0, 0); });
    // An open popup receives the mouse events, so the release ends up in the menu.
    QTest::newRow("a menu opened by keys") << Command([](Studio &) {
        QMenu menu;
        menu.popup({});
        QTest::mouseRelease(&menu, Qt::LeftButton);
    });
    // The mouse still holds nudgeUp when the space key presses nudgeDown. The first button must be
    // let go, not forgotten.
    QTest::newRow("a key presses another button") << Command([](Studio &studio) {
        studio.properties().setFocus();
        studio.properties().setCurrentIndex(studio.valueCell(clock_param::nudgeDown));
        QTest::keyClick(&studio.properties(), Qt::Key_Space);
    });
    QTest::newRow("the key that held it comes up") << Command([](Studio &studio) {
        const PipeModel &model = studio.window.findChild<PropertiesPane *>()->model();
        studio.properties().setFocus();
        studio.properties().setCurrentIndex(studio.valueCell(clock_param::nudgeUp));
        QTest::keyPress(&studio.properties(), Qt::Key_Space);
        QVERIFY(model.pressedIndex().isValid());
        // Drops what the change from mouse to key has sent. hasSent() accepts a single write of 0,
        // and here it has to be the one for the key.
        studio.device.takeRequests();
        QTest::keyRelease(&studio.properties(), Qt::Key_Space);
        // The end of a key press is not noticed at once, so it is awaited here, before the test
        // looks at the requests.
        QTRY_VERIFY(!model.pressedIndex().isValid());
    });
    // An edit from elsewhere must not end the hold: the button is still pressed after it, and only
    // the release lets go.
    QTest::newRow("released after another's edit") << Command([](Studio &studio) {
        takeOverTyping();
        studio.window.document().setDescription("Theirs");
        QVERIFY(studio.window.findChild<PropertiesPane *>()->model().pressedIndex().isValid());
        QTest::mouseRelease(studio.properties().viewport(), Qt::LeftButton);
    });
}

void DeviceInWindowTest::nudgeEndsWithItsButton()
{
    QFETCH(Command, end);
    Studio studio;
    studio.window.show();
    QVERIFY(QTest::qWaitForWindowActive(&studio.window));
    studio.window.deviceConnect();
    const pipe_id_t clock = studio.add(make_bpm_pipe(true), 0, 1);
    // Gives undo something to take back at another pipe. Otherwise it would remove the clock
    // itself, whose insertion was the last step.
    studio.window.document().toggleBypass(studio.window.document().index(0, 2));
    studio.select(0, 1);
    QTreeView &view = studio.properties();
    const QModelIndex button = studio.valueCell(clock_param::nudgeUp);
    view.scrollTo(button);
    QTest::mousePress(view.viewport(), Qt::LeftButton, {}, view.visualRect(button).center());
    // Also empties the record, so the question after end() sees only what the command has caused.
    QVERIFY(studio.hasSent(request::writePipeParam(clock, clock_param::nudgeUp, 1)));
    end(studio);
    // Stored and not verified on the spot, because a failing QVERIFY returns at once and would
    // skip the release below.
    const bool isEnded = studio.hasSent(request::writePipeParam(clock, clock_param::nudgeUp, 0));
    QTest::mouseRelease(view.viewport(), Qt::LeftButton); // or it counts as held in other tests
    QVERIFY(isEnded);
}

void DeviceInWindowTest::followsThePresetSwitchOfTheDevice_data()
{
    QTest::addColumn<Button>("button"); // to the question about unsaved work
    QTest::addColumn<int>("pipelines");
    QTest::addColumn<QString>("status");
    const QString inStep = "Zentrix is in sync, active preset 1.";
    QTest::newRow("nothing unsaved") << QDialogButtonBox::NoButton << 1 << inStep;
    QTest::newRow("discarded") << QDialogButtonBox::Discard << 1 << inStep;
    // Cancel keeps all 3 pipelines, 2 of the preset and the added one. The window then gives up
    // the link, as it can't be in step with a device that plays something else.
    QTest::newRow("kept") << QDialogButtonBox::Cancel << 3 << "Not connected.";
}

void DeviceInWindowTest::followsThePresetSwitchOfTheDevice()
{
    QFETCH(Button, button);
    QFETCH(int, pipelines);
    QFETCH(QString, status);
    Studio studio;
    studio.window.deviceConnect();
    // With nothing unsaved no question is expected, and so no answer is arranged. Otherwise the
    // answer has to be ready before the switch, since the question opens while the test waits for
    // the status.
    if (button != QDialogButtonBox::NoButton) {
        studio.addPipeline();
        answerDialog([button](QWidget &dialog) { answer(dialog, button); });
    }
    studio.device.with([](SimulatedMemory &memory) { memory.load(0); });
    // Kept for the last check: whatever the answer is, the window must not send its own document
    // over the preset chosen at the device.
    const HeapPipes played = studio.playedPreset();
    QTRY_COMPARE(studio.status(), status);
    QCOMPARE(studio.pipelineCount(), pipelines);
    QCOMPARE(studio.window.isWindowModified(), button == QDialogButtonBox::Cancel);
    QCOMPARE(::difference(studio.playedPreset(), played), QString());
}

// The question about unsaved work would get the keys that are meant for the comment.
void DeviceInWindowTest::asksNobodyWhoTypes()
{
    Studio studio;
    studio.window.deviceConnect();
    studio.window.show();
    QVERIFY(QTest::qWaitForWindowActive(&studio.window));
    PipelineModel &document = studio.window.document();
    for (const char *const comment : {"Lead", "Bass"})
        document.addComment(document.index(0, 0), comment, false);
    studio.select(0, 0);
    auto *const grid = studio.window.findChild<PipelineView *>();
    grid->edit(document.index(0, 0));
    QTest::keyClick(QApplication::focusWidget(), 'P');
    studio.device.with([](SimulatedMemory &memory) { memory.load(0); });
    answerDialog([](QWidget &question) { answer(question, QDialogButtonBox::Cancel); });
    // Events run for 150 ms before each key, 1050 ms in all. That gives the window time to notice
    // the switch, and it must hold its question back. With the 'P' from above the comment reads
    // "Pad 2345".
    for (const char letter : {'a', 'd', ' ', '2', '3', '4', '5'})
        QTest::keyClick(QApplication::focusWidget(), letter, {}, 150);
    const QModelIndex next = document.index(1, 0);
    // Moves from one comment straight to the next. The short gap between the two editors, and the
    // 800 ms before the 'B', must not count as the end of typing.
    QTest::mouseClick(grid->viewport(), Qt::LeftButton, {}, grid->visualRect(next).center());
    grid->edit(next);
    QTest::keyClick(QApplication::focusWidget(), 'B', {}, 800);
    // Still waiting: the question has not been asked. It comes when no more keys follow, and its
    // Cancel ends the link while the "B" typed so far is kept.
    QCOMPARE(studio.status(), QString("Zentrix is connected, but not in sync."));
    QTRY_COMPARE(studio.status(), QString("Not connected."));
    QCOMPARE(document.table().getComment(0), QString("Pad 2345"));
    QCOMPARE(document.table().getComment(1), QString("B"));
}

// While the user names a port, the device leaves the preset that the name is for.
void DeviceInWindowTest::editsOfAnOpenDialogStayHere()
{
    Studio studio;
    studio.window.deviceConnect();
    answerDialog([&studio](QWidget &dialog) {
        studio.device.with([](SimulatedMemory &memory) { memory.load(0); });
        // Runs events inside the open dialog until the window has noticed the switch, so the name
        // is typed when the preset it belongs to is no longer played.
        QTRY_COMPARE(studio.status(), QString("Zentrix is connected, but not in sync."));
        QTest::keyClicks(dialog.focusWidget(), "LEAD");
        // The window tries again just as the dialog has closed, but not yet handed over the name.
        // In a timer's call: the dialog returns before any timer that is due later.
        QTimer::singleShot(1, &dialog, [&dialog] {
            answerDialog([](QWidget &question) { answer(question, QDialogButtonBox::Cancel); });
            // Sleeps without running events. What comes due in these 300 ms is still pending when
            // Return closes the dialog, and processEvents() then runs it in the narrow gap before
            // the name is handed over.
            QTest::qSleep(300);
            QTest::keyClick(&dialog, Qt::Key_Return);
            QCoreApplication::processEvents();
        });
    });
    studio.window.findChild<QAction *>("actionEditPortNames")->trigger();
    QTRY_COMPARE(studio.status(), QString("Not connected."));
    QCOMPARE(studio.window.document().getPortName(PresetNames, PortDir::Input, 0), QString("LEAD"));
    // The name went into the window's document only. The device plays preset 1 by now, whose first
    // port has no name, and it must stay that way.
    QCOMPARE(studio.device.with([](SimulatedMemory &memory) { return memory.live().portNames[0]; }),
             QByteArray());
}

void DeviceInWindowTest::learnsMappings()
{
    Studio studio;
    studio.window.deviceConnect();
    studio.select(0, 1);
    PipeModel &properties = studio.window.findChild<PropertiesPane *>()->model();
    // The control change is played while the dialog waits for one; learning it closes the dialog
    // without a button.
    answerDialog([&studio](QWidget &) { studio.play(controlChange); });
    properties.startMapping(properties.index(1, 0), property::LearnMapping);
    // The lists of mappings are found by controller number, here data1() = 74. A head other than 0
    // means that the list has an entry.
    QVERIFY(studio.window.document().getMappings().getListHead(controlChange.data1()) != 0);
    QCOMPARE(studio.difference(), QString());

    // The second attempt is given up with the dialog's button. It must leave the 1 mapping from
    // before and no row that still waits for a mapping.
    answerDialog([](QWidget &dialog) { dialog.findChild<QPushButton *>()->click(); });
    properties.startMapping(properties.index(1, 0), property::LearnMapping);
    QCOMPARE(studio.window.document().getMappings().countMappings(), 1);
    QVERIFY(!properties.mappingIndex().isValid());
}

void DeviceInWindowTest::watchesTheSelectedPipe()
{
    Studio studio;
    studio.window.show();
    // The device is asked to watch a pipe only while the monitor is in front. Raising the help at
    // the end covers it, and the probe goes back to 0.
    studio.window.findChild<QDockWidget *>("eventMonitorWidget")->raise();
    studio.window.deviceConnect();
    const QAbstractItemModel &events = *studio.window.findChild<QTableView *>("eventView")->model();
    studio.select(0, 1);
    // An event played before the probe is set would pass unseen, so the test waits until the
    // device watches a pipe.
    QTRY_VERIFY(studio.window.workbench().sync().probeSlot(0).probedPipeId != 0);
    studio.play(controlChange);
    QTRY_VERIFY(events.rowCount() > 0);

    studio.select(0, 2);
    // Checked at once, without waiting: events of the pipe selected before must not stand there as
    // if they were of the new one.
    QCOMPARE(events.rowCount(), 0);
    studio.play(controlChange);
    QTRY_VERIFY(events.rowCount() > 0);
    studio.window.uploadDocument(); // All that came before is of another preset.
    QCOMPARE(events.rowCount(), 0);
    studio.window.findChild<QDockWidget *>("helpWidget")->raise();
    QTRY_COMPARE(studio.window.workbench().sync().probeSlot(0).probedPipeId, pipe_id_t(0));
}

// Pairs each command with a kind of request that fails during it, so the link breaks at different
// steps of the work. The two rows for storing run the same command, but one loses the link at the
// memory command and the other while a block is written.
void DeviceInWindowTest::tellsOnceThatTheLinkIsLost_data()
{
    QTest::addColumn<Opcode>("request"); // during which the cable is pulled
    QTest::addColumn<Command>("command");
    const auto row = [](const char *name, Opcode request, const Command &command) {
        QTest::newRow(name) << request << command;
    };
    row("edit", Opcode::WritePipe, [](Studio &studio) { studio.addPipeline(); });
    row("store", Opcode::MemoryCommand, [](Studio &studio) { studio.window.deviceStore(3); });
    row("store names", Opcode::WriteBlock, [](Studio &studio) { studio.window.deviceStore(3); });
    row("load", Opcode::MemoryCommand, [](Studio &studio) { studio.window.deviceLoad(0); });
    row("take over", Opcode::ReadMappingHead, [](Studio &studio) { studio.window.deviceLoad(0); });
    row("send", Opcode::WritePipe, [](Studio &studio) { studio.window.uploadDocument(); });
    row("export", Opcode::ReadPipe, [](Studio &studio) { studio.window.exportDeviceData(); });
    // Exports first, so that there is a file to import. Both get the same path from the test.
    row("import", Opcode::WritePipe, [](Studio &studio) {
        studio.window.exportDeviceData();
        studio.window.importDeviceData();
    });
    // No command at all: the link breaks in what the window asks by itself, and the user is told
    // just the same.
    row("nothing", Opcode::ReadBytes, [](Studio &) {});
}

void DeviceInWindowTest::tellsOnceThatTheLinkIsLost()
{
    QFETCH(Opcode, request);
    QFETCH(Command, command);
    Studio studio;
    studio.window.deviceConnect();
    const int pipelines = studio.pipelineCount();
    studio.device.fail(request, Fault::Unplugged);
    const QTemporaryDir folder;
    const QStringList messages = chooseFile(folder.filePath("all.zxd"), [&] {
        command(studio);
        QTRY_COMPARE(studio.status(), QString("Not connected."));
        // Leaves time for a second message, which would then be in the list and fail the
        // comparison.
        QTest::qWait(100);
    });
    QCOMPARE(messages, QStringList("The connection to Zentrix was lost! Error: -1"));
    // Nothing may be lost with the link. The window starts with 2 pipelines, and even a load of
    // preset 1, which has a single one, must leave them in place. The row that edits may end with
    // 3.
    QVERIFY(studio.pipelineCount() >= pipelines);

    studio.device.plug();
    // The question comes only if something is unsaved, so an answer is arranged only then.
    if (studio.window.isWindowModified())
        answerDialog([](QWidget &dialog) { answer(dialog, QDialogButtonBox::Discard); });
    studio.window.deviceConnect();
    QCOMPARE(studio.difference(), QString());
}

void DeviceInWindowTest::opensNoBoxDuringADragOrAText()
{
    Studio studio;
    studio.window.deviceConnect();
    AttentiveUser user;
    QSignalSpy losses(&studio.window.workbench(), &Workbench::linkLost);
    setPipeDragActive(true);
    studio.device.unplug();
    // Remembered and verified later. If it failed here, the test would return with the drag still
    // marked as active, and that mark outlives the test.
    const bool isLost = losses.wait(30'000);
    QLineEdit text;
    // Typed before the drag ends, so one reason to hold the box back takes over from the other
    // without a gap.
    QTest::keyClick(&text, 'a');
    setPipeDragActive(false);
    QVERIFY(isLost);
    QTest::qWait(500); // more than the box waits after a drag
    QCOMPARE(user.takeSeen(), QStringList());

    QStringList seen;
    // Evaluated again on each try. takeSeen() hands out a message once, so the list has to add
    // them up; a second box would make it too long.
    QTRY_COMPARE(seen += user.takeSeen(),
                 QStringList("The connection to Zentrix was lost! Error: -1"));
}

void DeviceInWindowTest::exportsAndImportsTheWholeDevice()
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("all.zxd");
    Studio studio;
    studio.window.deviceConnect();
    QCOMPARE(chooseFile(path, [&] { studio.window.exportDeviceData(); }), QStringList());
    QVERIFY(QFile::exists(path));

    // Empties both slots at the device after the export, so whatever is found there later must
    // come from the file.
    studio.device.with([](SimulatedMemory &memory) {
        for (const int slot : {0, 1})
            memory.stored(slot).store.MidiPipes::clear();
    });
    QCOMPARE(chooseFile(path, [&] { studio.window.importDeviceData(); }), QStringList());
    QCOMPARE(studio.status(), QString("Zentrix is in sync, active preset 2."));
    QCOMPARE(studio.difference(), QString());
    // Loads the slot itself. The checks before concern what the device plays and would pass even
    // if the import had left the slot empty.
    studio.window.deviceLoad(1);
    QCOMPARE(studio.pipelineCount(), 2);
}

void DeviceInWindowTest::enterStoresOnlyThePresetOfTheDevice()
{
    const QTemporaryDir folder;
    // Return presses the default button of the question. For a preset that came from the device
    // this stores it in its slot, which then equals what is played. For one that was saved as a
    // file the slot must keep its old content, so the two differ.
    for (const bool isFromDevice : {true, false}) {
        Studio studio;
        studio.window.deviceConnect();
        if (!isFromDevice) {
            studio.window.newDocument();
            chooseFile(folder.filePath("song.zxp"), [&] { studio.window.saveDocumentAs(); });
        }
        studio.addPipeline();
        answerAndClose([](QWidget &question) { QTest::keyClick(&question, Qt::Key_Return); });
        QVERIFY(studio.window.close());
        const HeapPipes stored =
            studio.device.with([](SimulatedMemory &memory) { return memory.stored(1).store; });
        QCOMPARE(::difference(stored, studio.playedPreset()).isEmpty(), isFromDevice);
    }
}

// While the user is asked. Then only a file can take what is unsaved.
void DeviceInWindowTest::asksAgainWhenTheDeviceGoes()
{
    Studio studio;
    studio.window.deviceConnect();
    studio.addPipeline();
    answerDialog([&studio](QWidget &question) {
        QVERIFY(!question.findChild<QWidget *>("storeToDevice")->isHidden());
        studio.window.workbench().leaveDevice();
        // Arranged inside the first answer, because Save leads to the second question before the
        // first handler has returned.
        answerDialog([](QWidget &next) {
            QVERIFY(next.findChild<QWidget *>("storeToDevice")->isHidden());
            answer(next, QDialogButtonBox::Cancel);
        });
        answer(question, QDialogButtonBox::Save);
    });
    // Cancel in the second question also stops the closing, so the window and its unsaved pipeline
    // remain.
    QVERIFY(!studio.window.close());
}

// The device has gone on playing a new preset, and its slot still holds the old one.
void DeviceInWindowTest::enterKeepsSlotAfterARestart()
{
    const QTemporaryDir folder;
    Studio studio;
    const auto pressEnter = [] {
        answerAndClose([](QWidget &question) { QTest::keyClick(&question, Qt::Key_Return); });
    };
    studio.window.deviceConnect();
    studio.window.newDocument();
    studio.addPipeline();
    pressEnter(); // discards
    studio.window.deviceDisconnect();

    // Stands for the program after a restart: it knows of the preset only what the device tells.
    // The 1 pipeline is the one that was added to the new preset, which the device has kept
    // playing.
    MainWindow next;
    next.deviceConnect();
    QCOMPARE(next.document().table().getRowCount(), 1);
    QVERIFY(next.close()); // without a question
    pressEnter();
    const QString path = folder.filePath("new.zxp");
    // Return must lead to a file here. The default may not be the slot, since that would replace a
    // preset that the user has not seen in this window.
    chooseFile(path, [&next] { next.newDocument(); });
    QVERIFY(QFile::exists(path));
    // Unchanged: 3 and 2 pipes make 5, and usedCount() adds 1, as for an empty preset.
    studio.device.with(
        [](SimulatedMemory &memory) { QCOMPARE(memory.stored(1).store.usedCount(), 6); });
}

void DeviceInWindowTest::enterStoresAlsoBeforeAnotherPresetIsLoaded()
{
    Studio studio;
    studio.window.deviceConnect();
    studio.addPipeline();
    // Another preset is about to be loaded, so the default stores the open one in its slot.
    // Loading it again shows the 3 pipelines.
    answerAndClose([](QWidget &question) { QTest::keyClick(&question, Qt::Key_Return); });
    studio.window.deviceLoad(0);
    QCOMPARE(studio.pipelineCount(), 1);
    studio.window.deviceLoad(1);
    QCOMPARE(studio.pipelineCount(), 3);

    // The user wants the stored preset back.
    studio.addPipeline();
    // This time the slot to be loaded is the preset's own, and storing there would destroy what
    // the user wants back. Return leads to the choice of a file instead, which the next answer
    // closes.
    answerAndClose([](QWidget &question) { QTest::keyClick(&question, Qt::Key_Return); });
    answerAndClose([](QWidget &) {}); // the choice of a file
    studio.window.deviceLoad(1);
    // The 6 from the start and the Input stored above make 7. The second added Input would make it
    // 8.
    studio.device.with(
        [](SimulatedMemory &memory) { QCOMPARE(memory.stored(1).store.usedCount(), 7); });
}

void DeviceInWindowTest::asksBeforeItReplacesAStoredPreset()
{
    Studio studio;
    studio.window.deviceConnect();
    // Return must be the harmless answer to this question: deviceStore() gives false, and slot 0
    // still has its single pipeline when it is loaded.
    answerAndClose([](QWidget &question) { QTest::keyClick(&question, Qt::Key_Return); });
    QVERIFY(!studio.window.deviceStore(0));
    studio.window.deviceLoad(0);
    QCOMPARE(studio.pipelineCount(), 1);

    // The open preset may replace itself, but a new one not that of the active slot.
    const AttentiveUser user; // rejects a question
    constexpr int emptySlot = 7;
    // The first time the slot is empty, the second time it holds the open preset itself. Neither
    // may ask, since a question would be rejected and deviceStore() would return false.
    for (int time = 0; time < 2; ++time)
        QVERIFY(studio.window.deviceStore(emptySlot));
    studio.window.newDocument();
    QVERIFY(!studio.window.deviceStore(0));

    constexpr int filledAtTheDevice = 6;
    studio.device.with([](SimulatedMemory &memory) {
        fill(memory.stored(filledAtTheDevice).store, {"Input > Output"});
    });
    auto &loading = *studio.window.findChild<QMenu *>("menu_Device")->findChild<QMenu *>();
    // Has the window bring the entries up to date, as opening the menu would, without showing it.
    // Slot 6, filled behind the window's back, must now be offered as preset 7.
    emit loading.aboutToShow();
    QCOMPARE(loading.actions()[filledAtTheDevice]->text(), "Preset &7");
    QVERIFY(loading.actions()[filledAtTheDevice]->isEnabled());
    QVERIFY(!studio.window.deviceStore(filledAtTheDevice));
}

// Commands that open a dialog, with the state that clients must find meanwhile. Those marked true
// hold a step that must not be mixed with edits from elsewhere; the three at the end leave the
// clients free to work.
void DeviceInWindowTest::keepsClientsWaitingWhileACommandAsks_data()
{
    QTest::addColumn<Command>("command");
    QTest::addColumn<bool>("isBusy"); // while its first dialog is open
    const auto choose = [](const char *action) -> Command {
        return [action](Studio &studio) { studio.window.findChild<QAction *>(action)->trigger(); };
    };
    for (const char *const action :
         {"actionNew", "actionSaveAs", "actionExit", "actionEditPortNames",
          "actionPresetImportPortNames", "actionDisconnect", "actionConfigureTheButton",
          "actionEditDefaultPortNames", "actionDeviceImportPortNames", "actionManageMicrotunings",
          "actionExportDeviceData", "actionImportDeviceData", "actionFlashFirmware"})
        QTest::newRow(action) << choose(action) << true;
    QTest::newRow("open a file") << Command([](Studio &studio) { studio.window.openPreset("a"); })
                                 << true;
    QTest::newRow("insert a preset") << Command([](Studio &studio) {
        DocumentQuestions(studio.window).loadForInsertion({}, PresetContent());
    }) << true;
    QTest::newRow("load") << Command([](Studio &studio) { studio.window.deviceLoad(0); }) << true;
    QTest::newRow("store") << Command([](Studio &studio) { studio.window.deviceStore(0); }) << true;
    // No command of the user's: the window notices the switch and asks by itself.
    QTest::newRow("switch at the device") << Command([](Studio &studio) {
        studio.device.with([](SimulatedMemory &memory) { memory.load(0); });
    }) << true;
    for (const char *const action : {"actionOpen", "actionAddComment", "actionConfigureAiTools"})
        QTest::newRow(action) << choose(action) << false;
}

void DeviceInWindowTest::keepsClientsWaitingWhileACommandAsks()
{
    QFETCH(Command, command);
    Studio studio;
    studio.window.deviceConnect();
    // Unsaved work, so that commands that would replace the document have something to ask about.
    studio.addPipeline();
    // Empty until a dialog has opened. The wait below tests for a value, not for true, so a
    // command that opens no dialog fails instead of passing for one that isn't busy.
    std::optional<bool> isBusy;
    const Workbench &bench = studio.window.workbench();
    answerDialog([&](QWidget &dialog) {
        isBusy = bench.isBusy();
        static_cast<QDialog &>(dialog).done(QDialog::Rejected); // closes it even while it works
    });
    command(studio);
    QTRY_VERIFY(isBusy);
    QTEST(*isBusy, "isBusy");
    // Rejecting the dialog must also end the busy state, or clients would go on waiting.
    QTRY_VERIFY(!bench.isBusy());
}

QTEST_MAIN(DeviceInWindowTest)
#include "device_in_window_test.moc"
