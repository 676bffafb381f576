/*
 * Moves texts between the program and the device: names of ports, presets and the device itself,
 * and the comments of a preset. The port name getters answer from the copy in m_device, which the
 * writers here change after the device has taken the new text. Edits of the live preset run
 * between beginEdit and endEdit, while saveExtendedInfo sends its names as one batch. Reads from a
 * slot set the preset context first and fetch longer texts piece by piece.
 */
#include "core/utf8.h"
#include "device/zentrix_sync_scopes.h"
#include "model/text_limits.h"

namespace {

// The message with the true byte count goes before the blocks, because these are filled up with
// 0xFF and no longer show where the name ends.
std::vector<BoxComMessage> presetNameRequests(const QString &name)
{
    constexpr int pieceSize = 8;
    const QByteArray bytes = truncateUtf8(name, descriptionByteLimit).toUtf8();
    // Rounds up to whole pieces: 13 bytes give (13 + 7) / 8 * 8 = 16, so three fill bytes follow,
    // while 16 bytes stay 16.
    const int filledSize = (bytes.size() + pieceSize - 1) / pieceSize * pieceSize;
    std::vector<BoxComMessage> requests = request::writeBlocks(
        BoxComValue::PresetName, bytes.leftJustified(filledSize, '\xFF'), pieceSize);
    requests.insert(requests.begin(),
                    request::writeValue(BoxComValue::PresetNameLength, bytes.size()));
    return requests;
}

std::vector<BoxComMessage> devicePortNameRequests(const PortNames &names)
{
    constexpr char noName = '\xFF'; // in place of a length
    std::vector<BoxComMessage> requests;
    QByteArray lengths;
    for (const QString &name : names) {
        const QByteArray bytes = truncateUtf8(name, nameByteLimit).toUtf8();
        // One length byte is added per name, so the size of lengths is also the index of the block
        // to write. Adding the byte before this call would shift each name by one place.
        requests.push_back(
            request::writeBlock(BoxComValue::DevicePortNames, lengths.size(), bytes));
        lengths += bytes.isEmpty() ? noName : static_cast<char>(bytes.size());
    }
    requests.push_back(request::writeBytes(BoxComValue::DevicePortNameLengths, lengths));
    return requests;
}

} // namespace

bool ZentrixSync::setPortName(PortDir direction, port_t port, const QString &name)
{
    // A name that is too long is refused here, not cut. beginEdit comes last so that bad arguments
    // start no edit.
    if (port >= portCount || !fitsInUtf8Bytes(name, nameByteLimit) || !beginEdit())
        return false;
    const int block = portIndex(direction, port);
    if (!transact(request::writeBlock(BoxComValue::PresetPortNames, block, name.toUtf8())))
        return false;
    m_device.presetPortNames.of(direction, port) = name;
    endEdit();
    return true;
}

bool ZentrixSync::writePortNames(const PortNames &names)
{
    for (int i = 0; i < namedPortCount; ++i) {
        if (!setPortName(directionOf(i), portOf(i), names[i]))
            return false;
    }
    return true;
}

QString ZentrixSync::portName(PortDir direction, port_t port) const
{
    const bool isKnown = port < portCount && isSynced() && hasCapability(DevicePortNames);
    return isKnown ? m_device.presetPortNames.of(direction, port) : QString();
}

QString ZentrixSync::devicePortName(PortDir direction, port_t port) const
{
    return port < portCount ? getDevicePortNames().of(direction, port) : QString();
}

PortNames ZentrixSync::getDevicePortNames() const
{
    return hasCapability(DevicePortNames) ? m_device.devicePortNames : PortNames();
}

bool ZentrixSync::downloadPresetPortNames(PortNames &names, int preset)
{
    if (!isConnected())
        return false;
    if (!hasCapability(DevicePortNames)) {
        names = {};
        return true;
    }
    if (preset != activePreset && !holdsPreset(preset))
        return false;
    // Must live until the read is over, because its destructor points the device back at the
    // active preset.
    const PresetContextResetter context(*this, preset);
    return readPortNames(BoxComValue::PresetPortNames, names);
}

bool ZentrixSync::readPortNames(BoxComValue id, PortNames &names)
{
    // Collected apart, so that a failure halfway leaves the caller's names as they were.
    PortNames read;
    for (int block = 0; block < namedPortCount; ++block) {
        const auto reply = transact(request::readBlock(id, block));
        if (!reply)
            return false;
        read[block] = nameFrom(reply->data);
    }
    names = read;
    return true;
}

// A failed read gives a null string, but an empty slot or name gives an empty string that is not
// null. saveIdentity relies on this difference.
QString ZentrixSync::presetName(int preset)
{
    const auto name = readPresetBytes(preset, descriptionByteLimit, BoxComValue::PresetName,
                                      BoxComValue::PresetNameLength);
    return name ? QString::fromUtf8(name->constData()) : QString(); // ends at a zero byte
}

Annotations ZentrixSync::downloadAnnotations(int preset)
{
    if (!hasCapability(Comments))
        return {};
    // No length value is passed, so the read asks for the whole capacity. A failed read is decoded
    // like an empty block, and the caller cannot tell them apart.
    const auto block = readPresetBytes(preset, annotationBlockCapacity, BoxComValue::Comments);
    return decodeAnnotations(block.value_or(QByteArray())).comments;
}

bool ZentrixSync::setAnnotations(const Annotations &comments)
{
    constexpr int pieceSize = 100;
    if (!hasCapability(Comments))
        return true;
    if (!beginEdit())
        return false;
    QByteArray block = encodeAnnotations(comments);
    if (block.size() > PresetMark::place) // What is left of the mark could pass for one.
        block = block.leftJustified(annotationBlockCapacity, '\0');
    std::vector<BoxComMessage> pieces =
        request::writeBlocks(BoxComValue::Comments, block, pieceSize);
    const BoxComMessage last = pieces.back(); // No other reaches the place of the mark.
    pieces.pop_back();
    if (!transactAll(pieces, usualWait))
        return false;
    // Has to come right before the last piece, the one that can overwrite the mark. A failure in
    // the earlier pieces returns before the mark is touched.
    m_mark.makeRoom(block.size());
    if (!transact(last))
        return false;
    m_device.annotations = comments;
    m_mark.followComments(block.size());
    endEdit();
    return true;
}

bool ZentrixSync::saveDevicePortNames(const PortNames &names)
{
    return saveIdentity(m_device.deviceName, m_device.usbIdOverride, names);
}

bool ZentrixSync::saveIdentity(const QString &deviceName, quint32 usbId,
                               const PortNames &devicePortNames)
{
    // The extended info is written as a whole, preset name included, so that name is fetched
    // first. If this fails, nothing is written, or an empty name would replace the stored one.
    const QString name = presetName(m_device.lastStoredPreset);
    return !name.isNull() && saveExtendedInfo(name, deviceName, usbId, devicePortNames);
}

bool ZentrixSync::saveExtendedInfo(const QString &presetName, const QString &deviceName,
                                   quint32 usbId, const PortNames &devicePortNames)
{
    if (!isConnected())
        return false;
    const bool hasName = hasCapability(DeviceName), hasUsbId = hasCapability(UsbOverride);
    const auto name = request::writeBlock(BoxComValue::DeviceName, 0,
                                          truncateUtf8(deviceName, nameByteLimit).toUtf8());
    const PresetContextResetter context(*this, m_device.lastStoredPreset);
    // NamesBatch 1 goes first and 0 last, with the names between them. Parts that the device lacks
    // count as done, and each step runs only after the one before it succeeded.
    const bool isSaved = writeValue(BoxComValue::NamesBatch, 1, longWait) &&
                         transactAll(presetNameRequests(presetName), longWait) &&
                         (!hasName || transact(name, longWait)) &&
                         (!hasUsbId || writeValue(BoxComValue::UsbIdOverride, usbId, longWait)) &&
                         transactAll(devicePortNameRequests(devicePortNames), longWait) &&
                         writeValue(BoxComValue::NamesBatch, 0, longWait);
    if (!isSaved)
        return false;
    if (hasName)
        m_device.deviceName = deviceName;
    m_device.devicePortNames = devicePortNames;
    return true;
}

// A slot that holds no preset, or a length that cannot be right, gives no bytes. That is no
// failure.
std::optional<QByteArray> ZentrixSync::readPresetBytes(int preset, int maximum, BoxComValue block,
                                                       std::optional<BoxComValue> size)
{
    if (!isConnected())
        return {};
    // holdsPreset also says false when no answer comes, so the state of the link decides between
    // an empty slot and a failure.
    if (preset != activePreset && !holdsPreset(preset))
        return isLinkOpen() ? std::optional(QByteArray()) : std::nullopt;
    const PresetContextResetter context(*this, preset);
    const std::optional<quint32> answer = size ? readValue(*size) : maximum;
    if (!answer)
        return {};
    // The signed cast turns 65535 into -1, which passes the test against maximum, and readInPieces
    // then asks for nothing. A length above maximum becomes 0, with the same result.
    const int length = static_cast<qint16>(*answer);
    return readInPieces(block, length <= maximum ? length : 0);
}

std::optional<QByteArray> ZentrixSync::readInPieces(BoxComValue id, int length)
{
    QByteArray bytes;
    while (bytes.size() < length) {
        const auto reply = transact(request::readBlock(id, bytes.size()));
        if (!reply)
            return {};
        const auto [ofId, offset] = reply->read<BoxComValue, quint16>();
        // A reply for another block or offset would put bytes in the wrong place, and an empty one
        // would keep the loop from ending.
        if (ofId != id || offset != bytes.size() || reply->data.isEmpty())
            return {};
        // Cuts what the last reply holds beyond the length: with length 20 and replies of 8 bytes,
        // the third adds only 4.
        bytes += reply->data.left(length - bytes.size());
    }
    return bytes;
}
