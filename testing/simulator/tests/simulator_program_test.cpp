/*
 * Tests the simulator as a whole by having it run this very program. The first run finds no
 * ZX_SIM_PORTS, starts the simulator with its own command line and passes on the exit status; the
 * second run finds the variable, connects to the one simulated port and checks its presets and the
 * events played.
 */
#include "device/serial_api.h"
#include "device/zentrix_sync.h"

#include <QProcess>
#include <QTemporaryDir>
#include <QtTest>

// The simulator runs this program once more, as people run the editor with it.
class SimulatorProgramTest : public QObject
{
    Q_OBJECT

private slots:
    void showsDeviceInUse();
};

void SimulatorProgramTest::showsDeviceInUse()
{
    SerialAPI ports;
    ZentrixSync sync;
    ports.refresh();
    QCOMPARE(ports.handles().size(), 1u);
    const CommHandle port = ports.handles().front();
    sync.connectPorts(ZentrixSync::ConnectPurpose::Editor, port, port);

    const ZentrixDump dump = sync.exportDump();
    QVERIFY(dump.valid);
    for (const ZentrixDump::Preset &preset : dump.presets) {
        const bool isFilled = preset.pipes && !preset.name.isEmpty();
        // All presets but the last have to be filled; comparing addresses tells which one this is.
        QCOMPARE(isFilled, &preset != &dump.presets.back());
    }
    QCOMPARE(dump.microtunings.front().cents.size(), 12);

    // Somebody plays on the keys.
    QSignalSpy events(&sync, &ZentrixSync::probedEvents);
    QVERIFY(sync.setProbedPipeId(0, dump.presets.front().pipes->getPortHead(0)));
    // The simulator repeats its phrase, so an event has to come through port 0 within 20 seconds.
    QVERIFY(events.wait(20'000));
}

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    if (qEnvironmentVariableIsSet("ZX_SIM_PORTS")) {
        SimulatorProgramTest test;
        return QTest::qExec(&test, argc, argv);
    }
    const QTemporaryDir folder;
    // Child processes inherit this, so what they leave in their temporary folder is found below.
    qputenv("TMPDIR", folder.path().toLocal8Bit());
    qputenv("ASAN_OPTIONS", "verify_asan_link_order=0"); // the preloaded library comes first
    const int status = QProcess::execute("bin/zentrix-simulator", QCoreApplication::arguments());
    if (status != 0 || QDir(folder.path()).isEmpty())
        return status;
    qWarning("The program left files behind.");
    return 1;
}

#include "simulator_program_test.moc"
