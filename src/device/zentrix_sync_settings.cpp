/*
 * Changes single settings of the device, and loads or stores its preset slots. Most setters go
 * through writeSetting, which sends nothing when the copy in m_device already holds the value.
 * Loading falls back to writing an empty preset when the device refuses an empty slot, and storing
 * keeps storedPresetMask and lastStoredPreset in step. fetchPipeParam asks for one live parameter
 * of a pipe.
 */
#include "device/zentrix_sync.h"

namespace {

constexpr int longestByteString = 214;

} // namespace

// Old firmware and the bootloader do not know all values.
bool ZentrixSync::requestValue(BoxComValue id)
{
    return transact(request::readValue(id), usualWait, Manner::MayBeRefused).has_value();
}

// Returns true without a request if the value is already known, but false for any value while not
// connected.
bool ZentrixSync::writeSetting(BoxComValue id, quint32 value, quint32 known)
{
    return isConnected() && (value == known || writeValue(id, value));
}

void ZentrixSync::setModified(bool modified)
{
    writeSetting(BoxComValue::Modified, modified, m_device.modified);
}

bool ZentrixSync::setButtonMode(BoxComButtonMode mode)
{
    return mode <= BoxComButtonMode::CustomMessage &&
           writeSetting(BoxComValue::ButtonMode, static_cast<quint32>(mode),
                        static_cast<quint32>(m_device.buttonMode));
}

bool ZentrixSync::setButtonMask(quint8 mask)
{
    return writeSetting(BoxComValue::ButtonMask, mask, m_device.buttonMask);
}

bool ZentrixSync::setFlags0(quint8 flags)
{
    return writeSetting(BoxComValue::Flags0, flags, m_device.flags0);
}

bool ZentrixSync::setPresetChangePortAndChannel(quint8 portAndChannel)
{
    return writeSetting(BoxComValue::PresetChangePortAndChannel, portAndChannel,
                        m_device.presetChangePortAndChannel);
}

bool ZentrixSync::setCustomButtonMessage(const QByteArray &message)
{
    if (!isConnected() || message.size() > longestByteString)
        return false;
    if (message == m_device.customButtonMessage)
        return true;
    if (!transact(request::writeBytes(BoxComValue::CustomButtonMessage, message)))
        return false;
    m_device.customButtonMessage = message;
    return true;
}

bool ZentrixSync::triggerButton()
{
    return isConnected() && writeValue(BoxComValue::ButtonTrigger, 0);
}

bool ZentrixSync::loadDevice(int slot)
{
    if (!isConnected() || !playSlot(slot))
        return false;
    m_mark.followLoad();
    return true;
}

// A device may refuse to load an empty slot.
bool ZentrixSync::playSlot(int slot)
{
    const auto load = transact(request::loadPreset(slot), usualWait, Manner::MayBeRefused);
    // Without an answer to the load, a closed link or a slot that does hold a preset means
    // failure. What remains is a refused empty slot, and the lines below write an empty preset in
    // its place.
    if (load || !isLinkOpen() || holdsPreset(slot))
        return load.has_value();
    if (!writePreset(PresetContent(), slot))
        return false;
    if (slot == m_device.currentPreset)
        m_mark.nameActiveSlot(PresetMark::Content::OfSlot);
    // The active slot may hold another preset, which this one must not pass for.
    return writeValue(BoxComValue::Modified, slot != m_device.currentPreset);
}

bool ZentrixSync::saveDevice(int slot, bool isEmpty)
{
    if (!isConnected() || !transact(request::storePreset(slot), longWait))
        return false;
    readValue(BoxComValue::Modified); // which storing clears
    // The remainder is taken before the shift, so slot 3 gives 1 << 3 = 8, and the shift stays
    // below the 32 bits of the mask.
    const quint32 bit = 1u << slot % 32;
    m_device.storedPresetMask &= ~bit;
    if (!isEmpty)
        m_device.storedPresetMask |= bit;
    // saveIdentity reads the preset name from this slot, and saveExtendedInfo writes its names in
    // the context of it.
    m_device.lastStoredPreset = slot;
    return true;
}

bool ZentrixSync::saveSettings()
{
    return isConnected() && transact(request::storeSettings(), longWait);
}

quint32 ZentrixSync::fetchPipeParam(pipe_id_t pipe, ParamIndex param)
{
    const bool isWide = hasCapability(WideParamArgument);
    if (param < 0 || param > (isWide ? ParamMapping::maxParameter : 31))
        return NoSuchParam;
    // The parameter sits above the pipe, in the top 5 bits or, if wide, the top 8: parameter 3 of
    // pipe 18 gives 0x18000012, or 0x03000012 when wide. The limit of 31 is the most that 5 bits
    // can hold.
    const quint32 argument = static_cast<quint32>(param) << (isWide ? 24 : 27) | pipe;
    const auto reply = transact(request::readValue(BoxComValue::LivePipeParam, argument));
    if (!reply)
        return NoAnswer;
    const auto [id, value] = reply->read<BoxComValue, quint32>();
    return id == BoxComValue::LivePipeParam ? value : OtherAnswer;
}
