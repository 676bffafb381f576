#include "engine/midi_pipeline.h"
#include "testing/linked_device.h"
#include "testing/preset_difference.h"
#include "testing/preset_rows.h"
#include "testing/random_edits.h"

#include <QtTest>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using V = BoxComValue;
using Damage = void (*)(HeapPipes &);
Q_DECLARE_METATYPE(Damage)
Q_DECLARE_METATYPE(Opcode)

namespace {

// A preset that is open in the editor, and the device.
struct OpenPreset {
    OpenPreset()
    {
        document.setPipesListener(&zentrix.sync.pipesListener());
        document.setMappingsListener(&zentrix.sync.mappingsListener());
    }

    bool connect() { return zentrix.connect() && upload(); }
    bool upload()
    {
        return zentrix.sync.upload(document.getPipes(), document.getMappings(), error);
    }
    HeapPipes onDevice()
    {
        return zentrix.device.with([](auto &memory) { return memory.live().store; });
    }
    QString difference() { return ::difference(document.content().store, onDevice()); }

    LinkedDevice zentrix;
    int error = 0; // of the last upload
    QUndoStack undo;
    PipelineModel document{undo, zentrix.sync};
};

void changePipe(HeapPipes &store, pipe_id_t id, int byte, quint8 value)
{
    pipe_t pipe = store.pipe(id);
    pipe[byte] = value;
    store.setPipe(id, pipe);
}

void damageChain(HeapPipes &store) { changePipe(store, 2, 11, 1); }

void linkMapping(HeapPipes &store, quint16 next)
{
    ParamMapping mapping;
    store.getEntry(1, mapping);
    mapping.setNext(next);
    store.setEntry(1, mapping);
}

// The requests of edits: [ and ] a batch, ? whether the preset is sound, 5 that pipe, p5 a
// parameter of it, and so on.
QString text(const std::vector<BoxComMessage> &requests)
{
    QString text;
    for (const BoxComMessage &request : requests) {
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
    void reportsUnsoundEdits();
    void movesWholePresets();
    void refusesUnsoundUpload();
    void refusesDamagedPresets_data();
    void refusesDamagedPresets();
    void endsWithoutDevice_data();
    void endsWithoutDevice();
    void canBeCancelled();
};

void PresetTransferTest::sendsEditsTogether_data()
{
    QTest::addColumn<QString>("edits"); // ( and ) an update, all else like the requests
    QTest::addColumn<QString>("requests");

    QTest::newRow("one pipe twice") << "(55)"
                                    << "[5]?";
    QTest::newRow("another one in between") << "(565)"
                                            << "[565]?";
    QTest::newRow("a parameter in between") << "(5p5)"
                                            << "[5p5]?";
    QTest::newRow("updates in updates") << "(5(6)7)"
                                        << "[567]?";
    QTest::newRow("one after the other") << "(5)(6)"
                                         << "[5]?[6]?";
    QTest::newRow("in front of an update") << "5(6)"
                                           << "[56]?";
    QTest::newRow("nothing") << "()"
                             << "[]?";
}

void PresetTransferTest::sendsEditsTogether()
{
    QFETCH(const QString, edits);
    OpenPreset preset;
    QVERIFY(preset.connect());
    preset.zentrix.device.takeRequests();

    MidiPipes pipes;
    pipes.setListener(&preset.zentrix.sync.pipesListener());
    quint8 value = 0;
    for (const QChar edit : edits) {
        pipe_t record;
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
        preset.undo.setIndex(std::max(0, step - edits.below(3)));
        QCOMPARE(preset.difference(), "");
        if (edits.below(8) > 0)
            preset.undo.setIndex(step);
        QCOMPARE(preset.difference(), "");
    }
    QVERIFY(preset.undo.count() > 30);
    QVERIFY(preset.zentrix.errors.empty());
}

// What is left of an edit must not get into the preset of the next connection.
void PresetTransferTest::dropsEditsThatFailed()
{
    OpenPreset preset;
    QVERIFY(preset.connect());
    addRows(preset.document, {"Input"});
    preset.zentrix.device.fail(Opcode::WritePortHead, Fault::Unplugged);
    addRows(preset.document, {"Input > Transpose > Output"});
    QCOMPARE(preset.zentrix.errors, (std::vector{-1, 101}));
    QCOMPARE(preset.zentrix.sync.status(), Status::Disconnected);

    preset.zentrix.device.plug();
    QVERIFY(preset.connect());
    preset.zentrix.device.takeRequests();
    preset.document.toggleBypass(preset.document.index(0, 0));
    QCOMPARE(text(preset.zentrix.device.takeRequests()), "[p2]?");
    QCOMPARE(preset.difference(), "");
}

void PresetTransferTest::reportsUnsoundEdits()
{
    OpenPreset preset;
    QVERIFY(preset.connect());
    addRows(preset.document, {"Input > Transpose"});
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
    int error = 1;
    for (const int slot : {activePreset, 2}) {
        const auto downloaded = preset.zentrix.sync.download(error, slot);
        QVERIFY(downloaded);
        QCOMPARE(error, 0);
        QCOMPARE(difference(*downloaded, preset.document.content().store), "");
    }
    QVERIFY(!preset.zentrix.sync.download(error, 3));
    QCOMPARE(error, -7);
    QCOMPARE(preset.zentrix.sync.status(), Status::InStep);
}

void PresetTransferTest::refusesUnsoundUpload()
{
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    QVERIFY(preset.connect());
    HeapPipes damaged = preset.document.content().store;
    damageChain(damaged);
    QVERIFY(!preset.zentrix.sync.upload(damaged, damaged, preset.error));
    QCOMPARE(preset.error, int(MidiPipeline::ChainLoop));
    QCOMPARE(preset.zentrix.sync.status(), Status::OutOfStep);
    QCOMPARE(preset.onDevice().usedCount(), 1);
}

void PresetTransferTest::refusesDamagedPresets_data()
{
    QTest::addColumn<Damage>("damage");
    QTest::addColumn<int>("error");

    // The preset: Input (1) > Transpose (2), with a mapping in slot 7
    const auto row = [](const char *name, int error, Damage damage) {
        QTest::newRow(name) << damage << error;
    };
    row("none", 0, [](HeapPipes &) {});
    row("ring of chains", -3, [](HeapPipes &store) { changePipe(store, 1, 2, 1); });
    row("no such chain", -3, [](HeapPipes &store) { changePipe(store, 1, 2, 64); });
    row("ring of pipes", -4, damageChain);
    row("no such pipe", -4, [](HeapPipes &store) { changePipe(store, 2, 11, 64); });
    row("ring of mappings", -6, [](HeapPipes &store) { linkMapping(store, 1); });
    row("no such mapping", 0, [](HeapPipes &store) { linkMapping(store, 600); });
    row("port list of another port", MidiPipeline::InputInvalid,
        [](HeapPipes &store) { store.setPortHead(0, 2); });
}

void PresetTransferTest::refusesDamagedPresets()
{
    QFETCH(const Damage, damage);
    QFETCH(const int, error);
    OpenPreset preset;
    preset.zentrix.device.with([](auto &memory) { memory.values[V::PipeCapacity] = 64; });
    addRows(preset.document, {"Input > Transpose"});
    preset.document.mapParameter(1, 7, {});
    QVERIFY(preset.connect());
    QVERIFY(preset.zentrix.sync.saveDevice(2, false));
    preset.zentrix.device.with([damage](auto &memory) {
        damage(memory.live().store);
        damage(memory.stored(2).store);
    });

    for (const int slot : {2, activePreset}) {
        int found = 1;
        const bool isTaken = preset.zentrix.sync.download(found, slot) != nullptr;
        QCOMPARE(found, error);
        QCOMPARE(isTaken, error == 0);
        const bool isInStep = slot == 2 || isTaken;
        QCOMPARE(preset.zentrix.sync.status(), isInStep ? Status::InStep : Status::OutOfStep);
        preset.zentrix.device.with([](auto &memory) {
            QCOMPARE(memory.values[V::BatchState], 0u);
            QCOMPARE(memory.values[V::PresetContext], 255u);
        });
    }
    QVERIFY(preset.zentrix.errors.empty());
}

void PresetTransferTest::endsWithoutDevice_data()
{
    QTest::addColumn<bool>("isUpload");
    QTest::addColumn<Opcode>("opcode");
    QTest::addColumn<int>("error");

    const auto row = [](bool isUpload, Opcode opcode, int error) {
        QTest::addRow("%s, %s", isUpload ? "upload" : "download", opcodeName(opcode))
            << isUpload << opcode << error;
    };
    row(true, Opcode::WriteValue, -7);
    row(true, Opcode::WritePipe, -7);
    row(true, Opcode::WritePortHead, -7);
    row(true, Opcode::WriteMappingHead, -7);
    row(true, Opcode::WriteMapping, -7);
    row(true, Opcode::ReadValue, -8);
    row(false, Opcode::WriteValue, 0);
    row(false, Opcode::ReadPortHead, -2);
    row(false, Opcode::ReadPipe, -3);
    row(false, Opcode::ReadMappingHead, -5);
    row(false, Opcode::ReadMapping, -6);
    row(false, Opcode::ReadBlock, 0);
}

void PresetTransferTest::endsWithoutDevice()
{
    QFETCH(const bool, isUpload);
    QFETCH(const Opcode, opcode);
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    preset.document.mapParameter(1, 7, {});
    QVERIFY(preset.connect());

    preset.zentrix.device.fail(opcode, Fault::Unplugged);
    int error = 1;
    if (isUpload)
        QVERIFY(!preset.zentrix.sync.upload(preset.document.getPipes(),
                                            preset.document.getMappings(), error));
    else
        QVERIFY(!preset.zentrix.sync.download(error, activePreset));
    QTEST(error, "error");
    QCOMPARE(preset.zentrix.sync.status(), Status::Disconnected);
    QCOMPARE(preset.zentrix.errors, {-1});
}

void PresetTransferTest::canBeCancelled()
{
    OpenPreset preset;
    addRows(preset.document, {"Input > Transpose"});
    QVERIFY(preset.connect());
    ZentrixSync &sync = preset.zentrix.sync;
    connect(&sync, &ZentrixSync::progressChanged, &sync, &ZentrixSync::cancel);
    int error = 1;
    QVERIFY(!sync.download(error, activePreset));
    QCOMPARE(error, 0);
    QCOMPARE(sync.status(), Status::OutOfStep);
    QCOMPARE(preset.difference(), "");

    QVERIFY(!preset.upload());
    QCOMPARE(preset.error, 0);
    QCOMPARE(sync.status(), Status::OutOfStep);
    QCOMPARE(preset.onDevice().usedCount(), 1); // nothing is better than half of it
}

QTEST_MAIN(PresetTransferTest)
#include "preset_transfer_test.moc"
