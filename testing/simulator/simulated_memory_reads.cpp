/*
 * Answers requests that read, either from what is kept or by working it out on the spot. Values,
 * bytes and blocks go by an id through read(), and all else goes to readRecord(). Replies begin
 * with the id or number that was asked for, and an empty result refuses the request. PresetContext
 * decides whether a stored or the live preset is read. Reading can change the memory: the probe
 * stream and the changed pipes are handed out once and then forgotten.
 */
#include "testing/simulator/simulated_memory.h"

namespace {

using V = BoxComValue;

constexpr version_info_t firstWithWideParams{1, 16, 4};
// The first is the most bytes in one piece. The second is the distance between two descriptions in
// the index of a block.
constexpr int longestPiece = 200, descriptionStride = 8192;

// The patch number lies above the minor one: major 1, minor 16, patch 9 gives 0x010910. These
// numbers therefore do not sort like versions.
quint32 toValue(const version_info_t &version)
{
    return version.major << 16 | version.patch << 8 | version.minor;
}

std::optional<QByteArray> nameAt(const SimulatedPortNames &names, int index)
{
    return index < namedPortCount ? std::optional(names[index]) : std::nullopt;
}

} // namespace

std::optional<BoxComMessage> SimulatedMemory::read(const BoxComMessage &request)
{
    const auto reply = [&request](const auto &...fields) {
        return BoxComMessage::make(opcodeOfReply(request.opcode), fields...);
    };
    // Only blocks use this index. A value's argument has 32 bits in the same place, so the fields
    // are read anew for it.
    const auto [id, index] = request.read<V, quint16>();
    switch (request.opcode) {
    case Opcode::ReadValue:
    case Opcode::ReadValueArg: {
        const auto [sameId, argument] = request.read<V, quint32>();
        const std::optional<quint32> found =
            request.opcode == Opcode::ReadValue ? value(id) : value(id, argument);
        if (!found)
            return {};
        return reply(id, *found);
    }
    case Opcode::ReadBytes: {
        const std::optional<QByteArray> found = byteString(id);
        if (!found)
            return {};
        return reply(id).with(*found);
    }
    case Opcode::ReadBlock: {
        const std::optional<QByteArray> found = block(id, index);
        if (!found)
            return {};
        return reply(id, index).with(*found);
    }
    default:
        return readRecord(request);
    }
}

std::optional<BoxComMessage> SimulatedMemory::readRecord(const BoxComMessage &request)
{
    const auto reply = [&request](const auto &...fields) {
        return BoxComMessage::make(request.opcode, fields...);
    };
    const HeapPipes &preset = readPreset().store;
    const auto [number, second] = request.read<quint8, quint8>();
    switch (request.opcode) {
    case Opcode::ReadPipe:
        return reply(number, preset.pipe(number));
    case Opcode::ReadPortHead:
        return reply(number, preset.getPortHead(number));
    case Opcode::ReadMappingHead:
        return reply(number, preset.getListHead(number));
    case Opcode::ReadMapping: {
        // The numbers of mappings have 16 bits, so the 8-bit number from above would not do.
        const auto [record] = request.read<quint16>();
        ParamMapping mapping;
        if (!preset.getEntry(record, mapping))
            return {};
        return reply(record, mapping);
    }
    case Opcode::ReadTuning: {
        if (number >= microtunings.size())
            return {};
        // A piece that was never written reads as two zeros and is not refused.
        const auto words = microtunings[number].pieces.value(second);
        return reply(number, second, words.first, words.second);
    }
    default:
        return {};
    }
}

std::optional<quint32> SimulatedMemory::value(BoxComValue id)
{
    switch (id) {
    case V::FirmwareVersion:
        return mode == BoxComMode::Bootloader ? values[V::BootloaderVersion] : toValue(firmware);
    case V::Mode:
        return static_cast<quint32>(mode);
    case V::PresetError:
        return MidiPipeline::check(live().store);
    case V::PresetPipeCount:
        return live().store.usedCount();
    case V::PresetMappingCount:
        return live().store.countMappings();
    case V::PresetNameLength:
        return presetName().size();
    // One bit for each slot: with presets in slots 0 and 2 the mask is 5. A slot counts as stored
    // when more than one of its pipes is in use.
    case V::StoredPresetMask: {
        quint32 mask = 0;
        for (int slot = 0; slot < static_cast<int>(m_stored.size()); ++slot)
            mask |= quint32(isStored(slot)) << slot;
        return mask;
    }
    case V::ProbeEventCounter:
        return now();
    default:
        // Asks first, because the brackets would insert a zero and make an unknown id look known
        // from then on.
        return values.contains(id) ? std::optional(values[id]) : std::nullopt;
    }
}

std::optional<quint32> SimulatedMemory::value(BoxComValue id, quint32 argument)
{
    // A slot out of range gives 0, not a refusal.
    if (id == V::IsPresetStored)
        return argument < m_stored.size() && isStored(static_cast<int>(argument));
    if (id != V::LivePipeParam)
        return {};
    // The pipe is in the lowest 8 bits, the parameter in the top 8, or the top 5 with older
    // firmware. Parameter 3 of pipe 5 is 0x03000005 now and was 0x18000005 before.
    const int shift = firmware >= firstWithWideParams ? 24 : 27;
    return m_player.pipeline().getParam(argument & 0xFF,
                                        static_cast<ParamIndex>(argument >> shift));
}

std::optional<QByteArray> SimulatedMemory::byteString(BoxComValue id)
{
    switch (id) {
    case V::SerialNumber:
        return serial;
    case V::ProbeStream: {
        // 450 bytes leave as 200, 200 and 50. After that the answer is empty, but still an answer.
        const QByteArray next = probeStream.left(longestPiece);
        probeStream.remove(0, next.size());
        return next;
    }
    case V::ChangedPipes: {
        // Without changes the bitmap is empty. Otherwise pipe 10 is bit 2 of byte 1.
        QByteArray bitmap(changedPipes.any() ? MidiPipes::maxSlots / 8 : 0, '\0');
        for (int slot = 0; slot < MidiPipes::maxSlots && changedPipes.any(); ++slot)
            bitmap[slot / 8] = static_cast<char>(bitmap[slot / 8] | changedPipes[slot] << slot % 8);
        changedPipes.reset();
        return bitmap;
    }
    default:
        return bytes.contains(id) ? std::optional(bytes[id]) : std::nullopt;
    }
}

// For port names the index is the number of the name, and one too high is refused. For the
// preset's name and comments it is an offset in bytes, and behind the end an empty piece comes
// back.
std::optional<QByteArray> SimulatedMemory::block(BoxComValue id, int index)
{
    const SimulatedPreset &preset = readPreset();
    switch (id) {
    case V::PresetPortNames:
        return nameAt(preset.portNames, index);
    case V::DevicePortNames:
        return nameAt(portNames, index);
    case V::PresetName:
        return presetName().mid(index, longestPiece);
    case V::Comments:
        return preset.comments.mid(index, longestPiece);
    case V::MicrotuningDescription: {
        // Index 8200 is offset 8 in description 1. The index comes from 16 bits, so 65535 leads to
        // the last of the 8 tunings and never beyond. Pieces have 8 bytes, filled up with zeros.
        const auto &tuning = microtunings.at(index / descriptionStride);
        return tuning.description.mid(index % descriptionStride, 8).leftJustified(8, '\0');
    }
    default:
        return {};
    }
}
