#pragma once

#include "device/device_value.h"
#include "engine/heap_pipes.h"
#include "model/i_live_device_info.h"
#include "model/i_sync.h"

#include <set>

struct DeviceSettings {
    BoxComButtonMode buttonMode{};
    quint8 buttonMask = 0;
    QByteArray customButtonMessage;
    quint8 presetChangeChannel = 0, presetChangePort = 0;
    quint8 flags0 = 0;
    quint8 lastStoredPreset = 0;
    quint16 usbVendorId = 0, usbProductId = 0;

    friend bool operator==(const DeviceSettings &, const DeviceSettings &) = default;
};

// The whole memory of a device.
struct ZentrixDump {
    struct Preset {
        std::shared_ptr<HeapPipes> pipes; // null: an empty slot, or one that could not be read
        QString name;
        PortNames portNames;
        Annotations annotations;
    };

    bool valid = false;
    std::vector<Preset> presets;
    std::set<int> damagedPresets; // that an export has left out
    std::vector<Microtuning> microtunings;
    DeviceSettings settings;
    QString deviceName;
    PortNames devicePortNames;
    quint16 formatVersion = 0; // of the firmware that the dump came from
};
