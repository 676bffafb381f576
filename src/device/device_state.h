#pragma once

#include "device/box_com_message.h"
#include "device/serial_number.h"
#include "engine/heap_pipes.h"
#include "model/i_live_device_info.h"
#include "model/i_sync.h"
#include "model/version_info.h"

#include <span>

constexpr quint8 noMicrotuning = 255; // in place of a slot
// What a Zentrix is on USB unless its owner says otherwise.
constexpr quint16 defaultUsbVendorId = 0x16D0, defaultUsbProductId = 0x0C9C;
constexpr version_info_t firstBootloader{1, 0, 0}; // takes short requests only

// What the connected device last said of itself; all zero and empty without one.
struct DeviceState {
    version_info_t hardwareVersion, firmwareVersion; // the firmware may be the bootloader
    version_info_t bootloaderVersion;
    quint32 model = 0; // 1 Zentrix, 2 Zentrix Mini
    BoxComMode mode = BoxComMode::None;
    serial_number_t serialNumber;
    quint32 formatRevision = 0;
    quint32 capabilities = 0; // ISync::Capability

    quint16 pipeCapacity = 0, mappingCapacity = 0; // including slot 0 and record 0
    quint8 presetCount = 0;
    quint32 storedPresetMask = 0; // bit n: slot n holds a preset
    quint8 lastStoredPreset = 0;
    std::vector<Microtuning> microtunings;
    quint8 pendingMicrotuning = noMicrotuning; // the slot whose writing did not end

    // The active preset
    quint8 currentPreset = 0;
    bool modified = false;
    quint32 presetError = 0, batchState = 0;
    bool midiControlBlocked = false; // by the editor
    quint16 presetPipeCount = 0, presetMappingCount = 0;
    quint8 presetPortCount = 0;
    PortNames presetPortNames;
    Annotations annotations;

    // Settings
    QString deviceName;
    PortNames devicePortNames;
    BoxComButtonMode buttonMode{};
    quint8 buttonMask = 0;
    QByteArray customButtonMessage;
    quint32 customButtonMessageCapacity = 0;
    quint8 presetChangePortAndChannel = 0;
    quint8 flags0 = 0;
    quint32 usbIdOverride = 0; // vendor id << 16 | product id; 0: the default ones

    // For the flasher
    quint32 flashPageSize = 0, flashPageCount = 0, flashChunkIndex = 0;
    quint16 flashChunkSize = 0;

    const Microtuning *microtuning(int slot) const // null outside the list
    {
        return slot >= 0 && slot < static_cast<int>(microtunings.size()) ? &microtunings[slot]
                                                                         : nullptr;
    }

    // Whether there is a place for each pipe and mapping under its present number.
    bool hasPlacesFor(const MidiPipes &pipes, const MidiMappings &mappings) const;

    // Keep a value that the device has reported or has accepted.
    void keepValue(BoxComValue id, quint32 value);
    void keepReply(const BoxComMessage &reply);
};

// The name that the device sends as these bytes. More than fit are none.
QString nameFrom(const QByteArray &bytes);

// One number that the device reports.
struct DeviceValue {
    enum ReadAtConnect { Always, InBootloader, InApplication, Never };

    BoxComValue id;
    ReadAtConnect readAtConnect;
    version_info_t since; // the lowest firmware that knows it
    void (*keep)(DeviceState &state, quint32 value);
};

// In the order in which a connection reads them.
std::span<const DeviceValue> deviceValues();
