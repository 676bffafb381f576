#include "engine/kinds/io_pipes.h"
#include "testing/linked_device.h"
#include "testing/preset_rows.h"
#include "testing/random_edits.h"

#include <QtTest>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using V = BoxComValue;
Q_DECLARE_METATYPE(Opcode)

namespace {

// The first thing that is not the same; empty for equal presets.
QString difference(const HeapPipes &one, const HeapPipes &other)
{
    for (int id = 0; id < MidiPipes::maxSlots; ++id) {
        if (one.pipe(id) != other.pipe(id))
            return QString("pipe %1").arg(id);
    }
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        if (one.getPortHead(list) != other.getPortHead(list))
            return QString("port list %1").arg(list);
    }
    for (int slot = 0; slot < MidiMappings::slotCount; ++slot) {
        if (one.getListHead(slot) != other.getListHead(slot))
            return QString("mappings of %1").arg(slot);
    }
    for (int id = 0; id < one.MidiMappings::capacity(); ++id) {
        ParamMapping mapping, otherMapping;
        one.getEntry(id, mapping);
        other.getEntry(id, otherMapping);
        if (mapping != otherMapping)
            return QString("mapping %1").arg(id);
    }
    return {};
}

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
        else
            text += opcodeName(request.opcode);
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
    for (int i = 0; i < 300; ++i) {
        edits.makeOne();
        const int step = preset.undo.index();
        preset.undo.setIndex(std::max(0, step - edits.below(3)));
        QCOMPARE(preset.difference(), "");
        if (edits.below(8) > 0)
            preset.undo.setIndex(step);
        QCOMPARE(preset.difference(), "");
    }
    QVERIFY(preset.undo.count() > 50);
    QVERIFY(preset.zentrix.errors.empty());
}

QTEST_MAIN(PresetTransferTest)
#include "preset_transfer_test.moc"
