/*
 * Checks where SyncedPipeNameProvider takes the name of a port from. The mode says which sources
 * may answer; of those the preset goes first, then the device, then the built-in name, and an
 * empty name passes the question on. The origin reports who answered: 2, 1 or 0 in that order, or
 * -1 if none did. A name that the connected device gives goes before the device name held in the
 * content.
 */
#include "model/document/synced_pipe_name_provider.h"

#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"

#include <QTest>

class SyncedPipeNamesTest : public QObject
{
    Q_OBJECT

private slots:
    void findsTheNameOfAMode_data();
    void findsTheNameOfAMode();
    void asksTheDeviceFirst();
};

void SyncedPipeNamesTest::findsTheNameOfAMode_data()
{
    QTest::addColumn<QString>("preset");
    QTest::addColumn<QString>("device");
    QTest::addColumn<int>("mode");
    QTest::addColumn<QString>("name");
    QTest::addColumn<int>("origin");

    using Names = IPipeNameProvider;
    // The modes are cast to int because QTest wants exactly the type of the column.
    QTest::newRow("preset first") << "LEAD"
                                  << "SYNTH" << int(Names::AnyName) << "LEAD" << 2;
    QTest::newRow("then device") << ""
                                 << "SYNTH" << int(Names::AnyName) << "SYNTH" << 1;
    QTest::newRow("then built-in") << ""
                                   << "" << int(Names::AnyName) << "FROM B" << 0;
    QTest::newRow("beneath the preset")
        << "LEAD"
        << "SYNTH" << int(Names::DeviceOrBuiltInName) << "SYNTH" << 1;
    QTest::newRow("no preset name") << ""
                                    << "SYNTH" << int(Names::PresetName) << "" << -1;
    QTest::newRow("no device name") << "LEAD"
                                    << "" << int(Names::DeviceName) << "" << -1;
    // Without a usable mode the origin is not written at all, so it still has its starting value.
    QTest::newRow("no mode leaves the origin alone") << "LEAD"
                                                     << "SYNTH" << -1 << "" << -7;
}

void SyncedPipeNamesTest::findsTheNameOfAMode()
{
    QFETCH(QString, preset);
    QFETCH(QString, device);
    QFETCH(int, mode);

    constexpr port_t usbB = 5;
    QUndoStack undoStack;
    DummySync sync;
    PresetContent content(MidiPipes::maxSlots, 512);
    content.portNames[PresetNames].of(PortDir::Input, usbB) = preset;
    content.portNames[DeviceNames].of(PortDir::Input, usbB) = device;
    const PipelineModel document(content, undoStack, sync);

    // A value that no lookup gives: it tells an untouched origin from the -1 of a name that was
    // not found.
    int origin = -7;
    const SyncedPipeNameProvider names(document);
    QTEST(names.portName(&origin, PortDir::Input, usbB, mode), "name");
    QTEST(origin, "origin");
}

// Also while it runs another preset: what is then edited and saved are its own names.
void SyncedPipeNamesTest::asksTheDeviceFirst()
{
    struct Device final : DummySync {
        // Says yes only if DevicePortNames is among the bits asked for.
        bool hasCapability(quint32 anyOf) const override { return anyOf & DevicePortNames; }
        QString devicePortName(PortDir, port_t) const override { return "STAGE"; }
    } device;
    QUndoStack undoStack;
    PresetContent content(MidiPipes::maxSlots, 512);
    content.portNames[DeviceNames].of(PortDir::Output, 0) = "STUDIO";
    const PipelineModel document(content, undoStack, device);
    const SyncedPipeNameProvider names(document);
    // The live answer wins over the name in the content. A caller that has no use for the origin
    // may pass null.
    QCOMPARE(names.portName(nullptr, PortDir::Output, 0, IPipeNameProvider::DeviceName), "STAGE");
}

QTEST_MAIN(SyncedPipeNamesTest)
#include "synced_pipe_names_test.moc"
