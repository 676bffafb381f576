/*
 * Runs whole-device dumps through importDump and exportDump against a simulated device, and checks
 * what arrives, what is refused and what stays as it was. The helpers at the top build dumps with
 * known contents, and pass them through the file format in memory. Restored does one import and
 * keeps its mask together with the sets of failed slots. The tests set up the device's memory
 * first, then connect, import, and look into that memory or read the device back. Faults and
 * interference are set between two imports where a test needs an earlier state that must survive.
 */
#include "device/device_data_file.h"
#include "engine/kinds/io_pipes.h"
#include "engine/kinds/value_pipes.h"
#include "engine/pipe_graph.h"
#include "model/dummy_sync.h"
#include "model/files/preset_stream.h"
#include "testing/linked_device.h"
#include "testing/preset_difference.h"
#include "testing/random_edits.h"

#include <QtTest>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using Slots = std::set<int>;
using V = BoxComValue;
using Disturbance = std::function<void(SimulatedMemory &, int attempt)>;
// QTest::addColumn and QFETCH take only types that the meta-type system knows. The macro
// specialises a Qt template, so it has to stand outside any namespace.
Q_DECLARE_METATYPE(version_info_t)
Q_DECLARE_METATYPE(Disturbance)
Q_DECLARE_METATYPE(SimulatedDevice::Interference)

namespace {

// The same seed has to give the same preset each time: keepsSlotWhosePresetIsRefused builds
// anyPreset(3) anew and compares it with what the device still holds from an earlier dump.
std::shared_ptr<HeapPipes> anyPreset(int seed)
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    RandomEdits edits(document, seed);
    for (int i = 0; i < 60; ++i)
        edits.makeOne();
    // Files give pipes new numbers: now they have those.
    QBuffer file;
    file.open(QIODevice::ReadWrite);
    writePreset(file, document.content());
    // Writing has left the position at the end, so reading would find nothing without this.
    file.seek(0);
    return std::make_shared<HeapPipes>(readPreset(file)->store);
}

// Two presets of the same form. The mod wheel turns their Transpose pipes.
ZentrixDump transposingDump(int semitones)
{
    // Slot 1 transposes by one semitone more than slot 0: transposingDump(5) holds 5 and 6,
    // transposingDump(-5) holds -5 and -4. A preset that lands in the wrong slot, or stays from
    // the earlier dump, therefore shows up as a difference.
    ZentrixDump dump;
    dump.valid = true;
    for (const int slot : {0, 1}) {
        const auto preset = std::make_shared<HeapPipes>(256, 512);
        PipeGraph graph(*preset);
        // Each insertion gets the id that the one before returned, which chains the three pipes as
        // Input, Transpose, Output.
        pipe_id_t last = 0;
        for (const pipe_t &pipe :
             {make_input_pipe(0), make_transpose_pipe(semitones + slot), make_output_pipe(0)})
            last = graph.insertPipe(last, pipe);
        preset->addMapping(2, 1, 0, 0, 1, ParamMapping::Scale, ParamMapping::ControlChange, true);
        dump.presets.push_back({preset, QString::number(semitones), {}, {}});
    }
    return dump;
}

// The umlaut and the sharp s take two bytes each in UTF-8: "Größe 3" has 7 characters but 9 bytes.
// Code that mixes up the two lengths would cut such a name.
QString nameOf(int number) { return QString("Größe %1").arg(number); }

PortNames portNames(int seed)
{
    PortNames names;
    // Names the ports 0, 3, 6, 9, 12 and 15 and leaves those between without one, so both kinds
    // are compared. Outputs count downwards: with seed 2, input 3 gets the number 5 and output 3
    // gets -5, which tells the directions apart.
    for (int port = 0; port < 16; port += 3) {
        names.of(PortDir::Input, port) = nameOf(seed + port);
        names.of(PortDir::Output, port) = nameOf(-seed - port);
    }
    return names;
}

// Something in all places. The slots 0, 2 and 3 hold presets.
ZentrixDump anyDump()
{
    ZentrixDump dump;
    dump.valid = true;
    // The device read back in movesWholeDevice must have as many slots, since the sizes are
    // compared too. Slot 1 is a gap between presets, and 4 to 7 are empty ones at the end.
    dump.presets.resize(8);
    for (const int slot : {0, 2, 3})
        dump.presets[slot] = {
            anyPreset(slot), nameOf(slot), portNames(slot), {{255, nameOf(slot)}}};
    dump.microtunings.resize(8);
    // The first and the last slot are filled, one of them with a fraction of a cent; those between
    // stay empty.
    dump.microtunings[0] = {
        "Slendro", {0, 228.5, 484, 728, 960}
    };
    dump.microtunings[7] = {"Quarter", {50}};
    dump.settings.buttonMode = BoxComButtonMode::CustomMessage;
    dump.settings.buttonMask = 5;
    dump.settings.customButtonMessage = "\xF0\x7F\xF7";
    dump.settings.presetChangeChannel = 3;
    dump.settings.presetChangePort = 9;
    dump.settings.flags0 = 1;
    dump.settings.lastStoredPreset = 2;
    dump.settings.usbVendorId = 0x1234;
    dump.settings.usbProductId = 0x5678;
    dump.deviceName = "Bühne links";
    dump.devicePortNames = portNames(100);
    dump.formatVersion = presetFormat;
    return dump;
}

// A failed write gives an empty array, whatever has reached the buffer by then.
QByteArray fileOf(const ZentrixDump &dump)
{
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    return writeDeviceData(file, dump) ? file.data() : QByteArray();
}

// Takes its own copy, because QBuffer works on the array behind the pointer and wants it
// non-const.
ZentrixDump readFile(QByteArray bytes)
{
    QBuffer file(&bytes);
    file.open(QIODevice::ReadOnly);
    return readDeviceData(file);
}

struct Restored {
    explicit Restored(LinkedDevice &zentrix, const ZentrixDump &dump)
        : mask(zentrix.sync.importDump(presets, microtunings, dump))
    {}

    // These sets must stay declared before mask. Members are initialised in the order of their
    // declaration, and it is the initialiser of mask that runs the import and fills both sets; the
    // other way round they would be constructed after that.
    Slots presets, microtunings; // that failed
    // Zero if all went well, otherwise a sum of bits. As the tests below show, 1 stands for no
    // connection, 2 for a dump that is not valid and 8 for presets that failed; 4 and 16 join it
    // when settings and microtunings fail as well.
    int mask;
};

} // namespace

class DeviceDumpTest : public QObject
{
    Q_OBJECT

private slots:
    void movesWholeDevice_data();
    void movesWholeDevice();
    void refusesDamagedFiles();
    void cutsLongTexts();
    void restoresLastStoredPresetLast_data();
    void restoresLastStoredPresetLast();
    void emptiesSlotsThatTheDumpLacks();
    void keepsSlotWhosePresetIsRefused_data();
    void keepsSlotWhosePresetIsRefused();
    void restoresWhileMidiComesIn_data();
    void restoresWhileMidiComesIn();
    void restoresWhileDeviceIsBusy_data();
    void restoresWhileDeviceIsBusy();
    void givesMidiBackWhenItEndsEarly();
    void reportsWhatFailed();
    void endsWithoutDevice();
    void knowsOldFirmware_data();
    void knowsOldFirmware();
};

void DeviceDumpTest::movesWholeDevice_data()
{
    QTest::addColumn<bool>("isFromFile");
    QTest::newRow("at once") << false;
    QTest::newRow("from a file") << true;
}

void DeviceDumpTest::movesWholeDevice()
{
    QFETCH(bool, isFromFile);
    const ZentrixDump dump = anyDump();
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    QCOMPARE(Restored(zentrix, isFromFile ? readFile(fileOf(dump)) : dump).mask, 0);
    QCOMPARE(zentrix.sync.status(), Status::OutOfStep);
    // The counter must be exactly 1: the whole import stores the settings once, not once per
    // value.
    QCOMPARE(zentrix.device.with([](auto &memory) { return memory.settingsStored; }), 1);

    // What the editor has kept of its own writing does not count.
    zentrix.sync.disconnectPorts();
    QVERIFY(zentrix.connect());
    const ZentrixDump read = zentrix.sync.exportDump();
    QVERIFY(read.valid);
    QCOMPARE(read.presets.size(), dump.presets.size());
    for (std::size_t slot = 0; slot < read.presets.size(); ++slot) {
        const ZentrixDump::Preset &preset = read.presets[slot], &expected = dump.presets[slot];
        QCOMPARE(preset.name, expected.name);
        QCOMPARE(preset.annotations, expected.annotations);
        QVERIFY(preset.portNames == expected.portNames);
        // Compares whether there is a preset at all. Only then may the next step dereference both
        // pointers.
        QCOMPARE(!preset.pipes, !expected.pipes);
        if (preset.pipes)
            QCOMPARE(difference(*preset.pipes, *expected.pipes), "");
    }
    QCOMPARE(read.microtunings.size(), dump.microtunings.size());
    for (std::size_t slot = 0; slot < read.microtunings.size(); ++slot) {
        QCOMPARE(read.microtunings[slot].description, dump.microtunings[slot].description);
        QCOMPARE(read.microtunings[slot].cents, dump.microtunings[slot].cents);
    }
    QVERIFY(read.settings == dump.settings);
    QCOMPARE(read.deviceName, dump.deviceName);
    QVERIFY(read.devicePortNames == dump.devicePortNames);
    // The same number that knowsOldFirmware expects from 1.16.8 on. The cast is there because
    // QCOMPARE wants the same type on both sides.
    QCOMPARE(read.formatVersion, quint16(278));
}

void DeviceDumpTest::refusesDamagedFiles()
{
    const QByteArray file = fileOf(anyDump());
    // Shows that the file is good before it is damaged; otherwise the refusals below would prove
    // nothing.
    QVERIFY(readFile(file).valid);
    QVERIFY(!readFile(file.chopped(1)).valid);
    QVERIFY(!readFile(file + '\0').valid);
    // Takes the bytes 0, 97, 194 and so on, one at a time. The exclusive or flips a single bit, so
    // the byte surely differs from before, whatever its value was.
    for (int place = 0; place < file.size(); place += 97) {
        QByteArray damaged = file;
        damaged[place] = static_cast<char>(damaged[place] ^ 0x10);
        QVERIFY(!readFile(damaged).valid);
    }
}

void DeviceDumpTest::cutsLongTexts()
{
    ZentrixDump dump = anyDump();
    // The euro sign takes three bytes in UTF-8, which lets the cuts below show that no character
    // is split.
    const QString name = QString("€").repeated(100'000);
    dump.presets[0].name = dump.deviceName = name;
    dump.presets[0].portNames.of(PortDir::Input, 0) = name;
    const ZentrixDump read = readFile(fileOf(dump));
    QVERIFY(read.valid);
    // 341 signs make 1023 bytes, and one more would make 1026. For port and device names it is 10
    // signs or 30 bytes, where an eleventh would make 33.
    QCOMPARE(read.presets[0].name, name.left(341));
    QCOMPARE(read.presets[0].portNames.of(PortDir::Input, 0), name.left(10));
    QCOMPARE(read.deviceName, name.left(10));
}

void DeviceDumpTest::restoresLastStoredPresetLast_data()
{
    QTest::addColumn<int>("lastStored");
    QTest::addColumn<std::vector<quint32>>("order");

    using Order = std::vector<quint32>;
    // Slots go from 1 upwards, then 0, and the last stored one is held back to the very end. With
    // 2 that is 1, 3, 0, 2. Slot 9 does not exist among four, so nothing is held back for it and 0
    // stays at the end.
    QTest::newRow("one of many") << 2 << Order{1, 3, 0, 2};
    QTest::newRow("the first") << 0 << Order{1, 2, 3, 0};
    QTest::newRow("one of a larger device") << 9 << Order{1, 2, 3, 0};
}

void DeviceDumpTest::restoresLastStoredPresetLast()
{
    QFETCH(const int, lastStored);
    LinkedDevice zentrix;
    zentrix.device.with([](auto &memory) { memory.values[V::PresetCount] = 4; });
    QVERIFY(zentrix.connect());
    // Drops the requests of the connecting, so that the list read below holds just those of the
    // import.
    zentrix.device.takeRequests();
    ZentrixDump dump;
    dump.valid = true;
    dump.settings.lastStoredPreset = lastStored;
    // The dump has no presets, yet each of the four slots is stored, because slots that a dump
    // lacks are emptied.
    QCOMPARE(Restored(zentrix, dump).mask, 0);

    std::vector<quint32> order;
    for (const BoxComMessage &request : zentrix.device.takeRequests()) {
        // The fields are read from any request, whatever its kind, so the slot means something
        // only if the whole request equals a store of that slot.
        const auto [command, slot] = request.read<quint16, quint32>();
        if (request == request::storePreset(slot))
            order.push_back(slot);
    }
    QTEST(order, "order");
}

// Nothing of the slot that was restored before may get into them.
void DeviceDumpTest::emptiesSlotsThatTheDumpLacks()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    ZentrixDump dump = anyDump();
    QCOMPARE(Restored(zentrix, dump).mask, 0);
    // Slots 2 and 3 held presets after the first import and have none in this dump; slot 0 is the
    // one that stays.
    dump.presets.resize(1);
    dump.microtunings.clear();
    QCOMPARE(Restored(zentrix, dump).mask, 0);
    // One bit per slot: with only slot 0 left, the mask is 1.
    QCOMPARE(zentrix.sync.storedPresetMask(), 1u);
    zentrix.device.with([](auto &memory) {
        for (int slot = 1; slot < 8; ++slot) {
            const SimulatedPreset &preset = memory.stored(slot);
            QCOMPARE(difference(preset.store, HeapPipes(256, 512)), "");
            QCOMPARE(preset.name, "");
            QCOMPARE(preset.portNames, SimulatedPortNames());
            QCOMPARE(preset.comments[0], '\0');
        }
        QVERIFY(memory.microtunings[0].description.isEmpty());
    });
}

void DeviceDumpTest::keepsSlotWhosePresetIsRefused_data()
{
    QTest::addColumn<int>("place"); // of its pipe
    QTest::addColumn<int>("next");
    // Pipe 1 names itself as the next one. In the other row, pipe 200 fits the store of 256 in the
    // dump, but a device with room for 200 ends at 199.
    QTest::newRow("ring") << 1 << 1;
    QTest::newRow("of a larger device") << 200 << 0;
}

void DeviceDumpTest::keepsSlotWhosePresetIsRefused()
{
    QFETCH(const int, place);
    QFETCH(const int, next);
    LinkedDevice zentrix;
    zentrix.device.with([](auto &memory) { memory.values[V::PipeCapacity] = 200; });
    QVERIFY(zentrix.connect());
    ZentrixDump dump = anyDump();
    QCOMPARE(Restored(zentrix, dump).mask, 0);

    const auto refused = std::make_shared<HeapPipes>(256, 512);
    pipe_t input = make_input_pipe(0);
    input.setNext(static_cast<pipe_id_t>(next));
    // Written straight into the store, without PipeGraph, which is how a list in this state comes
    // about. The port head then makes the pipe reachable from port 0.
    refused->setPipe(static_cast<pipe_id_t>(place), input);
    refused->setPortHead(0, static_cast<pipe_id_t>(place));
    dump.presets[3].pipes = refused;
    dump.presets[3].name = "Refused";
    const Restored restored(zentrix, dump);
    QCOMPARE(restored.mask, 8);
    QCOMPARE(restored.presets, Slots{3});
    zentrix.device.with([](auto &memory) {
        // Pipes and name must both be those of the first import: a refused preset may not replace
        // a part of its slot.
        QCOMPARE(difference(memory.stored(3).store, *anyPreset(3)), "");
        QCOMPARE(memory.stored(3).name, nameOf(3).toUtf8());
    });
}

void DeviceDumpTest::restoresWhileMidiComesIn_data()
{
    QTest::addColumn<int>("progress"); // of each preset that is sent
    QTest::addColumn<Disturbance>("disturb");
    QTest::addColumn<bool>("isRestored");

    // Gives back the row, so that the caller can add the last column after the lambda.
    const auto row = [](const char *name, int progress, Disturbance disturb) -> QTestData & {
        return QTest::newRow(name) << progress << disturb;
    };
    // Loads the slot that is active anyway. The number of the current preset stays the same, so it
    // cannot tell that the live pipes were replaced. Later attempts go undisturbed and can
    // succeed.
    const Disturbance loadOnceAgain = [](SimulatedMemory &memory, int attempt) {
        if (attempt == 0)
            memory.load(memory.values[V::CurrentPreset]);
    };
    // Controller 1 is the mod wheel, which turns the Transpose pipe of the live preset. What is
    // stored must still have the value from the dump.
    row("controller", 100, [](SimulatedMemory &memory, int) {
        memory.receive(midi_event_t::controlChange(0, 1, 127));
    }) << true;
    row("Program Change", 100, [](SimulatedMemory &memory, int attempt) {
        if (attempt == 0)
            memory.load(1);
    }) << true;
    row("active slot again", 100, loadOnceAgain) << true;
    row("active slot again, between pipes", 2, loadOnceAgain) << true;
    // Switches between slot 0 and 1 at each attempt, so none is left in peace. The import has to
    // give up with mask 8, and both slots keep the earlier dump.
    row("Program Changes without end", 100, [](SimulatedMemory &memory, int attempt) {
        memory.load(attempt % 2);
    }) << false;
}

void DeviceDumpTest::restoresWhileMidiComesIn()
{
    QFETCH(const int, progress);
    QFETCH(const Disturbance, disturb);
    QFETCH(const bool, isRestored);
    LinkedDevice zentrix;
    zentrix.device.with([](auto &memory) {
        memory.values[V::PresetCount] = 2;
        memory.values[V::MicrotuningCount] = 0;
    });
    QVERIFY(zentrix.connect());
    const ZentrixDump before = transposingDump(-5), wanted = transposingDump(5);
    // This import comes before the signal is connected, so it runs undisturbed and the attempts
    // count from 0 in the second one.
    QCOMPARE(Restored(zentrix, before).mask, 0);

    int attempt = 0;
    // Runs while the second import is under way. An import that sends a preset anew passes the
    // same progress again, which raises the attempt.
    connect(&zentrix.sync, &ZentrixSync::progressChanged, &zentrix.listener, [&](int now) {
        if (now == progress)
            zentrix.device.with([&](auto &memory) { disturb(memory, attempt++); });
    });
    QCOMPARE(Restored(zentrix, wanted).mask, isRestored ? 0 : 8);
    zentrix.device.with([&](SimulatedMemory &memory) {
        for (const int slot : {0, 1}) {
            const ZentrixDump::Preset &expected = (isRestored ? wanted : before).presets[slot];
            QCOMPARE(difference(memory.stored(slot).store, *expected.pipes), "");
            QCOMPARE(memory.stored(slot).name, expected.name.toUtf8());
            QCOMPARE(memory.stored(slot).portNames, SimulatedPortNames());
        }
        // The block on MIDI must be lifted in both cases, also after the import has given up.
        QCOMPARE(memory.values[V::MidiControlBlock], 0u);
    });
}

void DeviceDumpTest::restoresWhileDeviceIsBusy_data()
{
    QTest::addColumn<SimulatedDevice::Interference>("interference");
    const auto row = [](const char *name, const SimulatedDevice::Interference &interference) {
        QTest::newRow(name) << interference;
    };
    row("load right before a store",
        [loads = 2](SimulatedMemory &memory, const BoxComMessage &request) mutable {
            // The counter goes down only at a MemoryCommand, because the first condition is tested
            // before it. The first two of them meet a load, with 2 and 1 left, and from the third
            // on there is none.
            if (request.opcode == Opcode::MemoryCommand && loads-- > 0)
                memory.load(memory.values[V::CurrentPreset]);
        });
    // CC and Clock pipes do so when MIDI passes, although none may change them.
    row("pipes that report themselves as changed",
        [](SimulatedMemory &memory, const BoxComMessage &) { memory.changedPipes.set(1); });
}

void DeviceDumpTest::restoresWhileDeviceIsBusy()
{
    QFETCH(const SimulatedDevice::Interference, interference);
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    const ZentrixDump wanted = transposingDump(5);
    QCOMPARE(Restored(zentrix, transposingDump(-5)).mask, 0);
    // Set after the first import, so just the second one suffers from it. It must still end with
    // mask 0: neither two loads nor flags that come up at each request may make it give up.
    zentrix.device.interfere(interference);
    QCOMPARE(Restored(zentrix, wanted).mask, 0);
    // The difference is worked out under the access to the memory and handed out, so that QCOMPARE
    // runs in the test function itself.
    for (const int slot : {0, 1})
        QCOMPARE(zentrix.device.with([&](auto &memory) {
            return difference(memory.stored(slot).store, *wanted.presets[slot].pipes);
        }),
                 "");
}

// The link ends over the refusal, but the device plays on.
void DeviceDumpTest::givesMidiBackWhenItEndsEarly()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    // Two refusals are overcome by asking again; the third ends the link, as the rows on refused
    // answers in device_faults_test.cpp show.
    zentrix.device.fail(Opcode::WriteMapping, Fault::Refused, 3);
    QCOMPARE(Restored(zentrix, transposingDump(0)).mask, 4 | 8 | 16);
    // Has to wait for the value, since the block may be lifted some time after the import has
    // returned.
    QTRY_COMPARE(
        zentrix.device.with([](auto &memory) { return memory.values[V::MidiControlBlock]; }), 0u);
}

void DeviceDumpTest::reportsWhatFailed()
{
    LinkedDevice zentrix;
    // 3 is 1 | 2, as there is neither a connection nor a valid dump. The checks after it take one
    // of the two reasons away in turn.
    QCOMPARE(Restored(zentrix, {}).mask, 3);
    QCOMPARE(Restored(zentrix, anyDump()).mask, 1);
    QVERIFY(!zentrix.sync.exportDump().valid);
    QVERIFY(zentrix.connect());
    QCOMPARE(Restored(zentrix, {}).mask, 2);

    ZentrixDump dump = anyDump();
    // One entry that the import does not take in each group: a port name, the button message and a
    // tuning. The others must get through, so the sets name slot 2 and slot 4 alone, and errors
    // stays empty because the link itself is fine.
    dump.presets[2].portNames.of(PortDir::Input, 0) = QString(33, 'x');
    dump.settings.customButtonMessage = QByteArray(215, 'x');
    dump.microtunings[4].cents = QVector<double>(128);
    const Restored restored(zentrix, dump);
    QCOMPARE(restored.mask, 4 | 8 | 16);
    QCOMPARE(restored.presets, Slots{2});
    QCOMPARE(restored.microtunings, Slots{4});
    QVERIFY(zentrix.errors.empty());
}

void DeviceDumpTest::endsWithoutDevice()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    const ZentrixDump dump = anyDump();
    QCOMPARE(Restored(zentrix, dump).mask, 0);
    zentrix.device.fail(Opcode::ReadMapping, Fault::Unplugged);
    QVERIFY(!zentrix.sync.exportDump().valid);

    zentrix.device.plug();
    QVERIFY(zentrix.connect());
    zentrix.device.fail(Opcode::WriteMapping, Fault::Unplugged);
    // With 2 as the last stored slot, the order is 1, 3 to 7, 0, 2. Slot 1 is empty and gets done;
    // slot 3 is the first with a preset and meets the fault, so it fails along with all that
    // follow.
    const Restored restored(zentrix, dump);
    QCOMPARE(restored.mask, 4 | 8 | 16);
    QCOMPARE(restored.presets, (Slots{0, 2, 3, 4, 5, 6, 7})); // it got as far as slot 1
    QCOMPARE(restored.microtunings, (Slots{0, 1, 2, 3, 4, 5, 6, 7}));
    // One report from the export that was cut off and one from the import; slots that fail after
    // the link is gone add none.
    QCOMPARE(zentrix.errors, (std::vector{-1, -1}));
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);
}

void DeviceDumpTest::knowsOldFirmware_data()
{
    QTest::addColumn<version_info_t>("firmware");
    QTest::addColumn<int>("format");
    QTest::addColumn<int>("flags");

    QTest::newRow("1.10.1") << version_info_t{1, 10, 1} << 0 << 0;
    QTest::newRow("1.11.11") << version_info_t{1, 11, 11} << 263 << 0;
    QTest::newRow("1.16.7") << version_info_t{1, 16, 7} << 277 << 5;
    QTest::newRow("1.16.8") << version_info_t{1, 16, 8} << 278 << 5;
    QTest::newRow("2.0.0") << version_info_t{2, 0, 0} << 278 << 5;
}

void DeviceDumpTest::knowsOldFirmware()
{
    QFETCH(const version_info_t, firmware);
    QFETCH(const int, flags);
    LinkedDevice zentrix;
    zentrix.device.with([&](auto &memory) {
        memory.firmware = firmware;
        // Rows without flags get revision 1, the others 6. The memory holds 5 as flags in each
        // row, so a result of 0 shows that the editor did not take the value from an old device.
        memory.values[V::FormatRevision] = flags == 0 ? 1 : 6;
        memory.values[V::Flags0] = 5;
    });
    QVERIFY(zentrix.connect(ZentrixSync::ConnectPurpose::Flasher));
    QTEST(int(zentrix.sync.presetFormatVersion()), "format");
    const DeviceSettings settings = zentrix.sync.deviceSettings();
    QCOMPARE(settings.flags0, flags);
    // An old device gives the default id, a newer one what its memory holds, which is 0 here.
    QCOMPARE(settings.usbVendorId, flags == 0 ? defaultUsbVendorId : 0);
    QCOMPARE(Restored(zentrix, transposingDump(0)).mask, 0);
}

QTEST_MAIN(DeviceDumpTest)
#include "device_dump_test.moc"
