#include "app/main_window.h"

#include "app/file_names.h"
#include "base/editor_window.h"
#include "base/finish_editing.h"
#include "base/message_boxes.h"
#include "services/services.h"
#include "views/device/device_commands.h"
#include "views/device/device_data_transfer.h"
#include "views/device/slot_menu.h"
#include "views/dialogs/port_name_commands.h"
#include "views/properties/properties_pane.h"
#include "workbench/device_texts.h"

#include <QLabel>
#include <QMessageBox>

namespace {

constexpr int retryDelay = 200; // ms, for a message that cannot be shown now

} // namespace

void MainWindow::connectDeviceParts()
{
    connect(&m_sync, &ZentrixSync::statusChanged, this, &MainWindow::onSyncStatusChanged);
    connect(&m_sync, &ZentrixSync::statusChanged, &m_properties->model(),
            &PipeModel::onSyncStatusChanged);
    connect(&m_bench, &Workbench::linkLost, this, &MainWindow::onLinkLost);
    connect(&m_bench, &Workbench::devicePresetSwitched, this, &MainWindow::onCurrentPresetChanged);
    connect(&m_bench, &Workbench::devicePresetTaken, this,
            [this] { showNotice(tr("Current Preset: %1").arg(m_sync.currentPreset() + 1)); });
    // A connect through the local API may leave the same pipe selected, which nothing probes yet.
    connect(&m_bench, &Workbench::devicePresetTaken, this, &MainWindow::onSelectedPipeChanged);
}

// clang-format off
void MainWindow::createDeviceMenu()
{
    const auto hasLink = [this] { return m_sync.status() != DeviceStatus::Disconnected; };
    const auto isConnected = [this] { return m_sync.isConnected(); };
    const auto inStep = [this] { return m_bench.isInStep(); };

    QMenu &menu = m_commands.addMenu("menu_Device", tr("&Zentrix"));
    m_commands.add(menu, {
        {"actionConnect", tr("&Connect..."), "",
         [this] { deviceConnect(); }, [hasLink] { return !hasLink(); }},
        {"actionDisconnect", tr("Disc&onnect"), "",
         [this] { deviceDisconnect(); }, hasLink},
        {},
    });
    addSlotMenus(menu, m_commands, m_bench, [this](int slot) { deviceLoad(slot); },
                 [this](int slot) { deviceStore(slot); });
    m_commands.add(menu, {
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

void MainWindow::onSyncStatusChanged()
{
    m_deviceStatus->setText(deviceStatusText(m_sync));
    m_deviceStatus->repaint(); // The window may stand still while it syncs with the device.
    m_commands.updateActions();
}

// A box that opens inside a drag gets no input, and the window seems to hang. While somebody types,
// the next key would close it unread.
void MainWindow::onLinkLost(int errorCode)
{
    if (isPipeDragActive() || isTyping())
        QTimer::singleShot(retryDelay, this, [this, errorCode] { onLinkLost(errorCode); });
    else
        showError(linkLostText(errorCode));
}

void MainWindow::showError(const QString &text) { ::showError(this, text); }

// A lost link has its own message.
bool MainWindow::report(const Result<> &result)
{
    if (!result && m_sync.isConnected())
        showError(result.error());
    return result.has_value();
}

void MainWindow::deviceConnect()
{
    if (!connectToDevice())
        return;
    if (m_sync.isConnected())
        report(m_bench.takeDevicePresetAfterConnect());
    m_services->updates().onDeviceConnected();
}

// Connecting begins before the question about unsaved changes: the local API could open a link
// meanwhile, which the scan of the device dialog would break.
bool MainWindow::connectToDevice()
{
    const auto connecting = m_bench.beginConnecting();
    if (!confirmUnsavedChanges(EditorAction::Connect))
        return false;
    const std::optional<ZentrixFinder::Zentrix> device = selectDevice(m_bench.ports(), this);
    if (!device)
        return false;
    const ZentrixSync::ConnectResult result = m_bench.connectToDevice(*device);
    if (result.code == ZentrixSync::ConnectResult::Connected)
        return true;
    if (!m_services->updates().offerRequiredUpdate(result))
        showError(connectErrorText(result.code, m_bench.lastSyncErrorCode()));
    if (m_sync.status() == DeviceStatus::Disconnected) // else the update has connected it
        m_bench.disconnectDevice();
    return false;
}

void MainWindow::deviceDisconnect()
{
    const auto command = m_bench.beginCommand();
    if (confirmUnsavedChanges(EditorAction::LeaveDevice))
        m_bench.leaveDevice();
}

void MainWindow::deviceLoad(int slot)
{
    const auto command = m_bench.beginCommand();
    // Whoever loads the current preset wants back what its slot holds.
    const bool isCurrent = slot == m_sync.currentPreset();
    if (!confirmUnsavedChanges(isCurrent ? EditorAction::ReloadSlot
                                         : EditorAction::LoadDevicePreset))
        return;
    m_document.endNotes();
    report(m_bench.deviceLoad(slot));
}

void MainWindow::configureDevice()
{
    const auto command = m_bench.beginCommand();
    if (configureTheButton(m_sync, this))
        onSyncStatusChanged();
}

void MainWindow::renameDevicePorts()
{
    const auto command = m_bench.beginCommand();
    showHelp(HelpTopic::PortNaming);
    editPortNames(m_document, this, 0, DeviceNames);
}

void MainWindow::manageTunings()
{
    const auto command = m_bench.beginCommand();
    manageMicrotunings(m_sync, this);
    m_properties->model().refreshTexts();
}

bool MainWindow::deviceStore(int slot)
{
    const auto command = m_bench.beginCommand();
    finishEditing();
    m_bench.noticeStoreAtDevice();
    const bool mayStore = m_bench.belongsInSlot(slot) || mayStorePreset(m_sync, slot, this);
    const bool isStored = mayStore && report(m_bench.deviceStore(slot));
    if (isStored)
        showNotice(tr("Stored on the device as preset %1.").arg(slot + 1));
    m_commands.updateActions();
    return isStored;
}

void MainWindow::uploadDocument()
{
    if (!report(m_bench.uploadDocument()))
        return;
    // Until now the device has played the former preset, and probed a pipe of that.
    m_sync.setProbedPipeId(Workbench::monitorSlot, 0);
    m_bench.releaseProbeSlot(Workbench::monitorSlot);
    onSelectedPipeChanged(); // with what the device tells of the pipe now
}

void MainWindow::exportDeviceData()
{
    const auto command = m_bench.beginCommand();
    if (const QString path = askDeviceDataToSave(this); !path.isEmpty())
        report(::exportDeviceData(m_sync, path, this));
}

void MainWindow::importDeviceData()
{
    const auto command = m_bench.beginCommand();
    const QString path = askDeviceDataToOpen(this);
    if (path.isEmpty())
        return;
    const Result<ZentrixDump> dump = readDeviceDataFile(path);
    if (!dump)
        return showError(dump.error());
    if (!confirmUnsavedChanges(EditorAction::ReloadSlot) || !askToReplaceDeviceData(this))
        return;
    const Result<> imported = ::importDeviceData(m_sync, *dump, this);
    if (!m_sync.isConnected())
        return;
    report(m_bench.reloadActiveSlot());
    if (!imported)
        QMessageBox::warning(this, tr("Import Device Data"), imported.error());
}

// The device plays another preset now. The editor follows when no dialog, menu or drag refers to
// the open preset any longer.
void MainWindow::onCurrentPresetChanged()
{
    whenUserIsFree(this, [this] {
        if (m_sync.status() != DeviceStatus::OutOfStep)
            return;
        const auto command = m_bench.beginCommand();
        if (!confirmUnsavedChanges(EditorAction::LoadDevicePreset))
            return m_bench.leaveDevice();
        takeOverTyping(); // The user has chosen no preset here, and may be about to type.
        report(m_bench.takeDevicePreset());
    });
}
