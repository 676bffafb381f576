#include "device/preset_mark.h"

#include "device/zentrix_sync_scopes.h"

#include <QRandomGenerator>
#include <QtEndian>

namespace {

constexpr int numberSize = 4, place = annotationBlockCapacity - 2 * numberSize;

QByteArray bytesOf(quint32 number)
{
    QByteArray bytes(numberSize, '\0');
    qToBigEndian(number, bytes.data());
    return bytes;
}

// Only random numbers have the highest bit. No byte is 0xFF, which could end a comment.
QByteArray anyNumber()
{
    return bytesOf((QRandomGenerator::global()->generate() & 0x3F7F7F7F) | 0x80000000);
}
constexpr quint32 slotSign = 0x5A585300;
QByteArray numberOf(int slot) { return bytesOf(slotSign | slot); }

} // namespace

bool PresetMark::write(int slot, const std::vector<BoxComMessage> &clearing)
{
    constexpr int attempts = 3; // A preset may be loaded in the middle of one.
    m_isHeld = false;
    m_isKept &= m_sync.hasCapability(ISync::Comments);
    for (int i = 0; i < attempts && m_isKept && !m_isHeld; ++i) {
        m_numbers = {anyNumber(), numberOf(slot)};
        m_newer = 0;
        m_isHeld = send(0, bytes()) && m_sync.transactAll(clearing, ZentrixSync::usualWait) &&
                   read() == bytes();
    }
    m_isKept = m_isHeld;
    return m_isHeld || m_sync.transactAll(clearing, ZentrixSync::usualWait);
}

void PresetMark::nameSlot(int slot)
{
    if (m_isHeld && m_numbers[1 - m_newer] != numberOf(slot))
        replaceOlder(numberOf(slot));
}

bool PresetMark::renew()
{
    if (!m_isHeld)
        return !hasGone();
    // When MIDI is blocked for this edit, the poll that did it has just asked, for its first part.
    const bool isSeen = m_sync.device().midiControlBlocked && !m_sync.m_hasSentEdits;
    if (!isSeen && read() != bytes())
        return false;
    replaceOlder(anyNumber());
    m_newer = 1 - m_newer;
    return true;
}

bool PresetMark::hasGone()
{
    const DeviceState &device = m_sync.device();
    const quint8 slot = device.currentPreset;
    const bool wasModified = device.modified && !m_isHeld;
    if (!m_sync.readValue(BoxComValue::CurrentPreset) ||
        (wasModified && !m_sync.readValue(BoxComValue::Modified)))
        return true;
    return device.currentPreset != slot || (wasModified && !device.modified) ||
           (m_isHeld && read() != bytes());
}

void PresetMark::followComments(int blockSize)
{
    const bool wasModified = m_sync.device().modified; // until a load clears that value
    if (blockSize > place) {
        m_isHeld = false;
    } else if (!m_isHeld) {
        write(m_sync.device().currentPreset);
        // The new mark would hide a load that came before it, so it passes for gone.
        if (m_isHeld && wasModified && m_sync.readValue(BoxComValue::Modified) == 0u)
            m_numbers[0] = anyNumber();
    } else if (read() == QByteArray(2 * numberSize, '\0') &&
               m_sync.readValue(BoxComValue::Modified).value_or(0) != 0) {
        send(0, bytes()); // Firmware has emptied the rest of the block.
    }
}

void PresetMark::checkCopy(int slot)
{
    if (!std::exchange(m_isHeld, false))
        return;
    const ZentrixSync::PresetContextResetter context(m_sync, slot);
    const QByteArray copy = read(); // which the device may refuse, for an empty preset
    m_isHeld = m_isKept = copy.isEmpty() || copy == bytes();
}

bool PresetMark::namesOtherSlot()
{
    if (!m_sync.hasCapability(ISync::Comments))
        return false;
    const ZentrixSync::PresetContextResetter context(m_sync, activePreset);
    const QByteArray found = read();
    for (int i = 0; i < found.size(); i += numberSize) {
        const auto number = qFromBigEndian<quint32>(found.constData() + i);
        if ((number & ~0xFFu) == slotSign)
            return m_sync.readValue(BoxComValue::CurrentPreset) != (number & 0xFF);
    }
    return false;
}

// Nothing but the whole mark. Firmware that has never kept one may refuse these requests, which is
// no reason to end the link.
QByteArray PresetMark::read()
{
    using enum ZentrixSync::Manner;
    const auto reply = m_sync.transact(request::readBlock(BoxComValue::Comments, place),
                                       ZentrixSync::usualWait, m_isHeld ? Usual : MayBeRefused);
    return reply && reply->data.size() == 2 * numberSize ? reply->data : QByteArray();
}

bool PresetMark::send(int offset, const QByteArray &bytes)
{
    const BoxComMessage request = request::writeBlock(BoxComValue::Comments, place + offset, bytes);
    using enum ZentrixSync::Manner;
    return m_sync.transact(request, ZentrixSync::usualWait, m_isHeld ? Usual : MayBeRefused)
        .has_value();
}

void PresetMark::replaceOlder(const QByteArray &number)
{
    const int older = 1 - m_newer;
    m_numbers[older] = number;
    send(older * numberSize, number);
}
