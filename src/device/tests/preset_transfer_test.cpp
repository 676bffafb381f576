/*
 * Follows presets on their way between the editor and the device: single edits in batches, whole
 * uploads and downloads, and what is left after a failure. An OpenPreset provides a document
 * linked to a simulated device. Several tests empty the device's record of requests, do one thing
 * and then read the record as a short text or count in it. Others compare the document with the
 * device's memory, or damage that memory first to see how the sync gets out of it.
 */
#include "engine/midi_pipeline.h"
#include "testing/open_preset.h"
#include "testing/preset_rows.h"
#include "testing/random_edits.h"

#include <QtTest>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using V = BoxComValue;

namespace {

// Makes pipe 2 lead back to pipe 1, so that the chain runs 1, 2, 1 and so on. This takes for
// granted that pipe 1 leads to pipe 2, as it does in a preset that starts with "Input >
// Transpose".
void damageChain(HeapPipes &store)
{
    pipe_t pipe = store.pipe(2);
    pipe.setNext(1);
    store.setPipe(2, pipe);
}

// The requests of edits: [ and ] a batch, ? whether the preset is sound, 5 that pipe, p5 a
// parameter of it, and so on.
QString text(const std::vector<BoxComMessage> &requests)
{
    // Requests of other kinds leave no trace in the text, so a match says nothing about them.
    QString text;
    for (const BoxComMessage &request : requests) {
        // Read before the opcode is known; the two values have a meaning for WriteValue alone and
        // are looked at just there.
        const auto [id, value] = request.read<V, quint32>();
        if (request == request::readValue(V::PresetError))
            text += '?';
        else if (request.opcode == Opcode::WriteValue && id == V::BatchState)
            text += value != 0 ? '[' : ']';
        else if (request.opcode == Opcode::WritePipe)
            text += QString::number(std::get<0>(request.read<pipe_id_t>()));
        else if (request.opcode == Opcode::WritePipeParam)
            text += 'p';
    }
    return text;
}

} // namespace

class PresetTransferTest : public QObject
{
    Q_OBJECT

private slots:
    void sendsEditsTogether_data();
    void sendsEditsTogether();
    void staysInStep_data();
    void staysInStep();
    void dropsEditsThatFailed();
    void dropsEditsOfTheLastPreset();
    void reportsUnsoundEdits();
    void movesWholePresets();
    void keepsOutputNames();
    void endsAtRingInPortList();
    void refusesUnsoundUpload();
    void canBeCancelled();
};

void PresetTransferTest::sendsEditsTogether_data()
{
    QTest::addColumn<QString>("edits"); // ( and ) an update, all else like the requests
    QTest::addColumn<QString>("requests");

    // Two writes of one pipe in direct succession become one. As soon as anything comes in
    // between, as in the next two rows, all of them are sent in their order.
    QTest::newRow("one pipe twice") << "(55)"
                                    << "[5]?";
    QTest::newRow("another one in between") << "(565)"
                                            << "[565]?";
    QTest::newRow("a parameter in between") << "(5p5)"
                                            << "[5p5]?";
    // Inner updates open no batch of their own; the outermost one sets the limits.
    QTest::newRow("updates in updates") << "(5(6)7)"
                                        << "[567]?";
    QTest::newRow("one after the other") << "(5)(6)"
                                         << "[5]?[6]?";
    // A write outside of an update is not sent at once. It waits and goes out at the head of the
    // next batch.
    QTest::newRow("in front of an update") << "5(6)"
                                           << "[56]?";
    // Even an empty update sends its batch and asks whether the preset is sound, which other tests
    // use to see that nothing is waiting.
    QTest::newRow("nothing") << "()"
                             << "[]?";
}

void PresetTransferTest::sendsEditsTogether()
{
    QFETCH(const QString, edits);
    OpenPreset preset;
    QVERIFY(preset.connect());
    preset.zentrix.device.takeRequests();

    // These pipes report straight to the sync, so the calls arrive exactly as the row spells them,
    // without a document adding its own.
    MidiPipes pipes;
    pipes.setListener(&preset.zentrix.sync.pipesListener());
    quint8 value = 0;
    for (const QChar edit : edits) {
        pipe_t record;
        // The value grows with each character, so no two records are the same. In "(55)" the
        // writes carry 2 and 3, and the comparison at the end shows that the merged one is the
        // later, with 3.
        record[0] = ++value;
        record[10] = kind::transpose;
        if (edit == '(')
            pipes.beginUpdate();
        else if (edit == ')')
            pipes.endUpdate();
        else if (edit == 'p')
            pipes.setParam(5, 1, value);
        else
            pipes.setPipe(edit.digitValue(), record);
    }
    QTEST(text(preset.zentrix.device.takeRequests()), "requests");
    QCOMPARE(preset.onDevice().pipe(5), pipes.pipe(5));
}

void PresetTransferTest::staysInStep_data()
{
    QTest::addColumn<int>("seed");
    for (int seed = 1; seed <= 3; ++seed)
        QTest::addRow("series %d", seed) << seed;
}

void PresetTransferTest::staysInStep()
{
    QFETCH(const int, seed);
    OpenPreset preset;
    QVERIFY(preset.connect());
    RandomEdits edits(preset.document, seed);
    for (int i = 0; i < 200; ++i) {
        edits.makeOne();
        const int step = preset.undo.index();
        // Goes back by some steps, but not below 0, so the device has to follow undoing as well as
        // editing.
        preset.undo.setIndex(std::max(0, step - edits.below(3)));
        QCOMPARE(preset.difference(), "");
        // Otherwise the steps stay undone, and the next edit starts from this older state.
        if (edits.below(8) > 0)
            preset.undo.setIndex(step);
        QCOMPARE(preset.difference(), "");
    }
    // Makes sure that the series really left a fair number of steps behind; with few of them,
    // staying in step would prove little.
    QVERIFY(preset.undo.count() > 30);
    QVERIFY(preset.zentrix.errors.empty());
}

// What is left of an edit must not get into the preset of the next connection.
void PresetTransferTest::dropsEditsThatFailed()
{
    OpenPreset preset;
    QVERIFY(preset.connect());
    addRows(preset.document, {"Input"});
    // Breaks the link in the middle of the next edit, when a part of it has been sent and the rest
    // is still to come.
    preset.zentrix.device.fail(Opcode::WritePortHead, Fault::Unplugged);
    addRows(preset.document, {"Input > Transpose > Output"});
    QCOMPARE(preset.zentrix.errors, (std::vector{-1, 101}));
    QCOMPARE(preset.zentrix.sync.status(), Status::Disconnected);

    preset.zentrix.device.plug();
    QVERIFY(preset.connect());
    preset.zentrix.device.takeRequests();
    preset.document.toggleBypass(preset.document.index(0, 0));
    // The letter p carries no number, so this reads as a parameter write followed by one of the
    // whole pipe 2. Remains of the failed rows would show up as further pipes.
    QCOMPARE(text(preset.zentrix.device.takeRequests()), "[p2]?");
    QCOMPARE(preset.difference(), "");
}

void PresetTransferTest::dropsEditsOfTheLastPreset()
{
    OpenPreset preset;
    QVERIFY(preset.connect());
    MidiPipes pipes;
    pipes.setListener(&preset.zentrix.sync.pipesListener());
    pipes.setPipe(5, {}); // waits for the next update
    // The upload replaces the preset that the waiting pipe belonged to. If the pipe survived, the
    // text below would be "[5]?".
    QVERIFY(preset.upload());
    preset.zentrix.device.takeRequests();
    pipes.beginUpdate();
    pipes.endUpdate();
    QCOMPARE(text(preset.zentrix.device.takeRequests()), "[]?");
}

void PresetTransferTest::reportsUnsoundEdits()
{
    OpenPreset preset;
    QVERIFY(preset.connect());
    addRows(preset.document, {"Input > Transpose"});
    // Damages the device's side alone. The edit that follows is sound in itself, but the check at
    // the end of its batch comes across the loop, which has to end the connection.
    preset.zentrix.device.with([](auto &memory) { damageChain(memory.live().store); });
    preset.document.toggleBypass(preset.document.index(0, 0));
    QCOMPARE(preset.zentrix.errors, {106});
    QCOMPARE(preset.zentrix.sync.status(), Status::Disconnected);
}

void PresetTransferTest::movesWholePresets()
{
    OpenPreset preset;
    QVERIFY(preset.zentrix.connect());
    RandomEdits edits(preset.document, 1);
    for (int i = 0; i < 200; ++i)
        edits.makeOne();
    QVERIFY(preset.upload());
    QCOMPARE(preset.zentrix.sync.status(), Status::InStep);
    QCOMPARE(preset.difference(), "");

    QVERIFY(preset.zentrix.sync.saveDevice(2, false));
    // The active preset and the copy just saved into slot 2 have to come back alike, both equal to
    // the document.
    for (const int slot : {activePreset, 2}) {
        const auto downloaded = preset.zentrix.sync.download(slot);
        QVERIFY(downloaded);
        QCOMPARE(difference(**downloaded, preset.document.content().store), "");
    }
    // This test has stored nothing in slot 3. The download fails, but that says nothing against
    // the open preset, so the status stays as it was.
    QVERIFY(preset.zentrix.sync.download(3) == failed(-7));
    QCOMPARE(preset.zentrix.sync.status(), Status::InStep);
}

void PresetTransferTest::keepsOutputNames()
{
    OpenPreset preset;
    QVERIFY(preset.connect());
    ZentrixSync &sync = preset.zentrix.sync;
    QVERIFY(sync.setPortName(PortDir::Output, 3, "SYNTH"));
    // The download reads the preset from the device again; the name set before must come through
    // that unchanged.
    QVERIFY(sync.download(activePreset));
    QCOMPARE(sync.portName(PortDir::Output, 3), "SYNTH");
}

void PresetTransferTest::endsAtRingInPortList()
{
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    QVERIFY(preset.connect());
    preset.zentrix.device.with([](SimulatedMemory &memory) {
        pipe_t input = memory.live().store.pipe(1);
        // Pipe 1 now names itself as the next in the list. Whoever follows the list without
        // remembering where it has been would never finish.
        pipe_set_list_next(input, 1);
        memory.live().store.setPipe(1, input);
    });
    preset.zentrix.device.takeRequests();
    QVERIFY(!preset.zentrix.sync.download(activePreset));
    // One single read of pipe 1 shows that the download stopped when the list came back to it.
    QCOMPARE(std::ranges::count(preset.zentrix.device.takeRequests(), request::readPipe(1)), 1);
}

void PresetTransferTest::refusesUnsoundUpload()
{
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    QVERIFY(preset.connect());
    // A copy, so the document stays sound and the damage exists only in what is sent.
    PresetContent damaged = preset.document.content();
    damageChain(damaged.store);
    QVERIFY(preset.zentrix.sync.sendPreset(damaged) == failed(int(MidiPipeline::ChainLoop)));
    QCOMPARE(preset.zentrix.sync.status(), Status::OutOfStep);
    // The same count as after a cancelled upload: the refused preset is not left on the device,
    // although its row alone has two pipes.
    QCOMPARE(preset.onDevice().usedCount(), 1);
}

void PresetTransferTest::canBeCancelled()
{
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    QVERIFY(preset.connect());
    ZentrixSync &sync = preset.zentrix.sync;
    // The sync is both sender and receiver in one thread, so cancel() runs inside the signal, in
    // the middle of the transfer. The connection stays for the upload below.
    connect(&sync, &ZentrixSync::progressChanged, &sync, &ZentrixSync::cancel);
    QVERIFY(sync.download(activePreset) == failed(0));
    QCOMPARE(sync.status(), Status::OutOfStep);
    // A cancelled download has only read, so the device still holds the same as the document, even
    // if the status no longer vouches for it.
    QCOMPARE(preset.difference(), "");

    QVERIFY(preset.upload() == failed(0));
    QCOMPARE(sync.status(), Status::OutOfStep);
    QCOMPARE(preset.onDevice().usedCount(), 1); // nothing is better than half of it
}

QTEST_MAIN(PresetTransferTest)
#include "preset_transfer_test.moc"
