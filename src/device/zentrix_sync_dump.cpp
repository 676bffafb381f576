#include "device/zentrix_sync_scopes.h"
#include "model/text_limits.h"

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

// Restores one preset of a dump; a slot that the dump lacks becomes empty. The device stores what
// it plays, and a Program Change may make it load something else at any time.
class ZentrixSync::SlotRestorer
{
public:
    SlotRestorer(ZentrixSync &sync, const ZentrixDump &dump, int slot)
        : m_sync(sync), m_dump(dump), m_slot(slot)
    {
        if (slot < static_cast<int>(dump.presets.size()))
            m_preset = dump.presets[slot];
    }

    bool restore()
    {
        constexpr int attempts = 6;
        std::optional<bool> isRestored;
        for (int i = 0; i < attempts && !isRestored && m_sync.isLinkOpen(); ++i)
            isRestored = tryToRestore(i == 0 || keepsMark());
        return isRestored.value_or(false);
    }

private:
    // Nothing: the device has loaded a preset meanwhile. Without `needsMark`, only another active
    // slot counts.
    std::optional<bool> tryToRestore(bool needsMark)
    {
        const quint8 active = activeSlot();
        mark();
        const bool hasPipes = writePipes();
        bool isWhole = hasPipes && writeTexts();
        hasChangedPipes(); // From here on, only a load changes any.
        if (activeSlot() != active || (needsMark && !isMarked()))
            return {};
        if (!hasPipes) // the slot keeps what it had
            return false;

        isWhole &= writeName(PortDir::Output, markedPort);
        isWhole &= m_sync.saveDevice(m_slot, !m_preset.pipes);
        if (const quint8 now = activeSlot(); now != active && now != m_slot)
            return {};
        if (needsMark && hasChangedPipes())
            return {};
        const DeviceSettings &settings = m_dump.settings;
        const quint32 usbId = settings.usbVendorId << 16 | settings.usbProductId;
        return m_sync.saveExtendedInfo(m_preset.name, m_dump.deviceName, usbId,
                                       m_dump.devicePortNames) &&
               isWhole;
    }

    quint8 activeSlot()
    {
        m_sync.readValue(BoxComValue::CurrentPreset);
        return m_sync.m_device.currentPreset;
    }

    // A preset that is loaded brings its own port names, also when its slot was active before.
    void mark() { m_sync.setPortName(PortDir::Output, markedPort, markName); }
    bool isMarked()
    {
        const int block = portNameCount - 1;
        return !m_sync.hasCapability(DevicePortNames) ||
               (m_sync.transact(request::readBlock(BoxComValue::PresetPortNames, block)) &&
                m_sync.m_device.presetPortNames.of(PortDir::Output, markedPort) == markName);
    }

    // Firmware that drops the mark when it clears the pipes must not fail for ever.
    bool keepsMark()
    {
        constexpr int attempts = 3; // A preset may be loaded in the middle of one.
        bool isKept = false;
        for (int i = 0; i < attempts && !isKept; ++i) {
            mark();
            isKept = m_sync.transact(request::clearPipes()) &&
                     m_sync.transact(request::clearMappings()) &&
                     m_sync.transact(request::writePipe(0, {})) && isMarked();
        }
        return isKept;
    }

    // Since it was last asked
    bool hasChangedPipes()
    {
        const auto reply = m_sync.transact(request::readBytes(BoxComValue::ChangedPipes));
        return reply && reply->data.count('\0') != reply->data.size();
    }

    bool writePipes()
    {
        return m_sync.transact(request::clearPipes()) &&
               m_sync.transact(request::clearMappings()) &&
               (!m_preset.pipes || m_sync.upload(*m_preset.pipes, *m_preset.pipes));
    }

    // All but the marked name
    bool writeTexts()
    {
        bool isWhole = m_sync.setAnnotations(m_preset.annotations);
        for (port_t port = 0; port < portCount; ++port) {
            isWhole &= writeName(PortDir::Input, port);
            isWhole &= port == markedPort || writeName(PortDir::Output, port);
        }
        return isWhole;
    }

    // In place of a name that is too long, the one of another preset must not stay.
    bool writeName(PortDir direction, port_t port)
    {
        const QString &name = m_preset.portNames.of(direction, port);
        const bool fits = fitsInUtf8Bytes(name, longestName);
        return m_sync.setPortName(direction, port, fits ? name : QString()) && fits;
    }

    static constexpr port_t markedPort = portCount - 1;
    static constexpr auto markName = "(restoring)";

    ZentrixSync &m_sync;
    const ZentrixDump &m_dump;
    const int m_slot;
    ZentrixDump::Preset m_preset;
};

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
    const MidiControlPause pause(*this);
    std::set<int> failures;
    for (const int slot : restoringOrder(m_device.presetCount, dump.settings.lastStoredPreset)) {
        if (!SlotRestorer(*this, dump, slot).restore())
            failures.insert(slot);
    }
    return failures;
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
