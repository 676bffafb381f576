/*
 * Breaks the link, the answers or the stored data of a simulated device in many ways, and checks
 * how one operation of the editor ends then. Each row of the table joins a Cause, an Operation and
 * the expected Outcome with a time limit. The single test method brings the device to a known
 * state, applies the cause, runs the operation and compares its error, the status and the reported
 * codes. Afterwards it connects again if need be and uploads the document, which must bring the
 * device back in line whatever went wrong.
 */
#include "engine/midi_pipeline.h"
#include "testing/open_preset.h"
#include "testing/preset_rows.h"

#include <QtTest>

#include <functional>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using V = BoxComValue;

namespace {

// What goes wrong, what the editor does then, and what it makes of that.
using Cause = std::function<void(OpenPreset &)>;
using Operation = int (*)(OpenPreset &); // gives its error; 1 where it only tells that it failed
struct Outcome {
    int error;
    Status status;
    std::vector<int> reports; // the codes of errorOccured
};

constexpr int storedSlot = 2;
// Upper bounds for one operation. The longer one is for the rows about answers, which may have to
// wait for one that is late or lost before they ask again.
constexpr int atOnce = 2000, afterOneWait = 3500; // milliseconds

Cause fail(Opcode opcode, Fault fault, int times = 1)
{
    // Captures copies, because the cause runs long after the row was built. The delay goes along
    // with any kind of fault.
    return [=](OpenPreset &preset) {
        preset.zentrix.device.fail(opcode, fault, times, std::chrono::milliseconds(1050));
    };
}

// The port that the link uses is gone, or is another one.
void scanUnplugged(OpenPreset &preset)
{
    preset.zentrix.device.unplug();
    preset.zentrix.ports.refresh();
}
void scanMoved(OpenPreset &preset)
{
    // There is no refresh between the two calls, so the scan finds a device again, though not at
    // the port that the link uses.
    preset.zentrix.device.unplug();
    preset.zentrix.device.plug();
    preset.zentrix.ports.refresh();
}

// In the active preset and in the stored one: Input (1) > Transpose (2), with a mapping in slot 7
Cause damage(void (*change)(HeapPipes &))
{
    // Changes the memory behind the editor's back, so nothing is noticed until a download. One
    // change serves both the rows for the active and for the stored preset.
    return [change](OpenPreset &preset) {
        preset.zentrix.device.with([change](SimulatedMemory &memory) {
            change(memory.live().store);
            change(memory.stored(storedSlot).store);
        });
    };
}

// The rows below use byte 2 for the link to the next chain and byte 11 for the link to the next
// pipe.
void changePipe(HeapPipes &store, pipe_id_t id, int byte, quint8 value)
{
    pipe_t pipe = store.pipe(id);
    pipe[byte] = value;
    store.setPipe(id, pipe);
}

void linkMapping(HeapPipes &store, quint16 next)
{
    ParamMapping mapping;
    store.getEntry(1, mapping);
    mapping.setNext(next);
    store.setEntry(1, mapping);
}

int connectAgain(OpenPreset &preset)
{
    preset.zentrix.sync.disconnectPorts();
    // Forgets the statuses from before, so that the count below sees just those of this attempt.
    // The result is 1 only if connecting failed and OutOfStep never showed up; if it did, the
    // result is 0 and the row fails.
    preset.zentrix.statuses.clear();
    const bool isConnected = preset.zentrix.connect();
    // Not even for a moment
    return !isConnected && std::ranges::count(preset.zentrix.statuses, Status::OutOfStep) == 0;
}

int upload(OpenPreset &preset)
{
    const ZentrixSync::Upload sent = preset.upload();
    return sent ? 0 : sent.error();
}

int downloadFrom(OpenPreset &preset, int slot)
{
    const ISync::Download pipes = preset.zentrix.sync.download(slot);
    if (pipes)
        return 0;
    // A failure may come with the code 0, which would look like success here, so it becomes 1.
    return pipes.error() != 0 ? pipes.error() : 1;
}
int download(OpenPreset &preset) { return downloadFrom(preset, activePreset); }
int downloadStored(OpenPreset &preset) { return downloadFrom(preset, storedSlot); }

int readTuning(OpenPreset &preset)
{
    const auto cents = preset.zentrix.sync.readMicrotuningScale(0);
    // Gives 1 for wrong values as well as for none, since an empty optional is unequal too. The
    // expected single cent is what endsAsItShould puts into the memory.
    return cents != std::optional(QVector<double>{1});
}

int saveTuning(OpenPreset &preset)
{
    return !preset.zentrix.sync.writeMicrotuning(0, {"One cent", {1}});
}

int saveNames(OpenPreset &preset)
{
    return !preset.zentrix.sync.saveExtendedInfo("Name", "Device", 0, {});
}

int store(OpenPreset &preset) { return !preset.zentrix.sync.saveDevice(storedSlot, false); }

int readLiveParam(OpenPreset &preset)
{
    // This value stands for a failed read. Pipe 2 is the Transpose.
    return preset.zentrix.sync.fetchPipeParam(2, 1) == 0xFFFFFFFF;
}

int poll(OpenPreset &preset)
{
    preset.zentrix.sync.blockMidiControl();
    return !preset.zentrix.sync.isConnected();
}

// One change of each kind; the last one leaves nothing.
int edit(OpenPreset &preset)
{
    // Calls the listeners directly instead of editing the document. The document thus stays as it
    // was, which the test checks later, while the device is sent all the changes as one batch.
    MidiPipes::IListener &pipes = preset.zentrix.sync.pipesListener();
    MidiMappings::IParamListener &mappings = preset.zentrix.sync.mappingsListener();
    pipes.onBeginUpdate();
    pipes.onPipeChanged(9, {}, {});
    pipes.onParamChanged(9, 1, 0);
    pipes.onPortHeadChanged(9, 0);
    pipes.onGeneratorOrderChanged(1, 0);
    mappings.onListHeadChanged(9, 0, 0);
    mappings.onMappingChanged(9, {}, {});
    pipes.onCleared();
    pipes.onEndUpdate();
    return !preset.zentrix.sync.isSynced();
}

} // namespace

Q_DECLARE_METATYPE(Cause)
Q_DECLARE_METATYPE(Operation)
Q_DECLARE_METATYPE(Outcome)

class DeviceFaultsTest : public QObject
{
    Q_OBJECT

private slots:
    void endsAsItShould_data();
    void endsAsItShould();
};

void DeviceFaultsTest::endsAsItShould_data()
{
    QTest::addColumn<Cause>("cause");
    QTest::addColumn<Operation>("operation");
    QTest::addColumn<Outcome>("outcome");
    QTest::addColumn<int>("limit"); // milliseconds

    const auto pulled = [](Operation operation, const char *name, Opcode opcode, int error = 1,
                           const std::vector<int> &reports = {-1}) {
        // The number of the request is part of the name, so rows of the same operation stay
        // distinct.
        QTest::addRow("%s, cable pulled at request %d", name, int(opcode))
            << fail(opcode, Fault::Unplugged) << operation
            << Outcome{error, Status::Disconnected, reports} << atOnce;
    };
    for (const Opcode opcode :
         {Opcode::SequenceSync, Opcode::ReadValue, Opcode::ReadBytes, Opcode::ReadBlock,
          Opcode::ReadTuning, Opcode::WriteValue, Opcode::WriteBytes})
        pulled(connectAgain, "connect", opcode);
    // Whichever write is cut off, an upload gives -7; only the verdict at its end has a code of
    // its own, -8.
    for (const Opcode opcode : {Opcode::WriteValue, Opcode::WritePipe, Opcode::WritePortHead,
                                Opcode::WriteMappingHead, Opcode::WriteMapping})
        pulled(upload, "upload", opcode, -7);
    pulled(download, "download", Opcode::WriteValue);
    // Each stage of reading has its own code: port heads -2, pipes -3, mapping heads -5, mappings
    // -6. Rows without a number get 1 from downloadFrom.
    pulled(download, "download", Opcode::ReadPortHead, -2);
    pulled(download, "download", Opcode::ReadPipe, -3);
    pulled(download, "download", Opcode::ReadMappingHead, -5);
    pulled(download, "download", Opcode::ReadMapping, -6);
    pulled(download, "download", Opcode::ReadBlock);
    // The lost link reports -1, then the edit that met it adds its own code. The edits after it in
    // the batch stay silent: here six more follow, and still there are just two reports.
    pulled(edit, "edit", Opcode::WritePipe, 1, {-1, 100});
    pulled(edit, "edit", Opcode::WritePipeParam, 1, {-1, 111});
    pulled(edit, "edit", Opcode::WritePortHead, 1, {-1, 101});
    pulled(edit, "edit", Opcode::WriteGeneratorOrder, 1, {-1, 107});
    pulled(edit, "edit", Opcode::WriteMappingHead, 1, {-1, 109});
    pulled(edit, "edit", Opcode::WriteMapping, 1, {-1, 110});
    pulled(edit, "edit", Opcode::Clear, 1, {-1, 102});
    pulled(edit, "edit", Opcode::ReadBlock, 1, {-1, 100});
    // Waits for this one request, not for an opcode, because ReadValue is also used for other
    // values and would strike too early.
    const Cause pulledAtVerdict = [](OpenPreset &preset) {
        preset.zentrix.device.fail(request::readValue(V::PresetError), Fault::Unplugged);
    };
    // The column holds a function pointer of type Operation, and the data stream needs exactly
    // that type.
    QTest::newRow("edit, cable pulled at the verdict")
        << pulledAtVerdict << Operation(edit) << Outcome{1, Status::Disconnected, {-1, 105}} << atOnce;
    QTest::newRow("upload, cable pulled at the verdict")
        << pulledAtVerdict << Operation(upload) << Outcome{-8, Status::Disconnected, {-1}}
        << atOnce;
    pulled(saveTuning, "save microtuning", Opcode::WriteTuning);
    pulled(saveNames, "save names", Opcode::WriteBlock);
    pulled(saveNames, "save names", Opcode::WriteBytes);
    pulled(store, "store preset", Opcode::MemoryCommand);
    pulled(readLiveParam, "live parameter", Opcode::ReadValueArg);
    pulled(poll, "poll", Opcode::ReadBytes);

    const auto scanned = [](const char *name, void (*cause)(OpenPreset &)) {
        QTest::newRow(name) << Cause(cause) << Operation(poll)
                            << Outcome{1, Status::Disconnected, {-1}} << atOnce;
    };
    scanned("scan without the device", scanUnplugged);
    scanned("scan finds it elsewhere", scanMoved);

    const auto answered = [](const char *name, Fault fault, int times, const Outcome &outcome) {
        QTest::addRow("answer %s", name) << fail(Opcode::ReadTuning, fault, times)
                                         << Operation(readTuning) << outcome << afterOneWait;
    };
    const Outcome success{0, Status::InStep, {}};
    // The editor asks again after a refusal, and the third one in a row ends the link. The report
    // is then the opcode, not -1.
    answered("refused twice", Fault::Refused, 2, success);
    answered("refused three times", Fault::Refused, 3,
             {1, Status::Disconnected, {int(Opcode::ReadTuning)}});
    answered("late", Fault::Late, 1, success);
    answered("lost", Fault::Silent, 1, success);
    answered("damaged", Fault::Damaged, 1, success);
    answered("cut short", Fault::CutShort, 1, success);

    const auto damaged = [](const char *name, int error, void (*change)(HeapPipes &)) {
        // A broken active preset leaves the editor out of step. A broken stored one does not touch
        // the active preset, so the status stays InStep whatever the error.
        const Status status = error == 0 ? Status::InStep : Status::OutOfStep;
        QTest::addRow("%s in active preset", name)
            << damage(change) << Operation(download) << Outcome{error, status, {}} << atOnce;
        QTest::addRow("%s in stored preset", name) << damage(change) << Operation(downloadStored)
                                                   << Outcome{error, Status::InStep, {}} << atOnce;
    };
    damaged("nothing wrong", 0, [](HeapPipes &) {});
    // Pipe 1 names itself as the next chain. In the row after it, 64 is the first number past the
    // capacity of 64 that the test sets, as ids end at 63.
    damaged("ring of chains", -3, [](HeapPipes &store) { changePipe(store, 1, 2, 1); });
    damaged("no such chain", -3, [](HeapPipes &store) { changePipe(store, 1, 2, 64); });
    damaged("ring of pipes", -4, [](HeapPipes &store) { changePipe(store, 2, 11, 1); });
    damaged("no such pipe", -4, [](HeapPipes &store) { changePipe(store, 2, 11, 64); });
    damaged("ring of mappings", -6, [](HeapPipes &store) { linkMapping(store, 1); });
    // Unlike a missing pipe or chain, this does not make the download fail: the expected error is
    // 0.
    damaged("no such mapping", 0, [](HeapPipes &store) { linkMapping(store, 600); });
    // Pipe 2 is the Transpose, so the list of port 0 no longer starts with its Input. The links
    // can all be followed, and the error comes from the check of the pipeline instead of a read.
    damaged("list of another port", MidiPipeline::InputInvalid,
            [](HeapPipes &store) { store.setPortHead(0, 2); });
}

void DeviceFaultsTest::endsAsItShould()
{
    QFETCH(const Cause, cause);
    QFETCH(const Operation, operation);
    QFETCH(const Outcome, outcome);
    QFETCH(const int, limit);
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    preset.document.mapParameter(1, 7, {});
    // A copy, so that it keeps the state from before the operation.
    const HeapPipes before = preset.document.content().store;
    preset.zentrix.device.with([](auto &memory) {
        memory.values[V::PipeCapacity] = 64;
        memory.microtunings[0].pieces[0] = {1, 32768}; // one cent
    });
    QVERIFY(preset.connect());
    // Fills the slot that damage() changes and downloadStored() reads. It has to come before the
    // cause, which may already break the link.
    QVERIFY(preset.zentrix.sync.saveDevice(storedSlot, false));

    cause(preset);
    // Started after the cause, so the limit covers the operation alone.
    QElapsedTimer time;
    time.start();
    QCOMPARE(operation(preset), outcome.error);
    QVERIFY2(time.elapsed() < limit, qPrintable(QString::number(time.elapsed())));
    QCOMPARE(preset.zentrix.sync.status(), outcome.status);
    QCOMPARE(preset.zentrix.errors, outcome.reports);
    // No failure may alter what the user has open, not even a download that broke off halfway.
    QCOMPARE(difference(preset.document.content().store, before), "");

    if (preset.zentrix.sync.isConnected()) {
        // Where the link has survived, the operation must not leave a batch open or a stored
        // preset selected. A failed QCOMPARE in here leaves just the lambda; the test still counts
        // as failed but goes on.
        preset.zentrix.device.with([](auto &memory) {
            QCOMPARE(memory.values[V::BatchState], 0u);
            QCOMPARE(memory.values[V::PresetContext], 255u);
        });
    } else {
        preset.zentrix.device.plug();
        QVERIFY(preset.zentrix.connect());
    }
    // Works on a device that may be damaged, cleared by edit() or freshly connected, and must make
    // it equal to the document again.
    QVERIFY(preset.upload());
    QCOMPARE(preset.difference(), "");
}

QTEST_MAIN(DeviceFaultsTest)
#include "device_faults_test.moc"
