/*
 * Writes firmware to the device by one of three routes. A chosen file or a downloaded release goes
 * through runFlasher(), which afterwards brings the link and the workbench back to editing; a
 * device that is already in bootloader mode is erased and written directly through the link,
 * without a backup. flashFirmwareEx() picks between the file routes by the link's status, while
 * performAutomaticFirmwareUpdate() checks the digest of its download first. The routes report to
 * the same pair of usage events, recordStart() and recordDone().
 */
#include "services/firmware_commands.h"

#include "base/message_boxes.h"
#include "base/usage.h"
#include "core/read_file.h"
#include "device/firmware_file.h"
#include "services/firmware_progress.h"
#include "services/news_feed.h"
#include "services/web_get_task.h"
#include "views/commands.h"
#include "workbench/workbench.h"

#include <QCryptographicHash>
#include <QFileDialog>
#include <QMessageBox>

namespace {

constexpr char noOfferedVersion[] = "offline";
constexpr int cancelled = 7; // as usage events tell it

QString describe(const ZentrixFlasher::Outcome &outcome)
{
    // The message is HTML, so texts and paths are escaped: a "<" in them would otherwise be read
    // as markup. Both values go in with a single arg() call, so that a "%2" inside the outcome's
    // text is not taken for a placeholder.
    const QString text = FirmwareCommands::tr("%1<br/><br/>Error code: %2")
                             .arg(outcome.text.toHtmlEscaped(), QString::number(outcome.code));
    const QString backup =
        FirmwareCommands::tr("<br/><br/>Zentrix's memory contents were saved to %1. Import Device "
                             "Data brings them back.")
            .arg(outcome.backupPath.toHtmlEscaped());
    return outcome.backupPath.isEmpty() ? text : text + backup;
}

// The text of a failed backup names its folder, and so the user.
QString anonymous(QString flasherText)
{
    return flasherText.remove(ZentrixFlasher::backupFolder() + '/');
}

// A failed erase leaves the link open, also when the cable is out. A request finds that out now,
// while a lost link is not announced: later it would be a second message for the same failure.
void endLinkIfDead(ZentrixSync &sync)
{
    if (sync.status() == DeviceStatus::FirmwareUpgrade)
        sync.requestValue(BoxComValue::Model);
}

// Nothing when the user cancels.
std::optional<WebResponse> download(const QUrl &url, QProgressDialog &progress)
{
    WebGetTask task({url});
    QObject::connect(&task, &WebGetTask::progressMaximumChanged, &progress,
                     &QProgressDialog::setMaximum);
    QObject::connect(&task, &WebGetTask::progressChanged, &progress, &QProgressDialog::setValue);
    QObject::connect(&progress, &QProgressDialog::canceled, &task, &WebGetTask::cancel);
    // At most 16 MiB, within ten minutes.
    const std::optional<WebResponse> file = task.run({16 << 20, std::chrono::minutes(10)});
    progress.setCancelButton(nullptr); // the device must not be left half-written
    return file;
}

} // namespace

// How far an automatic update has come.
struct FirmwareCommands::Update {
    enum Stage { Downloading, CheckingDigest, Flashing } stage; // as usage events tell it
    // Its meaning depends on the stage: `cancelled` or the response's status while downloading, 1
    // for a wrong digest, the flasher's code while flashing. After a successful flash it is 0.
    int error;
    QString message; // for the user, unless they have cancelled
    ZentrixFlasher::Outcome flashed = {};
};

FirmwareCommands::FirmwareCommands(const ServiceHost &host)
    : m_host(host), m_sync(host.bench.sync())
{
    // Lets through every status but Disconnected, and so also a device in bootloader mode, for
    // which flashFirmwareEx() has a route of its own.
    const auto hasLink = [&sync = m_sync] { return sync.status() != DeviceStatus::Disconnected; };
    QMenu &menu = host.commands.menu("menu_Device");
    menu.addSeparator();
    host.commands.add(menu, {"actionFlashFirmware", tr("&Flash Firmware"), "",
                             [this] { flashFirmwareEx(); }, hasLink});
}

void FirmwareCommands::flashFirmwareEx()
{
    // Kept in a variable so that it lasts for the whole command, including its dialogs and the
    // bootloader route.
    const auto command = m_host.bench.beginCommand();
    if (m_sync.status() == DeviceStatus::FirmwareUpgrade)
        return flashFirmware();
    // A link that is not ready for use gives an empty path, and so ends the command just as a
    // cancelled file dialog does.
    const QString path = m_sync.isConnected() ? askFirmwareFile() : QString();
    if (path.isEmpty())
        return;
    // Recorded before the file is checked and the user is asked about unsaved changes. If either
    // stops the command, the start event has no matching done event.
    recordStart(FileWithBackup, noOfferedVersion, QFileInfo(path).fileName());
    const QByteArray firmware = loadFirmwareFile(path);
    if (firmware.isEmpty() || !m_host.confirmUnsavedChanges(EditorAction::UpgradeFirmware))
        return;

    // The braces end the progress dialog and the connecting state before the outcome is recorded,
    // so the error box below does not open while they are still there.
    const ZentrixFlasher::Outcome outcome = [&] {
        const auto connecting = m_host.bench.beginConnecting();
        FirmwareProgress progress(tr("Reading firmware file..."), m_host.window);
        return runFlasher(firmware, progress);
    }();
    recordDone(FileWithBackup, m_sync.flashStage(), m_sync.flashErrorCode(), outcome);
    if (outcome.code != 0)
        QMessageBox::critical(&m_host.window, tr("Error!"), describe(outcome));
}

void FirmwareCommands::performAutomaticFirmwareUpdate(const online_version_t &release)
{
    if (!m_host.confirmUnsavedChanges(EditorAction::UpgradeFirmware))
        return;
    recordStart(Automatic, release.version, release.url);
    const Update update = downloadAndFlash(release);
    recordDone(Automatic, update.stage, update.error, update.flashed);
    // A successful flash has a message too, so the error must be tested first. A cancel is the
    // opposite case: it has an error but no message, and stays silent.
    if (update.error != 0 && !update.message.isEmpty())
        QMessageBox::critical(&m_host.window, tr("Error!"), update.message);
}

FirmwareCommands::Update FirmwareCommands::downloadAndFlash(const online_version_t &release)
{
    const auto connecting = m_host.bench.beginConnecting();
    FirmwareProgress progress(tr("Downloading firmware..."), m_host.window, tr("Cancel"));
    const std::optional<WebResponse> file = download(release.url, progress);
    if (!file)
        return {Update::Downloading, cancelled, {}};
    if (file->status != WebResponse::Success)
        return {Update::Downloading, file->status,
                tr("Firmware download failed with error %1!").arg(file->status)};
    // Checked before the flasher starts, so that a damaged download never reaches the device.
    // toHex() gives lower-case digits and the comparison is exact, so the release must state its
    // digest in lower case.
    if (QCryptographicHash::hash(file->body, QCryptographicHash::Sha256).toHex() != release.sha256)
        return {Update::CheckingDigest, 1,
                tr("Firmware validity check failed with error %1!").arg(1)};
    const ZentrixFlasher::Outcome outcome = runFlasher(file->body, progress);
    return {Update::Flashing, outcome.code, describe(outcome), outcome};
}

ZentrixFlasher::Outcome FirmwareCommands::runFlasher(const QByteArray &firmware,
                                                     FirmwareProgress &progress)
{
    ZentrixFlasher flasher(m_sync, m_host.bench.ports(), m_host.bench.currentDevice());
    connect(&flasher, &ZentrixFlasher::maximumChanged, &progress, &QProgressDialog::setMaximum);
    connect(&flasher, &ZentrixFlasher::progressChanged, &progress, &QProgressDialog::setValue);
    connect(&flasher, &ZentrixFlasher::statusTextChanged, &progress, &FirmwareProgress::showStatus);
    const ZentrixFlasher::Outcome outcome = flasher.flash(firmware);
    // The return to editing is tried whether or not the flash has worked. Its own error is shown
    // only after a successful flash; otherwise the caller's message about the flash would be the
    // second one for the same trouble.
    if (const Result<> editing = returnToEditing(flasher); !editing && outcome.code == 0)
        showError(&progress, editing.error());
    return outcome;
}

Result<> FirmwareCommands::returnToEditing(const ZentrixFlasher &flasher)
{
    Workbench &bench = m_host.bench;
    // Comes before the status is read below, since it can change it. The workbench then gets the
    // device as the flasher last knew it, before anything is reloaded from it.
    endLinkIfDead(m_sync);
    bench.renewCurrentDevice(flasher.device());
    // In any other status nothing is reloaded, which counts as success and not as an error.
    if (m_sync.status() != DeviceStatus::OutOfStep)
        return {};
    if (flasher.hasWrittenMemory())
        return bench.reloadActiveSlot();
    // The flasher's link takes any firmware, also one that the editor must not work with.
    m_sync.disconnectPorts();
    m_sync.connectPorts(ZentrixSync::ConnectPurpose::Editor, flasher.device().input,
                        flasher.device().output);
    return bench.takeDevicePreset();
}

void FirmwareCommands::flashFirmware()
{
    const QString warning = tr(
        "Starting memory flash operation while Zentrix is in bootloader mode will not save its "
        "memory contents automatically. Do you want to continue? Otherwise, please turn Zentrix "
        "off and back on, connect to it and start firmware upgrade while it is in regular mode.");
    // "No" is the default, and any answer but "Yes" stops here, so a stray Enter does not start a
    // flash that saves no memory contents.
    if (QMessageBox::information(&m_host.window, tr("Warning"), warning,
                                 QMessageBox::Yes | QMessageBox::No,
                                 QMessageBox::No) != QMessageBox::Yes)
        return;
    // The status is read again because events are handled while the box is open: the device may
    // have been unplugged or restarted since flashFirmwareEx() looked.
    if (m_sync.status() != DeviceStatus::FirmwareUpgrade)
        QMessageBox::critical(&m_host.window, tr("Warning!"),
                              tr("No connected device in bootloader mode was found!"));
    else if (const QString path = askFirmwareFile(); !path.isEmpty())
        flashFirmwareFile(path);
}

void FirmwareCommands::flashFirmwareFile(const QString &path)
{
    const QByteArray firmware = loadFirmwareFile(path);
    if (firmware.isEmpty())
        return;
    // Unlike in flashFirmwareEx(), the file has already been accepted here. Nothing between this
    // call and recordDone() returns early, so a failed write is reported as well.
    recordStart(FileInBootloader, noOfferedVersion, QFileInfo(path).fileName());
    const Result<> written = eraseAndWrite(firmware);
    // No flasher runs on this route, so its code is 0 even when the write has failed. The result
    // is in the stage and error code of the link.
    recordDone(FileInBootloader, m_sync.flashStage(), m_sync.flashErrorCode(), {0, "no-flasher"});
    if (!written)
        showError(&m_host.window, written.error());
}

Result<> FirmwareCommands::eraseAndWrite(const QByteArray &firmware)
{
    const auto connecting = m_host.bench.beginConnecting();
    FirmwareProgress progress(tr("Erasing..."), m_host.window);
    // The link outlives the dialog. Qt drops these connections when the dialog is destroyed, so
    // later progress of the link does not reach it.
    connect(&m_sync, &ZentrixSync::maximumChanged, &progress, &QProgressDialog::setMaximum);
    connect(&m_sync, &ZentrixSync::progressChanged, &progress, &QProgressDialog::setValue);
    // An image that is too large must not cost the old firmware: flashFirmware refuses it below.
    if (m_sync.hasRoomForFirmware(firmware) && !m_sync.eraseFirmware()) {
        endLinkIfDead(m_sync);
        return failed(tr("Unexpected error occured while erasing the flash!"));
    }
    // Erasing and writing report through the same signals, so the bar has to start again from 0.
    progress.setValue(0);
    progress.showStatus(tr("Flashing..."));
    if (!m_sync.flashFirmware(firmware))
        return failed(tr("Unexpected error occured while flashing the firmware, code %1, stage %2!")
                          .arg(m_sync.flashErrorCode())
                          .arg(m_sync.flashStage()));
    return {};
}

QString FirmwareCommands::askFirmwareFile() const
{
    return QFileDialog::getOpenFileName(&m_host.window, tr("Open"), {},
                                        tr("Zentrix Firmware (*.vfw)"));
}

QByteArray FirmwareCommands::loadFirmwareFile(const QString &path) const
{
    const Result<QByteArray> firmware = readChosenFile(path);
    // An unreadable file and a refused one end alike: the reason is shown here, and an empty
    // result tells the callers to stop without a message of their own.
    const QString refusal = firmware ? firmwareRefusal(*firmware) : firmware.error();
    if (refusal.isEmpty())
        return *firmware;
    showError(&m_host.window, refusal);
    return {};
}

// The workbench's current device has its versions also when the link has refused it.
void FirmwareCommands::recordStart(Kind kind, const QString &offeredVersion,
                                   const QString &source) const
{
    const ZentrixFinder::Zentrix &device = m_host.bench.currentDevice();
    const QVariantMap event{
        {"t",  kind                                         },
        {"sn", hashedId(device.serial.text)                 },
        {"hw", formatVersionHexMinor(device.hardwareVersion)},
        {"sw", formatVersionTriple(device.firmwareVersion)  },
        {"ov", offeredVersion                               },
        {"fn", source                                       },
    };
    recordUsage("fw_up_start", event);
}

void FirmwareCommands::recordDone(Kind kind, int stage, int error,
                                  const ZentrixFlasher::Outcome &outcome) const
{
    // The versions come from the link here, while recordStart() takes them from the workbench's
    // device. The serial number comes from the workbench in both, and is sent only as the result
    // of hashedId(). The flasher's text passes through anonymous() because it can contain the path
    // of the backup folder.
    const QVariantMap event{
        {"t",  kind                                                  },
        {"sn", hashedId(m_host.bench.currentDevice().serial.text)    },
        {"hw", formatVersionHexMinor(m_sync.device().hardwareVersion)},
        {"sw", formatVersionTriple(m_sync.device().firmwareVersion)  },
        {"st", stage                                                 },
        {"er", error                                                 },
        {"lt", anonymous(outcome.text)                               },
        {"lc", outcome.code                                          },
    };
    recordUsage("fw_up_done", event);
}
