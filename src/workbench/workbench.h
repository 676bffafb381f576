#pragma once

#include "core/result.h"
#include "device/live_device_info.h"
#include "device/probed_events.h"
#include "device/serial_api.h"
#include "device/zentrix_finder.h"
#include "device/zentrix_sync.h"
#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_name_provider.h"
#include "workbench/unsaved_work.h"

#include <QScopedValueRollback>

// The open preset and the device that plays it. The window, the local API and the firmware commands
// all work on it, on the GUI thread. It asks and shows nothing: a failure comes back as a sentence.
// There is one document for its life; opening a preset exchanges what is in it.
class Workbench final : public QObject
{
    Q_OBJECT

public:
    static constexpr int monitorSlot = 0; // the probe that follows the selection
    static constexpr quint64 noVersion = ~quint64(0);

    Workbench();
    ~Workbench() override;

    PipelineModel &document() { return m_document; }
    const PipelineModel &document() const { return m_document; }
    QUndoStack &undoStack() { return m_undoStack; }
    void undo();
    void redo();
    const IPipeNameProvider &names() const { return m_names; }
    ICommAPI &ports() { return m_ports; }
    ZentrixSync &sync() { return m_sync; }
    const ZentrixSync &sync() const { return m_sync; }
    const ILiveDeviceInfo &deviceInfo() const { return m_deviceInfo; }

    // The open preset: workbench.cpp
    bool hasRoomFor(const PresetContent &preset) const;
    // The device hears nothing of the exchange: it has the preset already, or gets it as a whole.
    void installDocument(const PresetContent &preset, const QString &fileName);
    void markSaved(const QString &fileName);
    const QString &fileName() const { return m_origin.file; } // empty: not saved yet
    // The file name was made up for a device's preset: there is no such file.
    bool initialName() const { return m_origin.isNameMadeUp; }
    bool hasFile() const { return !fileName().isEmpty() && !initialName(); }
    // Whether the open preset came from this slot of the device, or was last stored there.
    // Anything else would replace another preset in it.
    bool belongsInSlot(int slot) const { return m_origin.slot == slot; }
    bool belongsInActiveSlot() const // rather than in a file
    {
        return !hasFile() && belongsInSlot(m_sync.currentPreset());
    }
    // Asks whether somebody has put the open preset into another slot at the device: then it no
    // longer belongs in the active one. To be called before a question that depends on that.
    void noticeStoreAtDevice();
    // The revision that file or device holds; `noVersion` when it may be nowhere but in what the
    // device plays.
    quint64 documentVersion() const { return m_documentVersion; }
    bool pipelineModified() const { return !m_undoStack.isClean(); }
    bool descriptionModified() const { return m_descriptionModified; } // typed, not yet taken over
    void setDescriptionModified(bool modified);
    void markModified(); // by an edit that made no undo step
    bool isModified() const { return pipelineModified() || m_descriptionModified; }
    UnsavedWork connectConfirmations(EditorAction action) const; // what the action would destroy

    // The device: workbench_device.cpp
    // While the result lives, nobody else may scan or connect, and a lost link is not announced.
    [[nodiscard]] QScopedValueRollback<bool> beginConnecting();
    bool connectInProgress() const { return m_connectInProgress; }
    // For a command that looks at the preset or the device, asks, and acts on both: while the
    // result lives, AI clients change neither.
    [[nodiscard]] QScopedValueRollback<int> beginCommand();
    // Events may come from the middle of a command.
    bool isBusy() const { return m_connectInProgress || m_openCommands > 0 || m_sync.isBusy(); }
    // The entry stays after a refusal or a lost link, until disconnectDevice().
    const ZentrixFinder::Zentrix &currentDevice() const { return m_currentDevice; }
    int lastSyncErrorCode() const { return m_lastSyncErrorCode; } // since the last connect began
    bool isInStep() const { return m_sync.status() == DeviceStatus::InStep; }

    ZentrixSync::ConnectResult
    connectToDevice(const ZentrixFinder::Zentrix &device,
                    ZentrixSync::ConnectPurpose purpose = ZentrixSync::ConnectPurpose::Editor);
    void disconnectDevice();
    void leaveDevice(); // the same at the user's wish, which is a usage event
    void renewCurrentDevice(const ZentrixFinder::Zentrix &device); // after a change of firmware
    // The active preset, record for record. The link counts as in step afterwards, so the document
    // must get the preset, or the link must end, before anything is edited.
    Result<PresetContent> downloadDevicePreset();
    Result<> takeDevicePreset(); // all of it: the active preset becomes the open one
    // After a lost link, the device may still play the preset of the open file, which keeps its
    // name.
    Result<> takeDevicePresetAfterConnect();
    // The downloaded preset becomes the open one in an undo step. Nothing is sent. When both are
    // equivalent, the open preset stays that of its file, with what is unsaved in it.
    void adoptDevicePreset(const PresetContent &preset, bool isEquivalent);
    Result<> uploadDocument(); // over the active preset; nothing without a device
    Result<> deviceLoad(int slot);
    // For a device whose memory was written
    Result<> reloadActiveSlot() { return deviceLoad(m_sync.currentPreset()); }
    Result<> deviceStore(int slot);
    // Old firmware has no place for comments.
    bool canStoreAll() const;

    // Probes
    const ProbedEvents &probedEvents() const { return m_probedEvents; }
    void releaseProbeSlot(int slot); // forgets its events

signals:
    void presetAboutToBeExchanged();
    void presetExchanged();
    void devicePresetTaken();
    void modifiedChanged(); // or the file's name
    void probeSlotReleased(int slot);
    // Both come from the event loop, never from the middle of an edit or a request.
    void devicePresetSwitched();
    void linkLost(int errorCode); // once for each link

private:
    // Where the open preset came from, or was stored last.
    struct Origin {
        QString file;
        bool isNameMadeUp = false;    // There is no such file.
        std::optional<int> slot = {}; // of the device
    };
    class ExchangeOriginCommand;

    void joinDocumentAndDevice();
    void changeStep(void (QUndoStack::*change)());
    Result<PresetContent> readActivePreset();
    void exchangeWithoutDevice(const PresetContent &preset, const std::function<void()> &exchange);
    void markUnmodified();
    void finishDownloadedDocument(); // The document holds what the device plays.
    void finishTakeOver();
    void releaseAllProbeSlots(); // All but the monitor's also stop watching.
    void onDocumentEdited();
    void onSyncStatusChanged(DeviceStatus status);
    void onSyncErrorOccured(int code, int flashStage);

    SerialAPI m_ports;
    ZentrixSync m_sync;
    const LiveDeviceInfo m_deviceInfo{m_sync};
    ProbedEvents m_probedEvents;
    ZentrixFinder::Zentrix m_currentDevice;
    bool m_connectInProgress = false;
    int m_openCommands = 0;
    bool m_isLossAnnounced = false, m_isLossRecorded = false;
    int m_lastSyncErrorCode = 0;

    QUndoStack m_undoStack;
    PipelineModel m_document{m_undoStack, m_sync};
    const SyncedPipeNameProvider m_names{m_document};
    Origin m_origin;
    bool m_isOnlyOnDevice = false; // the unmodified preset, which steps lead back to
    quint64 m_documentVersion = 0;
    bool m_descriptionModified = false;
};
