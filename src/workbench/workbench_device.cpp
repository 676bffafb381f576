#include "workbench/workbench.h"

#include "base/usage.h"
#include "model/files/preset_stream.h"
#include "workbench/device_texts.h"

#include <QDateTime>
#include <QLocale>

namespace {

QByteArray recordsOf(const PresetContent &preset)
{
    QByteArray records;
    QDataStream stream(&records, QIODevice::WriteOnly);
    writePresetStore(stream, preset.store);
    return records;
}

bool areSame(const PresetContent &one, const PresetContent &other)
{
    return one.description == other.description && one.comments == other.comments &&
           one.portNames[PresetNames] == other.portNames[PresetNames] &&
           recordsOf(one) == recordsOf(other);
}

} // namespace

// A part of the step that puts another preset in place of the open one: undo brings back the file
// of the former one, too. But a slot may hold something else by then.
class Workbench::ExchangeOriginCommand final : public QUndoCommand
{
public:
    explicit ExchangeOriginCommand(Workbench &bench) : m_bench(bench) {}

    void redo() override { exchange(); }
    void undo() override { exchange(); }

private:
    void exchange()
    {
        std::swap(m_bench.m_origin, m_other);
        m_bench.m_origin.slot.reset();
        emit m_bench.modifiedChanged();
    }

    Workbench &m_bench;
    Origin m_other;
};

void Workbench::joinDocumentAndDevice()
{
    connect(&m_sync, &ZentrixSync::statusChanged, this, &Workbench::onSyncStatusChanged);
    connect(&m_sync, &ZentrixSync::errorOccured, this, &Workbench::onSyncErrorOccured);
    // The poll that notices the switch may be part of an edit.
    connect(&m_sync, &ZentrixSync::currentPresetChanged, this, &Workbench::devicePresetSwitched,
            Qt::QueuedConnection);
    connect(&m_sync, &ZentrixSync::pipeChanged, &m_document, &PipelineModel::onPipeChanged);
    connect(&m_sync, &ZentrixSync::pipelineChanged, &m_document, &PipelineModel::onPipelineChanged);
    connect(
        &m_sync, &ZentrixSync::probedEventsWithMetadata, this,
        [this](const auto &batch, const auto &events) { m_probedEvents.addBatch(batch, events); });
    connect(&m_undoStack, &QUndoStack::indexChanged, this, &Workbench::onDocumentEdited);
    m_sync.setOpenPipes(m_document.getPipes());
    m_document.setPipesListener(&m_sync.pipesListener());
    m_document.setMappingsListener(&m_sync.mappingsListener());
}

void Workbench::onDocumentEdited()
{
    // A document that is kept from its device is not in sync with it.
    if (isInStep() && m_document.isSynced() && pipelineModified())
        m_sync.setModified(true);
}

void Workbench::onSyncStatusChanged(DeviceStatus status)
{
    m_isLossRecorded &= status == DeviceStatus::Disconnected;
    if (m_sync.isSynced())
        return;
    m_origin.slot.reset(); // The next device may be another one, and others change its slots.
    // The window may have the only copy now. What undo brings back may have been replaced at the
    // device, which nobody can ask any more.
    if (m_documentVersion == noVersion || (pipelineModified() && m_isOnlyOnDevice)) {
        m_undoStack.resetClean();
        emit modifiedChanged(); // The stack is silent in the middle of an edit.
    }
}

// A lost link may report more than one error, also from the middle of an edit.
void Workbench::onSyncErrorOccured(int code, int flashStage)
{
    m_lastSyncErrorCode = code;
    if (!std::exchange(m_isLossRecorded, true)) {
        const QVariantMap event{
            {"sn", hashedId(m_currentDevice.serial.text)},
            {"r",  code                                 },
            {"e",  linkLostText(code)                   },
            {"s",  0                                    },
            {"f",  flashStage != 0                      },
        };
        recordUsage("sync_error", event);
    }
    if (m_connectInProgress || m_isLossAnnounced)
        return;
    m_isLossAnnounced = true;
    const auto announce = [this, code] {
        m_isLossAnnounced = false;
        if (!m_connectInProgress) // Whoever connects by now tells of it.
            emit linkLost(code);
    };
    QMetaObject::invokeMethod(this, announce, Qt::QueuedConnection);
}

QScopedValueRollback<bool> Workbench::beginConnecting()
{
    return QScopedValueRollback(m_connectInProgress, true);
}

QScopedValueRollback<int> Workbench::beginCommand()
{
    return QScopedValueRollback(m_openCommands, m_openCommands + 1);
}

ZentrixSync::ConnectResult Workbench::connectToDevice(const ZentrixFinder::Zentrix &device,
                                                      ZentrixSync::ConnectPurpose purpose)
{
    const auto connecting = beginConnecting();
    m_currentDevice = device;
    m_lastSyncErrorCode = 0;
    m_isLossRecorded = false;
    const ZentrixSync::ConnectResult result =
        m_sync.connectPorts(purpose, m_currentDevice.input, m_currentDevice.output);
    const QVariantMap event{
        {"sn", hashedId(m_currentDevice.serial.text) },
        {"r",  result.code                           },
        {"m",  static_cast<int>(result.mode)         },
        {"p",  static_cast<int>(purpose)             },
        {"hw", formatVersionHexMinor(result.hardware)},
        {"sw", formatVersionTriple(result.firmware)  },
    };
    recordUsage("connect", event);
    releaseAllProbeSlots();
    return result;
}

void Workbench::disconnectDevice()
{
    if (!isModified()) {
        // An edit that was undone still marks the preset there, and the next session would ask.
        // Whoever gives up a connect leaves the device with another preset than the open one.
        if (isInStep() && !m_connectInProgress && m_sync.device().modified &&
            m_documentVersion != noVersion)
            m_sync.playOn(!belongsInActiveSlot());
        m_documentVersion = m_document.getVersion(); // What is not stored the device plays on.
    }
    m_sync.disconnectPorts();
    releaseAllProbeSlots();
    m_currentDevice = {};
}

void Workbench::leaveDevice()
{
    if (m_currentDevice.serial.isValid())
        recordUsage("disconnect", {std::pair("sn", hashedId(m_currentDevice.serial.text))});
    disconnectDevice();
}

void Workbench::renewCurrentDevice(const ZentrixFinder::Zentrix &device)
{
    m_currentDevice = device;
    releaseAllProbeSlots();
}

// Somebody who scrolls through the device's presets loads others in the middle of a download, whose
// parts then do not belong together.
Result<PresetContent> Workbench::downloadDevicePreset()
{
    if (!m_sync.isConnected())
        return failed(tr("No Zentrix device is connected."));
    constexpr int attempts = 10;
    int losses = 0; // of the mark, without a switch to another slot
    for (int i = 0; i < attempts && m_sync.isConnected(); ++i) {
        if (losses == attempts - 1) // The firmware keeps none.
            m_sync.distrustMark();
        m_sync.markPreset();
        const int slot = m_sync.currentPreset();
        const bool wasModified = m_sync.device().modified;
        if (!m_sync.isMarked()) // Then a load shows by clearing this value.
            m_sync.setModified(true);
        Result<PresetContent> preset = readActivePreset();
        if (!m_sync.noticesPresetSwitch() && m_sync.isConnected()) {
            m_sync.setModified(wasModified);
            if (preset && m_sync.playsForeignPreset()) // The device describes only its slots.
                preset->description = recordsOf(*preset) == recordsOf(m_document.content())
                                          ? m_document.getDescription()
                                          : QString();
            return preset;
        }
        losses += m_sync.currentPreset() == slot;
    }
    return failed(tr("Connected Zentrix did not return a current preset."));
}

// The pipes come last: with them, device and editor are in step.
Result<PresetContent> Workbench::readActivePreset()
{
    PortNames names;
    if (!m_sync.downloadPresetPortNames(names, activePreset))
        return failed(tr("Couldn't download preset port names!"));
    const QString description = m_sync.presetName(activePreset);
    const ISync::Download pipes = description.isNull() ? failed(0) : m_sync.download(activePreset);
    if (!pipes && pipes.error() != 0)
        return failed(tr("Downloaded pipeline verification failed! Error %1.").arg(pipes.error()));
    if (!pipes)
        return failed(tr("Connected Zentrix did not return a current preset."));

    PresetContent preset(**pipes);
    preset.description = description;
    preset.portNames = {names, m_sync.getDevicePortNames()};
    preset.comments = m_sync.annotations();
    return preset;
}

void Workbench::finishDownloadedDocument()
{
    m_origin.file =
        QLocale::c().toString(QDateTime::currentDateTime(), "'Zentrix' yyyy.MM.dd hh.mm.ss");
    m_origin.isNameMadeUp = true;
    finishTakeOver();
    if (m_sync.playsUnsavedPreset() && !m_document.isEmpty())
        m_documentVersion = noVersion;
}

void Workbench::finishTakeOver()
{
    // Anything else may have come from a file, or from another slot.
    m_origin.slot =
        m_sync.playsPresetOfSlot() ? std::optional<int>(m_sync.currentPreset()) : std::nullopt;
    markUnmodified();
    emit devicePresetTaken();
}

Result<> Workbench::takeDevicePreset()
{
    const Result<PresetContent> preset = downloadDevicePreset();
    if (!preset)
        return failed(preset.error());
    installDocument(*preset, {});
    finishDownloadedDocument();
    return {};
}

Result<> Workbench::takeDevicePresetAfterConnect()
{
    const QString file = hasFile() && !isModified() ? fileName() : QString();
    const PresetContent open = m_document.content();
    const Result<> taken = takeDevicePreset();
    if (taken && !file.isEmpty() && areSame(m_document.content(), open))
        markSaved(file);
    return taken;
}

void Workbench::adoptDevicePreset(const PresetContent &preset, bool isEquivalent)
{
    const bool staysInFile = isEquivalent && hasFile();
    const bool staysUnsaved =
        isEquivalent && pipelineModified() && (hasFile() || m_sync.device().modified);
    if (m_sync.device().hasPlacesFor(m_document.getPipes(), m_document.getMappings())) {
        exchangeWithoutDevice(preset, [&] {
            auto exchange = staysInFile ? nullptr : std::make_unique<ExchangeOriginCommand>(*this);
            m_document.changePreset(preset, PipelineModel::Numbers::OfDevice, std::move(exchange));
            m_document.applyPortNames(DeviceNames, preset.portNames[DeviceNames]);
        });
    } else { // Undo could bring back only a part of the open preset.
        installDocument(preset, fileName());
    }
    if (staysInFile)
        finishTakeOver();
    else
        finishDownloadedDocument();
    if (staysUnsaved)
        m_undoStack.resetClean();
}

Result<> Workbench::uploadDocument()
{
    if (!m_sync.isConnected())
        return {};
    if (!m_sync.device().hasPlacesFor(m_document.getPipes(), m_document.getMappings()))
        return failed(tr("The preset is too large for the connected Zentrix!"));
    const ZentrixSync::Upload sent = m_sync.sendPreset(m_document.content());
    if (sent && !isModified())
        m_sync.playOn(true);
    if (sent && m_sync.isConnected())
        return {};
    const int error = sent ? 0 : sent.error();
    if (error == ZentrixSync::otherPresetLoaded)
        return failed(tr("The preset couldn't be sent: Zentrix has loaded another one meanwhile."));
    return failed(tr("The preset couldn't be sent to Zentrix! Error: %1").arg(error));
}

Result<> Workbench::deviceLoad(int slot)
{
    releaseAllProbeSlots();
    if (!m_sync.loadDevice(slot))
        return failed(m_sync.isConnected() ? tr("The preset couldn't be loaded!")
                                           : tr("No Zentrix device is connected."));
    const Result<> taken = takeDevicePreset();
    // Where there is no place for a mark, only this load tells whose preset it is.
    if (taken && slot == m_sync.currentPreset() && !m_sync.device().modified)
        m_origin.slot = slot;
    return taken;
}

Result<> Workbench::deviceStore(int slot)
{
    const DeviceState &device = m_sync.device();
    const quint8 active = device.currentPreset;
    const bool isAsInActive = isInStep() && !device.modified; // Then that slot holds it, too.
    // The device may have left the open preset while the user was asked. When it has loaded its
    // active slot again, it only lacks what was edited since.
    const bool isOpen =
        isInStep() && (!m_sync.noticesPresetSwitch() || device.currentPreset == active);
    const bool isStored = isOpen && m_sync.storePreset(m_document.content(), slot);
    if (isStored && isInStep() && slot != active)
        m_sync.playOn(!isAsInActive); // before a load can come while the names are written
    if (!isStored || !m_sync.saveExtendedInfo(m_document.getDescription(), device.deviceName,
                                              device.usbIdOverride, device.devicePortNames))
        return failed(tr("The preset couldn't be stored!"));
    // The device may count the names and the mark as changes.
    if ((slot == active || isAsInActive) && m_sync.requestValue(BoxComValue::Modified))
        m_sync.setModified(false);
    m_origin.slot = slot;
    if (!hasFile() && canStoreAll())
        markUnmodified();
    else if (m_isOnlyOnDevice)
        m_undoStack.resetClean(); // Steps lead back to what the slot may have held until now.
    return {};
}

// Whoever puts the open preset into another slot by the device's own button wants to leave the
// active one as it is.
void Workbench::noticeStoreAtDevice()
{
    if (isInStep() && m_sync.wasStoredElsewhere())
        m_origin.slot.reset();
}

bool Workbench::canStoreAll() const
{
    return m_document.getAnnotations().isEmpty() || m_sync.hasCapability(ISync::Comments);
}

void Workbench::releaseProbeSlot(int slot)
{
    m_probedEvents.release(slot);
    emit probeSlotReleased(slot);
}

void Workbench::releaseAllProbeSlots()
{
    for (int slot = 0; slot < probeSlotCount; ++slot) {
        if (slot != monitorSlot && m_sync.probeSlot(slot).probedPipeId != 0) {
            m_sync.setProbedPipeId(slot, 0);
            m_sync.setProbeFilter(slot, {});
        }
        releaseProbeSlot(slot);
    }
}
