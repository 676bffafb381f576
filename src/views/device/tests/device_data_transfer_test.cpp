/*
 * Exports a simulated device with one good and two damaged presets, then reads the file back. The
 * failure must name the damaged ones, and the file must still hold the good one.
 */
#include "views/device/device_data_transfer.h"

#include "device/zentrix_dump.h"
#include "engine/kinds/io_pipes.h"
#include "testing/linked_device.h"

#include <QTemporaryDir>
#include <QtTest>

class DeviceDataTransferTest : public QObject
{
    Q_OBJECT

private slots:
    void tellsWhichPresetsAreMissing();
};

void DeviceDataTransferTest::tellsWhichPresetsAreMissing()
{
    const QTemporaryDir folder;
    const QString path = folder.filePath("all.zxd");
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        pipe_t input = make_input_pipe(0);
        // Slot 2 is filled before setNext runs. In slots 3 and 5, pipe 1 is its own successor, so
        // the chain of port 0 never ends.
        for (const int slot : {2, 3, 5}) {
            memory.stored(slot).store.setPipe(1, input);
            memory.stored(slot).store.setPortHead(0, 1);
            input.setNext(1); // a ring from the second on
        }
    });
    QVERIFY(zentrix.connect());
    // Slots 3 and 5, counted from 1.
    QCOMPARE(exportDeviceData(zentrix.sync, path, nullptr).error(),
             "The device data was exported without these presets, which are damaged: 4, 6");
    const Result<ZentrixDump> dump = readDeviceDataFile(path);
    QVERIFY(dump && dump->presets[2].pipes && !dump->presets[3].pipes);
}

QTEST_MAIN(DeviceDataTransferTest)
#include "device_data_transfer_test.moc"
