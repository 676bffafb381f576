#pragma once

#include "device/comm_transport.h"
#include "device/device_state.h"
#include "device/preset_mark.h"
#include "device/probe_stream.h"
#include "device/zentrix_dump.h"
#include "device/zentrix_synchronizer.h"
#include "model/device_status.h"
#include "model/preset/preset_content.h"

#include <QDeadlineTimer>
#include <QTimer>

#include <set>

// The editor's one link to a Zentrix. It belongs to the GUI thread; an operation returns when the
// device has answered. A request that fails three times ends the link: the status is Disconnected
// before `errorOccured` tells why, and all further requests fail at once.
class ZentrixSync final : public QObject, public ISync
{
    Q_OBJECT

public:
    using Status = DeviceStatus;

    // A flasher also takes firmware that this editor cannot work with.
    enum class ConnectPurpose { Editor, Flasher };

    struct ConnectResult {
        enum Code { Connected, Failed, FirmwareIncompatible, HardwareIncompatible };

        Code code = Failed;
        version_info_t hardware, firmware; // as far as they were read
        BoxComMode mode = BoxComMode::None;
    };

    enum class RestartInto : quint8 { Bootloader = 0, NewFirmware = 2 };

    ZentrixSync();
    ~ZentrixSync() override;

    // The link: zentrix_sync.cpp, zentrix_sync_connect.cpp
    Status status() const { return m_status; }
    bool isConnected() const; // to a device that runs its firmware
    bool isSynced() const override;
    // An operation is under way that lets the window handle events.
    bool isBusy() const { return m_isWaiting || m_transfers > 0; }
    const DeviceState &device() const { return m_device; }
    bool hasCapability(quint32 anyOf) const override { return m_device.capabilities & anyOf; }
    int currentPreset() const override { return m_device.currentPreset; }
    quint32 storedPresetMask() const override { return m_device.storedPresetMask; }

    ConnectResult connectPorts(ConnectPurpose purpose, const CommHandle &input,
                               const CommHandle &output);
    void disconnectPorts();
    bool restartDevice(RestartInto program); // ends the link; true: the request was written

    // Settings: zentrix_sync_settings.cpp. Setters send nothing when the device has the value.
    bool requestValue(BoxComValue id); // into device()
    void setModified(bool modified);
    bool setButtonMode(BoxComButtonMode mode);
    bool setButtonMask(quint8 mask);
    bool setFlags0(quint8 flags);
    bool setPresetChangePortAndChannel(quint8 portAndChannel);
    bool setCustomButtonMessage(const QByteArray &message);
    bool triggerButton();
    bool loadDevice(int slot);
    bool saveDevice(int slot, bool isEmpty); // what the device plays
    bool saveSettings();
    quint32 fetchPipeParam(pipe_id_t pipe, ParamIndex param) override;
    enum NoLiveValue : quint32 { // what fetchPipeParam gives in place of a value
        NoAnswer = 0xFFFFFFFF,
        OtherAnswer = 0xCCCCCCCC,
        NoSuchParam = 0x0C0FFEFE
    };

    // Names and comments: zentrix_sync_names.cpp
    bool setPortName(PortDir direction, port_t port, const QString &name) override;
    QString portName(PortDir direction, port_t port) const override;
    QString devicePortName(PortDir direction, port_t port) const override;
    PortNames getDevicePortNames() const override;
    QString presetName(int preset) override; // null: it could not be read
    bool downloadPresetPortNames(PortNames &names, int preset) override;
    bool saveDevicePortNames(const PortNames &names) override;
    // The device takes these names only together. `presetName` is for the slot stored last.
    bool saveExtendedInfo(const QString &presetName, const QString &deviceName, quint32 usbId,
                          const PortNames &devicePortNames);
    // The same, but that preset keeps its name.
    bool saveIdentity(const QString &deviceName, quint32 usbId, const PortNames &devicePortNames);
    bool setAnnotations(const Annotations &comments) override;
    Annotations annotations() const override { return m_device.annotations; }
    Annotations downloadAnnotations(int preset) override;

    // Microtunings: zentrix_sync_microtunings.cpp
    bool writeMicrotuning(int slot, const Microtuning &tuning);
    std::optional<QVector<double>> readMicrotuningScale(int slot);
    QString readMicrotuningDescription(int slot); // null: it could not be read

    // Whole presets: zentrix_sync_presets.cpp
    using Upload = Result<void, int>;             // or the error code, which is 0 after a cancel
    static constexpr int otherPresetLoaded = -10; // at the device, in the middle of an upload
    // Over what the device plays. `slot` is where the preset is going to be stored.
    Upload sendPreset(const PresetContent &preset, int slot = activePreset);
    bool storePreset(const PresetContent &preset, int slot); // sends it first unless in step
    Download download(int preset) override;

    // Edits of the open preset, for its stores to report: zentrix_synchronizer.cpp
    MidiPipes::IListener &pipesListener() { return m_synchronizer.pipesListener(); }
    MidiMappings::IParamListener &mappingsListener() { return m_synchronizer.mappingsListener(); }

    // The whole memory: zentrix_sync_dump.cpp
    DeviceSettings deviceSettings() const;
    quint16 presetFormatVersion() const;
    ZentrixDump exportDump();
    int importDump(std::set<int> &failedPresets, std::set<int> &failedMicrotunings,
                   const ZentrixDump &dump);

    // Polling and MIDI learn: zentrix_sync_monitor.cpp
    // Borrowed for as long as the link is in step.
    void setOpenPipes(const MidiPipes &pipes) { m_openPipes = &pipes; }
    void markPreset(); // that the device plays, before the editor reads it
    bool isMarked() const { return m_mark.isHeld(); }
    bool wasStoredElsewhere() { return m_mark.wasStoredElsewhere(); }
    bool wasStored() { return m_mark.wasStored(); }
    // Neither it nor an earlier state of it is in the active slot.
    bool playsForeignPreset() const { return m_mark.content() >= PresetMark::Content::Foreign; }
    // Without a mark, a store in another slot may have cleared the value Modified.
    bool playsPresetOfSlot() const
    {
        return !m_device.modified &&
               (m_mark.isHeld() || m_device.lastStoredPreset == m_device.currentPreset);
    }
    bool playsUnsavedPreset() const;           // which neither a slot nor a file holds
    void distrustMark() { m_mark.distrust(); } // until the link ends
    // After a store in another slot or in a file. `isModified`: the active slot holds another
    // preset, for which the next connect must not take this.
    void playOn(bool isModified);
    // Asks whether the device has loaded a preset, be it that of its active slot, and reports that.
    bool noticesPresetSwitch();
    quint32 monitor(); // polls, and gives a PollResult
    void pauseMonitor();
    void resumeMonitor(int milliseconds = monitorInterval);
    quint32 blockMidiControl() override;
    void unblockMidiControl() override;
    bool isMidiControlBlocked() const override { return m_device.midiControlBlocked; }
    std::optional<midi_event_t> sniffMidiEvent(); // waits until the device receives an event

    // Probes: zentrix_sync_probes.cpp
    ProbeSlot probeSlot(int slot) const;
    bool setProbedPipeId(int slot, pipe_id_t pipe);
    bool hasProbeFilters() const; // Older firmware has none.
    bool setProbeFilter(int slot, const pipe_probe_filter_t &filter);

    // Firmware, while the bootloader runs: zentrix_sync_flash.cpp. The window stays alive.
    bool hasRoomForFirmware(const QByteArray &file); // to ask before erasing the old one
    bool eraseFirmware();
    bool flashFirmware(const QByteArray &file); // ends the link; true: the new firmware starts
    int flashStage() const { return m_flash.stage; }
    int flashErrorCode() const { return m_flash.errorCode; }

public slots:
    void cancel() { m_isCancelled = true; }

signals:
    void statusChanged(ZentrixSync::Status status);
    void progressChanged(int progress);
    void maximumChanged(int maximum);
    // -1: no answer; else what the device said, or from 100 on the step of an edit.
    void errorOccured(int code, int flashStage);
    void currentPresetChanged(quint8 preset);
    void pipeChanged(pipe_id_t id, const pipe_t &pipe);
    void pipelineChanged(port_t port, pipe_id_t id);
    void probedEvents(const std::vector<ProbeDecoder::event_t> &events);
    void probedEventsWithMetadata(const ProbeBatchMetadata &metadata,
                                  const std::vector<ProbeDecoder::event_t> &events);

private:
    friend class PresetMark;
    friend class ZentrixSynchronizer;
    class FirmwareWriter;
    class PresetTransfer;
    class PresetReader;
    class PresetWriter;
    class ScopedValue;
    struct PresetContextResetter;
    struct ScopedAnimateLeds;

    // In milliseconds. The long wait is for requests that write the device's flash memory.
    static constexpr int usualWait = 1000, longWait = 4000;
    static constexpr int pingInterval = 1000, monitorInterval = 150;

    enum class Manner {
        Usual,
        HandlesEvents, // The window stays alive during the wait.
        MayBeRefused   // Only silence ends the link.
    };

    // The reply to the request, after up to three attempts. Nothing: the link has ended, the device
    // has refused what it may refuse, or another request is waiting.
    std::optional<BoxCom::Reply> transact(const BoxComMessage &request,
                                          int milliseconds = usualWait,
                                          Manner manner = Manner::Usual);
    std::optional<BoxCom::Reply> waitForReply(quint8 sequence, int milliseconds, Manner manner);
    // Reading and writing both keep the value in device().
    std::optional<quint32> readValue(BoxComValue id, int milliseconds = usualWait);
    bool writeValue(BoxComValue id, quint32 value, int milliseconds = usualWait);
    bool writeSetting(BoxComValue id, quint32 value, quint32 known); // if it differs from `known`
    bool transactAll(const std::vector<BoxComMessage> &requests, int milliseconds);

    bool isLinkOpen() const { return m_transport.isBound(); }
    void setStatus(Status status);
    void syncError(int code);
    void ping();
    std::optional<quint32> findChanges();
    std::optional<QByteArray> readChangedPipes();
    bool fetchProbes(int reads);
    bool beginEdit(); // or the next part of it; false: the device has left the open preset
    void endEdit();
    void reportOtherPreset();

    ConnectResult::Code shakeHands(ConnectResult &result);
    bool readDeviceValues(DeviceValue::ReadAtConnect when);
    bool readDeviceNames();
    ConnectResult::Code greetApplication();
    bool clearLeftovers();
    bool readMicrotunings();
    bool releaseHolds();
    bool holdControls(bool isHeld); // back from changing pipes; false: the link has ended
    bool playWholePreset(bool isPart);
    bool playSlot(int slot);
    bool greetBootloader();

    std::optional<QByteArray> readPresetBytes(int preset, int maximum, BoxComValue block,
                                              std::optional<BoxComValue> size = {});
    std::optional<QByteArray> readInPieces(BoxComValue id, int length);
    bool holdsPreset(int slot); // false also when the device does not answer
    Upload writePreset(const PresetContent &preset, int slot);
    Upload writePipes(const HeapPipes &preset, int slot);
    bool readPortNames(BoxComValue id, PortNames &names);
    bool writePortNames(const PortNames &names);
    Result<void, int> readPreset(HeapPipes &pipes, int preset);
    void readPresetTexts();
    quint32 resyncPipes(const QByteArray &changedSlots);   // PollResult
    std::set<int> restorePresets(const ZentrixDump &dump); // gives the slots that failed
    bool restorePreset(const ZentrixDump &dump, int slot);
    bool restoreSettings(const DeviceSettings &settings);
    bool chooseProbeFormat();
    bool resetProbes();                       // in the editor and on the device
    void resetProbeStream(quint32 ticks = 0); // the probe slots keep their pipes
    bool writeProbedPipes(const ProbeSlots &probes);
    bool writeProbeFilters(const ProbeSlots &probes);

    Status m_status = Status::Disconnected;
    ConnectPurpose m_purpose = ConnectPurpose::Editor;
    DeviceState m_device;
    CommTransport m_transport;
    BoxCom m_protocol{m_transport};
    QTimer m_pingTimer, m_monitorTimer;
    QDeadlineTimer m_nextFullPoll;
    const MidiPipes *m_openPipes = nullptr;
    PresetMark m_mark{*this};
    bool m_hasSentEdits = false;   // since the mark was last seen
    bool m_isWaiting = false;      // for a reply, while the window handles events
    unsigned m_failedAttempts = 0; // of all requests so far
    int m_transfers = 0;           // of whole presets; polls wait while a transfer runs
    ZentrixSynchronizer m_synchronizer{*this};
    bool m_isCancelled = false;

    ProbeSlots m_probeSlots;
    ProbeStream m_probeStream;
    bool m_hasMoreProbes = false; // the last poll left probed events on the device

    struct {
        bool isRunning = false;
        int stage = 0, errorCode = -1, reconnectsLeft = 0;
    } m_flash;
};
