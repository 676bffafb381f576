#pragma once

#include "services/change_log.h"

#include <QDialog>

class PGDescriptionBrowser;
class QCheckBox;
class QLabel;

// Why the change log is shown. Usage events carry the number.
enum class WhatsNewScenario {
    Startup = 1,
    FirmwareChanged,
    MenuCommand,
    EditorUpdate,
    FirmwareUpdate
};

// Shows the feed's change log and offers the update that it tells of, or shows its announcement.
class WhatsNewDialog : public QDialog
{
    Q_OBJECT

public:
    enum Choice { NoUpdate = QDialog::Rejected, DownloadEditor = 4, UpdateFirmware = 5 };

    struct Occasion {
        WhatsNewScenario scenario;
        bool useEmbedded = false; // the built-in feed is newer than the downloaded one
        bool required = false;    // the editor cannot work with the device's firmware
    };

    explicit WhatsNewDialog(QWidget &parent);

    // One of the two, once
    void renderEntries(const ChangeLog &log, const FeedVersionInfo &latest,
                       const Occasion &occasion);
    void showMessage(const NewsMessage &message);

    void done(int result) override;

private:
    void placeOver(const QWidget &parent);
    void offerEditor(const FeedVersionInfo &latest);
    void offerFirmware(const online_version_t &latest, bool required);
    void offer(Choice choice, const QString &title, const QString &info, const QString &action);
    void applyFilters();

    PGDescriptionBrowser *const m_browser;
    QLabel *const m_info, *const m_filterLabel;
    QCheckBox *const m_showsEditor, *const m_showsFirmware;
    QPushButton *const m_action, *const m_close;
    ChangeLog m_log;
    QString m_preface; // Markdown
};
