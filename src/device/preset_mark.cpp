#include "device/preset_mark.h"

#include "device/zentrix_sync_scopes.h"

#include <QRandomGenerator>
#include <QtEndian>

namespace {

// Between two numbers stands the head: a sign, the content and the slot.
constexpr char wholeSign[] = "ZX", partSign[] = "ZP"; // `part`: an edit is under way
constexpr int first = 0, headOffset = 4, contentOffset = 6, slotOffset = 7, second = 8,
              numberSize = 4, markSize = annotationBlockCapacity - PresetMark::place;
static_assert(second + numberSize == markSize);

// No byte is 0xFF, which could end a comment.
QByteArray anyNumber()
{
    QByteArray bytes(numberSize, '\0');
    qToBigEndian(QRandomGenerator::global()->generate() & 0x7F7F7F7F, bytes.data());
    return bytes;
}

bool isInEdit(const QByteArray &mark) { return mark.mid(headOffset).startsWith(partSign); }

// Rather than the end of a comment, which has no control characters.
bool isMark(const QByteArray &found)
{
    return (found.mid(headOffset).startsWith(wholeSign) || isInEdit(found)) &&
           static_cast<quint8>(found[slotOffset]) < ' ';
}

} // namespace

bool PresetMark::write(int slot, const std::vector<BoxComMessage> &clearing)
{
    constexpr int attempts = 3; // A preset may be loaded in the middle of one.
    if (!m_sync.hasCapability(ISync::Comments))
        distrust();
    if (!clearing.empty())
        m_content = Content::Foreign;
    for (int i = 0; i < attempts && m_state != State::Lost; ++i) {
        m_state = State::Missing;
        m_bytes = anyNumber() + head(clearing.empty() ? wholeSign : partSign, slot) + anyNumber();
        // Firmware may empty what is behind a piece: then an edit could not renew a part of it.
        if (send(0, m_bytes) && send(headOffset, m_bytes.mid(headOffset, 1)) &&
            m_sync.transactAll(clearing, ZentrixSync::usualWait) && read() == m_bytes) {
            m_state = State::Held;
            return true;
        }
    }
    if (clearing.empty()) // After an upload, followComments() tries again.
        distrust();
    return m_sync.transactAll(clearing, ZentrixSync::usualWait);
}

void PresetMark::nameActiveSlot(Content content)
{
    m_content = content;
    replace(headOffset, head(wholeSign, m_sync.device().currentPreset));
}

void PresetMark::keep()
{
    const bool isForeign = m_content >= Content::Foreign;
    nameActiveSlot(isForeign ? Content::ForeignKept : Content::EditedKept);
}

void PresetMark::recognise()
{
    const DeviceState &device = m_sync.device();
    const QByteArray found = read();
    // As stored, but for what controls have turned
    if (!found.isEmpty() && readCopy(device.currentPreset) == found)
        m_content = Content::OfSlot;
    else
        m_content = isMark(found) ? static_cast<Content>(found[contentOffset]) : Content::Foreign;

    // A store at the device clears the value Modified, also when another slot got the preset.
    if (device.modified && m_content == Content::OfSlot)
        m_content = Content::Edited;
    else if (!device.modified && !isMark(found))
        m_content = m_mayBeStored && wasStoredElsewhere() ? Content::ForeignKept : Content::OfSlot;
    m_mayBeStored = false;
    m_bytes = found;
    m_latestStore = latestStore();
}

// A store shows by its slot. When it has replaced an earlier one there, its mark is another.
bool PresetMark::wasStoredElsewhere()
{
    const Store latest = latestStore();
    return latest != m_latestStore && latest.slot != m_sync.device().currentPreset;
}

PresetMark::Store PresetMark::latestStore()
{
    m_sync.requestValue(BoxComValue::LastStoredPreset);
    const quint8 slot = m_sync.device().lastStoredPreset;
    return {slot, readCopy(slot)};
}

bool PresetMark::beginEdit()
{
    m_content = m_content >= Content::Foreign ? Content::Foreign : Content::Edited;
    if (m_state != State::Held)
        return !hasGone();
    // When MIDI is blocked for this edit, the poll that did it has just looked.
    const bool isFirstPart = !isInEdit(m_bytes);
    const bool isSeen = m_sync.device().midiControlBlocked && isFirstPart;
    if (!isSeen && !isThere())
        return false;
    if (isFirstPart) {
        const QByteArray newHead = head(partSign, m_bytes[slotOffset]);
        m_newer = m_newer == first ? second : first;
        if (m_newer == first)
            replace(first, anyNumber() + newHead);
        else
            replace(headOffset, newHead + anyNumber());
    }
    return true;
}

void PresetMark::endEdit()
{
    if (m_state == State::Held)
        replace(headOffset, head(wholeSign, m_bytes[slotOffset]));
}

bool PresetMark::isThere() { return read() == m_bytes; }

bool PresetMark::hasGone()
{
    const DeviceState &device = m_sync.device();
    const quint8 slot = device.currentPreset;
    const bool wasModified = device.modified && !isHeld();
    // An edit needs to know no more. The next poll looks whether a copy in another slot is played.
    if (isHeld() && device.midiControlBlocked && !m_sync.isBusy())
        return !isThere();
    if (!m_sync.readValue(BoxComValue::CurrentPreset) ||
        (wasModified && !m_sync.readValue(BoxComValue::Modified)))
        return true;
    const bool isOtherSlot = device.currentPreset != slot;
    const bool isCleared = wasModified && !device.modified;
    m_mayBeStored = !isOtherSlot && (m_mayBeStored || isCleared);
    return isOtherSlot || isCleared || (isHeld() && !isThere());
}

void PresetMark::makeRoom(int blockSize)
{
    if (m_state != State::Held || blockSize <= place)
        return;
    m_sync.writeValue(BoxComValue::Modified, 1); // A store at the device may have cleared it.
    if (isThere())
        forget(); // else the comments show that it has gone
}

void PresetMark::followComments(int blockSize)
{
    if (blockSize > place)
        return;
    const bool wasModified = m_sync.device().modified; // until a load clears that value
    if (m_state != State::Held) {
        write(m_sync.device().currentPreset);
        // The new mark would hide a load that came before it, so it passes for gone.
        if (m_state == State::Held && wasModified && m_sync.readValue(BoxComValue::Modified) == 0u)
            m_bytes.replace(first, numberSize, anyNumber());
    } else if (read() == QByteArray(markSize, '\0') &&
               m_sync.readValue(BoxComValue::Modified).value_or(0) != 0) {
        send(0, m_bytes); // Firmware has emptied the rest of the block.
    }
}

void PresetMark::followStore(int slot)
{
    const QByteArray copy = readCopy(slot);
    const bool isKept = copy.isEmpty() || copy == m_bytes;
    m_latestStore = {slot, copy};
    if (slot == m_sync.device().currentPreset)
        nameActiveSlot(Content::OfSlot);
    if (isHeld() && !isKept)
        distrust();
}

bool PresetMark::isOfPart()
{
    if (!m_sync.hasCapability(ISync::Comments))
        return false;
    const ZentrixSync::PresetContextResetter context(m_sync, activePreset);
    const QByteArray found = read();
    return isMark(found) && (isInEdit(found) || m_sync.readValue(BoxComValue::CurrentPreset) !=
                                                    static_cast<quint8>(found[slotOffset]));
}

void PresetMark::distrust()
{
    const Content content = m_content;
    if (m_state == State::Held && isThere() &&
        (content == Content::EditedKept || content == Content::ForeignKept))
        nameActiveSlot(content == Content::EditedKept ? Content::Edited : Content::Foreign);
    m_content = content;
    m_state = State::Lost;
}

bool PresetMark::isAsStored()
{
    const QByteArray found = read();
    return !found.isEmpty() && readCopy(m_sync.device().currentPreset) == found;
}

void PresetMark::forget()
{
    if (m_state == State::Held)
        m_state = State::Missing;
}

// Firmware that has never kept a mark may refuse this, which is no reason to end the link.
std::optional<BoxCom::Reply> PresetMark::ask(const BoxComMessage &request)
{
    using enum ZentrixSync::Manner;
    return m_sync.transact(request, ZentrixSync::usualWait,
                           m_state == State::Held ? Usual : MayBeRefused);
}

QByteArray PresetMark::read()
{
    if (!m_sync.hasCapability(ISync::Comments))
        return {};
    const auto reply = ask(request::readBlock(BoxComValue::Comments, place));
    return reply && reply->data.size() == markSize ? reply->data : QByteArray();
}

QByteArray PresetMark::readCopy(int slot)
{
    if (!m_sync.hasCapability(ISync::Comments))
        return {};
    // The device may refuse to turn to an empty slot, or to read it.
    const State state = std::exchange(m_state, State::Missing);
    const bool isChosen = ask(request::writeValue(BoxComValue::PresetContext, slot)).has_value();
    const QByteArray copy = isChosen ? read() : QByteArray();
    m_state = state;
    m_sync.writeValue(BoxComValue::PresetContext, activePreset);
    return copy;
}

QByteArray PresetMark::head(const char *sign, int slot) const
{
    return sign + QByteArray(1, static_cast<char>(m_content)) + static_cast<char>(slot);
}

bool PresetMark::send(int offset, const QByteArray &bytes)
{
    return ask(request::writeBlock(BoxComValue::Comments, place + offset, bytes)).has_value();
}

void PresetMark::replace(int offset, const QByteArray &bytes)
{
    if (m_state != State::Held || m_bytes.mid(offset, bytes.size()) == bytes)
        return;
    m_bytes.replace(offset, bytes.size(), bytes);
    send(offset, bytes);
}
