#pragma once

#include "app/document_questions.h"
#include "app/properties_states.h"
#include "app/unsaved_changes.h"
#include "base/pages.h"
#include "device/live_device_info.h"
#include "device/serial_api.h"
#include "device/zentrix_sync.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_names.h"
#include "views/properties/property_roles.h"

#include <QAction>
#include <QDockWidget>
#include <QMainWindow>

#include <functional>

class DescriptionPane;
class EventMonitor;
class PipelineView;
class PipesList;
class PresetFile;
class PropertiesPane;
class QActionGroup;
class QLabel;
class QTextBrowser;

// The editor's window. It joins the parts that show and edit the open preset, and the device that
// plays it; each of them works without it. There is one document: opening a preset exchanges what
// is in it.
class MainWindow : public QMainWindow
{
    Q_OBJECT

public:
    MainWindow();
    ~MainWindow() override;

    PipelineModel &document() { return m_document; }
    ZentrixSync &device() { return m_sync; }

    // Exchanges the open preset without a question.
    void installDocument(const PresetContent &preset, const QString &fileName);
    // Documents: main_window_documents.cpp. False when the user or the file says no; then the open
    // preset stays as it is.
    bool openPreset(const QString &path);
    bool saveDocument();
    bool saveDocumentAs();
    bool confirmUnsavedChanges(EditorAction reason);

    void showReport(const PresetFile &file); // what went wrong, if anything
    // Runs the dialogs that the properties of a pipe ask for.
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
    void uploadDocument();   // over the preset that the device plays
    void takeDevicePreset(); // which becomes the open one
    // main_window_device_data.cpp
    void exportDeviceData();
    void importDeviceData();

    // Settings: main_window_settings.cpp. They are kept at once.
    void setZoom(int percent);
    void setNoteValueDisplay(int style);
    void setTooltipsShown(bool shown);

protected:
    void showEvent(QShowEvent *event) override;
    void closeEvent(QCloseEvent *event) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    // A line of a menu; without a name a separator.
    struct Command {
        const char *name = nullptr;
        QString text = {};
        const char *shortcuts = ""; // separated by "; "
        std::function<void()> run = {};
        std::function<bool()> isPossible = {}; // none: always
    };

    QDockWidget *addPane(Qt::DockWidgetArea area, const char *name, const QString &title,
                         QWidget *content);
    QDockWidget *pane(const char *name) const { return findChild<QDockWidget *>(name); }
    void connectParts();
    void showSelectedPipe();
    void askForMapping(PropertiesPane &properties, property::MappingOp operation);
    void renamePorts(PipelineModel &document, int port, QWidget &parent); // begins with this port
    void importPortNames(PortNameSet set);
    void openHelp();
    void onDpiChanged();

    // Menus: main_window_menus.cpp
    QMenu *addMenu(const char *name, const QString &text);
    void addCommands(QMenu &menu, const std::vector<Command> &commands);
    void createMenus();
    void addZoomLevels(QMenu &menu);
    void addNoteStyles(QMenu &menu);
    void addSwitches(QMenu &menu);
    void createToolBar();
    QAction *action(const char *name) const { return findChild<QAction *>(name); }
    void updateActions();
    void stepZoom(int step);
    void addComment();

    // The device: main_window_device.cpp
    void connectDeviceParts();
    void createDeviceMenu();
    void addSlots(QMenu &menu, const std::function<void(int)> &run,
                  const std::function<bool(int)> &isPossible);
    bool isInStep() const { return m_sync.status() == DeviceStatus::InStep; }
    bool connectToDevice();
    void loadUnheard(const PresetContent &preset);
    void configureDevice();
    void renameDevicePorts();
    void manageTunings();
    void onSyncStatusChanged();
    void onSyncError(int code);
    void onDocumentEdited();
    void followPresetSwitch();
    void showError(const QString &text);
    void showDeviceError(const QString &text); // unless the link is lost

    // What the device hears: main_window_monitor.cpp
    void connectMonitor();
    void probeSelectedPipe();
    void forgetEvents();
    void learnMapping(PropertiesPane &properties);

    bool writeDocument(const QString &path);
    void updateTitle();

    void restoreSettings();
    void saveSettings() const;

    SerialAPI m_ports;
    ZentrixSync m_sync;
    const LiveDeviceInfo m_deviceInfo{m_sync};
    bool m_isConnecting = false;
    bool m_tellsLostLink = false; // the message waits or is open
    int m_syncError = 0;          // of the last connection

    QUndoStack m_undoStack;
    PipelineModel m_document{m_undoStack, m_sync};
    const SyncedPipeNameProvider m_names{m_document};
    DocumentQuestions m_questions{*this};
    QString m_fileName;                           // empty: not saved yet
    bool m_isFromDevice = false;                  // then the file has a name, but does not exist
    MidiMappings::param_info_t m_latestMapping{}; // the next one begins like it

    // In this order the Tab key visits them.
    PipesList *m_palette;
    PipelineView *m_grid;
    PropertiesPane *m_properties;
    DescriptionPane *m_description;
    EventMonitor *m_monitor;
    QTextBrowser *m_help;
    QLabel *m_deviceStatus;
    PropertiesStates m_propertiesStates;

    QActionGroup *m_zoomChoices, *m_noteChoices;
    std::vector<std::pair<QAction *, std::function<bool()>>> m_conditions;
};
