/*
 * Drives a Workbench against a simulated device and checks that document, playing preset and slots
 * stay consistent when the link breaks, a preset is loaded or a control is turned, often in the
 * middle of a command. Typically a test connects with takeOver(), changes the document or the
 * simulated memory, runs a command and compares both sides with difference(). Interference
 * callbacks see the requests to the device and let a load or turn strike at a chosen one, with a
 * captured counter that limits how often. Notices such as linkLost come through the event loop, so
 * tests wait for them or process events first.
 */
#include "workbench/workbench.h"

#include "engine/midi_pipeline.h"
#include "engine/pipe_kind.h"
#include "testing/persian_desktop.h"
#include "workbench/tests/bench.h"

#include <QtTest>

// Both types are columns of test tables below, and QFETCH needs them known to the meta type
// system.
Q_DECLARE_METATYPE(Opcode)
Q_DECLARE_METATYPE(SimulatedDevice::Interference)

class WorkbenchTest : public QObject
{
    Q_OBJECT

private slots:
    void worksOnAfterLostLink();
    void leavesLostLinkToWhoeverConnects();
    void marksNoCommentsOfOtherPreset();
    void editsAfterControlHasTurnedPort();
    void undoesOnlyTheEditBesideATurn();
    void keepsSoundPresetAfterUnsoundEdit();
    void keepsNumbersOfMappings();
    void takesActiveSlotAfterRestore();
    void storesEditsThatDeviceHasLost();
    void storesNoPresetThatIsLoadedMeanwhile();
    void takesPresetThatIsLoadedDuringStore();
    void noticesLoadWithoutMark();
    void noticesLoadWithinCommandWithoutMark();
    void claimsNothingWhenLinkIsLostAtTheEnd();
    void takesSlotAfterCutPatch();
    void takesNoMixtureOfTwoPresets();
    void takesOnePresetWhileDeviceSwitches_data();
    void takesOnePresetWhileDeviceSwitches();
    void mixesNoPresetsWhileItSends_data();
    void mixesNoPresetsWhileItSends();
    void takesNoFirmwareForLoads_data();
    void takesNoFirmwareForLoads();
    void keepsUnsavedWhatDeviceCannotStore();
    void storesNothingThatWasRefused_data();
    void storesNothingThatWasRefused();
    void keepsDefaultPortNamesOffline();
    void stopsProbesOfFormerPreset();
};

void WorkbenchTest::worksOnAfterLostLink()
{
    Bench at;
    QSignalSpy losses(&at.bench, &Workbench::linkLost);
    QVERIFY(at.takeOver());
    QVERIFY(at.bench.initialName() && !at.bench.isModified());
    QVERIFY(at.bench.fileName().startsWith(QString("Zentrix %1").arg(QDate::currentDate().year())));
    addRows(at.document, {"Input > Delay > Output"});
    QVERIFY(at.bench.deviceStore(1));
    QVERIFY(!at.bench.isModified());
    QCOMPARE(at.bench.documentVersion(), at.document.getVersion());

    at.document.toggleBypass(at.document.index(0, 1));
    // The next write of a pipe finds the device unplugged, so the following addRows() changes the
    // document while the device gets only a part of it.
    at.zentrix.device.fail(Opcode::WritePipe, SimulatedDevice::Fault::Unplugged);
    addRows(at.document, {"Input"});
    QCOMPARE(losses.size(), 0); // not from the middle of the edit
    QTRY_COMPARE(losses.size(), 1);
    QCOMPARE(at.bench.deviceStore(1).error(), "The preset couldn't be stored!");

    at.zentrix.device.plug();
    QVERIFY(at.takeOver()); // of the active slot: the device had got a part of the edit
    QVERIFY(!at.bench.isModified());
    // Two rows remain: the one of the original preset and the one stored above. The third was
    // added while the link broke and isn't in the slot.
    QCOMPARE(at.document.table().getRowCount(), 2);
    QCOMPARE(at.difference(), "");
    QCOMPARE(losses.size(), 1);
}

void WorkbenchTest::leavesLostLinkToWhoeverConnects()
{
    Bench at;
    QSignalSpy losses(&at.bench, &Workbench::linkLost);
    QVERIFY(at.takeOver());
    at.zentrix.device.unplug();
    // The failed request is what makes the bench notice the loss, and its notice then waits for
    // the event loop.
    QVERIFY(!at.bench.sync().requestValue(BoxComValue::Model)); // as a poll does
    {
        // The returned object lives to the end of this block. Events are processed once within it
        // and once after it, so a notice that is merely put off until connecting has ended would
        // be caught too.
        const auto connecting = at.bench.beginConnecting();
        QCoreApplication::processEvents();
    }
    QCoreApplication::processEvents();
    QCOMPARE(losses.size(), 0);
}

// Somebody scrolls on to a preset whose comments leave no place for the mark.
void WorkbenchTest::marksNoCommentsOfOtherPreset()
{
    const Annotations comments{
        {0, QString(1015, 'x')}
    };
    Bench at;
    at.zentrix.device.with([&comments](SimulatedMemory &memory) {
        // Slot 4 gets the playing preset first and other comments afterwards, so the two presets
        // differ in nothing but comments and a mix-up can only show there.
        memory.answer(request::storePreset(4));
        memory.stored(4).comments = encodeAnnotations(comments).leftJustified(1024, '\0');
    });
    QVERIFY(at.takeOver());
    at.zentrix.device.interfere(
        [loads = 1](SimulatedMemory &memory, const BoxComMessage &request) mutable {
            // The counter stands behind the comparison, so only matching requests use it up: the
            // first read of this value loads slot 4 in the middle of takeDevicePreset(), later
            // ones pass undisturbed.
            if (request == request::readValue(BoxComValue::LastStoredPreset) && loads-- > 0)
                memory.load(4);
        });
    QVERIFY(at.bench.takeDevicePreset());
    // The comments must arrive whole. Writing a mark meant for the former preset into them would
    // damage text that fills the block.
    QCOMPARE(at.document.getAnnotations(), comments);
}

void WorkbenchTest::editsAfterControlHasTurnedPort()
{
    Bench at;
    QVERIFY(at.takeOver());
    at.bench.installDocument(PresetContent(), {});
    addRows(at.document, {"Input > Output", "Input > Output", "Input > Output"});
    QVERIFY(at.upload());
    const auto turnPortOfRow1 = [&at](quint32 port) {
        // The pipe is looked up at each call, because the removal between the two turns may change
        // what stands in row 1.
        const pipe_id_t input = at.document.getPipeIdAt(at.document.index(1, 0));
        at.zentrix.device.with([=](SimulatedMemory &memory) { memory.turnKnob(input, 1, port); });
    };
    turnPortOfRow1(1);
    // Nothing polls between the turn and this edit, so the bench has to learn of the new port
    // while it carries out the edit, and again in the undo below.
    at.document.removePipe(at.document.index(0, 0));
    QVERIFY(at.bench.isInStep());
    turnPortOfRow1(2);
    at.bench.undo();
    QVERIFY(at.bench.isInStep());
    QCOMPARE(at.difference(), "");
}

// The editor hears of the turn only with the edit.
void WorkbenchTest::undoesOnlyTheEditBesideATurn()
{
    constexpr ParamIndex semitones = 1;
    Bench at;
    QVERIFY(at.takeOver());
    at.zentrix.device.with(
        [](SimulatedMemory &memory) { memory.turnKnob(transpose, semitones, 5); });
    at.document.toggleBypass(at.document.index(0, 1));
    at.bench.undo();
    // The value 5 was set at the device before the edit but became known together with it. An undo
    // that restored the whole state from before the edit would take the turn back as well.
    QCOMPARE(pipe_get_param(at.document.getPipeById(transpose), semitones), 5u);
    QCOMPARE(at.difference(), "");
}

// A control is turned in the middle, though the editor holds it back.
void WorkbenchTest::keepsSoundPresetAfterUnsoundEdit()
{
    for (const quint8 minor : {16, 15}) { // The older firmware keeps no mark.
        Bench at;
        at.zentrix.device.with([minor](SimulatedMemory &memory) {
            memory.firmware = {1, minor, 9};
        });
        QVERIFY(at.takeOver());
        at.bench.installDocument(PresetContent(), {});
        addRows(at.document, {"Input > Output", "Input > Output", "Input > Output"});
        QVERIFY(at.upload());
        const pipe_id_t input = at.document.getPipeIdAt(at.document.index(1, 0));
        at.zentrix.device.interfere(
            [input, turns = 1](SimulatedMemory &memory, const BoxComMessage &request) mutable {
                // Requests other than parameter writes leave the counter alone, and turns = 1 lets
                // only the first parameter write through to the turn below.
                if (request.opcode != Opcode::WritePipeParam || turns-- <= 0)
                    return;
                // Lifts the editor's hold on controls, so that the turn takes effect although the
                // edit is still running.
                memory.values[BoxComValue::MidiControlBlock] = 0;
                memory.turnKnob(input, 1, 1);
            });
        at.document.removePipe(at.document.index(0, 0));
        QCOMPARE(at.bench.lastSyncErrorCode(), 106);
        // The failed edit must not leave the document with pipes that the pipeline check rejects,
        // since the user goes on working with it.
        QCOMPARE(MidiPipeline::check(at.document.getPipes()), MidiPipeline::Ok);
    }
}

void WorkbenchTest::keepsNumbersOfMappings()
{
    Bench at;
    QVERIFY(at.takeOver());
    QCOMPARE(at.difference(), "");
    at.document.unmapParameter(brightness, at.document.getMappings().getListHead(brightness));
    // One mapping must be left on the device. Comparing before the undo as well shows that the
    // removal itself has arrived, not just that both steps cancel out.
    QCOMPARE(at.onDevice().countMappings(), 1);
    QCOMPARE(at.difference(), "");
    at.undo.undo();
    QCOMPARE(at.difference(), "");
}

void WorkbenchTest::takesActiveSlotAfterRestore()
{
    Bench at;
    QVERIFY(at.takeOver());
    std::set<int> failedPresets, failedTunings;
    ZentrixSync &sync = at.bench.sync();
    // The device gets its own dump back, so its slots hold the same presets afterwards. The result
    // 0 makes sure that the rest of the test follows a complete restore.
    QCOMPARE(sync.importDump(failedPresets, failedTunings, sync.exportDump()), 0);
    // The restore goes past the document, so the active slot has to be taken anew before the two
    // can be compared.
    QVERIFY(at.bench.reloadActiveSlot());
    QCOMPARE(at.document.getDescription(), "Lead");
    QCOMPARE(at.document.table().getColumnCount(0), 3);
    QCOMPARE(at.difference(), "");
}

// A Program Change has made the device load its active slot again.
void WorkbenchTest::storesEditsThatDeviceHasLost()
{
    Bench at;
    QVERIFY(at.takeOver());
    PortNames names;
    // A port name, a mapping and a comment are changed, so that each of these parts is checked for
    // its way through the slot.
    names.of(PortDir::Output, 2) = "LEAD";
    at.document.mapParameter(transpose, 7, {});
    at.document.setPortNames(PresetNames, names, true);
    QVERIFY(at.document.addComment(at.document.index(0, 0), "Second verse", true));
    // Copied before the load, as the yardstick for what the slot must contain in the end.
    const PresetContent edited = at.document.content();
    at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); });

    at.bench.noticeStoreAtDevice(); // as the window does before it asks
    // The device plays the slot's old state by now, so the store has to send the edits again
    // first. Storing what plays would write the old preset over itself and lose them.
    QVERIFY(at.bench.deviceStore(1));
    // Loading replaces the document with the slot's content. Without this step the comparisons
    // below would only find the edits that the document still had.
    QVERIFY(at.bench.deviceLoad(1));
    QCOMPARE(difference(at.document.content().store, edited.store), "");
    QCOMPARE(at.document.getPortNames(PresetNames), names);
    QCOMPARE(at.document.getAnnotations(), edited.comments);

    // Empties the log of requests, so that only those of the second store are counted. With device
    // and document in step, it must not send a pipe again.
    at.zentrix.device.takeRequests();
    QVERIFY(at.bench.deviceStore(1));
    const auto requests = at.zentrix.device.takeRequests();
    QCOMPARE(std::ranges::count(requests, Opcode::WritePipe, &BoxComMessage::opcode), 0);
}

void WorkbenchTest::storesNoPresetThatIsLoadedMeanwhile()
{
    Bench at;
    QVERIFY(at.takeOver());
    at.document.mapParameter(transpose, 7, {});
    const auto load = [&at] {
        at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); });
    };
    // Makes the device lose the edit, so that the store has something to send and progress is
    // signalled.
    load();
    // Each progress signal loads slot 1 again, so no attempt to send the preset stays undisturbed
    // and the store has to give up.
    connect(&at.bench.sync(), &ZentrixSync::progressChanged, &at.bench, load); // while it is sent
    QVERIFY(!at.bench.deviceStore(3));
    QTRY_VERIFY(!at.bench.isInStep());
    // Refusing isn't enough: slot 3 must also be free of the preset that was loaded in between,
    // which its single used entry shows.
    at.zentrix.device.with(
        [](SimulatedMemory &memory) { QCOMPARE(memory.stored(3).store.usedCount(), 1); });
}

// The names are written after the preset.
void WorkbenchTest::takesPresetThatIsLoadedDuringStore()
{
    for (const quint8 minor : {16, 15}) { // The older firmware keeps no mark.
        Bench at;
        at.zentrix.device.with([&](SimulatedMemory &memory) { memory.firmware = {1, minor, 9}; });
        QVERIFY(at.takeOver());
        at.document.toggleBypass(at.document.index(0, 1));
        at.zentrix.device.interfere(
            [loads = 1](SimulatedMemory &memory, const BoxComMessage &request) mutable {
                // The first write that opens the batch of names loads slot 1. By then the preset
                // has been sent, so the load strikes in the late part of the store.
                if (request == request::writeValue(BoxComValue::NamesBatch, 1) && loads-- > 0)
                    memory.load(1);
            });
        // The store still counts as done, but the device now plays slot 1, which has to show as
        // out of step soon after.
        QVERIFY(at.bench.deviceStore(3));
        QTRY_VERIFY(!at.bench.isInStep());
        QVERIFY(at.bench.takeDevicePreset());
        QCOMPARE(at.bench.belongsInActiveSlot(),
                 minor == 16); // Without a mark, nobody can be sure.
    }
}

void WorkbenchTest::noticesLoadWithoutMark()
{
    Bench at;
    at.zentrix.device.with([](SimulatedMemory &memory) { memory.firmware = {1, 15, 0}; });
    QVERIFY(at.takeOver());
    // An empty preset is uploaded first, so what slot 1 brings differs from the window.
    at.bench.installDocument(PresetContent(), {});
    QVERIFY(at.bench.uploadDocument());
    at.zentrix.device.with([](SimulatedMemory &memory) { memory.load(1); });
    // No command of the bench caused the load, and this firmware has no mark to compare, so the
    // poll within this call is the occasion to notice it.
    at.bench.sync().blockMidiControl(); // polls
    QVERIFY(!at.bench.isInStep());
}

// The rest of an edit makes the device count as modified again.
void WorkbenchTest::noticesLoadWithinCommandWithoutMark()
{
    Bench at;
    at.zentrix.device.with([](SimulatedMemory &memory) { memory.firmware = {1, 15, 0}; });
    QVERIFY(at.takeOver());
    addRows(at.document, {"Input"});
    // Loads slot 1 when the first request of the given kind arrives, just before the device
    // carries it out.
    const auto loadBefore = [&at](Opcode opcode) {
        at.zentrix.device.interfere(
            [opcode, loads = 1](SimulatedMemory &memory, const BoxComMessage &request) mutable {
                if (request.opcode == opcode && loads-- > 0)
                    memory.load(1);
            });
    };
    // The load strikes at the store command itself, when the preset has already been sent. The
    // slot must still end up with the document's content, not with what was loaded.
    loadBefore(Opcode::MemoryCommand);
    QVERIFY(at.bench.deviceStore(1)); // what is open
    QCOMPARE(at.difference(), "");

    addRows(at.document, {"Input"});
    // This time the load falls among the writes of an edit, so the writes after it reach a preset
    // they weren't made for.
    loadBefore(Opcode::WritePortHead);
    addRows(at.document, {"Input > Delay"});
    at.bench.sync().blockMidiControl(); // polls
    QVERIFY(!at.bench.isInStep());
    at.zentrix.device.with([](SimulatedMemory &memory) {
        // The loaded preset must be left as the slot has it. A remainder of the interrupted edit
        // would show as a difference between the two.
        QCOMPARE(difference(memory.live().store, memory.stored(1).store), "");
    });
}

void WorkbenchTest::claimsNothingWhenLinkIsLostAtTheEnd()
{
    Bench at;
    QVERIFY(at.takeOver());
    // Empties the log of the connection's requests, so the count below covers one upload alone.
    at.zentrix.device.takeRequests();
    QVERIFY(at.bench.uploadDocument());
    const auto count = static_cast<int>(at.zentrix.device.takeRequests().size());
    // The same upload is run again and breaks at its last request: if it took 40, 39 get through
    // and the 40th fails. Success must not be reported before that one is answered.
    at.zentrix.device.failAfter(count - 1, SimulatedDevice::Fault::Unplugged);
    QVERIFY(!at.bench.uploadDocument());
}

// The device goes on playing although no chain leads to one of its pipes any longer.
void WorkbenchTest::takesSlotAfterCutPatch()
{
    Bench at;
    QVERIFY(at.takeOver());
    addRows(at.document, {"Input"});
    const PresetContent patched = at.document.content();
    // Two more pipes go into the new row, so that changing back to patched has pipes to take out
    // again.
    for (const char *const kind : {"Delay", "Transpose"})
        at.document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, at.document.index(1, 1), false);
    // A write of pipe 5 without content clears it. Breaking the link there leaves the device with
    // the change half done.
    at.zentrix.device.fail(request::writePipe(5, {}), SimulatedDevice::Fault::Unplugged);
    at.document.changePreset(patched);
    QVERIFY(!at.bench.isInStep());
    at.zentrix.device.plug();
    // The half-changed patch must not stop the connection or end up in the window. The slot's
    // preset is taken instead.
    QVERIFY(at.takeOver());
    QCOMPARE(at.document.getDescription(), "Lead");
}

// Somebody compares them at the device.
void WorkbenchTest::takesNoMixtureOfTwoPresets()
{
    struct Kind {
        quint8 minor;
        int commentSize;
    };
    // The older firmware keeps no mark, and long comments leave no place for it.
    for (const Kind kind : {
             Kind{16, 0   },
             Kind{15, 0   },
             Kind{16, 1015}
    }) {
        Bench at;
        at.zentrix.device.with([kind](SimulatedMemory &memory) {
            memory.firmware = {1, kind.minor, 9};
            const Annotations comments{
                {0, QString(kind.commentSize, 'x')}
            };
            memory.stored(1).comments = encodeAnnotations(comments).leftJustified(1024, '\0');
            // Loaded again after the comments were changed, so that the playing preset equals slot
            // 1 before the first download.
            memory.load(1);
        });
        at.zentrix.device.interfere(
            [downloads = 5](SimulatedMemory &memory, const BoxComMessage &request) mutable {
                // Slot 0 is loaded as a download begins and slot 1 again as it ends, so comparing
                // only the states before and after would find no change. This line reads the
                // counter and the one at the end lowers it, which makes five disturbed downloads
                // in full.
                if (request == request::writeValue(BoxComValue::BatchState, batch_state::reading) &&
                    downloads > 0)
                    memory.load(0);
                if (request == request::writeValue(BoxComValue::BatchState, batch_state::idle) &&
                    downloads-- > 0)
                    memory.load(1);
            });
        // Later downloads are undisturbed, so the connection can succeed if it tries often enough.
        // It must then hold slot 1's preset alone.
        QVERIFY(at.takeOver());
        QCOMPARE(at.document.getDescription(), "Lead");
        QCOMPARE(at.difference(), "");
        QVERIFY(!at.bench.isModified());
    }
}

void WorkbenchTest::takesOnePresetWhileDeviceSwitches_data()
{
    QTest::addColumn<int>("switches");
    QTest::addColumn<bool>("isTaken");
    QTest::newRow("once") << 1 << true;
    // A thousand switches stand for a device that doesn't rest: trying again has to end at some
    // time with a failure.
    QTest::newRow("all the time") << 1000 << false;
}

void WorkbenchTest::takesOnePresetWhileDeviceSwitches()
{
    // Not const, unlike the next one, because the callback below counts it down.
    QFETCH(int, switches);
    QFETCH(const bool, isTaken);
    Bench at;
    QSignalSpy switched(&at.bench, &Workbench::devicePresetSwitched);
    // Names and description have been read by then, but no pipe.
    connect(&at.bench.sync(), &ZentrixSync::maximumChanged, &at.bench, [&] {
        if (switches-- > 0)
            at.zentrix.device.with(
                [&](SimulatedMemory &memory) { memory.load(at.bench.sync().currentPreset() ^ 1); });
    });
    QCOMPARE(at.takeOver(), isTaken);
    QCOMPARE(at.bench.isInStep(), isTaken);
    // Both rows expect an empty document: after one switch it is slot 0's preset, and after
    // endless ones nothing was taken.
    QCOMPARE(at.document.getDescription(), "");
    QCOMPARE(at.document.table().getRowCount(), 0);
    QTRY_VERIFY(!switched.empty()); // The window follows when that did not succeed.
}

void WorkbenchTest::mixesNoPresetsWhileItSends_data()
{
    using enum Opcode;
    QTest::addColumn<int>("loadedSlot");
    QTest::addColumn<Opcode>("opcode");
    QTest::addColumn<int>("place"); // that is written right after the load
    QTest::addColumn<bool>("isSent");
    // Opcode and place together choose the moment of the load, so the rows cover the start, the
    // middle and the end of an upload.
    QTest::newRow("active slot again, at the start") << 1 << WriteValue << 0 << true;
    QTest::newRow("active slot again") << 1 << WriteMappingHead << brightness << true;
    QTest::newRow("active slot again, after the pipes") << 1 << WritePortHead << 9 << true;
    QTest::newRow("active slot again, among the pipes") << 1 << WritePipe << 5 << true;
    // Loading the active slot again only drops edits, which may be sent anew. Another slot means
    // that somebody chose a different preset, and the upload must leave that one alone.
    QTest::newRow("other slot") << 0 << WriteMappingHead << brightness << false;
}

void WorkbenchTest::mixesNoPresetsWhileItSends()
{
    QFETCH(const int, loadedSlot);
    QFETCH(const Opcode, opcode);
    QFETCH(const int, place);
    QFETCH(const bool, isSent);
    Bench at;
    QVERIFY(at.takeOver());
    addRows(at.document, {"Input > Delay > Output"});
    at.document.mapParameter(transpose, 7, {});
    PortNames names;
    names.of(PortDir::Input, 0) = "LEAD";
    at.document.setPortNames(PresetNames, names, true);
    at.zentrix.device.interfere(
        [=, loads = 1](SimulatedMemory &memory, const auto &request) mutable {
            // The first byte of the fields says which entry is written, so WritePipe with place 5
            // waits for pipe 5.
            if (request.opcode == opcode && request.fields.startsWith(static_cast<char>(place)) &&
                loads-- > 0)
                memory.load(loadedSlot);
        });
    QCOMPARE(at.bench.uploadDocument().has_value(), isSent);
    at.zentrix.device.with([&](SimulatedMemory &memory) {
        // After a success the whole document must be there, otherwise the loaded slot without a
        // trace of the upload. A mixture matches neither.
        const HeapPipes expected =
            isSent ? at.document.content().store : memory.stored(loadedSlot).store;
        QCOMPARE(difference(memory.live().store, expected), "");
        // The names are compared on their own, as they aren't part of the store that difference()
        // looks at.
        QCOMPARE(memory.live().portNames[0], QByteArray(isSent ? "LEAD" : ""));
    });
}

void WorkbenchTest::takesNoFirmwareForLoads_data()
{
    using Interference = SimulatedDevice::Interference;
    QTest::addColumn<Interference>("habit");
    const auto row = [](const char *name, const Interference &habit) {
        QTest::newRow(name) << habit;
    };
    // Clears bytes 1000 to 1023 of the block of 1024, the end that short comments leave free. The
    // habits below do so at different moments though no preset is loaded.
    const auto emptyBehindComments = [](SimulatedPreset &preset) {
        preset.comments.replace(1000, 24, QByteArray(24, '\0'));
    };
    row("takes every preset for unmodified", [](SimulatedMemory &memory, const BoxComMessage &) {
        memory.values[BoxComValue::Modified] = 0;
    });
    // Applied to slot 1 on each request, so whatever a store puts behind the comments is gone by
    // the next one.
    row("stores nothing behind comments", [=](SimulatedMemory &memory, const BoxComMessage &) {
        emptyBehindComments(memory.stored(1));
    });
    row("empties the comments' block for new ones",
        [=](SimulatedMemory &memory, const BoxComMessage &request) {
            // The request is compared without its payload, so the first block of comments matches
            // whatever text it carries.
            if (request.with({}) == request::writeBlock(BoxComValue::Comments, 0, {}))
                emptyBehindComments(memory.live());
        });
    row("clears comments with the pipes",
        [=](SimulatedMemory &memory, const BoxComMessage &request) {
            if (request == request::writePipe(0, {}))
                emptyBehindComments(memory.live());
        });
    row("clears behind comments when a preset is read",
        [=](SimulatedMemory &memory, const BoxComMessage &request) {
            if (request == request::writeValue(BoxComValue::BatchState, batch_state::reading))
                emptyBehindComments(memory.live());
        });
}

void WorkbenchTest::takesNoFirmwareForLoads()
{
    QFETCH(const SimulatedDevice::Interference, habit);
    Bench at;
    // One edit changes a mapping and a comment and then polls, which gives the bench an occasion
    // to mistake the habit for a load.
    const auto edit = [&at] {
        at.document.mapParameter(transpose, 7, {});
        QVERIFY(at.document.addComment(at.document.index(0, 0), "Second verse", true));
        at.bench.sync().blockMidiControl(); // polls
        at.bench.sync().unblockMidiControl();
    };
    at.zentrix.device.interfere(habit);
    QVERIFY(at.takeOver());
    QCoreApplication::processEvents(); // The window asks nothing when that has ended in step.
    // Starts after the events above, so a notice left from connecting isn't counted against the
    // edits.
    QSignalSpy switched(&at.bench, &Workbench::devicePresetSwitched);
    edit();
    QVERIFY(at.bench.deviceStore(1));
    edit();
    QVERIFY(at.bench.uploadDocument());
    edit();
    // A switch is announced through the event loop, so without this the spy could be empty merely
    // because it was asked too soon.
    QCoreApplication::processEvents();
    QVERIFY(switched.empty());
    QVERIFY(at.bench.isInStep());
    QCOMPARE(at.difference(), "");
}

void WorkbenchTest::keepsUnsavedWhatDeviceCannotStore()
{
    for (const bool keepsComments : {true, false}) {
        Bench at;
        at.zentrix.device.with([keepsComments](SimulatedMemory &memory) {
            memory.firmware = {1, static_cast<std::uint8_t>(keepsComments ? 16 : 15), 0};
        });
        QVERIFY(at.takeOver());
        QVERIFY(at.document.addComment({}, "Second verse", true));
        QVERIFY(at.bench.deviceStore(1));
        // The store succeeds in both cases, but firmware 15 doesn't keep the comment. The document
        // then has to stay modified, or closing it would lose the text without a question.
        QCOMPARE(at.bench.isModified(), !keepsComments);
    }
}

void WorkbenchTest::storesNothingThatWasRefused_data()
{
    QTest::addColumn<int>("pipeCapacity"); // of the device
    QTest::addColumn<QString>("portName");
    // The two rows have 3 + 2 = 5 pipes, one more than the capacity of 4, while the name is short
    // enough.
    QTest::newRow("too many pipes") << 4 << "LEAD";
    // Here the pipes fit well and the name of 33 characters alone is the reason to refuse.
    QTest::newRow("too long a name") << 256 << QString(33, 'x');
}

void WorkbenchTest::storesNothingThatWasRefused()
{
    QFETCH(const int, pipeCapacity);
    QFETCH(const QString, portName);
    Bench at;
    addRows(at.document, {"Input > Transpose > Output", "Input > Output"});
    PresetContent preset = at.document.content();
    preset.portNames[PresetNames].of(PortDir::Input, 0) = portName;
    at.bench.installDocument(preset, {});
    at.zentrix.device.with([pipeCapacity](SimulatedMemory &memory) {
        memory.values[BoxComValue::PipeCapacity] = pipeCapacity;
    });
    // Connects without taking over, so the installed document isn't replaced by the device's
    // preset.
    QVERIFY(at.zentrix.connect());
    QVERIFY(!at.bench.uploadDocument());
    // The device still plays its former preset after the refused upload. Storing that in place of
    // the document would look like a success, so the store must fail and slot 1 must keep its
    // count.
    QVERIFY(!at.bench.deviceStore(1));
    at.zentrix.device.with(
        [](SimulatedMemory &memory) { QCOMPARE(memory.stored(1).store.usedCount(), 4); });
}

void WorkbenchTest::keepsDefaultPortNamesOffline()
{
    Bench at;
    PortNames names;
    names.of(PortDir::Input, 0) = "KEYS";
    QVERIFY(at.takeOver());
    QVERIFY(at.bench.sync().saveDevicePortNames(names));
    at.bench.disconnectDevice();
    // Connecting again reads the names from the device, so the check after the next disconnect
    // concerns what the bench remembers offline.
    QVERIFY(at.takeOver());
    at.bench.disconnectDevice();
    QCOMPARE(at.document.getPortName(DeviceNames, PortDir::Input, 0), "KEYS");

    QVERIFY(at.takeOver());
    // These names belong to the device and not to the preset, so an empty document must not take
    // them away.
    at.bench.installDocument(PresetContent(), {});
    at.bench.disconnectDevice();
    QCOMPARE(at.document.getPortName(DeviceNames, PortDir::Input, 0), "KEYS");
}

void WorkbenchTest::stopsProbesOfFormerPreset()
{
    Bench at;
    QVERIFY(at.takeOver());
    ZentrixSync &sync = at.bench.sync();
    QVERIFY(sync.setProbeFilter(2, {.outgoingMask = 1}) && sync.setProbedPipeId(2, transpose));
    at.zentrix.device.with([](auto &memory) { memory.receive(midi_event_t::noteOn(0, 60, 90)); });
    // The note reaches the bench only with a later poll, hence the waiting. It also proves that
    // slot 2 has events that the new document can clear.
    QTRY_VERIFY(!at.bench.probedEvents().slot(2).readSince(0).groups.empty());

    // A probe names its pipe by number, and in another preset the same number may be a different
    // pipe or none. Pipe, filter and collected events therefore all have to go.
    at.bench.installDocument(PresetContent(), {});
    QCOMPARE(sync.probeSlot(2).probedPipeId, 0);
    QCOMPARE(sync.probeSlot(2).filter.outgoingMask, 0u);
    QVERIFY(at.bench.probedEvents().slot(2).readSince(0).groups.empty());

    QVERIFY(sync.setProbedPipeId(3, transpose));
    at.zentrix.device.unplug();
    // A lost link ends probes too, though only once the bench has noticed it, so the test waits
    // for slot 3 to be reset.
    QTRY_COMPARE(sync.probeSlot(3).probedPipeId, 0);
}

QTEST_MAIN(WorkbenchTest)
#include "workbench_test.moc"
