#include "app/main_window.h"

#include "app/device_texts.h"
#include "base/editor_window.h"
#include "base/finish_editing.h"
#include "model/dummy_sync.h"
#include "views/description/description_pane.h"
#include "views/device/device_commands.h"
#include "views/dialogs/port_name_commands.h"
#include "views/properties/properties_pane.h"

#include <QDateTime>
#include <QLabel>
#include <QMessageBox>
#include <QScopedValueRollback>
#include <QStatusBar>

void MainWindow::connectDeviceParts()
{
    connect(&m_sync, &ZentrixSync::statusChanged, this, &MainWindow::onSyncStatusChanged);
    connect(&m_sync, &ZentrixSync::statusChanged, &m_properties->model(),
            &PipeModel::onSyncStatusChanged);
    connect(&m_sync, &ZentrixSync::errorOccured, this, &MainWindow::onSyncError);
    // The poll that notices the switch may be part of an edit.
    connect(&m_sync, &ZentrixSync::currentPresetChanged, this, &MainWindow::followPresetSwitch,
            Qt::QueuedConnection);
    connect(&m_sync, &ZentrixSync::pipeChanged, &m_document, &PipelineModel::onPipeChanged);
    connect(&m_sync, &ZentrixSync::pipelineChanged, &m_document, &PipelineModel::onPipelineChanged);
    connect(&m_undoStack, &QUndoStack::indexChanged, this, &MainWindow::onDocumentEdited);
    m_document.setPipesListener(&m_sync.pipesListener());
    m_document.setMappingsListener(&m_sync.mappingsListener());
}

// clang-format off
void MainWindow::createDeviceMenu()
{
    const auto hasLink = [this] { return m_sync.status() != DeviceStatus::Disconnected; };
    const auto isConnected = [this] { return m_sync.isConnected(); };
    const auto inStep = [this] { return isInStep(); };

    QMenu *const menu = addMenu("menu_Device", tr("&Zentrix"));
    addCommands(*menu, {
        {"actionConnect", tr("&Connect..."), "",
         [this] { deviceConnect(); }, [hasLink] { return !hasLink(); }},
        {"actionDisconnect", tr("Disc&onnect"), "",
         [this] { deviceDisconnect(); }, hasLink},
        {},
    });
    addSlots(*menu->addMenu(tr("&Load Preset")), [this](int slot) { deviceLoad(slot); },
             [this](int slot) { return m_sync.isConnected() && m_sync.storedPresetMask() >> slot & 1; });
    addSlots(*menu->addMenu(tr("&Store Preset")), [this](int slot) { deviceStore(slot); },
             [this](int) { return isInStep(); });
    addCommands(*menu, {
        {"actionSendPreset", tr("S&end Preset to Zentrix"), "",
         [this] { uploadDocument(); }, [this] { return m_sync.status() == DeviceStatus::OutOfStep; }},
        {},
        {"actionConfigureTheButton", tr("Se&ttings..."), "",
         [this] { configureDevice(); }, inStep},
        {"actionTriggerButton", tr("Trigger The &Button"), "",
         [this] { m_sync.triggerButton(); }, isConnected},
        {},
        {"actionEditDefaultPortNames", tr("Edit &Default Port Names..."), "",
         [this] { renameDevicePorts(); }, isConnected},
        {"actionDeviceImportPortNames", tr("Import Default &Port Names..."), "",
         [this] { importPortNames(DeviceNames); }, inStep},
        {"actionManageMicrotunings", tr("Manage &Microtunings..."), "",
         [this] { manageTunings(); }, isConnected},
        {},
        {"actionExportDeviceData", tr("E&xport Device Data..."), "",
         [this] { exportDeviceData(); }, isConnected},
        {"actionImportDeviceData", tr("&Import Device Data..."), "",
         [this] { importDeviceData(); }, isConnected},
    });
}
// clang-format on

// An entry for each preset that the device can store
void MainWindow::addSlots(QMenu &menu, const std::function<void(int)> &run,
                          const std::function<bool(int)> &isPossible)
{
    constexpr int slotCount = 8;
    for (int slot = 0; slot < slotCount; ++slot) {
        QAction *const action = menu.addAction({}, this, [run, slot] { run(slot); });
        m_conditions.emplace_back(action, [isPossible, slot] { return isPossible(slot); });
        connect(&menu, &QMenu::aboutToShow, action, [this, action, slot] {
            const QString text =
                slot == m_sync.currentPreset() ? tr("Preset &%1 (current)") : tr("Preset &%1");
            action->setText(text.arg(slot + 1));
        });
    }
    m_conditions.emplace_back(menu.menuAction(), [this] { return m_sync.isConnected(); });
}

void MainWindow::onSyncStatusChanged()
{
    m_deviceStatus->setText(deviceStatusText(m_sync));
    m_deviceStatus->repaint(); // The window may stand still while the two come into step.
    updateActions();
}

// The device has this preset already, or gets it as a whole.
void MainWindow::loadUnheard(const PresetContent &preset)
{
    DummySync noDevice;
    m_document.setSync(noDevice);
    m_document.setPipesListener(nullptr);
    m_document.setMappingsListener(nullptr);
    m_document.setPipeCapacity(m_sync.isConnected() ? m_sync.device().pipeCapacity
                                                    : MidiPipes::maxSlots);
    m_document.load(preset);
    m_document.setPipesListener(&m_sync.pipesListener());
    m_document.setMappingsListener(&m_sync.mappingsListener());
    m_document.setSync(m_sync);
}

void MainWindow::onDocumentEdited()
{
    if (isInStep() && !m_undoStack.isClean())
        m_sync.setModified(true);
}

// A lost link may report more than one error, also from the middle of an edit.
void MainWindow::onSyncError(int code)
{
    m_syncError = code;
    if (m_isConnecting || m_tellsLostLink)
        return;
    m_tellsLostLink = true;
    const auto tell = [this, code] {
        showError(tr("The connection to Zentrix was lost! Error: %1").arg(code));
        m_tellsLostLink = false;
    };
    QMetaObject::invokeMethod(this, tell, Qt::QueuedConnection);
}

void MainWindow::showError(const QString &text) { QMessageBox::critical(this, tr("Error"), text); }

// A lost link has its own message.
void MainWindow::showDeviceError(const QString &text)
{
    if (m_sync.isConnected())
        showError(text);
}

void MainWindow::deviceConnect()
{
    if (!confirmUnsavedChanges(EditorAction::Connect) || !connectToDevice())
        return;
    if (m_sync.isConnected())
        takeDevicePreset();
}

bool MainWindow::connectToDevice()
{
    const QScopedValueRollback connecting(m_isConnecting, true);
    const std::optional<ZentrixFinder::Zentrix> device = selectDevice(m_ports, this);
    if (!device)
        return false;
    m_syncError = 0;
    const ZentrixSync::ConnectResult result =
        m_sync.connectPorts(ZentrixSync::ConnectPurpose::Editor, device->input, device->output);
    const bool isConnected = result.code == ZentrixSync::ConnectResult::Connected;
    if (!isConnected)
        showError(connectErrorText(result.code, m_syncError));
    return isConnected;
}

void MainWindow::deviceDisconnect()
{
    if (!confirmUnsavedChanges(EditorAction::LeaveDevice))
        return;
    m_sync.disconnectPorts();
    forgetEvents();
}

void MainWindow::deviceLoad(int slot)
{
    if (confirmUnsavedChanges(EditorAction::LoadDevicePreset) && m_sync.loadDevice(slot))
        takeDevicePreset();
}

void MainWindow::configureDevice()
{
    if (configureTheButton(m_sync, this))
        onSyncStatusChanged();
}

void MainWindow::renameDevicePorts()
{
    showHelp(HelpTopic::PortNaming);
    editPortNames(m_document, this, 0, DeviceNames);
}

void MainWindow::manageTunings()
{
    manageMicrotunings(m_sync, this);
    m_properties->model().refreshTexts();
}

bool MainWindow::deviceStore(int slot)
{
    finishEditing();
    m_description->storeText();
    const DeviceState &device = m_sync.device();
    // The device stores what it plays. It may have left the open preset while the user was asked.
    const bool isStored = isInStep() && m_sync.saveDevice(slot, m_document.isEmpty()) &&
                          m_sync.saveExtendedInfo(m_document.getDescription(), device.deviceName,
                                                  device.usbIdOverride, device.devicePortNames);
    if (!isStored) {
        showDeviceError(tr("The preset couldn't be stored!"));
        return false;
    }
    m_sync.setModified(false);
    if (m_fileName.isEmpty() || m_isFromDevice)
        m_undoStack.setClean();
    updateActions();
    return true;
}

void MainWindow::uploadDocument()
{
    if (!m_sync.isConnected())
        return;
    int error = 0;
    if (!m_sync.upload(m_document.getPipes(), m_document.getMappings(), error)) {
        showDeviceError(tr("The preset couldn't be sent to Zentrix! Error: %1").arg(error));
        return;
    }
    for (const PortDir direction : {PortDir::Input, PortDir::Output}) {
        for (port_t port = 0; port < 16; ++port)
            m_sync.setPortName(direction, port,
                               m_document.getPortName(PresetNames, direction, port));
    }
    m_sync.setAnnotations(m_document.getAnnotations());
    showSelectedPipe(); // with what the device tells of it now
}

// The pipes come last: with them, device and editor are in step.
void MainWindow::takeDevicePreset()
{
    PortNames names;
    if (!m_sync.downloadPresetPortNames(names, activePreset))
        return showDeviceError(tr("Couldn't download preset port names!"));
    m_sync.requestValue(BoxComValue::Modified);
    int error = 0;
    const QString description = m_sync.presetName(activePreset);
    const std::shared_ptr<HeapPipes> pipes =
        description.isNull() ? nullptr : m_sync.download(error, activePreset);
    if (!pipes)
        return showDeviceError(
            error ? tr("Downloaded pipeline verification failed! Error %1.").arg(error)
                  : tr("Connected Zentrix did not return a current preset."));

    PresetContent preset(*pipes);
    preset.description = description;
    preset.portNames[PresetNames] = names;
    preset.comments = m_sync.annotations();
    installDocument(preset, QDateTime::currentDateTime().toString("'Zentrix' yyyy.MM.dd hh.mm.ss"));
    m_isFromDevice = true;
    if (m_sync.device().modified)
        m_undoStack.resetClean();
    constexpr int messageDuration = 5000; // ms
    statusBar()->showMessage(tr("Current Preset: %1").arg(m_sync.currentPreset() + 1),
                             messageDuration);
}

// The device plays another preset now. Dialogs, menus and drags hold the open one.
void MainWindow::followPresetSwitch()
{
    constexpr int patience = 200; // ms
    if (m_sync.status() != DeviceStatus::OutOfStep)
        return;
    if (QApplication::activeModalWidget() || QApplication::activePopupWidget() ||
        isPipeDragActive()) {
        QTimer::singleShot(patience, this, &MainWindow::followPresetSwitch);
        return;
    }
    if (confirmUnsavedChanges(EditorAction::LoadDevicePreset))
        takeDevicePreset();
    else
        m_sync.disconnectPorts();
}
