/*
 * Checks how the sync object notices what happens on the device by itself: turned knobs, loaded
 * presets, probed events and a captured MIDI event. The tests change the simulated memory directly
 * and then either wait for the poll to report it by signal or ask at once with blockMidiControl(),
 * which returns flags for what it has just found. Pipe changes are passed on only after a download
 * has brought both sides in step. Request counts show when polling rests and when it resumes.
 */
#include "engine/kinds/io_pipes.h"
#include "engine/kinds/value_pipes.h"
#include "engine/pipe_kind.h"
#include "testing/event_text.h"
#include "testing/linked_device.h"

#include <QtTest>

using Status = ZentrixSync::Status;
using V = BoxComValue;
constexpr pipe_id_t transpose = 2;

// In step with a preset of two pipes.
struct SyncedDevice : LinkedDevice {
    // Pipe 1 is the input at the head of port 0 and leads to the transpose pipe. The status is
    // noted inside the signal handler, as a later look could not tell whether it had changed
    // before or after the signal.
    SyncedDevice()
    {
        device.with([](SimulatedMemory &memory) {
            pipe_t input = make_input_pipe(0);
            input.setNext(transpose);
            memory.live().store.setPipe(1, input);
            memory.live().store.setPipe(transpose, make_transpose_pipe(0));
            memory.live().store.setPortHead(0, 1);
        });
        QObject::connect(&sync, &ZentrixSync::pipeChanged, &sync,
                         [this](pipe_id_t id, const pipe_t &pipe) { changedPipes[id] = pipe; });
        QObject::connect(&sync, &ZentrixSync::currentPresetChanged, &sync, [this](quint8 preset) {
            presets << preset;
            statusAtChange = sync.status();
        });
    }
    // Connecting alone does not bring the two in step; followsKnobs() relies on that and calls
    // connect() first.
    bool synchronize() { return connect() && sync.download(activePreset); }

    QMap<pipe_id_t, pipe_t> changedPipes;
    QList<int> presets;
    Status statusAtChange{};
};

using Happening = void (*)(SyncedDevice &);
Q_DECLARE_METATYPE(Happening)
Q_DECLARE_METATYPE(version_info_t)

class DeviceMonitorTest : public QObject
{
    Q_OBJECT

private slots:
    void followsKnobs();
    void leavesStepWithOtherPreset();
    void waitsForTransfers();
    void fetchesProbedEvents();
    void catchesUpWithManyEvents();
    void choosesProbes_data();
    void choosesProbes();
    void learnsMidiEvent_data();
    void learnsMidiEvent();
};

namespace {

// Since the last call. Those that look for probed events alone do not count.
int countPolls(SimulatedDevice &device)
{
    // takeRequests() empties the list, so each request is counted once and callers must add up the
    // results while they wait.
    return std::ranges::count(device.takeRequests(), request::readBytes(V::ChangedPipes));
}

} // namespace

void DeviceMonitorTest::followsKnobs()
{
    SyncedDevice zentrix;
    QVERIFY(zentrix.connect());
    const auto turnKnob = [&zentrix](int semitones) {
        // The engine's own pipe supplies the raw parameter, so the test need not know how
        // semitones are encoded.
        const quint32 value = pipe_get_param(make_transpose_pipe(semitones), 1);
        zentrix.device.with(
            [value](SimulatedMemory &memory) { memory.turnKnob(transpose, 1, value); });
    };
    turnKnob(3); // The open preset is still another one.
    // The change is reported as a flag, but pipeChanged stays silent because the editor does not
    // hold this preset yet.
    QCOMPARE(zentrix.sync.blockMidiControl(), quint32(ISync::PipesChanged));
    zentrix.sync.unblockMidiControl();
    QVERIFY(zentrix.changedPipes.isEmpty());

    QVERIFY(zentrix.synchronize());
    turnKnob(5);
    QTRY_COMPARE(zentrix.changedPipes.value(transpose), make_transpose_pipe(5));
    QCOMPARE(zentrix.changedPipes.size(), 1);
    // The poll has already fetched the change, so nothing is left to report.
    QCOMPARE(zentrix.sync.blockMidiControl(), 0u);
}

void DeviceMonitorTest::leavesStepWithOtherPreset()
{
    SyncedDevice zentrix;
    QVERIFY(zentrix.synchronize());
    zentrix.device.with([](SimulatedMemory &memory) { memory.load(4); });
    QTRY_COMPARE(zentrix.presets, QList{4});
    QCOMPARE(zentrix.statusAtChange, Status::OutOfStep);
    QVERIFY(zentrix.changedPipes.isEmpty());

    zentrix.device.with([](SimulatedMemory &memory) { memory.load(5); });
    // No waiting here: blockMidiControl() looks for changes itself and has sent the signal by the
    // time it returns, as the next line shows.
    QCOMPARE(zentrix.sync.blockMidiControl(), quint32(ISync::PresetChanged));
    QCOMPARE(zentrix.presets, (QList{4, 5}));
}

// Windows that show the progress handle events, the poll's timer among them.
void DeviceMonitorTest::waitsForTransfers()
{
    SyncedDevice zentrix;
    QVERIFY(zentrix.connect());
    zentrix.device.takeRequests();
    // Waiting in the handler runs the event loop in the middle of the transfer. The poll's timer
    // may fire there but must send nothing, and blockMidiControl() must return 0 instead of asking
    // the device.
    QObject::connect(&zentrix.sync, &ZentrixSync::maximumChanged, [&] {
        QTest::qWait(400);
        QCOMPARE(zentrix.sync.blockMidiControl(), 0u);
    });
    QVERIFY(zentrix.synchronize());
    int polls = countPolls(zentrix.device);
    QCOMPARE(polls, 0);
    // Polling has to resume after the transfer. The macro evaluates its expression again and
    // again, hence the sum.
    QTRY_VERIFY((polls += countPolls(zentrix.device)) > 0);
}

void DeviceMonitorTest::fetchesProbedEvents()
{
    SyncedDevice zentrix;
    QVERIFY(zentrix.connect());
    // The stream carries only the low 16 bits of a time. The upper half comes from the device's
    // clock: 0x5680 in the stream becomes 0x12345680, eight ticks after the probe was set.
    zentrix.device.with([](SimulatedMemory &memory) { memory.ticks = 0x12345678; });
    QVERIFY(zentrix.sync.setProbedPipeId(1, transpose));
    QCOMPARE(zentrix.sync.probeSlot(1).startSequence, 0x12345678u);

    std::vector<ProbeBatchMetadata> batches;
    std::vector<ProbeDecoder::event_t> events;
    QObject::connect(&zentrix.sync, &ZentrixSync::probedEventsWithMetadata,
                     [&](const ProbeBatchMetadata &metadata, const auto &batch) {
                         batches.push_back(metadata);
                         events = batch;
                     });
    const auto send = [&zentrix](const char *stream) {
        zentrix.device.with([stream](SimulatedMemory &memory) {
            memory.probeStream += QByteArray::fromHex(stream);
        });
    };
    send("ff8801 ff81 5680 903c64 01 904064"); // a note and what it became
    QTRY_COMPARE(batches.size(), 1u);
    QCOMPARE(batches[0].slot, 1);
    QCOMPARE(batches[0].probedPipeId, transpose);
    QCOMPARE(batches[0].lastSequence, 2u);
    QCOMPARE(events.at(1).ticks, 0x12345680u);

    // The clock moves on before the loss is reported, so the next event's 0x0010 must be completed
    // to 0x20000010. Keeping the old upper half would give 0x12340010.
    zentrix.device.with([](SimulatedMemory &memory) { memory.ticks = 0x20000000; });
    send("ff8f"); // events were lost
    QTRY_COMPARE(batches.size(), 2u);
    send("ff82 0010 01 f8");
    QTRY_COMPARE(batches.size(), 3u);
    // The first batch ended with 2, so the loss has used up a number of its own and leaves a gap
    // for receivers to see.
    QCOMPARE(batches[2].firstSequence, 4u);
    QCOMPARE(events.at(0).ticks, 0x20000010u);
}

void DeviceMonitorTest::catchesUpWithManyEvents()
{
    SyncedDevice zentrix;
    QVERIFY(zentrix.connect());
    std::size_t count = 0;
    QObject::connect(&zentrix.sync, &ZentrixSync::probedEvents,
                     [&count](const auto &events) { count += events.size(); });
    constexpr std::size_t sent = 1000;
    zentrix.device.takeRequests();
    zentrix.device.with([](SimulatedMemory &memory) {
        // Six bytes repeated 1000 times make 6000, which is where the 30 answers come from.
        memory.probeStream = QByteArray::fromHex("ff82 0005 01 f8").repeated(sent);
    });
    QTRY_COMPARE(count, sent);
    // 30 answers of 200 bytes: two in the first poll, then four in each.
    const std::vector<BoxComMessage> requests = zentrix.device.takeRequests();
    // search_n gives an empty range, which counts as false, unless four such requests follow each
    // other directly.
    QVERIFY(std::ranges::search_n(requests, 4, request::readBytes(V::ProbeStream)));
}

void DeviceMonitorTest::choosesProbes_data()
{
    QTest::addColumn<version_info_t>("firmware");
    QTest::addColumn<bool>("hasFilters");

    QTest::newRow("1.16.9") << version_info_t{1, 16, 9} << true;
    QTest::newRow("1.16.8") << version_info_t{1, 16, 8} << false;
}

void DeviceMonitorTest::choosesProbes()
{
    QFETCH(const version_info_t, firmware);
    QFETCH(const bool, hasFilters);
    LinkedDevice zentrix;
    ZentrixSync &sync = zentrix.sync;
    QVERIFY(!sync.setProbedPipeId(1, 5)); // there is no device yet
    zentrix.device.with([&firmware](SimulatedMemory &memory) { memory.firmware = firmware; });
    QVERIFY(zentrix.connect());

    QVERIFY(sync.setProbedPipeId(1, 5) && sync.setProbedPipeId(3, 7));
    const pipe_probe_filter_t filter{0x01020304, 5, 0x0607, 8};
    // Older firmware refuses the filter, and the slot must then not pretend to have it.
    QCOMPARE(sync.setProbeFilter(2, filter), hasFilters);
    // Slots run from 0 to 3. Asking for slot 4 below gives an empty slot.
    QVERIFY(!sync.setProbedPipeId(4, 1) && !sync.setProbeFilter(4, filter));
    QCOMPARE(sync.probeSlot(3).probedPipeId, 7);
    QCOMPARE(sync.probeSlot(2).filter == filter, hasFilters);
    QCOMPARE(sync.probeSlot(4).probedPipeId, 0);
    zentrix.device.with([hasFilters](SimulatedMemory &memory) {
        if (!hasFilters) {
            // Older firmware takes the four pipe ids in one number, slot 0 in the lowest byte: 5
            // sits in byte 1 and 7 in byte 3.
            QCOMPARE(memory.values[V::ProbedPipes], 0x07000500u);
            return;
        }
        QCOMPARE(memory.bytes[V::ProbedPipes], QByteArray::fromHex("00050007"));
        // A filter takes 12 bytes, so slot 2 starts at 24. Its numbers are little-endian:
        // 0x01020304 is stored as 04 03 02 01, and 0x0607 as 07 06.
        QCOMPARE(memory.bytes[V::ProbeFilters].mid(24, 12),
                 QByteArray::fromHex("04030201 05000000 0706 0800"));
    });
    // Neither the refusals nor the attempt before connecting may show up as device errors.
    QVERIFY(zentrix.errors.empty());
}

void DeviceMonitorTest::learnsMidiEvent_data()
{
    QTest::addColumn<Happening>("happening");
    QTest::addColumn<QString>("event");
    QTest::addColumn<QList<int>>("presets");
    QTest::addColumn<bool>("isConnected");

    // Happenings are plain function pointers, so the lambdas given here cannot capture anything
    // and get the device as an argument.
    const auto row = [](const char *name, const char *event, const QList<int> &presets,
                        bool isConnected, Happening happening) {
        QTest::newRow(name) << happening << QString(event) << presets << isConnected;
    };
    row("captured", "on 60", {}, true, [](SyncedDevice &zentrix) {
        zentrix.device.with([](auto &memory) { memory.values[V::CapturedEvent] = 0x643C9009; });
    });
    row("cancelled", "", {}, true, [](SyncedDevice &zentrix) { zentrix.sync.cancel(); });
    row("other preset", "", {3}, true,
        [](SyncedDevice &zentrix) { zentrix.device.with([](auto &memory) { memory.load(3); }); });
    row("disconnected", "", {}, false,
        [](SyncedDevice &zentrix) { zentrix.sync.disconnectPorts(); });
    row("unplugged", "", {}, false, [](SyncedDevice &zentrix) { zentrix.device.unplug(); });
}

void DeviceMonitorTest::learnsMidiEvent()
{
    QFETCH(const Happening, happening);
    QFETCH(const bool, isConnected);
    SyncedDevice zentrix;
    // An old event, note 0x3E or 62, is still in memory. It must not be taken for the new one: the
    // first row expects 60, the others nothing.
    zentrix.device.with([](auto &memory) { memory.values[V::CapturedEvent] = 0x643E9009; });
    QVERIFY(zentrix.synchronize());
    // sniffMidiEvent() returns only when something has ended the wait, so the happening must be
    // scheduled before the call and runs while it waits.
    QTimer::singleShot(50, &zentrix.sync, [&] { happening(zentrix); });
    const std::optional<midi_event_t> event = zentrix.sync.sniffMidiEvent();
    QTEST(event ? event_text::print(*event) : QString(), "event");
    QTEST(zentrix.presets, "presets");
    QCOMPARE(zentrix.sync.isConnected(), isConnected);

    zentrix.device.takeRequests();
    int polls = 0;
    // Polling must go on after learning, however that ended, as long as the device is still there.
    if (isConnected)
        QTRY_VERIFY((polls += countPolls(zentrix.device)) > 0);
}

QTEST_GUILESS_MAIN(DeviceMonitorTest)
#include "device_monitor_test.moc"
