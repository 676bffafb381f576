/*
 * Tells the user of newer versions and of the maker's message, from two signed feeds: one built
 * in, and one kept in the settings since the last usable download. loadNewsFeed() comes first, as
 * it supplies the address and the key for each download. A check then downloads a feed, takes it
 * over if it parses, and reports the editor before the programs of the device. Downloads and
 * dialogs run event loops of their own, so members may change during such a call; m_newsTold lets
 * a waiting announcement notice that the news has been told meanwhile.
 */
#include "services/update_check.h"

#include "base/editor_window.h"
#include "base/message_boxes.h"
#include "base/pages.h"
#include "base/settings.h"
#include "base/usage.h"
#include "product.h"
#include "services/firmware_commands.h"
#include "services/web_get_task.h"
#include "views/commands.h"
#include "views/dialogs/progress_dialog.h"
#include "workbench/workbench.h"

#include <QMessageBox>

namespace {

constexpr char feedPath[] = "/zentrix/version/v4/", productPage[] = "/zentrix/";

// Holds the response as it was received, so that loadNewsFeed() can check the signature again at
// the next start.
const Setting<QByteArray> storedFeed{"version3/whatsNew"};
const Setting<QString> seenEditor{"version3/editorVersion"};
const Setting<QString> seenFirmware{"version3/firmwareVersion"};
constexpr Setting<int> lastMessageVersion{"version3/lastMessageVersion", -1};
constexpr Setting<bool> automaticUpdateCheck{"version/automaticUpdateCheck", true};

QString updateKindName(UpdateKind kind)
{
    // The names follow the order of UpdateKind, whose value is the index. An index outside the
    // list gives the error text.
    return QStringList{"Editor", "Firmware", "Bootloader"}.value(static_cast<int>(kind), "<Error>");
}

void onAutomaticUpdateCheckChanged(bool isOn)
{
    recordUsage("setting_change", {std::pair("u", isOn)});
    automaticUpdateCheck.set(isOn);
}

} // namespace

UpdateCheck::UpdateCheck(const ServiceHost &host, FirmwareCommands &firmware)
    : QObject(&host.window), m_host(host), m_firmware(firmware)
{
    Commands &commands = host.commands;
    QMenu &help = commands.menu("menu_Help");
    // clang-format off
    commands.add(help, {
        {},
        {"actionWhatsNew", tr("&What's New?"), "",
         [this] { showWhatsNew(WhatsNewScenario::MenuCommand); }},
        {"actionLatestMessage", tr("Latest &Message..."), "",
         [this] { showLatestMessage(); }},
        {"actionCheckForUpdates", tr("&Check for Updates Now..."), "",
         [this] { runUpdateCheck(); }},
        {},
    });
    // clang-format on
    commands
        .addSwitch(help, "actionAutomaticUpdateCheck", tr("Check for Updates Au&tomatically"),
                   onAutomaticUpdateCheckChanged)
        .setChecked(isAutomatic());
    // Sets the visibility of the message entry before any feed is known. It looks the action up by
    // name, so it has to follow commands.add().
    setLatestMessage({});
}

void UpdateCheck::loadNewsFeed(const Source &source)
{
    m_source = source;
    m_storedFeed =
        parseSignedNewsFeed(storedFeed.value(), source.key, FeedCheck::SignatureAndSchema);
    // Only the signature is checked here, while the stored feed must also match the schema. A
    // stored feed that fails is dropped, and newestFeed() falls back on this one.
    m_embeddedFeed =
        parseSignedNewsFeed(source.embeddedNewsFeed, source.key, FeedCheck::SignatureOnly);
    // The message of the built-in feed is not taken here. showWhatsNew() does that if there is no
    // stored feed.
    if (m_storedFeed)
        setLatestMessage(m_storedFeed->message);
}

bool UpdateCheck::isAutomatic() const { return isAllowed(automaticUpdateCheck); }

void UpdateCheck::runStartupUpdateCheck()
{
    if (!isAutomatic())
        return showWhatsNew(WhatsNewScenario::Startup);
    const int newsTold = m_newsTold;
    // Both values are read before the download, whose event loop may open the change log. Say the
    // count goes from 0 to 1 meanwhile: with unchanged releases the 0 is passed on, differs from
    // 1, and nothing more is told. With a new release the current 1 is passed on, and the news is
    // told.
    const QStringList knownReleases = latestReleases();
    if (const std::optional<WebResponse> response = downloadFeed(Report::OnlyNews)) {
        const bool isUsable = takeFeed(*response);
        // Without a usable feed or any news, the change log of a newly installed editor is still
        // due.
        const auto tell = [this, isUsable] {
            if (!isUsable || !reportNews(Report::OnlyNews))
                showWhatsNew(WhatsNewScenario::Startup);
        };
        // What was told during the download, by the feed from before, may be all there is to tell.
        tellUnasked(tell, latestReleases() == knownReleases ? newsTold : m_newsTold);
    }
}

void UpdateCheck::onDeviceConnected()
{
    seenFirmware.set(formatVersionTriple(m_host.bench.currentDevice().firmwareVersion));
    // Works from the feeds at hand, without a download.
    if (isAutomatic())
        tellUnasked([this] { checkFirmwareForUpdates(); }, m_newsTold);
}

// The user may have gone on meanwhile, and the next Enter would close the news unread. The change
// log tells all news at once: whoever has seen it since `newsTold` was read needs no second one.
void UpdateCheck::tellUnasked(const std::function<void()> &tell, int newsTold)
{
    whenUserIsFree(this, [this, tell, newsTold] {
        // Showing the message marks it as read, so the next round goes on to the news unless
        // another message has arrived.
        if (isMessageUnread()) {
            showLatestMessage();
            tellUnasked(tell, newsTold); // The user may have typed on into the message.
        } else if (newsTold == m_newsTold) {
            tell();
        }
    });
}

bool UpdateCheck::offerRequiredUpdate(const ZentrixSync::ConnectResult &refusal)
{
    const UpdateKind kind =
        refusal.mode == BoxComMode::Application ? UpdateKind::Firmware : UpdateKind::Bootloader;
    // A refusal for any other reason stops at the first condition and shows nothing.
    return refusal.code == ZentrixSync::ConnectResult::FirmwareIncompatible &&
           tellOfUpdate({kind, formatVersionTriple(refusal.firmware)}, Report::OnlyNews, true);
}

void UpdateCheck::runUpdateCheck()
{
    const std::optional<WebResponse> response = downloadFeed(Report::Everything);
    if (!response)
        return;
    const bool isUsable = takeFeed(*response);
    if (isUsable)
        ++m_newsTold; // The answer tells what still waits for the user.
    // The status is copied, since the response is gone when the callback runs later. Raising the
    // count above also silences announcements that still wait with an older one.
    whenUserIsFree(this, [this, isUsable, status = response->status] {
        if (isUsable)
            reportNews(Report::Everything);
        else
            showFailure(status);
    });
}

bool UpdateCheck::takeFeed(const WebResponse &response)
{
    // Parsed before anything is stored, so an unusable response leaves the earlier feed, its
    // setting and the message as they were.
    std::optional<NewsFeed> feed =
        parseSignedNewsFeed(response.body, m_source.key, FeedCheck::SignatureAndSchema);
    if (!feed)
        return false;
    storedFeed.set(response.body);
    m_storedFeed = std::move(feed);
    setLatestMessage(m_storedFeed->message);
    return true;
}

// The user may work on meanwhile, and sees nothing of a check that they have not asked for.
std::optional<WebResponse> UpdateCheck::downloadFeed(Report report) const
{
    // A range from 0 to 0 makes Qt show a busy indicator, as no progress is passed on to this
    // dialog.
    SizedProgressDialog progress(tr("Checking for Updates..."), tr("Cancel"), 0, 0, &m_host.window,
                                 SizedProgressDialog::withoutCloseButton);
    WebGetTask task({QUrl(m_source.origin + feedPath)});
    connect(&progress, &QProgressDialog::canceled, &task, &WebGetTask::cancel);
    // Dismissing the dialog may emit both signals, which does no harm, as a second cancel()
    // changes nothing. The accept() at the end of the task does not emit rejected().
    connect(&progress, &QDialog::rejected, &task, &WebGetTask::cancel);
    // A dialog that the user has opened meanwhile keeps run() from returning.
    connect(&task, &WebGetTask::finished, &progress, &QDialog::accept);
    if (report == Report::Everything)
        progress.show();
    else
        progress.reset(); // or it would show itself after four seconds

    QAction &command = m_host.commands.action("actionCheckForUpdates");
    // The event loop of run() keeps the menu alive, so the user could otherwise start a second
    // check within this one.
    command.setEnabled(false);
    // At most 16 MiB (16 << 20 = 16,777,216 bytes) and one minute.
    const std::optional<WebResponse> response = task.run({16 << 20, std::chrono::minutes(1)});
    command.setEnabled(true);
    return response;
}

// A new editor comes first: the new firmware may need it.
bool UpdateCheck::reportNews(Report report)
{
    showUnreadMessage();
    const Installed editor{UpdateKind::Editor, product::version};
    // Passes OnlyNews even for a check that the user has asked for, so that a current program is
    // skipped silently and the search goes on.
    const auto offer = [this](const Installed &program) {
        return tellOfUpdate(program, Report::OnlyNews);
    };
    // The first program with an update ends the search. If there is none, the last call tells that
    // the editor is up to date, but only for Report::Everything.
    return offer(editor) || std::ranges::any_of(devicePrograms(), offer) ||
           tellOfUpdate(editor, report);
}

void UpdateCheck::checkFirmwareForUpdates()
{
    // The first program is the firmware, or the bootloader if that is what runs. The bootloader
    // behind a running firmware is left to reportNews().
    if (const std::vector<Installed> programs = devicePrograms(); !programs.empty())
        tellOfUpdate(programs.front(), Report::OnlyNews);
}

// Offers the program's update, or tells that it needs none. False when the user has seen nothing.
bool UpdateCheck::tellOfUpdate(const Installed &program, Report report, bool required)
{
    if (isUpdateAvailable(program)) {
        const bool isFirmware = program.kind == UpdateKind::Firmware;
        // The flasher finds the device again by its serial number.
        if (isFirmware && !m_host.bench.currentDevice().serial.isValid())
            return false;
        showWhatsNew(isFirmware ? WhatsNewScenario::FirmwareUpdate : WhatsNewScenario::EditorUpdate,
                     required);
        // True even if showWhatsNew() had no feed to show, as the user has then seen an error.
        // Neither of the two scenarios is filtered out by isWorthShowing().
        return true;
    }
    if (report == Report::OnlyNews)
        return false;
    QMessageBox::information(&m_host.window, tr("Already Up To Date!"),
                             tr("The %1 version %2 is the latest available!")
                                 .arg(updateKindName(program.kind), program.version));
    return true;
}

void UpdateCheck::showFailure(int downloadStatus) const
{
    const QString link =
        QString(R"(<a href="%1">%1</a>)").arg(makerPageUrl(productPage).toString());
    // Success here means that the download worked but its content was unusable, so no number is
    // given. Otherwise the number is an HTTP status such as 404, or that of an httplib error.
    const QString text =
        downloadStatus == WebResponse::Success
            ? tr("Checking for updates failed, please check manually at %1").arg(link)
            : tr("The network request failed with error %1! Please double-check if your Internet "
                 "connection is working. You may check for updates manually at %2")
                  .arg(QString::number(downloadStatus), link);
    QMessageBox::critical(&m_host.window, tr("Update Check"), text);
}

void UpdateCheck::showWhatsNew(WhatsNewScenario scenario, bool required)
{
    if (!isWorthShowing(scenario))
        return;
    // Set before the feed is looked up, so the startup change log comes once per editor version
    // even if there is nothing to show.
    seenEditor.set(product::version);
    // A copy, because a download that ends while a dialog is open may replace the member behind
    // newestFeed().
    const std::optional<NewsFeed> feed = newestFeed();
    if (!feed)
        return showError(&m_host.window, tr("Couldn't get the Changelog data!"));
    if (!m_storedFeed)
        setLatestMessage(feed->message);
    // Runs its own event loop, so the state of the link is read after it.
    showUnreadMessage();

    const bool isRequired = required && scenario == WhatsNewScenario::FirmwareUpdate;
    // The workbench remembers its device after a lost link, so the link decides. Only a device that
    // was refused for its firmware counts without a link.
    const bool hasDevice = isRequired || m_host.bench.sync().isConnected();
    WhatsNewDialog dialog(m_host.window);
    dialog.renderEntries({feed->entries, product::version, hasDevice ? deviceFirmware() : ""},
                         feed->latest, {scenario, m_storedFeed && isEmbeddedNewer(), isRequired});
    // The dialog opens by itself, so AI clients need not wait for it.
    const serial_number_t device = m_host.bench.currentDevice().serial;
    // Raised before exec(), so that announcements which come up while the dialog is open already
    // find the news told.
    ++m_newsTold;
    const int choice = dialog.exec();
    // The user chose the update for the device that was there when the dialog opened. Another one
    // may be connected by now, and must not be flashed in its place.
    if (choice == WhatsNewDialog::UpdateFirmware && m_host.bench.currentDevice().serial != device)
        return showError(
            &m_host.window,
            tr("The firmware wasn't updated, as the connected Zentrix has changed meanwhile."));
    carryOut(choice);
}

bool UpdateCheck::isWorthShowing(WhatsNewScenario scenario) const
{
    if (scenario == WhatsNewScenario::Startup)
        return seenEditor.value() != product::version;
    if (scenario == WhatsNewScenario::FirmwareChanged)
        return deviceFirmware().isEmpty() || deviceFirmware() == seenFirmware.value();
    return true;
}

void UpdateCheck::carryOut(int choice)
{
    const auto command = m_host.bench.beginCommand();
    // Closing the dialog, or keeping the editor open for unsaved changes, ends in the plain
    // return, so the usage record counts only what was carried out.
    if (choice == WhatsNewDialog::UpdateFirmware)
        m_firmware.performAutomaticFirmwareUpdate(latest(UpdateKind::Firmware));
    else if (choice == WhatsNewDialog::DownloadEditor &&
             m_host.confirmUnsavedChanges(EditorAction::CloseWindow))
        m_host.closeForUpdate(latest(UpdateKind::Editor).url);
    else
        return;
    recordUsage("wn_started", {std::pair("s", choice), std::pair("v", "")});
}

void UpdateCheck::setLatestMessage(const NewsMessage &message)
{
    // The member is assigned nowhere else, which keeps the menu entry in step with it.
    m_latestMessage = message;
    m_host.commands.action("actionLatestMessage").setVisible(message.isActive());
}

void UpdateCheck::showUnreadMessage()
{
    if (isMessageUnread())
        showLatestMessage();
}

bool UpdateCheck::isMessageUnread() const
{
    const int version = m_latestMessage.version;
    // Either mark is enough. Were the setting the only one, a failed write would leave the message
    // unread, and tellUnasked() would show it again and again.
    return m_latestMessage.isActive() && version != m_messageRead &&
           version != lastMessageVersion.value();
}

void UpdateCheck::showLatestMessage()
{
    if (!m_latestMessage.isActive())
        return;
    // Remembered before exec(), as a download may bring another message while this one is open.
    // Only the version that was shown is then marked as read.
    const int version = m_latestMessage.version;
    WhatsNewDialog dialog(m_host.window);
    dialog.showMessage(m_latestMessage);
    dialog.exec();
    // Has to come before the setting is written, since "f" tells whether this version is shown for
    // the first time.
    recordUsage("msg_shown",
                {std::pair("v", version), std::pair("f", version != lastMessageVersion.value())});
    lastMessageVersion.set(version);
    m_messageRead = version;
}

bool UpdateCheck::isEmbeddedNewer() const
{
    // The comparison is strict, so with equal versions the stored feed wins.
    return m_embeddedFeed &&
           (!m_storedFeed || m_embeddedFeed->latest.wversion > m_storedFeed->latest.wversion);
}

const std::optional<NewsFeed> &UpdateCheck::newestFeed() const
{
    // Without either feed this is the empty stored one, so callers have to test the result. The
    // reference follows the member when a later download replaces it.
    return isEmbeddedNewer() ? m_embeddedFeed : m_storedFeed;
}

// No feed names a bootloader, so its record is empty.
online_version_t UpdateCheck::latest(UpdateKind kind) const
{
    const FeedVersionInfo feed = newestFeed() ? newestFeed()->latest : FeedVersionInfo();
    // The order has to match UpdateKind: editor 0, firmware 1, bootloader 2. Without a feed all
    // the records are default ones.
    const online_version_t records[] = {feed.editor, feed.firmware, {}};
    return records[static_cast<int>(kind)];
}

QStringList UpdateCheck::latestReleases() const
{
    return {latest(UpdateKind::Editor).version, latest(UpdateKind::Firmware).version};
}

bool UpdateCheck::isUpdateAvailable(const Installed &program) const
{
    return latest(program.kind).isUpdateFor(program.version);
}

// What the device at the link runs, then the bootloader that waits behind a firmware.
std::vector<UpdateCheck::Installed> UpdateCheck::devicePrograms() const
{
    // Asks the link and not currentDevice(), which still names the device after the link is lost.
    const ZentrixSync &sync = m_host.bench.sync();
    const QString running = formatVersionTriple(sync.device().firmwareVersion);
    if (sync.status() == DeviceStatus::Disconnected)
        return {};
    // A device in this state runs its bootloader, so the version it reports as firmware is that of
    // the bootloader.
    if (sync.status() == DeviceStatus::FirmwareUpgrade)
        return {
            Installed{UpdateKind::Bootloader, running}
        };
    return {
        {UpdateKind::Firmware,   running                                             },
        {UpdateKind::Bootloader, formatVersionTriple(sync.device().bootloaderVersion)},
    };
}

// Empty unless the device runs its regular firmware.
QString UpdateCheck::deviceFirmware() const
{
    // This is the remembered device, so the result may outlast the link. showWhatsNew() therefore
    // checks the link before it uses the version.
    const ZentrixFinder::Zentrix &device = m_host.bench.currentDevice();
    return device.mode == BoxComMode::Application ? formatVersionTriple(device.firmwareVersion)
                                                  : QString();
}
