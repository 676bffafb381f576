/*
 * Disturbs the device in the middle of each editor command and checks that the window never shows
 * something false without saying so. A Studio sets up three slots and keeps two records: what each
 * slot may hold, and what the window has shown. The test runs a command once undisturbed to learn
 * its requests, then again for each disturbance, which strikes right at a chosen request.
 * Afterwards problemAfter() compares the slots, the playing preset and the window with those
 * records. A Studio is used again for all rounds, so begin() has to reset it each time.
 */
#include "model/dummy_sync.h"
#include "testing/open_preset.h"
#include "testing/preset_rows.h"

#include <QtTest>

using Fault = SimulatedDevice::Fault;
using V = BoxComValue;

namespace {

constexpr int slotCount = 3, activeSlot = 1, otherSlot = 0;
constexpr pipe_id_t transpose = 2;

// Everything of a preset that the window shows and a slot keeps
struct Held {
    // A document and a simulated slot are brought into the same form here, so that they can be
    // compared; of the document's names just the PresetNames count.
    explicit Held(const PresetContent &preset) : store(preset.store), comments(preset.comments)
    {
        for (const QString &name : preset.portNames[PresetNames])
            names << name;
    }
    // The device keeps comments as encoded bytes and names as UTF-8, hence the decoding.
    explicit Held(const SimulatedPreset &preset)
        : store(preset.store), comments(decodeAnnotations(preset.comments).comments)
    {
        for (const QByteArray &name : preset.portNames)
            names << QString::fromUtf8(name);
    }

    HeapPipes store;
    QStringList names;
    Annotations comments;
};

// Names the first kind of difference, in the order store, names, comments. An empty string means
// that both are equal, which is what the callers test for.
QString difference(const Held &one, const Held &other)
{
    const QString inStore = difference(one.store, other.store);
    if (!inStore.isEmpty())
        return inStore;
    if (one.names != other.names)
        return "port names";
    return one.comments != other.comments ? "comments" : "";
}

// The slot is decoded once, in the capture, and not again for each candidate. An empty list gives
// false.
bool isAnyOf(const SimulatedPreset &preset, const std::vector<Held> &presets)
{
    return std::ranges::any_of(presets, [held = Held(preset)](const Held &known) {
        return difference(held, known).isEmpty();
    });
}

// No two of them have a mapping or a text in common.
PresetContent anyPreset(int number)
{
    // The number picks the row, so it must be from 0 to 3. begin() uses 0 to 2 for the slots,
    // which leaves 3 for a preset that no slot has at first.
    const QString rows[] = {"Input > Transpose > Delay > Output", "Input > Transpose > Output",
                            "Input > Chance", "Input > Output"};
    DummySync noDevice;
    QUndoStack undo;
    PipelineModel document(undo, noDevice);
    addRows(document, {rows[number], rows[number], "# Preset"});
    // The controllers are 0, 7, 14 for number 0, then 10, 17, 24, then 20, 27, 34, and 30, 37, 44
    // for number 3: none occurs twice, so a mixture of two presets can't pass for one of them.
    for (int i = 0; i < 3; ++i)
        document.mapParameter(transpose, 10 * number + 7 * i, {.parameter = 1});
    PresetContent preset = document.content();
    preset.portNames[PresetNames].of(PortDir::Input, number) = QString("IN %1").arg(number);
    preset.portNames[PresetNames].of(PortDir::Output, 15) = QString("OUT %1").arg(number);
    // The "# Preset" row has to come first, because first() needs a comment to overwrite. "Preset
    // 1 " has 9 characters, which makes a text of 108.
    preset.comments.first() = QString("Preset %1 ").arg(number).repeated(12);
    return preset;
}

void fill(SimulatedPreset &slot, const PresetContent &preset)
{
    // The slot may still hold the preset of the round before, so pipes and mappings are cleared
    // before the new ones are copied.
    slot.store.MidiPipes::clear();
    slot.store.MidiMappings::clear();
    for (int id = 1; id < MidiPipes::maxSlots; ++id)
        slot.store.setPipe(id, preset.store.pipe(id));
    for (int list = 0; list < MidiPipes::listCount; ++list)
        slot.store.setPortHead(list, preset.store.getPortHead(list));
    slot.store.fillFrom(preset.store);
    const QStringList names = Held(preset).names;
    for (int port = 0; port < names.size(); ++port)
        slot.portNames[port] = names[port].toUtf8();
    // Padding with zeros up to the old size keeps the size of the block and leaves nothing behind
    // of a longer text.
    slot.comments = encodeAnnotations(preset.comments).leftJustified(slot.comments.size(), '\0');
}

// An editor and a device that holds three presets
struct Studio : OpenPreset {
    // With no microtunings on the device, a dump that has just presets is complete for restore().
    Studio()
    {
        zentrix.device.with([](SimulatedMemory &memory) {
            memory.values[V::PresetCount] = slotCount;
            memory.values[V::MicrotuningCount] = 0;
        });
    }

    // Starts each round from the same state: the records are emptied, all slots are filled again,
    // and the active one is loaded. Only after a lost link is a new connection needed.
    bool begin() // in step with the active slot
    {
        shown.clear();
        shown.emplace_back(PresetContent()); // Nothing is better than a part.
        zentrix.device.with([this](SimulatedMemory &memory) {
            for (int slot = 0; slot < slotCount; ++slot) {
                fill(memory.stored(slot), anyPreset(slot));
                mustHold(slot, Held(anyPreset(slot)));
            }
            memory.load(activeSlot);
        });
        return bench.sync().isConnected() ? bench.deviceLoad(activeSlot).has_value() : takeOver();
    }
    // The state between the two steps is remembered, because a disturbance may rightly leave the
    // window with the mapping but without the comment. Controller 99 occurs in no preset of
    // anyPreset().
    void edit()
    {
        document.mapParameter(transpose, 99, {.parameter = 1});
        remember();
        document.addComment(document.index(0, 0), "Edited", false);
    }
    void remember() { shown.emplace_back(document.content()); }
    bool store(int slot)
    {
        const Held wanted(document.content());
        // The new preset is allowed before the request goes out: when the store fails, nobody
        // knows whether the slot still has the old one or already this one. Only a reported
        // success rules out the old one.
        mayHold[slot].push_back(wanted);
        const bool isStored = bench.deviceStore(slot).has_value();
        if (isStored)
            mustHold(slot, wanted);
        return isStored;
    }
    bool restore()
    {
        // Slot 0 gets preset 2, slot 1 gets 3 and slot 2 gets 0, so no slot is given what begin()
        // has put there, and an omitted write shows.
        const auto wanted = [](int slot) { return anyPreset((slot + 2) % 4); };
        ZentrixDump dump;
        dump.valid = true;
        for (int slot = 0; slot < slotCount; ++slot) {
            const PresetContent preset = wanted(slot);
            mayHold[slot].emplace_back(preset);
            dump.presets.push_back({std::make_shared<HeapPipes>(preset.store), "Restored",
                                    preset.portNames[PresetNames], preset.comments});
        }
        std::set<int> failedPresets, failedTunings;
        // After a failure some slots may be restored and others not, so mayHold keeps both the old
        // and the new preset of each.
        if (bench.sync().importDump(failedPresets, failedTunings, dump) != 0)
            return false;
        for (int slot = 0; slot < slotCount; ++slot)
            mustHold(slot, Held(wanted(slot)));
        // The import has changed the slots; the window needs a reload to show what the active one
        // has now.
        return bench.reloadActiveSlot().has_value();
    }

    void mustHold(int slot, const Held &preset)
    {
        mayHold[slot].clear();
        mayHold[slot].push_back(preset);
    }
    std::array<std::vector<Held>, slotCount> mayHold; // because somebody has put it there
    std::vector<Held> shown;                          // by the window, one after the other
};

struct Command {
    const char *name;
    // Runs before the disturbance is set up, so its requests are not counted and can't be hit.
    void (*prepare)(Studio &);
    bool (*run)(Studio &); // false: it tells the user that it has failed
    Opcode disturbed;      // the request that is disturbed, unless all are: the last of this kind
};

void justBegin(Studio &) {}
void edit(Studio &at) { at.edit(); }
void leaveDevice(Studio &at) { at.bench.disconnectDevice(); }
// Installs the preset without sending it, so that the upload itself can be the command under test;
// playFile() sends it, too.
void openFile(Studio &at) { at.bench.installDocument(anyPreset(3), "Any.zxp"); }
void playFile(Studio &at)
{
    openFile(at);
    at.bench.uploadDocument();
}
void longComment(Studio &at) // fills the place of the mark
{
    at.document.setComment(at.document.index(2, 0), QString(1015, 'x'));
}

bool connectAgain(Studio &at) { return at.takeOver(); }
// The comma operator runs the change and then yields true: such a command has no result by which
// it could report a failure.
bool editPreset(Studio &at) { return at.edit(), true; }
bool patchPreset(Studio &at) // as AI clients do
{
    // Unlike edit(), nothing is remembered between the two changes, so the new mapping without the
    // new names counts as a part of a preset.
    PortNames names;
    for (QString &name : names)
        name = "PATCHED";
    at.bench.sync().blockMidiControl();
    at.document.mapParameter(transpose, 99, {.parameter = 1});
    at.document.setPortNames(PresetNames, names, false);
    at.bench.sync().unblockMidiControl();
    return true;
}
bool editComment(Studio &at) { return at.document.setComment(at.document.index(2, 0), "Short"); }
bool fillComment(Studio &at) { return longComment(at), true; }
// Goes back to the very start of the undo stack, not just by one step.
bool undoEdit(Studio &at) { return at.undo.setIndex(0), true; }
bool sendFile(Studio &at) { return at.bench.uploadDocument().has_value(); }
bool storeHere(Studio &at) { return at.store(activeSlot); }
bool storeElsewhere(Studio &at) { return at.store(2); }
bool loadOtherSlot(Studio &at) { return at.bench.deviceLoad(2).has_value(); }
bool restoreAll(Studio &at) { return at.restore(); }

const Command commands[] = {
    {"connect",          leaveDevice, connectAgain,   Opcode::ReadMappingHead},
    {"edit",             justBegin,   editPreset,     Opcode::WriteMapping   },
    {"patch",            justBegin,   patchPreset,    Opcode::WriteMapping   },
    {"comment",          playFile,    editComment,    Opcode::WriteBlock     },
    {"lengthen comment", justBegin,   fillComment,    Opcode::WriteBlock     },
    {"shorten comment",  longComment, editComment,    Opcode::WriteBlock     },
    {"undo",             edit,        undoEdit,       Opcode::WriteMapping   },
    {"open",             openFile,    sendFile,       Opcode::WritePipe      },
    {"store here",       edit,        storeHere,      Opcode::MemoryCommand  },
    {"store elsewhere",  edit,        storeElsewhere, Opcode::MemoryCommand  },
    {"load",             edit,        loadOtherSlot,  Opcode::ReadPipe       },
    {"restore",          justBegin,   restoreAll,     Opcode::WritePipe      },
};

// What happens at the device right before it answers a request, or in place of that
struct Disturbance {
    const char *name;
    void (*action)(Studio &, SimulatedMemory &);
    Fault fault;
    // Matters for a fault only; disturb() reads neither this nor the fault when there is an
    // action.
    int times;
};

// Slot 0 is the target of neither the store commands nor the load, which use slots 1 and 2, so a
// mix-up of slots becomes visible.
void loadOther(Studio &, SimulatedMemory &memory) { memory.load(otherSlot); }
void loadAgain(Studio &, SimulatedMemory &memory) { memory.load(memory.values[V::CurrentPreset]); }
void pressStore(Studio &at, SimulatedMemory &memory)
{
    const quint32 slot = memory.values[V::CurrentPreset];
    // What is playing may be half of an upload at this moment. It is recorded before the store,
    // since the slot then rightly holds it, whatever it is.
    at.mayHold[slot].emplace_back(memory.live());
    memory.answer(request::storePreset(slot));
}

const Disturbance disturbances[] = {
    {"another slot is loaded",          loadOther,  {},               0},
    {"the active slot is loaded again", loadAgain,  {},               0},
    {"somebody presses Store",          pressStore, {},               0},
    {"it refuses",                      nullptr,    Fault::Refused,   3},
    {"it is unplugged",                 nullptr,    Fault::Unplugged, 1},
};

void disturb(Studio &at, const Disturbance &disturbance, int request)
{
    if (!disturbance.action)
        return at.zentrix.device.failAfter(request, disturbance.fault, disturbance.times);
    // The counter fires once: with request 2, it is 2, 1 and then 0 at the third request, and
    // negative from there on. The references must stay valid until behave() ends the interference.
    at.zentrix.device.interfere(
        [&, left = request](SimulatedMemory &memory, const BoxComMessage &) mutable {
            if (left-- == 0)
                disturbance.action(at, memory);
        });
}

// What is wrong after a command; empty when the window is right, or says that it is not in step.
QString problemAfter(Studio &at)
{
    ZentrixSync &sync = at.bench.sync();
    // The editor gets one poll to notice what has happened. What it then says of itself is noted
    // before anything is plugged in or taken over, since that is what the user would have seen.
    sync.blockMidiControl(); // polls
    sync.unblockMidiControl();
    const bool isLost = !sync.isConnected(), isInStep = at.bench.isInStep();
    at.zentrix.device.plug();
    // An editor that admits to a lost link or to being out of step may be wrong so far, but the
    // way back must work.
    if (isLost ? !at.takeOver() : !isInStep && !at.bench.takeDevicePreset())
        return "there is no preset to take over";

    const Held open(at.document.content());
    return at.zentrix.device.with([&](SimulatedMemory &memory) -> QString {
        for (int slot = 0; slot < slotCount; ++slot) {
            if (!isAnyOf(memory.stored(slot), at.mayHold[slot]))
                return QString("slot %1 holds what nobody has put there").arg(slot);
        }
        const auto active = static_cast<int>(memory.values[V::CurrentPreset]);
        // Compared after the window has caught up, so a different slot here means that the editor
        // is wrong without knowing it.
        if (active != sync.currentPreset())
            return "another slot is active";
        if (const QString other = difference(open, Held(memory.live())); !other.isEmpty())
            return "the window shows another preset: " + other;
        // If the window claimed to be in step, its equality with the device is enough. Otherwise
        // the preset just taken over must be a whole one, from the active slot or from what the
        // window has shown.
        const bool isWhole = isInStep || isAnyOf(memory.live(), at.mayHold[active]) ||
                             isAnyOf(memory.live(), at.shown);
        return isWhole ? "" : "the window shows a part of a preset";
    });
}

} // namespace

Q_DECLARE_METATYPE(const Command *)

// The device does what it wants in the middle of a command.
class DeviceInterferenceTest : public QObject
{
    Q_OBJECT

private slots:
    void staysTrue_data();
    void staysTrue();
};

void DeviceInterferenceTest::staysTrue_data()
{
    QTest::addColumn<const Command *>("command");
    // The rows hold pointers into the constant table, which outlives them.
    for (const Command &command : commands)
        QTest::newRow(command.name) << &command;
}

// With ZX_REQUESTS=0:1, each request of the command is disturbed in turn; with 3:10, every tenth
// from the fourth on.
void DeviceInterferenceTest::staysTrue()
{
    QFETCH(const Command *, command);
    Studio at;
    QVERIFY(at.begin());
    command->prepare(at);
    // Throws away the requests of the preparation, so that the list below has those of the command
    // alone and its indexes fit disturb().
    at.zentrix.device.takeRequests();
    QVERIFY(command->run(at));
    const std::vector<BoxComMessage> requests = at.zentrix.device.takeRequests();

    const int count = static_cast<int>(requests.size());
    // Searches from the end. If the last match is at index 3 of 5 requests, rend() - last is 4,
    // and the 1 subtracted below gives 3 again.
    const auto last = std::ranges::find(requests.rbegin(), requests.rend(), command->disturbed,
                                        &BoxComMessage::opcode);
    const QByteArrayList range = qgetenv("ZX_REQUESTS").split(':');
    // Without the variable, split() gives a single empty part, and a step of `count` makes the
    // loop below run once. With 3:10 and 25 requests, it disturbs 3, 13 and 23. The step must be
    // above zero, or the loop doesn't end.
    const bool areMany = range.size() == 2;
    const int first = areMany ? range[0].toInt() : static_cast<int>(requests.rend() - last) - 1;
    const int step = areMany ? range[1].toInt() : count;
    QStringList problems;
    for (const Disturbance &disturbance : disturbances) {
        for (int request = first; request < count; request += step) {
            QVERIFY(at.begin());
            command->prepare(at);
            // The states before and after the command are both whole presets; what lies between
            // them is allowed only if the command itself remembers it.
            at.remember();
            disturb(at, disturbance, request);
            // The result is ignored, because a disturbed command may fail. What counts is the
            // state that it leaves behind.
            command->run(at);
            at.remember();
            // Ends the disturbance first, or it could hit the requests of the check itself.
            at.zentrix.device.behave();
            if (const QString problem = problemAfter(at); !problem.isEmpty())
                problems << QString("%1 at request %2: %3")
                                .arg(disturbance.name)
                                .arg(request)
                                .arg(problem);
        }
    }
    // The problems are gathered over all rounds, so one failing run lists every combination that
    // went wrong.
    QVERIFY2(problems.isEmpty(), qPrintable(problems.join('\n')));
}

QTEST_MAIN(DeviceInterferenceTest)
#include "device_interference_test.moc"
