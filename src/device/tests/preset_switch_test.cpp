/*
 * Lets the simulated device load, store and play presets while an editor has one of them open, and
 * checks when ZentrixSync takes that for a switch. The tests begin with prepare(), which leaves
 * the same pipes in two slots, and then change the SimulatedMemory directly, so that the sync
 * hears nothing of it. It finds out by a poll, which blockMidiControl() brings about, or in the
 * course of an edit. What it found is read from the list of reported slots, its status and a
 * comparison of the document with the device.
 */
#include "testing/open_preset.h"
#include "testing/preset_rows.h"

#include <QtTest>

using Status = ZentrixSync::Status;
using V = BoxComValue;

namespace {

constexpr int activeSlot = 0, otherSlot = 4, patience = 30'000;

// In step with "Input > Transpose > Output" (pipes 1 to 3), which the active slot holds too.
struct PlayedPreset : OpenPreset {
    bool prepare()
    {
        // Both slots are saved after connecting, so a later load of either brings back this row
        // without the edits a test has made since. The signal is connected before that, so a
        // switch wrongly reported by the saving would end up in the list too and fail the test.
        addRows(document, {"Input > Transpose > Output"});
        QObject::connect(&sync, &ZentrixSync::currentPresetChanged, &sync,
                         [this](quint8 slot) { switches << slot; });
        return connect() && sync.saveDevice(activeSlot, false) && sync.saveDevice(otherSlot, false);
    }
    void loadAtDevice(int slot)
    {
        // Works on the memory and not through the sync, so the editor gets no hint that its preset
        // has been replaced.
        zentrix.device.with([slot](SimulatedMemory &memory) { memory.load(slot); });
    }
    void addPipeBehindTranspose()
    {
        // Column 2 is where the Output stands, as Input and Transpose take the columns 0 and 1.
        document.addNewPipe({*pipeFromTypeName("Transpose"), {}, {}}, document.index(0, 2), false);
    }
    void turnKnob()
    {
        zentrix.device.with([](SimulatedMemory &memory) { memory.turnKnob(2, 1, 7); });
    }

    ZentrixSync &sync = zentrix.sync;
    // The reported slots in their order. A list shows a switch that is told twice, which the last
    // slot alone would hide.
    QList<int> switches;
};

using Action = void (*)(PlayedPreset &);

// A request whose reply is a bare Ack brings no data back, so it counts as a change. WriteValue is
// left out, as it also carries values like BatchState, which are no part of a preset.
bool changesPreset(const BoxComMessage &request)
{
    return opcodeOfReply(request.opcode) == Opcode::Ack && request.opcode != Opcode::WriteValue;
}

} // namespace

// Lets the data tables hold an Action. It is a plain function pointer, so a lambda must not
// capture anything to fit into a row.
Q_DECLARE_METATYPE(Action)

// The device changes its preset at any time, and the editor learns of that only by asking.
class PresetSwitchTest : public QObject
{
    Q_OBJECT

private slots:
    void noticesActiveSlotLoadedAgain_data();
    void noticesActiveSlotLoadedAgain();
    void takesStoreAtDeviceForNoSwitch_data();
    void takesStoreAtDeviceForNoSwitch();
    void writesNothingIntoOtherPreset_data();
    void writesNothingIntoOtherPreset();
    void noticesLoadAtAnyMomentOfEdit();
    void keepsLinkWhenLoadCutsEditInTwo();
    void keepsWholeEditsAfterLostLink();
    void tellsOfSwitchOnce();
    void noticesSwitchWhileCatchingUp();
    void findsKnobTurnOfLostAnswer();
    void takesKnobTurnDuringEditForNoSwitch();
};

void PresetSwitchTest::noticesActiveSlotLoadedAgain_data()
{
    QTest::addColumn<Action>("edit");
    QTest::addColumn<bool>("isSwitch");

    QTest::newRow("row added") << Action([](PlayedPreset &preset) {
        addRows(preset.document, {"Input > Output"});
    }) << true;
    QTest::newRow("pipe added") << Action([](PlayedPreset &preset) {
        preset.addPipeBehindTranspose();
    }) << true;
    QTest::newRow("only a parameter changed") << Action([](PlayedPreset &preset) {
        preset.document.toggleBypass(preset.document.index(0, 1));
    }) << true;
    QTest::newRow("only a mapping added")
        << Action([](PlayedPreset &preset) { preset.document.mapParameter(1, 7, {}); }) << true;
    // The slot holds the same as the editor here, so loading it again makes no difference that
    // anybody could notice, and no switch may be reported.
    QTest::newRow("nothing changed") << Action([](PlayedPreset &) {}) << false;
}

void PresetSwitchTest::noticesActiveSlotLoadedAgain()
{
    QFETCH(const Action, edit);
    QFETCH(const bool, isSwitch);
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    edit(preset);
    // A copy from before the load. If a switch is reported, the document must still hold these
    // edits afterwards instead of what the device has loaded.
    const HeapPipes edited = preset.document.content().store;
    preset.loadAtDevice(activeSlot);
    preset.sync.blockMidiControl(); // polls

    QCOMPARE(preset.switches, isSwitch ? QList{activeSlot} : QList<int>());
    QCOMPARE(preset.sync.status(), isSwitch ? Status::OutOfStep : Status::InStep);
    QCOMPARE(difference(preset.document.content().store, isSwitch ? edited : preset.onDevice()),
             "");
}

// Playing changes the state of the device as well, but the preset stays the same one. The sync has
// to tell that apart from a load.
void PresetSwitchTest::takesStoreAtDeviceForNoSwitch_data()
{
    QTest::addColumn<Action>("play");
    QTest::newRow("a mapped controller is moved")
        << Action([](PlayedPreset &preset) { preset.turnKnob(); });
    QTest::newRow("clock runs through a Tempo Divider") << Action([](PlayedPreset &preset) {
        preset.zentrix.device.with(
            [](SimulatedMemory &memory) { memory.receive(midi_event_t::realtime(0xF8)); });
    });
}

void PresetSwitchTest::takesStoreAtDeviceForNoSwitch()
{
    QFETCH(const Action, play);
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    preset.document.mapParameter(2, 1, {});
    addRows(preset.document, {"Input > Tempo Divider > Output"});
    const pipe_id_t divider = preset.document.getPipeIdAt(preset.document.index(0, 1));
    preset.document.setPipeParameter(divider, preset.document.getPipeById(divider), 1, 24);
    // The memory answers the request itself, so the store happens on the side of the device and
    // the sync takes no part in it. The stored preset therefore includes the edits made above.
    preset.zentrix.device.with(
        [](SimulatedMemory &memory) { memory.answer(request::storePreset(activeSlot)); });
    play(preset);
    preset.sync.blockMidiControl(); // polls

    QVERIFY(preset.switches.isEmpty());
    QCOMPARE(preset.sync.status(), Status::InStep);
    // Pipe 2 is the Transpose that the knob acts on. In that row the document has to follow the
    // device instead of keeping its old parameter.
    QCOMPARE(preset.document.getPipeById(2), preset.onDevice().pipe(2));
}

void PresetSwitchTest::writesNothingIntoOtherPreset_data()
{
    QTest::addColumn<Action>("action");
    QTest::addColumn<int>("slot");

    // Rows without a slot of their own load the other one. As both slots hold the same pipes, the
    // sync cannot rely on the pipes being different.
    const auto row = [](const char *name, Action action, int slot = otherSlot) {
        QTest::newRow(name) << action << slot;
    };
    row("new row", [](PlayedPreset &preset) { addRows(preset.document, {"Input > Output"}); });
    const Action addMapping = [](PlayedPreset &preset) { preset.document.mapParameter(1, 7, {}); };
    row("mapping", addMapping);
    row("mapping, active slot again", addMapping, activeSlot);
    row("port name", [](PlayedPreset &preset) { preset.sync.setPortName(PortDir::Input, 0, "A"); });
    row("comments", [](PlayedPreset &preset) { preset.sync.setAnnotations({}); });
    // A failing QVERIFY leaves just this lambda, not the test function, but the test is marked as
    // failed all the same. The store is expected to be refused, or it would overwrite the active
    // slot with the preset loaded meanwhile.
    row("store", [](PlayedPreset &preset) { QVERIFY(!preset.bench.deviceStore(activeSlot)); });
}

void PresetSwitchTest::writesNothingIntoOtherPreset()
{
    QFETCH(const Action, action);
    QFETCH(const int, slot);
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    // This mapping is in neither of the saved slots. Without it, the row that loads the active
    // slot again would have nothing to tell the loaded preset from the edited one.
    preset.document.mapParameter(1, 8, {});
    preset.sync.blockMidiControl(); // polls
    preset.sync.unblockMidiControl();
    preset.loadAtDevice(slot);
    // Throws away the requests sent so far, so that the check below judges those of the action
    // alone.
    preset.zentrix.device.takeRequests();
    action(preset);

    QVERIFY(std::ranges::none_of(preset.zentrix.device.takeRequests(), changesPreset));
    QCOMPARE(preset.switches, QList{slot});
    QCOMPARE(preset.sync.status(), Status::OutOfStep);
    QVERIFY(preset.zentrix.errors.empty());
}

// Right after the editor has looked for its mark, the edit writes a part of a new one over the
// loaded preset's.
void PresetSwitchTest::noticesLoadAtAnyMomentOfEdit()
{
    constexpr int requests = 8;
    for (int moment = 0; moment < requests; ++moment) {
        PlayedPreset preset;
        QVERIFY(preset.prepare());
        preset.document.mapParameter(1, 8, {}); // The slot lacks this one.
        // The callback keeps its own countdown, hence the mutable. With moment 2 it sees left as
        // 2, 1 and 0, so the third request triggers the load; after that left is negative and the
        // load does not happen again.
        preset.zentrix.device.interfere(
            [left = moment](SimulatedMemory &memory, const BoxComMessage &) mutable {
                if (left-- == 0)
                    memory.load(activeSlot);
            });
        preset.document.mapParameter(1, 7, {});
        preset.sync.blockMidiControl(); // polls
        QCOMPARE(preset.switches, QList{activeSlot});
    }
}

// The rest of the edit gets into the other preset, which is unsound then.
void PresetSwitchTest::keepsLinkWhenLoadCutsEditInTwo()
{
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    // Taken from the active slot's preset, yet good for comparing with the other slot later,
    // because prepare() saved the same pipes into both.
    const HeapPipes stored = preset.onDevice();
    preset.zentrix.device.interfere(
        [loads = 1](SimulatedMemory &memory, const BoxComMessage &request) mutable {
            // The first request that writes a port head swaps the preset in the middle of the
            // edit. Later ones find loads at 0 or below and leave the memory alone.
            if (request.opcode == Opcode::WritePortHead && loads-- > 0)
                memory.load(otherSlot);
        });
    addRows(preset.document, {"Input > Output"});
    QVERIFY(preset.zentrix.errors.empty());
    QCOMPARE(preset.switches, QList{otherSlot});
    // Whatever part of the edit got into the other preset must be gone again, and no error may
    // have been reported on the way.
    QCOMPARE(difference(preset.onDevice(), stored), "");
}

void PresetSwitchTest::keepsWholeEditsAfterLostLink()
{
    // A size of 0 stands for no comment at all, so the loop runs once without and once with a long
    // one.
    for (const int commentSize : {0, 1010}) { // This one fills a part of the mark's place.
        PlayedPreset preset;
        QVERIFY(preset.prepare());
        preset.addPipeBehindTranspose();
        if (commentSize > 0)
            preset.document.addComment(preset.document.index(0, 0), QString(commentSize, 'x'),
                                       false);
        preset.zentrix.device.unplug();
        // This poll is what discovers the lost link, hence the status right after it.
        preset.sync.blockMidiControl();
        QCOMPARE(preset.sync.status(), Status::Disconnected);
        preset.zentrix.device.plug();
        QVERIFY(preset.zentrix.connect());
        QCOMPARE(preset.difference(), "");
    }
}

// What was being typed meanwhile would be refused, if the edit found the same switch again.
void PresetSwitchTest::tellsOfSwitchOnce()
{
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    preset.addPipeBehindTranspose();
    preset.loadAtDevice(otherSlot);
    preset.sync.blockMidiControl(); // polls
    preset.sync.unblockMidiControl();
    // The switch is already known from the poll, so this edit has to go through and must not add a
    // second entry to the list.
    preset.document.toggleBypass(preset.document.index(0, 1));
    QVERIFY(pipe_is_bypassed(preset.document.getPipeById(2)));
    QCOMPARE(preset.switches, QList{otherSlot});
}

void PresetSwitchTest::noticesSwitchWhileCatchingUp()
{
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    // The hex text makes 6 bytes, so one refill adds 6000. It takes place below 6000 bytes only,
    // which keeps the stream under 12,000 however often it is called.
    const auto flood = [&preset] {
        preset.zentrix.device.with([](SimulatedMemory &memory) {
            if (memory.probeStream.size() < 6000)
                memory.probeStream += QByteArray::fromHex("ff82 0005 01 f8").repeated(1000);
        });
    };
    // Reading events calls for more of them, so the sync does not get to the end of the stream
    // while it looks for the switch.
    connect(&preset.sync, &ZentrixSync::probedEvents, flood);
    flood();
    preset.sync.blockMidiControl(); // polls, and leaves events behind
    preset.sync.unblockMidiControl();
    preset.loadAtDevice(otherSlot);
    // No poll is forced here. The event loop runs for up to 30,000 ms, and the sync has to come
    // upon the switch by itself while events keep pouring in.
    QTRY_COMPARE_WITH_TIMEOUT(preset.switches, QList{otherSlot}, patience);
}

void PresetSwitchTest::findsKnobTurnOfLostAnswer()
{
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    preset.turnKnob();
    // The device stays silent when asked which pipes have changed. The knob turn must still reach
    // the document within this one poll, or the comparison below finds a difference.
    preset.zentrix.device.fail(request::readBytes(V::ChangedPipes), SimulatedDevice::Fault::Silent);
    preset.sync.blockMidiControl();
    QCOMPARE(preset.difference(), "");
    QVERIFY(preset.switches.isEmpty());
}

// An edit of several steps polls while the device has none of them yet.
void PresetSwitchTest::takesKnobTurnDuringEditForNoSwitch()
{
    PlayedPreset preset;
    QVERIFY(preset.prepare());
    preset.turnKnob();
    // Opens an update around the one that adding the pipe makes. The edit is thus still held back
    // when the first poll comes, and the document is ahead of the device by a pipe while the
    // device is ahead by a knob turn.
    preset.sync.pipesListener().onBeginUpdate();
    preset.addPipeBehindTranspose();
    preset.sync.blockMidiControl();
    preset.sync.pipesListener().onEndUpdate();
    // Once the update is closed, a second poll has to see both changes as settled: no switch, and
    // no difference left.
    preset.sync.blockMidiControl();
    QVERIFY(preset.switches.isEmpty());
    QCOMPARE(preset.difference(), "");
}

QTEST_MAIN(PresetSwitchTest)
#include "preset_switch_test.moc"
