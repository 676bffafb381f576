#include "workbench/workbench.h"

#include "base/usage.h"
#include "workbench/device_texts.h"

#include <QDateTime>
#include <QLocale>

namespace {

// Whether the device has a place for each pipe and mapping under its present number.
bool hasPlacesFor(const DeviceState &device, const PipelineModel &document)
{
    for (int id = device.pipeCapacity; id < document.pipeCapacity(); ++id) {
        if (document.getPipeById(static_cast<pipe_id_t>(id)).kind() != 0)
            return false;
    }
    ParamMapping mapping;
    for (int id = device.mappingCapacity; document.getMappings().getEntry(id, mapping); ++id) {
        if (mapping.pipe != 0)
            return false;
    }
    return true;
}

} // namespace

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
    m_sync.setOpenPreset(m_document.getPipes(), m_document.getMappings());
    m_document.setPipesListener(&m_sync.pipesListener());
    m_document.setMappingsListener(&m_sync.mappingsListener());
}

// A document that is kept from its device is not in sync with it.
void Workbench::onDocumentEdited()
{
    if (isInStep() && m_document.isSynced() && pipelineModified())
        m_sync.setModified(true);
}

// Without a link no probe watches. What the probes saw stays to be read.
void Workbench::onSyncStatusChanged(DeviceStatus status)
{
    if (status != DeviceStatus::Disconnected) {
        m_isLossRecorded = false;
        return;
    }
    for (int slot = 0; slot < probeSlotCount; ++slot)
        m_sync.setProbedPipeId(slot, 0);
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
// parts then do not belong together. Each load clears the flag that is set here.
Result<PresetContent> Workbench::downloadDevicePreset()
{
    if (!m_sync.isConnected())
        return failed(tr("No Zentrix device is connected."));
    constexpr int attempts = 10, patience = 3;
    int clearings = 0; // of the flag, without a switch to another slot
    for (int i = 0; i < attempts && m_sync.isConnected(); ++i) {
        m_sync.setTrustsModified(clearings < patience);
        m_sync.requestValue(BoxComValue::CurrentPreset);
        const int slot = m_sync.currentPreset();
        m_sync.requestValue(BoxComValue::Modified);
        const bool isModified = m_sync.device().modified;
        m_sync.setModified(true);
        const Result<PresetContent> preset = readActivePreset();
        if (m_sync.noticesLoad()) {
            clearings += m_sync.currentPreset() == slot;
            continue;
        }
        m_sync.setModified(isModified);
        if (m_sync.isConnected())
            return preset;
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
    m_fileName =
        QLocale::c().toString(QDateTime::currentDateTime(), "'Zentrix' yyyy.MM.dd hh.mm.ss");
    m_initialName = true;
    finishTakeOver(m_sync.device().modified);
}

void Workbench::finishTakeOver(bool isUnsaved)
{
    markUnmodified();
    if (isUnsaved) {
        m_documentVersion = noVersion;
        m_undoStack.resetClean();
    }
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

void Workbench::adoptDevicePreset(const PresetContent &preset, bool isEquivalent)
{
    const bool staysInFile = isEquivalent && hasFile(), isUnsaved = pipelineModified();
    if (hasPlacesFor(m_sync.device(), m_document)) {
        exchangeWithoutDevice(preset, [&] {
            m_document.changePreset(preset, PipelineModel::Sameness::RecordForRecord);
            m_document.applyPortNames(DeviceNames, preset.portNames[DeviceNames]);
        });
    } else { // Undo could bring back only a part of the open preset.
        installDocument(preset, m_fileName);
    }
    if (staysInFile)
        finishTakeOver(isUnsaved);
    else
        finishDownloadedDocument();
}

Result<> Workbench::uploadDocument()
{
    if (!m_sync.isConnected())
        return {};
    if (!hasPlacesFor(m_sync.device(), m_document))
        return failed(tr("The preset is too large for the connected Zentrix!"));
    m_sync.requestValue(BoxComValue::CurrentPreset);
    const int slot = m_sync.currentPreset();
    // The device may load its active slot again in the middle, which takes back a part.
    constexpr int attempts = 3;
    Result<> sent;
    for (int i = 0; i < attempts && m_sync.isConnected() && m_sync.currentPreset() == slot; ++i) {
        sent = sendDocument();
        if (sent && m_sync.monitor() != ISync::PresetChanged && playsMappingsAndTexts())
            return {};
    }
    const bool hasSwitched = m_sync.noticesPresetSwitch() || m_sync.currentPreset() != slot;
    const bool isMixed =
        hasSwitched || (sent && !(isInStep() && m_sync.playsMappings(m_document.getMappings())));
    if (!m_sync.isConnected() || !isMixed)
        return sent; // Firmware that keeps a text in another form is no reason to fail.

    // The preset that the device has loaded meanwhile is mixed with the document.
    m_sync.setModified(true); // The load clears it, and shows by that.
    m_sync.loadDevice(m_sync.currentPreset());
    return failed(tr("The preset couldn't be sent: Zentrix has loaded another one meanwhile."));
}

Result<> Workbench::sendDocument()
{
    const auto sent = m_sync.upload(m_document.getPipes(), m_document.getMappings());
    if (!sent)
        return failed(tr("The preset couldn't be sent to Zentrix! Error: %1").arg(sent.error()));
    if (!sendTexts())
        return failed(tr("The port names and comments couldn't be sent to Zentrix!"));
    return {};
}

// Ends at the first refusal: the device may have left the preset that the texts are for.
bool Workbench::sendTexts()
{
    for (const PortDir direction : {PortDir::Input, PortDir::Output}) {
        for (port_t port = 0; port < portCount; ++port) {
            if (!m_sync.setPortName(direction, port,
                                    m_document.getPortName(PresetNames, direction, port)))
                return false;
        }
    }
    return m_sync.setAnnotations(m_document.getAnnotations());
}

Result<> Workbench::deviceLoad(int slot)
{
    releaseAllProbeSlots();
    if (!m_sync.loadDevice(slot))
        return failed(tr("No Zentrix device is connected."));
    return takeDevicePreset();
}

bool Workbench::playsMappingsAndTexts()
{
    return m_sync.playsMappingsAndTexts(m_document.getMappings(),
                                        m_document.getPortNames(PresetNames),
                                        m_document.getAnnotations());
}

// A device that has loaded its active slot again lacks what was edited since. Sending the document
// cuts what is sounding.
bool Workbench::makeDevicePlayDocument()
{
    const bool wasModified = m_sync.device().modified;
    m_sync.requestValue(BoxComValue::Modified);
    const bool hasLostEdits = wasModified && !m_sync.device().modified;
    if (m_sync.noticesPresetSwitch()) // to another slot
        return false;
    m_sync.setModified(true); // The next load clears it, and shows by that.
    if (!hasLostEdits && playsMappingsAndTexts())
        return true;
    return !m_sync.noticesPresetSwitch() && uploadDocument();
}

Result<> Workbench::deviceStore(int slot)
{
    const DeviceState &device = m_sync.device();
    // The device stores what it plays. It may have left the open preset while the user was asked.
    const bool isStored = isInStep() && makeDevicePlayDocument() &&
                          m_sync.saveDevice(slot, m_document.isEmpty()) &&
                          m_sync.saveExtendedInfo(m_document.getDescription(), device.deviceName,
                                                  device.usbIdOverride, device.devicePortNames);
    if (!isStored)
        return failed(tr("The preset couldn't be stored!"));
    m_sync.setModified(false);
    if (!hasFile() && canStoreAll())
        markUnmodified();
    return {};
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
