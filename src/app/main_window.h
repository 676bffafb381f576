#pragma once

#include "ai-tools/ai_tools.h"
#include "app/document_questions.h"
#include "app/panes.h"
#include "app/properties_states.h"
#include "base/pages.h"
#include "browser-launch/browser_launcher.h"
#include "views/commands.h"
#include "views/properties/property_roles.h"
#include "workbench/workbench.h"

#include <QMainWindow>

#include <chrono>

class AccountUi;
class ChoiceMenu;
class DescriptionPane;
class EventMonitor;
class MonitorProbe;
class PipelineView;
class PipesList;
class PropertiesPane;
class QLabel;
class QTextBrowser;
class Services;
class ZentrixLocalApiServer;
struct ApiAccount;
struct ServiceAddresses;
class SharedPresets;

// The editor's window. It joins the workbench and the panes that show it, each of which works
// without it. A command asks the user, calls the workbench and tells what came of it.
class MainWindow : public QMainWindow
{
    Q_OBJECT

public:
    // `sharingService`: its "https://host"; without one no shared presets are found.
    explicit MainWindow(const QByteArray &sharingService = {});
    ~MainWindow() override; // waits for whatever runs in the background

    // Once, when the window is up. Until then the editor opens no store and checks for no update.
    void startServices(const ServiceAddresses &addresses);
    // Likewise. From then on the API runs while the AI tools are switched on.
    void startLocalApi(const ApiAccount &account);
    // Saves and releases what must not be lost, and waits for no host. The process may then end at
    // any moment.
    void wrapUp();
    // Stores the last usage events, which waits while another program locks their queue. Their
    // upload is promised `timeLeft`.
    void stopServices(std::chrono::milliseconds timeLeft);

    Workbench &workbench() { return m_bench; }
    AccountUi &account() { return *m_account; }
    PipelineModel &document() { return m_document; }

    // Documents: main_window_documents.cpp. False when the user or the file says no; then the open
    // preset stays as it is.
    bool openPreset(const QString &path);
    bool saveDocument();
    bool saveDocumentAs();
    bool confirmUnsavedChanges(EditorAction reason);

    // Runs the dialogs for the mappings that the properties of a pipe ask for.
    void serveProperties(PropertiesPane &properties);

public slots:
    void newDocument();
    void openDocument();
    void appendDocument();
    void showHelp(HelpTopic topic); // in the help pane, when that is open

    // The device: main_window_device.cpp
    void deviceConnect();
    void deviceDisconnect();
    void deviceLoad(int slot);
    bool deviceStore(int slot);
    void uploadDocument(); // over the preset that the device plays
    void exportDeviceData();
    void importDeviceData();

    // Settings: main_window_settings.cpp. They are kept at once.
    void setZoom(int percent);
    void setNoteValueDisplay(int style);
    void setTooltipsShown(bool shown);

protected:
    void showEvent(QShowEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    bool eventFilter(QObject *object, QEvent *event) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    void createServices();
    void closeForUpdate(const QUrl &download);
    void onDownloadLaunched(const QUrl &download, zxbrowser::Result result,
                            std::size_t versionBefore);
    void connectParts();
    void connectMonitor();
    void connectSharedPresets();
    void createAccount();
    void onPresetAboutToBeExchanged();
    void onPresetExchanged();
    void onSelectedPipeChanged();
    void onMappingStarted(PropertiesPane &properties, property::MappingOp operation);
    void renamePorts(int port); // begins with this port
    void importPortNames(PortNameSet set);
    void showNotice(const QString &text); // in the status bar, for a while
    void openHelp();
    void onDpiChanged();

    // Menus: main_window_menus.cpp
    void createMenus();
    void createToolBar();

    // The device: main_window_device.cpp
    void connectDeviceParts();
    void createDeviceMenu();
    bool connectToDevice();
    void configureDevice();
    void renameDevicePorts();
    void manageTunings();
    void onSyncStatusChanged();
    void onLinkLost(int errorCode);
    void onCurrentPresetChanged();
    void showError(const QString &text);
    bool report(const Result<> &result); // of a device command; true: it has succeeded

    void replaceDocument(const PresetContent &preset, const QString &path);
    Result<LoadedPreset> readPresetFile(const QString &path); // tells what went wrong
    bool saveToChosenFile(const QString &proposal);
    bool writeDocument(const QString &path);
    void updateTitle();

    void restoreSettings();
    void saveSettings() const;

    Workbench m_bench;
    QHash<QString, QByteArray> m_knownFiles; // checksums of what this window last read or wrote
    PipelineModel &m_document = m_bench.document();
    ZentrixSync &m_sync = m_bench.sync();
    Panes m_panes{*this};
    Commands m_commands{*this};
    AiTools m_aiTools{*this};
    std::unique_ptr<AccountUi> m_account;
    std::unique_ptr<ZentrixLocalApiServer> m_localApi;
    std::unique_ptr<Services> m_services;
    bool m_closingForUpdate = false; // the user has been asked about unsaved changes already
    bool m_isWrappedUp = false;
    DocumentQuestions m_questions{*this};
    MidiMappings::param_info_t m_latestMapping{}; // the next one begins like it

    // In this order the Tab key visits them.
    PipesList *m_palette;
    std::unique_ptr<SharedPresets> m_sharedPresets;
    PipelineView *m_grid;
    PropertiesPane *m_properties;
    DescriptionPane *m_description;
    EventMonitor *m_monitor;
    QTextBrowser *m_help;
    QLabel *m_deviceStatus;
    PropertiesStates m_propertiesStates;

    MonitorProbe *m_monitorProbe;
    ChoiceMenu *m_zoomChoices, *m_noteChoices;
};
