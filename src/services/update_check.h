#pragma once

#include "device/zentrix_sync.h"
#include "services/service_host.h"
#include "services/whats_new_dialog.h"

class FirmwareCommands;
struct WebResponse;

enum class UpdateKind { Editor, Firmware, Bootloader };

// Knows the latest published versions and the maker's announcement, and offers them to the user.
// It knows of none before loadNewsFeed().
class UpdateCheck : public QObject
{
    Q_OBJECT

public:
    struct Source {
        QByteArray origin; // "https://host"
        PublicKey key;
        QByteArray embeddedNewsFeed;
    };

    UpdateCheck(const ServiceHost &host, FirmwareCommands &firmware); // adds its menu entries

    void loadNewsFeed(const Source &source); // the stored and the built-in one
    void runStartupUpdateCheck();
    bool isAutomatic() const;

    // The user has connected a device.
    void onDeviceConnected();
    // False when the link has not refused the device for a firmware that has an update.
    bool offerRequiredUpdate(const ZentrixSync::ConnectResult &refusal);

public slots:
    void showWhatsNew(WhatsNewScenario scenario, bool required = false);

private:
    enum class Report { Everything, OnlyNews };

    struct Installed {
        UpdateKind kind;
        QString version;
    };

    void tellUnasked(const std::function<void()> &tell, int newsTold); // once the user is free
    void runUpdateCheck();
    std::optional<WebResponse> downloadFeed(Report report) const; // nothing when cancelled
    bool takeFeed(const WebResponse &response);                   // false when it is of no use
    bool reportNews(Report report);                               // false when there are none
    void checkFirmwareForUpdates();
    bool tellOfUpdate(const Installed &program, Report report, bool required = false);
    void showFailure(int downloadStatus) const;

    bool isWorthShowing(WhatsNewScenario scenario) const;
    void carryOut(int choice); // of the dialog
    void setLatestMessage(const NewsMessage &message);
    void showUnreadMessage();
    bool isMessageUnread() const;
    void showLatestMessage();

    bool isEmbeddedNewer() const;
    const std::optional<NewsFeed> &newestFeed() const;
    online_version_t latest(UpdateKind kind) const;
    QStringList latestReleases() const;
    bool isUpdateAvailable(const Installed &program) const;
    std::vector<Installed> devicePrograms() const;
    QString deviceFirmware() const;

    const ServiceHost m_host;
    FirmwareCommands &m_firmware;
    Source m_source;
    std::optional<NewsFeed> m_storedFeed, m_embeddedFeed;
    NewsMessage m_latestMessage;
    int m_newsTold = 0;     // how often
    int m_messageRead = -1; // also where the disk has no room for the setting
};
