#include "device/zentrix_sync.h"

#include <QScopedValueRollback>

namespace {

// The versions from which on the firmware uses another data format.
constexpr struct {
    version_info_t since;
    quint16 format;
} formats[] = {
    {{1, 16, 8},  278},
    {{1, 16, 7},  277},
    {{1, 16, 0},  276},
    {{1, 14, 4},  275},
    {{1, 14, 1},  274},
    {{1, 14, 0},  273},
    {{1, 12, 1},  264},
    {{1, 11, 11}, 263},
    {{1, 11, 5},  262},
    {{1, 10, 2},  261},
    {{},          0  },
};

enum ImportError { NotConnected = 1, NotValid = 2, Settings = 4, Presets = 8, Microtunings = 16 };

// The device remembers the slot that was stored last, so that slot is restored last.
std::vector<int> restoringOrder(int presetCount, int lastStored)
{
    std::vector<int> order;
    for (int slot = 1; slot < presetCount; ++slot) {
        if (slot != lastStored)
            order.push_back(slot);
    }
    order.push_back(0);
    if (lastStored != 0)
        order.push_back(lastStored);
    order.resize(presetCount);
    return order;
}

} // namespace

DeviceSettings ZentrixSync::deviceSettings() const
{
    constexpr quint32 defaultUsbId = defaultUsbVendorId << 16 | defaultUsbProductId;
    const bool hasFlags = m_device.formatRevision > 1, hasUsbId = m_device.formatRevision > 2;
    const quint32 usbId = hasUsbId ? m_device.usbIdOverride : defaultUsbId;
    DeviceSettings settings;
    settings.buttonMode = m_device.buttonMode;
    settings.buttonMask = m_device.buttonMask;
    settings.customButtonMessage = m_device.customButtonMessage;
    settings.presetChangeChannel = m_device.presetChangePortAndChannel & 0x0F;
    settings.presetChangePort = m_device.presetChangePortAndChannel >> 4;
    settings.flags0 = hasFlags ? m_device.flags0 : 0;
    settings.lastStoredPreset = hasFlags ? m_device.lastStoredPreset : 0;
    settings.usbVendorId = static_cast<quint16>(usbId >> 16);
    settings.usbProductId = static_cast<quint16>(usbId);
    return settings;
}

quint16 ZentrixSync::presetFormatVersion() const
{
    return std::ranges::find_if(
               formats, [this](const auto &row) { return row.since <= m_device.firmwareVersion; })
        ->format;
}

ZentrixDump ZentrixSync::exportDump()
{
    if (!isConnected())
        return {};
    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    ZentrixDump dump;
    m_isCancelled = false;
    for (int slot = 0; slot < m_device.presetCount && !m_isCancelled; ++slot) {
        ZentrixDump::Preset &preset = dump.presets.emplace_back();
        preset.pipes = download(slot).value_or(nullptr);
        if (!preset.pipes && holdsPreset(slot))
            dump.damagedPresets.insert(slot);
        preset.name = presetName(slot);
        downloadPresetPortNames(preset.portNames, slot);
        preset.annotations = downloadAnnotations(slot);
    }
    const int tunings = static_cast<int>(m_device.microtunings.size());
    for (int slot = 0; slot < tunings && !m_isCancelled; ++slot) {
        const auto scale = readMicrotuningScale(slot);
        dump.microtunings.push_back(
            {readMicrotuningDescription(slot), scale.value_or(QVector<double>())});
    }
    dump.settings = deviceSettings();
    dump.deviceName = m_device.deviceName;
    dump.devicePortNames = m_device.devicePortNames;
    dump.formatVersion = presetFormatVersion();
    dump.valid = !m_isCancelled && isLinkOpen();
    return dump;
}

int ZentrixSync::importDump(std::set<int> &failedPresets, std::set<int> &failedMicrotunings,
                            const ZentrixDump &dump)
{
    failedPresets.clear();
    failedMicrotunings.clear();
    if (!isConnected() || !dump.valid)
        return (isConnected() ? 0 : NotConnected) | (dump.valid ? 0 : NotValid);

    const QScopedValueRollback transfer(m_transfers, m_transfers + 1);
    const int tunings =
        static_cast<int>(m_device.microtunings.size()); // now: a lost link empties the list
    failedPresets = restorePresets(dump);
    const bool hasSettings = restoreSettings(dump.settings);
    for (int slot = 0; slot < tunings; ++slot) {
        const bool isKnown = slot < static_cast<int>(dump.microtunings.size());
        if (!writeMicrotuning(slot, isKnown ? dump.microtunings[slot] : Microtuning()))
            failedMicrotunings.insert(slot);
    }
    // The device now runs the preset that was restored last, not the open one.
    if (isLinkOpen())
        setStatus(Status::OutOfStep);
    return (failedPresets.empty() ? 0 : Presets) | (hasSettings ? 0 : Settings) |
           (failedMicrotunings.empty() ? 0 : Microtunings);
}

std::set<int> ZentrixSync::restorePresets(const ZentrixDump &dump)
{
    holdControls(true); // No MIDI may change the pipes of a preset before it is stored.
    std::set<int> failures;
    for (const int slot : restoringOrder(m_device.presetCount, dump.settings.lastStoredPreset)) {
        if (!restorePreset(dump, slot))
            failures.insert(slot);
    }
    // Whoever has pressed the device's Store button meanwhile has a part of another preset there.
    const int active = m_device.currentPreset;
    if (loadDevice(active) && m_mark.isOfPart() && !restorePreset(dump, active))
        failures.insert(active);
    holdControls(false);
    return failures;
}

// A slot that the dump lacks becomes empty. One keeps its preset when the device, which may be
// smaller than that of the dump, has no place for the new one: it would refuse a part of it, which
// ends the link.
bool ZentrixSync::restorePreset(const ZentrixDump &dump, int slot)
{
    ZentrixDump::Preset preset;
    if (slot < static_cast<int>(dump.presets.size()))
        preset = dump.presets[slot];
    if (preset.pipes && !m_device.hasPlacesFor(*preset.pipes, *preset.pipes))
        return false;
    PresetContent content = preset.pipes ? PresetContent(*preset.pipes) : PresetContent();
    content.portNames[PresetNames] = preset.portNames;
    content.comments = preset.annotations;
    const DeviceSettings &settings = dump.settings;
    const quint32 usbId = settings.usbVendorId << 16 | settings.usbProductId;
    if (isLinkOpen())
        setStatus(Status::OutOfStep); // The device plays the preset that was restored before.
    return storePreset(content, slot) &&
           saveExtendedInfo(preset.name, dump.deviceName, usbId, dump.devicePortNames);
}

bool ZentrixSync::restoreSettings(const DeviceSettings &settings)
{
    // Every setting is tried, also after another one has failed.
    const bool results[] = {
        setButtonMode(settings.buttonMode),
        setButtonMask(settings.buttonMask),
        setCustomButtonMessage(settings.customButtonMessage),
        setPresetChangePortAndChannel(settings.presetChangePort << 4 |
                                      settings.presetChangeChannel),
        m_device.formatRevision <= 1 || setFlags0(settings.flags0),
        saveSettings(),
    };
    return std::ranges::count(results, false) == 0;
}
