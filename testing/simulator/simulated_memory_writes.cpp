/*
 * Applies write requests to the memory of a simulated device and tells by the result whether the
 * device takes them. write() decodes values, bytes, blocks, commands and tuning pieces by opcode
 * and leaves other opcodes to writePreset(), which edits the live preset. Names and tunings gather
 * in m_names and m_microtuning first and are taken over when their batch or slot is closed.
 * Changes to probed pipes, filters or the probe format end in startProbes(). flash() is an entry
 * of its own, where the same opcodes fill a buffer that page writes copy from.
 */
#include "testing/simulator/simulated_memory.h"

#include "engine/pipe_graph.h"
#include "model/preset/annotations.h"

#include <QtEndian>

#include <algorithm>

namespace {

using V = BoxComValue;

// setValue() refuses an id that is neither here nor in one of its own branches.
constexpr V writableValues[] = {
    V::BatchState,         V::LedAnimation,  V::Modified,
    V::ButtonMode,         V::ButtonMask,    V::ButtonTrigger,
    V::CapturedEvent,      V::PresetContext, V::PresetChangePortAndChannel,
    V::MidiControlBlock,   V::Flags0,        V::ProbedPipes,
    V::ExtendedProbeFormat};
constexpr V writableBytes[] = {V::CustomButtonMessage, V::ProbedPipes, V::ProbeFilters};

// The lowest one first.
QByteArray bytesOf(quint32 number)
{
    QByteArray bytes(sizeof(number), '\0');
    // 0x0201 becomes 01 02 00 00 whatever the byte order of the host.
    qToLittleEndian(number, bytes.data());
    return bytes;
}

void overwrite(QByteArray &bytes, int offset, const QByteArray &data)
{
    // The array grows but never shrinks: 3 bytes at offset 4 bring a size of 5 to 7, while a size
    // of 20 stays.
    if (bytes.size() < offset + data.size())
        bytes.resize(offset + data.size());
    bytes.replace(offset, data.size(), data);
}

void emptyBehindComments(SimulatedPreset &preset)
{
    // Decoding and encoding again keeps the comments and drops any other annotation. The zeros
    // then overwrite nothing, they only bring the block back to its full size.
    const QByteArray block = encodeAnnotations(decodeAnnotations(preset.comments).comments);
    preset.comments = block.leftJustified(annotationBlockCapacity, '\0');
}

} // namespace

bool SimulatedMemory::write(const BoxComMessage &request)
{
    // The same data is read in two layouts before the opcode is looked at: WriteValue uses the
    // 32-bit value, WriteBlock the 16-bit index.
    const auto [id, value] = request.read<V, quint32>();
    const auto [sameId, index] = request.read<V, quint16>();
    switch (request.opcode) {
    case Opcode::WriteValue:
        return setValue(id, value);
    case Opcode::WriteBytes:
        return setBytes(id, request.data);
    case Opcode::WriteBlock:
        return setBlock(id, index, request.data);
    case Opcode::MemoryCommand: {
        const auto [command, argument] = request.read<quint16, quint32>();
        return runCommand(command, argument);
    }
    case Opcode::WriteTuning: {
        const auto [piece, first, second] = request.read<qint8, quint64, quint64>();
        m_microtuning.pieces[piece] = {first, second};
        // The piece is kept either way. The result tells whether a slot is open, as
        // setPendingMicrotuning() leaves 255 when none is.
        return values[V::PendingMicrotuning] < microtunings.size();
    }
    default:
        return writePreset(request);
    }
}

bool SimulatedMemory::writePreset(const BoxComMessage &request)
{
    HeapPipes &preset = live().store;
    const auto [number, second] = request.read<quint8, quint8>();
    switch (request.opcode) {
    case Opcode::WritePipe: {
        const auto [slot, record] = request.read<pipe_id_t, pipe_t>();
        if (slot >= values[V::PipeCapacity])
            return false;
        // Unless the device has the habit of clearing place 0 alone, a write to it empties the
        // whole pipe list, whatever the record holds.
        if (slot == 0 && !habits.clearsPlace0Alone)
            preset.MidiPipes::clear();
        else
            preset.setPipe(slot, record);
        break;
    }
    case Opcode::WritePipeParam: {
        const auto [slot, param, value] = request.read<pipe_id_t, quint8, quint32>();
        writeParam(slot, param, value);
        break;
    }
    case Opcode::WritePortHead:
        preset.setPortHead(number, second);
        break;
    case Opcode::WriteGeneratorOrder:
        preset.setGeneratorOrder(number, second);
        break;
    case Opcode::Clear:
        // Number 0 stands for the pipes, any other number for the mappings.
        if (number == 0)
            preset.MidiPipes::clear();
        else
            preset.MidiMappings::clear();
        break;
    case Opcode::WriteMapping: {
        const auto [record, mapping] = request.read<quint16, ParamMapping>();
        if (record >= values[V::MappingCapacity] || !preset.setEntry(record, mapping))
            return false;
        break;
    }
    case Opcode::WriteMappingHead: {
        const auto [slot, head] = request.read<quint8, quint16>();
        if (!preset.setListHead(slot, head))
            return false;
        break;
    }
    default:
        return false;
    }
    // Refused requests have returned by now, so they do not mark the preset as modified.
    values[V::Modified] = 1;
    return true;
}

// The editor makes the same change in its own copy, where nothing plays. It is told of the pipes
// that come out differently here, such as a clock whose tempo was tapped.
void SimulatedMemory::writeParam(pipe_id_t pipe, ParamIndex param, quint32 value)
{
    const MidiPipes &played = m_live->store;
    if (!played.isValidId(pipe))
        return;
    // The copy has to be taken before the pipeline changes the live pipes. Then both get the same
    // parameter, and what still differs is due to playing.
    MidiPipes inEditor(played);
    PipeGraph(inEditor).setParam(inEditor.context(pipe), param, value);
    m_player.pipeline().setParam(pipe, param, value);
    markChanges(inEditor);
}

bool SimulatedMemory::setValue(BoxComValue id, quint32 value)
{
    // Only an empty slot within the range is refused here, and not even that if it was the last
    // one stored. Larger numbers pass.
    if (id == V::PresetContext && habits.refusesEmptySlots && value < m_stored.size() &&
        !isStored(static_cast<int>(value)) && value != values[V::LastStoredPreset])
        return false;
    // The branches that ask for m_names apply while a names batch is open. Without one, these ids
    // fall through to the list, are not found there and are refused.
    if (id == V::PendingMicrotuning)
        setPendingMicrotuning(value);
    else if (id == V::NamesBatch)
        setNamesBatch(value != 0);
    else if (id == V::PresetNameLength && m_names)
        m_names->presetNameLength = static_cast<int>(value);
    else if (id == V::UsbIdOverride && m_names)
        m_names->usbId = value;
    else if (std::ranges::count(writableValues, id) > 0)
        values[id] = value;
    else
        return false;
    // One number packs four pipe ids, the first in the lowest byte: 2 becomes 02 00 00 00.
    // setBytes() starts the probes itself, hence the early return.
    if (id == V::ProbedPipes) // of old firmware
        return setBytes(id, bytesOf(value));
    if (id == V::ExtendedProbeFormat)
        startProbes();
    return true;
}

bool SimulatedMemory::setBytes(BoxComValue id, const QByteArray &data)
{
    if (id == V::DevicePortNameLengths && m_names)
        m_names->portLengths = data;
    else if (std::ranges::count(writableBytes, id) > 0)
        bytes[id] = data;
    else
        return false;
    if (id == V::ProbedPipes || id == V::ProbeFilters)
        startProbes();
    return true;
}

void SimulatedMemory::startProbes()
{
    // Reading behind the end of an array gives zeros, so bytes that were never written leave a
    // pipe id or a mask at 0.
    ProbeSlots probes;
    QDataStream pipes(bytes[V::ProbedPipes]), filters(bytes[V::ProbeFilters]);
    filters.setByteOrder(QDataStream::LittleEndian);
    for (auto &[pipe, filter, start] : probes) {
        pipes >> pipe;
        filters >> filter.incomingMask >> filter.outgoingMask >> filter.incomingChannelMask >>
            filter.outgoingChannelMask;
    }
    m_player.probe(probes, values[V::ExtendedProbeFormat] != 0);
}

bool SimulatedMemory::setBlock(BoxComValue id, int index, const QByteArray &data)
{
    // For port names the index is the number of a port; for the other texts it is an offset in
    // bytes.
    const bool isOfPort = id == V::PresetPortNames || id == V::DevicePortNames;
    if (isOfPort && index >= namedPortCount)
        return false;
    // With this habit, a piece of the comments also blanks all that follows it up to the block's
    // capacity. A rest of 0 pads nothing, as leftJustified() does not cut.
    const int rest = habits.emptiesBehindPieces ? annotationBlockCapacity - index : 0;
    if (habits.countsTextsAsEdits && (id == V::PresetPortNames || id == V::Comments))
        values[V::Modified] = 1;
    if (id == V::PresetPortNames)
        live().portNames[index] = data;
    else if (id == V::Comments && index + data.size() <= live().comments.size())
        overwrite(live().comments, index, data.leftJustified(rest, '\0'));
    else if (id == V::MicrotuningDescription)
        overwrite(m_microtuning.description, index, data);
    else if (id == V::PresetName && m_names)
        overwrite(m_names->presetName, index, data);
    else if (id == V::DeviceName && m_names)
        m_names->device = data;
    else if (id == V::DevicePortNames && m_names)
        m_names->ports[index] = data;
    else
        return false;
    return true;
}

bool SimulatedMemory::runCommand(quint16 command, quint32 argument)
{
    // Command 2 is left out and refused below, like those above 3. StoreSettings is handled first
    // because its argument is no preset slot.
    enum { Store, Load, StoreSettings = 3 };
    if (command == StoreSettings) {
        ++settingsStored;
        return true;
    }
    if (command > Load || argument >= m_stored.size())
        return false;
    const int slot = static_cast<int>(argument);
    if (command == Load) {
        if (habits.refusesEmptySlots && !isStored(slot))
            return false;
        load(slot);
        return true;
    }
    // This empties the live preset before it is copied, so both lose their other annotations. The
    // habit storesCommentsAlone below touches just the stored copy.
    if (habits.keepsCommentsAlone)
        emptyBehindComments(live());
    // The slot keeps its own name: it is read before the copy of the live preset takes the slot,
    // and put back afterwards.
    const QByteArray name = stored(slot).name;
    m_stored[slot] = std::make_unique<SimulatedPreset>(live());
    stored(slot).name = name;
    if (habits.storesCommentsAlone)
        emptyBehindComments(stored(slot));
    values[V::LastStoredPreset] = argument;
    values[V::Modified] = 0;
    return true;
}

void SimulatedMemory::setPendingMicrotuning(quint32 slot)
{
    quint32 &pending = values[V::PendingMicrotuning];
    // A tuning is taken over when the slot is closed with a number out of range. Going from slot 3
    // straight to slot 4 drops what was gathered for 3.
    if (pending < microtunings.size() && slot >= microtunings.size()) {
        microtunings[pending] = m_microtuning;
        m_player.host().microtunings[pending] = m_microtuning.cents();
    }
    m_microtuning = {};
    pending = slot < microtunings.size() ? slot : 255;
}

// The names are taken over when they are complete, or not at all.
void SimulatedMemory::setNamesBatch(bool isOpen)
{
    if (isOpen) {
        m_names = Names();
        return;
    }
    // The batch is closed before anything is checked, so a refused one does not stay open.
    const std::optional<Names> names = std::exchange(m_names, std::nullopt);
    if (!names)
        return;
    QByteArray lengths;
    // One byte for each port, with 255 for no name: names of 4 and 0 characters give 04 FF. If the
    // announced lengths differ, the whole batch is dropped.
    for (const QByteArray &name : names->ports)
        lengths += static_cast<char>(name.isEmpty() ? 255 : name.size());
    if (lengths != names->portLengths)
        return;
    portNames = names->ports;
    // The name may have been written in longer blocks, so the announced length cuts it.
    presetName() = names->presetName.left(names->presetNameLength);
    if (names->device)
        bytes[V::DeviceName] = *names->device;
    values[V::UsbIdOverride] = names->usbId.value_or(values[V::UsbIdOverride]);
}

bool SimulatedMemory::flash(const BoxComMessage &request)
{
    const auto [id, value] = request.read<V, quint32>();
    const auto [number] = request.read<quint16>();
    switch (request.opcode) {
    case Opcode::WriteValue:
        // Any value is kept here; the result tells whether it was one of the two expected ids.
        values[id] = value;
        return id == V::FlashChunkIndex || id == V::LedAnimation;
    case Opcode::WriteBytes:
    case Opcode::WriteBytesLong:
        // Chunks are placed by number: with a chunk size of 256, chunk 2 starts at byte 512.
        overwrite(m_flashBuffer, values[V::FlashChunkIndex] * values[V::FlashChunkSize],
                  request.data);
        return id == V::FlashChunk;
    case Opcode::FirmwareErase:
        flashPages.clear();
        flashLead.clear();
        forgetWhatWasStored();
        return true;
    case Opcode::FirmwareBegin:
        return true;
    case Opcode::WriteFirmwarePage:
        // Here the number is a length in bytes, while for WritePage it is the number of the page.
        flashLead = m_flashBuffer.left(number);
        return true;
    case Opcode::WritePage:
        flashPages[number] = m_flashBuffer.left(static_cast<int>(values[V::FlashPageSize]));
        return true;
    default:
        return false;
    }
}
