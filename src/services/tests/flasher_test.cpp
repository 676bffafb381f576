/*
 * Runs ZentrixFlasher against a simulated device, once to its success and once for each way it can
 * fail. Upgrade prepares a connected device with marked old firmware and a filled memory, and
 * keeps a copy of that memory in the format of a backup file. After flash() the tests compare its
 * outcome, the firmware on the device, the backup on disk and the memory with what was there
 * before. They also try the serial ports, which must not stay occupied. Each failure is a Mishap,
 * a function that spoils the prepared Upgrade just before the flashing.
 */
#include "services/zentrix_flasher.h"

#include "device/device_data_file.h"
#include "testing/files.h"
#include "testing/firmware_image.h"
#include "testing/full_disk.h"
#include "testing/linked_device.h"
#include "testing/persian_desktop.h"
#include "testing/simulator/demonstration.h"
#include "testing/user_folders.h"

#include <QBuffer>
#include <QTest>

using namespace std::chrono_literals;
using Fault = SimulatedDevice::Fault;

namespace {

// Two memories are equal if their backup files are, so the same bytes serve to compare a device
// with its earlier state and with the backup on disk.
QByteArray bytesOf(const ZentrixDump &dump)
{
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    writeDeviceData(file, dump);
    return file.data();
}

// A connected device with an old firmware, and something in all corners of its memory.
struct Upgrade : LinkedDevice {
    Upgrade()
    {
        forgetEarlierRuns();
        // The marker "old" at the start of the flash shows whether the firmware has been touched.
        // hasOldFirmware() reads it from the simulated memory, so it also works when the cable is
        // pulled.
        device.with([](SimulatedMemory &memory) {
            memory.flashedFirmware = {1, 17, 0};
            memory.flashLead = "old";
        });
        ZentrixDump content = demonstrationMemory();
        // Other fractions of a cent may come back one step of the device lower.
        content.microtunings = {
            {"Quarter tones", {50, 100.25, 1200}}
        };
        std::set<int> failures;
        // A constructor cannot use the checks of QTest to end a test, so a device that cannot be
        // filled ends the program.
        if (!connect() || sync.importDump(failures, failures, content) != 0)
            qFatal("The device cannot be filled.");
        // Read back from the device instead of taken from `content`, since the device may round
        // what it stores.
        memory = readMemory();
        // Needs the link made above, from which the serial number comes.
        entry = {{}, sync.device().serialNumber, port(), port(), {}, {}};
    }

    // With a new link, which remembers nothing.
    QByteArray readMemory() { return connect() ? bytesOf(sync.exportDump()) : QByteArray(); }
    bool hasOldFirmware()
    {
        return device.with([](const SimulatedMemory &memory) { return memory.flashLead == "old"; });
    }

    QByteArray memory; // as a backup file
    ZentrixFinder::Zentrix entry;
    QByteArray firmware = firmwareFile("new", imageOf(1000));
    std::chrono::seconds searchTime = 60s;
    // Lives in Upgrade so that a mishap can fill the disk for the time of the flashing and fails()
    // can end it before its checks.
    std::optional<FullDisk> fullDisk;
};

using Mishap = std::function<void(Upgrade &)>;

} // namespace

Q_DECLARE_METATYPE(Mishap)

class FlasherTest : public QObject
{
    Q_OBJECT

private slots:
    void bringsTheFirmwareAndKeepsTheMemory();
    void fails_data();
    void fails();
};

void FlasherTest::bringsTheFirmwareAndKeepsTheMemory()
{
    Upgrade upgrade;
    // Present during the whole flashing, with another serial number, so there is a second device
    // that must not be mistaken for the first.
    const SimulatedDevice other("ZX-0000002");
    upgrade.device.fail(Opcode::FirmwareErase, Fault::Late, 1, 1200ms);
    constexpr std::chrono::seconds searchTime = 3s;
    ZentrixFlasher flasher(upgrade.sync, upgrade.ports, upgrade.entry, searchTime);
    // A message that was open already when the device restarts, and stays open for a while.
    connect(&flasher, &ZentrixFlasher::statusTextChanged, this, [=, this](const QString &status) {
        if (status.startsWith("Restarting"))
            QTimer::singleShot(0, this, [=] { QTest::qSleep(searchTime / 1ms); });
    });
    int maximum = 0;
    // Progress is kept in thousandths, which makes it independent of the chosen maximum. A maximum
    // has to be announced before the first progress, or this would divide by zero.
    std::vector<int> perMille;
    connect(&flasher, &ZentrixFlasher::maximumChanged, [&](int value) { maximum = value; });
    connect(&flasher, &ZentrixFlasher::progressChanged,
            [&](int value) { perMille.push_back(value * 1000 / maximum); });

    const ZentrixFlasher::Outcome outcome = flasher.flash(upgrade.firmware);
    QCOMPARE(outcome.text, "Success!");
    QCOMPARE(outcome.code, 0);
    QVERIFY(!upgrade.hasOldFirmware());
    QCOMPARE(formatVersionTriple(flasher.device().firmwareVersion), "1.17.0");
    // Makes a new link and reads the whole memory again, so it shows what the device really holds
    // after the restore.
    QCOMPARE(upgrade.readMemory(), upgrade.memory);
    QCOMPARE(backupFiles().size(), 1);
    QVERIFY(backupFiles().first().contains(
        QString("Zentrix Backup %1").arg(QDate::currentDate().year())));
    QCOMPARE(fileBytes(backupFiles().first()), upgrade.memory);

    // Another program must be able to open a port once the flashing is over.
    SerialAPI otherEditor;
    otherEditor.refresh();
    QVERIFY(otherEditor.open(otherEditor.handles().back().port));

    QCOMPARE(perMille.at(2), 25); // the first wait for the erase
    // The last two values are left out because the progress steps back at the end: it reaches
    // 1000, returns to 990 and closes with 1000.
    QVERIFY(std::is_sorted(perMille.begin(), perMille.end() - 2));
    QCOMPARE(QVector<int>(perMille.end() - 3, perMille.end()), QVector({1000, 990, 1000}));
}

void FlasherTest::fails_data()
{
    QTest::addColumn<Mishap>("mishap");
    QTest::addColumn<int>("code");
    QTest::addColumn<QString>("text"); // its beginning
    QTest::addColumn<bool>("hasBackup");
    QTest::addColumn<bool>("hasOldFirmware");

    // Returns the row so that the other columns can be added to it with <<.
    const auto row = [](const char *name, const Mishap &mishap) -> QTestData & {
        return QTest::newRow(name) << mishap;
    };
    // Returns a function that holds copies of both arguments. It runs much later, in fails(), when
    // the arguments are gone.
    const auto fault = [](Opcode opcode, Fault fault) {
        return [=](Upgrade &upgrade) { upgrade.device.fail(opcode, fault, 1000); };
    };
    // Refused before anything is asked of the device, so there is neither a backup nor a change.
    row("other product", [](Upgrade &u) { u.firmware = firmwareFile("", "image", 2); })
        << -1 << "This firmware is for a different device." << false << true;
    row("not plugged in", [](Upgrade &u) { u.device.unplug(); })
        << -1 << "Couldn't open Zentrix's serial port!" << false << true;
    row("refuses the link", fault(Opcode::ReadValue, Fault::Refused))
        << 256 << "Couldn't connect to Zentrix!" << false << true;
    // A plain file with the name of the data folder keeps the folder from being created.
    row("no folder for the backup", [](Upgrade &) { putFile(dataFolder().path(), "in the way"); })
        << 1 << "File " << false << true;
    row("disk full", [](Upgrade &u) { u.fullDisk.emplace(1000); })
        << 2 << "Failed exporting backup to " << false << true;
    // A backup that breaks off must not leave a file that looks like a complete one.
    row("cable pulled during the backup", fault(Opcode::ReadPipe, Fault::Unplugged))
        << 2 << "Failed exporting backup to " << false << true;
    row("does not restart", fault(Opcode::Restart, Fault::Refused))
        << 4 << "Failed locating the Zentrix in bootloader mode!" << true << true;
    // Calls fault() for a mishap and applies it at once, then shortens the search, which would
    // otherwise last the full 60 seconds.
    row("stays away",
        [fault](Upgrade &u) {
            fault(Opcode::Restart, Fault::Unplugged)(u);
            u.searchTime = 1s;
        })
        << 4 << "Failed locating the Zentrix in bootloader mode!" << true << true;
    row("does not erase", fault(Opcode::FirmwareErase, Fault::Refused))
        << 7 << "Failed erasing the firmware before flashing new version!" << true << true;
    // Stage 0 comes before the erase: although the code is that of a failed flashing, the old
    // firmware is still in place.
    row("image too large", [](Upgrade &u) { u.firmware = firmwareFile("", imageOf(20'000)); })
        << 8 << "Failed flashing the firmware (stage 0, error -1)" << true << true;
    // The first failure that costs the old firmware. From here on the backup is what the user has
    // left of the memory.
    row("cable pulled during the writing", fault(Opcode::WritePage, Fault::Unplugged))
        << 8 << "Failed flashing the firmware (stage 7, " << true << false;
    // The upper part of the code is the error mask and the lower byte the step: 0x1C * 256 + 12 =
    // 7180, and the text shows the same mask as 1c.
    row("cable pulled during the restore", fault(Opcode::WritePipe, Fault::Unplugged))
        << 0x1C * 256 + 12
        << "There were issues importing the backed up memory contents, error mask: 1c" << true
        << false;
}

void FlasherTest::fails()
{
    QFETCH(Mishap, mishap);
    QFETCH(QString, text);
    QFETCH(bool, hasBackup);
    Upgrade upgrade;
    // Comes after Upgrade has filled and read the device, as most mishaps would make that
    // impossible.
    mishap(upgrade);
    // The flasher is a temporary and is gone at the end of this statement, so a port found
    // occupied below is not held by it.
    const ZentrixFlasher::Outcome outcome =
        ZentrixFlasher(upgrade.sync, upgrade.ports, upgrade.entry, upgrade.searchTime)
            .flash(upgrade.firmware);
    upgrade.fullDisk.reset();

    QCOMPARE(outcome.text.left(text.size()), text);
    QTEST(outcome.code, "code");
    QTEST(upgrade.hasOldFirmware(), "hasOldFirmware");
    QCOMPARE(backupFiles().size(), hasBackup ? 1 : 0);
    if (hasBackup)
        QCOMPARE(fileBytes(backupFiles().first()), upgrade.memory);

    SerialAPI otherEditor;
    otherEditor.refresh();
    // A port may be occupied only by the link of `sync`: opening it must succeed if that link is
    // down and fail if it still stands. If no port is listed, there is nothing to check.
    for (const CommHandle &port : otherEditor.handles())
        QCOMPARE(otherEditor.open(port.port), upgrade.sync.status() == DeviceStatus::Disconnected);
}

QTEST_MAIN(FlasherTest)
#include "flasher_test.moc"
