/*
 * Checks how ZentrixSync makes, keeps and loses its link to a device. Each test prepares the
 * simulated memory, since connecting reads most of what the sync knows about the device, and then
 * looks at the result, the status, the device state or the requests. Later tests delay or silence
 * replies to see when the link counts as lost. The last ones use the port itself, to see that it
 * opens when output is stuck and is shared with no one.
 */
#include "engine/kinds/io_pipes.h"
#include "testing/linked_device.h"

#include <QtTest>

#include <libserialport.h>

using Fault = SimulatedDevice::Fault;
using Status = ZentrixSync::Status;
using ConnectResult = ZentrixSync::ConnectResult;
using V = BoxComValue;
Q_DECLARE_METATYPE(version_info_t)

// What the device has not read yet. Pseudo-terminals always say that it is nothing.
static int unreadBytes = 0;
// Stands in for the library's function of this name, so a test decides the count through
// unreadBytes. libserialport returns counts and error codes in one type, hence the cast.
extern "C" sp_return sp_output_waiting(sp_port *) { return static_cast<sp_return>(unreadBytes); }

class LinkTest : public QObject
{
    Q_OBJECT

private slots:
    void knowsFirmware_data();
    void knowsFirmware();
    void refusesOtherDevices_data();
    void refusesOtherDevices();
    void readsWhatTheDeviceIs();
    void clearsLeftovers();
    void writesInTheOrderThatTheDeviceKnows();
    void findsDeviceInBootloader();
    void waitsForLateAnswers();
    void noticesSilence();
    void opensPortOfHangingDevice();
    void keepsItsPortFromStartedPrograms();
    void keepsItsPortFromOtherEditors();
};

void LinkTest::knowsFirmware_data()
{
    QTest::addColumn<version_info_t>("firmware");
    QTest::addColumn<bool>("isFlasher");
    QTest::addColumn<int>("result");
    QTest::addColumn<quint32>("capabilities");

    const auto row = [](const char *name, version_info_t firmware, int result, quint32 capabilities,
                        bool isFlasher = false) {
        QTest::newRow(name) << firmware << isFlasher << result << capabilities;
    };
    // Newer firmware keeps the bits of older firmware and adds its own. From 1.16.3 to 1.16.4, for
    // example, 0x0F grows to 0x1F.
    row("1.16.9", {1, 16, 9}, ConnectResult::Connected, 0x3F);
    row("1.16.8", {1, 16, 8}, ConnectResult::Connected, 0x3F);
    row("1.16.4", {1, 16, 4}, ConnectResult::Connected, 0x1F);
    row("1.16.3", {1, 16, 3}, ConnectResult::Connected, 0x0F);
    row("1.14.0", {1, 14, 0}, ConnectResult::Connected, 0x07);
    row("1.12.1", {1, 12, 1}, ConnectResult::Connected, 0x01);
    row("1.12.0", {1, 12, 0}, ConnectResult::Connected, 0);
    row("1.11.5", {1, 11, 5}, ConnectResult::Connected, 0);
    // The first version too old to be edited. A flasher must still reach it, or it could not get
    // newer firmware.
    row("1.11.4", {1, 11, 4}, ConnectResult::FirmwareIncompatible, 0);
    row("1.11.4 to flash it", {1, 11, 4}, ConnectResult::Connected, 0, true);
}

// The simulated device refuses what its firmware does not know yet.
void LinkTest::knowsFirmware()
{
    QFETCH(const version_info_t, firmware);
    QFETCH(const bool, isFlasher);
    LinkedDevice zentrix;
    zentrix.device.with([&firmware](auto &memory) { memory.firmware = firmware; });
    using Purpose = ZentrixSync::ConnectPurpose;
    const bool isConnected = zentrix.connect(isFlasher ? Purpose::Flasher : Purpose::Editor);
    QTEST(int(zentrix.result.code), "result");
    QTEST(zentrix.sync.device().capabilities, "capabilities");
    // The version is told even when the device is turned down for it.
    QCOMPARE(zentrix.result.firmware, firmware);
    // There is exactly one change of status, and a refusal is told by the result, not as an error.
    QCOMPARE(zentrix.statuses, {isConnected ? Status::OutOfStep : Status::Disconnected});
    QVERIFY(zentrix.errors.empty());
}

void LinkTest::refusesOtherDevices_data()
{
    QTest::addColumn<int>("value");
    QTest::addColumn<quint32>("number");
    QTest::addColumn<int>("result");

    QTest::newRow("model") << int(V::Model) << quint32(3) << int(ConnectResult::Failed);
    QTest::newRow("hardware") << int(V::HardwareVersion) << quint32(0x00020000)
                              << int(ConnectResult::HardwareIncompatible);
    // An unknown revision of the formats is put down to the firmware, while an unknown model above
    // simply counts as failed.
    QTest::newRow("formats") << int(V::FormatRevision) << quint32(7)
                             << int(ConnectResult::FirmwareIncompatible);
}

void LinkTest::refusesOtherDevices()
{
    QFETCH(const int, value);
    QFETCH(const quint32, number);
    LinkedDevice zentrix;
    zentrix.device.with([&](auto &memory) { memory.values[static_cast<V>(value)] = number; });
    QVERIFY(!zentrix.connect());
    QTEST(int(zentrix.result.code), "result");
    // A device that is turned down must not keep its port busy.
    QVERIFY(!zentrix.ports.isOpen(zentrix.port().port));
}

void LinkTest::readsWhatTheDeviceIs()
{
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        memory.bytes[V::DeviceName] = "Stage left";
        memory.bytes[V::CustomButtonMessage] = "\xF0\x01\xF7";
        // Inputs and outputs share one list: entry 0 is read below as input 0 and entry 31 as
        // output 15.
        memory.portNames[0] = "KEYS";
        // It is read as an empty name, and the connect goes on.
        memory.portNames[31] = QByteArray(33, 'x'); // too long for a name
        memory.values[V::CurrentPreset] = 5;
        // Read below as ResetControllers, so an unknown number does not reach the rest of the
        // program.
        memory.values[V::ButtonMode] = 9; // there is no such mode
        memory.stored(2).store.setPipe(1, make_input_pipe(0));
        // Three degrees: the first is 50 cents below the base note.
        constexpr quint64 cent = 32768;
        // The first piece holds the count of degrees and the first degree, the next piece the
        // other two. cent is unsigned, so -50 * cent wraps around, and the sync has to read the
        // number as signed to get -50 cents back.
        memory.microtunings[7] = {
            {{0, {3, -50 * cent}}, {1, {700 * cent, 1200 * cent}}},
            "Sixteen letters!"
        };
        // The count alone makes this tuning unusable. It is read as empty, and the others are not
        // affected.
        memory.microtunings[6].pieces[0] = {128, 0}; // more than fit
    });
    QVERIFY(zentrix.connect());

    // A reference, so the checks after disconnectPorts see the state that the sync has cleared,
    // not a copy from before.
    const DeviceState &device = zentrix.sync.device();
    QCOMPARE(device.serialNumber.text, "ZX-0000001");
    QCOMPARE(device.deviceName, "Stage left");
    QCOMPARE(device.customButtonMessage, "\xF0\x01\xF7");
    QCOMPARE(device.devicePortNames.of(PortDir::Input, 0), "KEYS");
    QCOMPARE(device.devicePortNames.of(PortDir::Output, 15), "");
    QCOMPARE(device.mappingCapacity, 512);
    QCOMPARE(device.buttonMode, BoxComButtonMode::ResetControllers);
    QCOMPARE(zentrix.sync.currentPreset(), 5);
    QCOMPARE(zentrix.sync.storedPresetMask(), 1u << 2);
    QCOMPARE(device.microtuning(7)->cents, QVector<double>({-50, 700, 1200}));
    QCOMPARE(device.microtuning(7)->description, "Sixteen letters!");
    QVERIFY(device.microtuning(6)->isEmpty());
    // Index 7 is the last one; beyond it there is no tuning, which differs from the empty one at
    // 6.
    QVERIFY(!device.microtuning(8));

    zentrix.sync.disconnectPorts();
    QCOMPARE(device.mappingCapacity, 0);
    QVERIFY(!device.microtuning(0));
}

void LinkTest::clearsLeftovers()
{
    LinkedDevice zentrix;
    zentrix.device.with([](SimulatedMemory &memory) {
        pipe_t ring = make_input_pipe(0);
        // The pipe follows itself and is also the head of port 0, so a walk along this chain would
        // not end. Connecting has to get past it and still keep the pipe.
        ring.setNext(1);
        memory.live().store.setPipe(1, ring);
        memory.live().store.setPortHead(0, 1);
        memory.values[V::BatchState] = 1;
        memory.values[V::PendingMicrotuning] = 3;
        memory.values[V::PresetContext] = 2;
        memory.values[V::ProbedPipes] = 5;
        memory.values[V::MidiControlBlock] = 1;
    });
    QVERIFY(zentrix.connect());
    zentrix.device.with([](SimulatedMemory &memory) {
        QCOMPARE(memory.live().store.usedCount(), 1);
        QCOMPARE(memory.values[V::BatchState], 0u);
        // 255 is the value for none here, as 0 is an index like any other.
        QCOMPARE(memory.values[V::PendingMicrotuning], 255u);
        QCOMPARE(memory.values[V::PresetContext], 255u);
        QCOMPARE(memory.values[V::MidiControlBlock], 0u);
        QCOMPARE(memory.bytes[V::ProbedPipes], QByteArray(4, '\0'));
        QCOMPARE(memory.bytes[V::ProbeFilters], QByteArray(48, '\0'));
    });
}

void LinkTest::writesInTheOrderThatTheDeviceKnows()
{
    LinkedDevice zentrix;
    zentrix.device.with([](auto &memory) { memory.values[V::BatchState] = 1; });
    QVERIFY(zentrix.connect());
    QList<int> written;
    for (const BoxComMessage &request : zentrix.device.takeRequests()) {
        // The first field of both kinds of write is the number of the value. Reads and pings are
        // left out.
        if (request.opcode == Opcode::WriteValue || request.opcode == Opcode::WriteBytes)
            written << std::get<0>(request.read<quint16>());
    }
    // Compares the whole list, so a write that is added, dropped or moved fails here as well.
    QCOMPARE(written, (QList{58, 12, 50, 60, 38, 44, 34}));
}

void LinkTest::findsDeviceInBootloader()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    const CommHandle port = zentrix.port();
    QVERIFY(zentrix.sync.restartDevice(ZentrixSync::RestartInto::Bootloader));
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);

    QTRY_VERIFY(zentrix.connect());
    // The device comes back on the same handle, so an editor can wait for it there.
    QCOMPARE(zentrix.port(), port);
    QCOMPARE(zentrix.sync.status(), Status::FirmwareUpgrade);
    // A bootloader has an open link and answers, yet it does not count as connected.
    // FirmwareUpgrade is the status to ask for.
    QVERIFY(!zentrix.sync.isConnected());
    QCOMPARE(zentrix.result.mode, BoxComMode::Bootloader);
    QCOMPARE(zentrix.sync.device().flashChunkSize, 64);
    QCOMPARE(zentrix.sync.device().bootloaderVersion, (version_info_t{1, 1, 0}));
    QVERIFY(zentrix.errors.empty());
}

// On a busy computer the answers of a healthy device are read late.
void LinkTest::waitsForLateAnswers()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    for (const Opcode opcode : {Opcode::ReadValue, Opcode::ReadBytes, Opcode::SequenceSync})
        zentrix.device.fail(opcode, Fault::Late, 100, std::chrono::milliseconds(250));
    zentrix.sync.blockMidiControl(); // polls
    // With the monitor quiet, the next request in the record is the ping.
    zentrix.sync.pauseMonitor();
    zentrix.device.takeRequests();
    bool isPinged = false;
    // The macro may evaluate this more than once, and each time the record is emptied. The |=
    // keeps a ping that an earlier round has seen.
    QTRY_VERIFY_WITH_TIMEOUT(isPinged |= !zentrix.device.takeRequests().empty(), 30'000);
    QVERIFY(zentrix.sync.isConnected());
}

void LinkTest::noticesSilence()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    zentrix.sync.pauseMonitor(); // It asks more often than the ping.
    // Enough lost replies that no repeated ping gets through.
    zentrix.device.fail(Opcode::SequenceSync, Fault::Silent, 100);
    QTRY_VERIFY_WITH_TIMEOUT(!zentrix.errors.empty(), 30'000);
    QCOMPARE(zentrix.errors.front(), -1);
    QCOMPARE(zentrix.sync.status(), Status::Disconnected);
}

void LinkTest::opensPortOfHangingDevice()
{
    LinkedDevice zentrix;
    zentrix.ports.refresh();
    // Puts the count back to 0 when the test ends, even if a check returns early, so later tests
    // can open ports as usual. Opening must not wait without end for these bytes to leave.
    const QScopedValueRollback hanging(unreadBytes, 1024);
    QVERIFY(zentrix.ports.open(zentrix.port().port)); // at last
}

void LinkTest::keepsItsPortFromStartedPrograms()
{
    // ls lists its own open files, and so shows what a started program inherits from this one.
    // /proc exists on Linux.
    const auto inheritedFiles = [] {
        QProcess program;
        program.start("ls", {"/proc/self/fd"});
        program.waitForFinished();
        return program.readAll();
    };
    LinkedDevice zentrix;
    const QByteArray before = inheritedFiles();
    QVERIFY(zentrix.connect());
    // An inherited port would stay open in the other program after the sync has closed it.
    QCOMPARE(inheritedFiles(), before);
}

void LinkTest::keepsItsPortFromOtherEditors()
{
    LinkedDevice zentrix;
    QVERIFY(zentrix.connect());
    // Both port lists live in one process, so a lock that holds between processes alone would not
    // turn this one away.
    SerialAPI otherPorts;
    otherPorts.refresh();
    QVERIFY(!otherPorts.open(zentrix.port().port));
    // The failed attempt must not have disturbed the link that was there first.
    QVERIFY(zentrix.sync.saveSettings());
}

QTEST_GUILESS_MAIN(LinkTest)
#include "link_test.moc"
