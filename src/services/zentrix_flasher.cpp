/*
 * Runs a firmware upgrade as a fixed table of steps and stops at the first that fails. The
 * device's memory is saved to a file and converted in memory before the device restarts into its
 * bootloader, so a failure up to there leaves the old firmware in place. After flashing, the
 * device is searched for again and gets the converted backup. The steps hand on their state in
 * members: the device as last found, the firmware, the backup and how far the progress has come.
 */
#include "services/zentrix_flasher.h"

#include "device/device_data_file.h"
#include "device/firmware_file.h"

#include <QBuffer>
#include <QDateTime>
#include <QDir>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QLocale>
#include <QStandardPaths>

namespace {

// The step that has failed. Users quote these numbers when they ask for help: keep the order.
enum Code {
    NotStarted = -1,
    NotConnected = 0, // with a detail
    BackupNotOpened,
    BackupNotWritten,
    NotRestarted,
    BootloaderNotFound,
    BootloaderNotConnected,
    NotInBootloader,
    NotErased,
    NotFlashed,
    FirmwareNotFound,
    FirmwareNotConnected,
    StillInBootloader,
    NotRestored,
    BackupNotBuffered,
    BackupNotConverted,
};

constexpr int connectAttempts = 3;
constexpr int perMille = 1000; // erasing takes half of it at most, writing the rest

// Packs the step into the low byte and the detail above it: step 5 with detail 2 gives 2 * 256 + 5
// = 517. NotConnected is 0 and needs a detail other than 0, or the outcome would read as success.
auto failure(Code code, const QString &text, int detail = 0)
{
    return failed(ZentrixFlasher::Outcome{detail * 256 + code, text});
}

// The time is written with dots because a colon is not allowed in a Windows file name. The C
// locale keeps the digits the same for every user. Names differ by the second.
QString newBackupPath()
{
    const QDir folder(ZentrixFlasher::backupFolder());
    folder.mkpath(".");
    const QString now = QLocale::c().toString(QDateTime::currentDateTime(), "yyyy.MM.dd hh.mm.ss");
    return folder.filePath(QString("Zentrix Backup %1.zxd").arg(now));
}

// Waits about 100 ms in a loop of its own, so that timers and repaints go on. User input stays
// queued until a later loop takes it.
void pauseBetweenScans()
{
    QEventLoop loop;
    QTimer::singleShot(100, &loop, &QEventLoop::quit);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
}

} // namespace

ZentrixFlasher::ZentrixFlasher(ZentrixSync &sync, ICommAPI &ports, ZentrixFinder::Zentrix device,
                               std::chrono::seconds searchTime)
    : m_sync(sync), m_ports(ports), m_device(std::move(device)), m_searchTime(searchTime)
{
    // Keeps the scale of the link's current job. erase() and write() divide by it, so the link has
    // to announce a maximum before its first progress.
    connect(&sync, &ZentrixSync::maximumChanged, this,
            [this](int maximum) { m_syncMaximum = maximum; });
}

QString ZentrixFlasher::backupFolder()
{
    return QDir::cleanPath(QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation));
}

// Steps are member functions called through the table, so their order is the order of its rows. An
// outcome carries the backup's path from the moment the file is written, also when a later step
// fails.
ZentrixFlasher::Outcome ZentrixFlasher::flash(const QByteArray &firmware)
{
    using Self = ZentrixFlasher;
    const struct {
        StepResult (Self::*run)();
        QString status; // empty: the status of the step before stays
    } steps[] = {
        {&Self::checkFirmware,      ""                                                   },
        {&Self::connectDevice,      tr("Connecting to Zentrix...")                       },
        {&Self::backUp,             tr("Making a backup of Zentrix's memory contents...")},
        {&Self::convertBackup,      ""                                                   },
        {&Self::enterBootloader,    tr("Rebooting to bootloader...")                     },
        {&Self::connectBootloader,  ""                                                   },
        {&Self::erase,              tr("Erasing firmware...")                            },
        {&Self::write,              tr("Flashing firmware...")                           },
        {&Self::connectNewFirmware, tr("Restarting to newly flashed firmware...")        },
        {&Self::restore,            tr("Importing saved memory contents...")             },
    };

    m_firmware = firmware;
    showProgress(0, 100);
    for (const auto &[run, status] : steps) {
        if (!status.isEmpty())
            emit statusTextChanged(status);
        // Leaving here is what protects the device: without a written and converted backup,
        // erase() is not reached.
        if (const StepResult result = (this->*run)(); !result)
            return {result.error().code, result.error().text, m_backupPath};
    }
    return {0, tr("Success!"), m_backupPath};
}

// Comes first so that a refused image ends the upgrade before the link or the device is touched.
ZentrixFlasher::StepResult ZentrixFlasher::checkFirmware()
{
    if (const QString refusal = firmwareRefusal(m_firmware); !refusal.isEmpty())
        return failure(NotStarted, refusal);
    return {};
}

// Drops the link's present connection and connects for flashing. On failure it opens each port by
// itself to tell two cases apart: a port that cannot be opened gives -1, while a device that does
// not connect gives the link's error as the detail, such as 2 * 256 = 512.
ZentrixFlasher::StepResult ZentrixFlasher::connectDevice()
{
    m_sync.disconnectPorts();
    const int error = connectPorts(Purpose::Flasher, m_device);
    if (error == 0)
        return {};
    // A connection that has failed leaves its ports closed.
    for (const CommHandle &handle : {m_device.input, m_device.output}) {
        if (!m_ports.open(handle.port))
            return failure(NotStarted, tr("Couldn't open Zentrix's serial port!"));
        m_ports.close(handle.port);
    }
    return failure(NotConnected, tr("Couldn't connect to Zentrix!"), error);
}

ZentrixFlasher::StepResult ZentrixFlasher::backUp()
{
    const QString path = newBackupPath(), shownPath = QDir::toNativeSeparators(path);
    m_backup = m_sync.exportDump();
    const Result<void, FileFailure> saved = saveDeviceData(path, m_backup);
    if (saved) {
        // Set only after saving has worked, so an outcome does not name a file that was not
        // written.
        m_backupPath = shownPath;
        return {};
    }
    if (saved.error().step == FileFailure::Opening)
        return failure(BackupNotOpened,
                       tr("File %1 couldn't be opened for writing!").arg(shownPath));
    return failure(BackupNotWritten, tr("Failed exporting backup to %1!").arg(shownPath));
}

// The reader of the file's format brings older presets into the form of the new firmware.
ZentrixFlasher::StepResult ZentrixFlasher::convertBackup()
{
    const QString text = tr("Failed upgrading preset format!");
    QBuffer buffer;
    // Writes the backup to memory and reads it back. Without reset() the reader would start at the
    // end of the buffer and find nothing.
    if (!buffer.open(QIODevice::ReadWrite) || !writeDeviceData(buffer, m_backup) || !buffer.reset())
        return failure(BackupNotBuffered, text);
    m_backup = readDeviceData(buffer);
    if (!m_backup.valid)
        return failure(BackupNotConverted, text);
    return {};
}

ZentrixFlasher::StepResult ZentrixFlasher::enterBootloader()
{
    showProgress(0, perMille);
    // Taken while the link is still connected: both later searches recognize the device by this
    // number.
    m_device.serial = m_sync.device().serialNumber;
    if (!m_sync.restartDevice(ZentrixSync::RestartInto::Bootloader))
        return failure(NotRestarted, tr("Failed getting Zentrix to enter bootloader mode!"));
    return {};
}

ZentrixFlasher::StepResult ZentrixFlasher::connectBootloader()
{
    // The bootloader answers at the same ports: they keep their numbers over a restart.
    const ZentrixFinder::Zentrix beforeRestart = m_device;
    // findDevice() overwrites m_device, hence the copy above for connecting.
    if (!findDevice(BoxComMode::Bootloader))
        return failure(BootloaderNotFound, tr("Failed locating the Zentrix in bootloader mode!"));
    if (const int error = connectPorts(Purpose::Flasher, beforeRestart))
        return failure(BootloaderNotConnected,
                       tr("Failed to connect to Zentrix after restarting it to bootloader mode!"),
                       error);
    // A connection alone does not prove the mode, so the link's status is checked as well.
    if (m_sync.status() != DeviceStatus::FirmwareUpgrade)
        return failure(NotInBootloader, tr("After restarting, Zentrix is not in bootloader mode!"));
    return {};
}

ZentrixFlasher::StepResult ZentrixFlasher::erase()
{
    // An image that is too large must not cost the old firmware: writing refuses it, and says why.
    if (!m_sync.hasRoomForFirmware(m_firmware))
        return write();
    // Context of the connection: when it goes out of scope, the connection ends, and the progress
    // of writing no longer reaches this handler.
    const QObject whileErasing;
    connect(&m_sync, &ZentrixSync::progressChanged, &whileErasing, [this](int done) {
        // Erasing fills the first half: 3 of 4 gives 500 * 3 / 4 = 375. The last value stays in
        // m_erased as the starting point for write().
        m_erased = perMille / 2 * done / m_syncMaximum;
        emit progressChanged(m_erased);
    });
    if (!m_sync.eraseFirmware())
        return failure(NotErased, tr("Failed erasing the firmware before flashing new version!"));
    return {};
}

ZentrixFlasher::StepResult ZentrixFlasher::write()
{
    const QObject whileWriting;
    connect(&m_sync, &ZentrixSync::progressChanged, &whileWriting, [this](int done) {
        // Spreads writing over what erasing has left: from 500, 1 of 4 gives 500 + 500 * 1 / 4 =
        // 625. The end is 1000 wherever erasing stopped, also when it reported nothing.
        emit progressChanged(m_erased + (perMille - m_erased) * done / m_syncMaximum);
    });
    if (!m_sync.flashFirmware(m_firmware))
        return failure(NotFlashed, tr("Failed flashing the firmware (stage %1, error %2)")
                                       .arg(m_sync.flashStage())
                                       .arg(m_sync.flashErrorCode()));
    return {};
}

// Asks for no restart itself, but waits for the device to come back in its regular mode. The
// progress stays at 99 of 100 until restore() is over.
ZentrixFlasher::StepResult ZentrixFlasher::connectNewFirmware()
{
    showProgress(99, 100);
    if (!findDevice(BoxComMode::Application))
        return failure(FirmwareNotFound, tr("Failed locating the Zentrix in regular mode!"));
    if (const int error = connectPorts(Purpose::Editor, m_device))
        return failure(FirmwareNotConnected,
                       tr("Failed to connect to Zentrix after restarting it back to regular mode!"),
                       error);
    if (m_sync.status() == DeviceStatus::FirmwareUpgrade)
        return failure(StillInBootloader, tr("After restarting, Zentrix is not in regular mode!"));
    return {};
}

ZentrixFlasher::StepResult ZentrixFlasher::restore()
{
    // Set before the import, since one that fails halfway may have changed the memory too.
    m_hasWrittenMemory = true;
    std::set<int> failedPresets, failedMicrotunings;
    const int errors = m_sync.importDump(failedPresets, failedMicrotunings, m_backup);
    showProgress(100, 100);
    if (errors == 0)
        return {};
    const QString text =
        tr("There were issues importing the backed up memory contents, error mask: %1");
    // The mask appears in the text as hexadecimal and in the code as the detail: 18 shows as 12
    // and gives 18 * 256 + 12 = 4620.
    return failure(NotRestored, text.arg(errors, 0, 16), errors);
}

// Gives the link's code of the last attempt.
int ZentrixFlasher::connectPorts(Purpose purpose, const ZentrixFinder::Zentrix &device)
{
    // Tries up to three times and stops at the first success. The callers take 0 as connected.
    auto code = ZentrixSync::ConnectResult::Failed;
    for (int left = connectAttempts; left > 0 && code != ZentrixSync::ConnectResult::Connected;
         --left)
        code = m_sync.connectPorts(purpose, device.input, device.output).code;
    return code;
}

// A device that is back in another mode is not waited for any longer.
bool ZentrixFlasher::findDevice(BoxComMode mode)
{
    ZentrixFinder finder(m_ports);
    QElapsedTimer searching;
    searching.start();
    // An open message can keep a pause from ending until the time is over. The device may have come
    // back since, and can miss a scan.
    int scansAfterwards = 10;
    for (;;) {
        const qint64 seconds = searching.elapsed() / 1000;
        if (mode == BoxComMode::Bootloader && seconds > 0)
            emit statusTextChanged(tr("Looking for Zentrix in bootloader mode... %1s / %2s")
                                       .arg(seconds)
                                       .arg(m_searchTime.count()));
        finder.refresh(true);
        // The serial number decides, not the port, so a device that comes back at other ports is
        // still found.
        const auto found = finder.findBySerial(m_device.serial);
        const bool isKnownModel = found && (found->model == 1 || found->model == 2); // or Mini
        const bool isReady = isKnownModel && found->mode == mode;
        // The scan keeps the ports of all devices open. Another editor may want the others.
        for (const CommHandle &port : m_ports.handles()) {
            if (!isReady || (port != found->input && port != found->output))
                m_ports.close(port.port);
        }
        if (found) {
            // Kept even when the mode is wrong, so device() tells what was found last.
            m_device = *found;
            return isReady;
        }
        // The countdown starts only once the time is over. The search gives up at the tenth scan
        // from then on, however long a pause has lasted.
        if (seconds >= m_searchTime.count() && --scansAfterwards == 0)
            return false;
        pauseBetweenScans();
    }
}

// The maximum goes first, so that listeners can read the progress on its new scale.
void ZentrixFlasher::showProgress(int progress, int maximum)
{
    emit maximumChanged(maximum);
    emit progressChanged(progress);
}
