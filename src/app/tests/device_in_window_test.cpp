#include "app/main_window.h"
#include "model/dummy_sync.h"
#include "model/pipes/edit_values.h"
#include "testing/modal_dialog.h"
#include "testing/preset_difference.h"
#include "testing/preset_rows.h"
#include "testing/simulated_device.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTest>

using Fault = SimulatedDevice::Fault;
Q_DECLARE_METATYPE(Opcode)

namespace {

void fill(HeapPipes &store, const QStringList &rows)
{
    DummySync sync;
    QUndoStack undo;
    PipelineModel document(undo, sync);
    addRows(document, rows);
    for (int id = 1; id < MidiPipes::maxSlots; ++id)
        store.setPipe(id, document.getPipes().pipe(id));
    for (int list = 0; list < MidiPipes::listCount; ++list)
        store.setPortHead(list, document.getPipes().getPortHead(list));
}

// The editor with a device on the table that plays its second preset.
struct Studio {
    Studio()
    {
        device.with([](SimulatedMemory &memory) {
            fill(memory.stored(0).store, {"Input > Output"});
            fill(memory.stored(1).store, {"Input > Transpose > Output", "Input > Output"});
            memory.stored(1).name = "Bass and pad";
            memory.stored(1).portNames[2] = "KEYS";
            memory.load(1);
        });
    }

    HeapPipes playedPreset()
    {
        return device.with([](SimulatedMemory &memory) { return memory.live().store; });
    }
    // Empty while the device plays what the window shows.
    QString difference() { return ::difference(window.document().content().store, playedPreset()); }
    void addPipeline()
    {
        PipelineModel &document = window.document();
        document.addNewPipe({*pipeFromTypeName("Input"), {}, {}},
                            document.index(document.rowCount() - 1, 0), true);
    }
    int pipelineCount() { return window.document().table().getRowCount(); }
    QString status() { return window.findChild<QLabel *>("syncStatusText")->text(); }
    bool isPossible(const char *action) { return window.findChild<QAction *>(action)->isEnabled(); }

    SimulatedDevice device;
    MainWindow window;
};

} // namespace

class DeviceInWindowTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void opensThePresetOfTheOnlyDevice();
    void storesAndLoads();
};

void DeviceInWindowTest::opensThePresetOfTheOnlyDevice()
{
    Studio studio;
    QCOMPARE(studio.status(), QString("Not connected."));
    QVERIFY(!studio.isPossible("actionConfigureTheButton"));
    studio.window.deviceConnect();
    QCOMPARE(studio.status(), QString("Zentrix is in sync, active preset 2."));
    QVERIFY(studio.isPossible("actionConfigureTheButton"));
    QVERIFY(!studio.isPossible("actionConnect"));
    QCOMPARE(studio.difference(), QString());
    const PipelineModel &document = studio.window.document();
    QCOMPARE(document.getDescription(), QString("Bass and pad"));
    QCOMPARE(document.getPortName(PresetNames, PortDir::Input, 2), QString("KEYS"));
    QVERIFY(!studio.window.isWindowModified());

    studio.addPipeline();
    QCOMPARE(studio.pipelineCount(), 3);
    QCOMPARE(studio.difference(), QString());
    QVERIFY(studio.window.isWindowModified());
}

void DeviceInWindowTest::storesAndLoads()
{
    Studio studio;
    studio.window.deviceConnect();
    studio.addPipeline();
    studio.window.document().setDescription("Three");
    QVERIFY(studio.window.deviceStore(4));
    QVERIFY(!studio.window.isWindowModified());

    studio.window.deviceLoad(0);
    QCOMPARE(studio.pipelineCount(), 1);
    QCOMPARE(studio.difference(), QString());
    studio.window.deviceLoad(4);
    QCOMPARE(studio.pipelineCount(), 3);
    QCOMPARE(studio.window.document().getDescription(), QString("Three"));
    QCOMPARE(studio.difference(), QString());
}

QTEST_MAIN(DeviceInWindowTest)
#include "device_in_window_test.moc"
