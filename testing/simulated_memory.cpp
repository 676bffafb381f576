/*
 * Plays the device's side of the editor's protocol in memory. answer() asks knows() whether the
 * current mode and firmware have the requested value, then sends readers to read() and changes to
 * write(), or to flash() while the bootloader runs; an empty result means that the request is
 * refused. Plain numbers and byte strings live in `values` and `bytes`, and some of them steer the
 * rest: PresetContext picks the preset that is read, PendingMicrotuning and the names batch decide
 * when collected pieces take effect. Notes, knobs and time go through perform(), which also
 * gathers the changed pipes until the editor fetches them.
 */
#include "testing/simulated_memory.h"

#include <QtEndian>

#include <algorithm>
#include <chrono>

namespace {

using V = BoxComValue;

constexpr int longestPiece = 200, descriptionStride = 8192;

struct NewValue {
    V id;
    version_info_t since; // older firmware refuses it
};
constexpr NewValue newValues[] = {
    {V::FormatRevision,      {1, 11, 5} },
    {V::Flags0,              {1, 11, 11}},
    {V::LastStoredPreset,    {1, 11, 11}},
    {V::StoredPresetMask,    {1, 11, 12}},
    {V::DeviceName,          {1, 12, 1} },
    {V::DevicePortNames,     {1, 12, 1} },
    {V::UsbIdOverride,       {1, 14, 0} },
    {V::Comments,            {1, 16, 0} },
    {V::ExtendedProbeFormat, {1, 16, 8} },
    {V::ProbeFilters,        {1, 16, 9} },
};
constexpr version_info_t firstWithProbeBytes{1, 16, 9}, firstWithWideParams{1, 16, 4};

// What setValue() stores without a condition. UsbIdOverride and PresetNameLength are missing on
// purpose: they are taken only while a names batch is open.
constexpr V writableValues[] = {
    V::BatchState,         V::LedAnimation,  V::Modified,
    V::ButtonMode,         V::ButtonMask,    V::ButtonTrigger,
    V::CapturedEvent,      V::PresetContext, V::PresetChangePortAndChannel,
    V::MidiControlBlock,   V::Flags0,        V::ProbedPipes,
    V::ExtendedProbeFormat};
constexpr V writableBytes[] = {V::CustomButtonMessage, V::ProbedPipes, V::ProbeFilters};

quint32 toValue(const version_info_t &version)
{
    // The patch level sits in the middle byte and the minor number in the lowest: major 1, minor
    // 16, patch 9 gives 0x010910. These numbers do not sort by age, since 1.17.0 gives the smaller
    // 0x010011, so versions are compared as version_info_t.
    return version.major << 16 | version.patch << 8 | version.minor;
}

std::optional<QByteArray> nameAt(const SimulatedPortNames &names, int index)
{
    // No value makes block() refuse the request, whereas an empty name is a proper answer.
    return index < portNameCount ? std::optional(names[index]) : std::nullopt;
}

// The lowest one first.
QByteArray bytesOf(quint32 number)
{
    QByteArray bytes(sizeof(number), '\0');
    qToLittleEndian(number, bytes.data());
    return bytes;
}

void overwrite(QByteArray &bytes, int offset, const QByteArray &data)
{
    // Grows the array first, so a text can arrive in pieces. What lies behind the written range
    // stays: a short piece never cuts off a longer text.
    if (bytes.size() < offset + data.size())
        bytes.resize(offset + data.size());
    bytes.replace(offset, data.size(), data);
}

// The ids that the bootloader knows.
constexpr V bootloaderValues[] = {
    V::HardwareVersion, V::FirmwareVersion, V::SerialNumber,    V::Model,      V::Mode,
    V::FlashPageSize,   V::FlashPageCount,  V::FlashChunkIndex, V::FlashChunk, V::LedAnimation,
    V::FlashChunkSize};

} // namespace

std::vector<float> SimulatedMicrotuning::cents() const
{
    constexpr float stepsPerCent = 32768;
    std::vector<quint64> words; // the first is their number
    for (const auto &[first, second] : pieces)
        words.insert(words.end(), {first, second});
    std::vector<float> cents;
    // The count in the first word limits the result, because the last pair may carry a filler. The
    // words 2, 3276800, 39321600, 0 give 100 and 1200 cents. The size is tested first, so without
    // any pieces front() is not touched. The cast to a signed number keeps negative cents.
    for (std::size_t i = 1; i < words.size() && i <= words.front(); ++i)
        cents.push_back(static_cast<float>(static_cast<qint64>(words[i])) / stepsPerCent);
    return cents;
}

// An id that is absent here and that value() does not compute, such as ButtonTrigger, is refused
// on reading until something has written it. The 255 of PresetContext stands for the live preset,
// that of PendingMicrotuning for no open slot.
SimulatedMemory::SimulatedMemory()
    : values{
          {V::HardwareVersion,             0x00010001},
          {V::Model,                       1         },
          {V::PipeCapacity,                256       },
          {V::PresetPortCount,             17        },
          {V::BatchState,                  0         },
          {V::FlashPageSize,               256       },
          {V::FlashPageCount,              64        },
          {V::FlashChunkIndex,             0         },
          {V::FlashChunkSize,              64        },
          {V::Modified,                    0         },
          {V::ButtonMode,                  0         },
          {V::ButtonMask,                  0         },
          {V::CustomButtonMessageCapacity, 64        },
          {V::CurrentPreset,               0         },
          {V::PresetCount,                 8         },
          {V::PresetChangePortAndChannel,  0x80      },
          {V::MappingCapacity,             512       },
          {V::CapturedEvent,               0         },
          {V::PendingMicrotuning,          255       },
          {V::MicrotuningCount,            8         },
          {V::BootloaderVersion,           0x00010001},
          {V::PresetContext,               255       },
          {V::FormatRevision,              6         },
          {V::Flags0,                      0         },
          {V::LastStoredPreset,            0         },
          {V::UsbIdOverride,               0         },
},
      bytes{{V::CustomButtonMessage, ""}, {V::DeviceName, ""}}
{
    for (auto &preset : m_stored)
        preset = std::make_unique<SimulatedPreset>();
}

void SimulatedMemory::load(int slot)
{
    // A copy, because the live preset is replaced below and the pipes of both are compared
    // afterwards.
    const HeapPipes before = live().store;
    // The live preset is a copy of its own, so edits reach the slot only by the Store command. The
    // player must be given the new store at once, since the old one is destroyed here.
    m_live = std::make_unique<SimulatedPreset>(stored(slot));
    m_player.play(live().store);
    for (int id = 0; id < MidiPipes::maxSlots; ++id) {
        // Only slots whose pipe differs are reported. The bits add to those not yet fetched.
        if (before.pipe(id) != live().store.pipe(id))
            changedPipes.set(id);
    }
    values[V::CurrentPreset] = slot;
    values[V::Modified] = 0;
}

void SimulatedMemory::turnKnob(pipe_id_t pipe, ParamIndex param, quint32 value)
{
    perform([=](MidiPipeline &pipeline) { pipeline.setParam(pipe, param, value); });
}

void SimulatedMemory::receive(const midi_event_t &event)
{
    quint32 &captured = values[V::CapturedEvent];
    // Only the first note-on or controller since the value was 0 is caught; the editor writes 0 to
    // catch another. The first byte ends up lowest: 09 90 3C 64 becomes 0x643C9009.
    if (captured == 0 && (event.isNoteOn() || event.codeIndex() == code_index::controlChange))
        captured = qFromLittleEndian<quint32>(event.bytes.data());
    perform([&event](MidiPipeline &pipeline) { pipeline.processEvent(event); });
}

void SimulatedMemory::advance()
{
    // Even an empty action lets perform() bring the player up to the current time and collect what
    // changed by that.
    perform([](MidiPipeline &) {});
}

// The editor is told of the pipes that change in here, not of those that it changes itself.
void SimulatedMemory::perform(const std::function<void(MidiPipeline &)> &action)
{
    // Validates when the flag is down and raises it, so repeated calls do not check the same
    // preset again.
    if (!std::exchange(m_isChecked, true))
        m_player.pipeline().validate();
    // Drops the marks that the editor's own writes have left. Only what advance() and the action
    // mark after this line gets into changedPipes.
    m_live->store.takeDirty();
    m_player.advance(now());
    action(m_player.pipeline());
    changedPipes |= m_live->store.takeDirty();
}

quint32 SimulatedMemory::now() const
{
    using Ticks = std::chrono::duration<qint64, std::ratio<320, 1000000>>;
    // One tick is 320 microseconds, so a second has 3125 of them and the 32-bit result wraps after
    // about 16 days. A value in `ticks` replaces the clock and makes time repeatable.
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    return ticks.value_or(std::chrono::duration_cast<Ticks>(time).count());
}

void SimulatedMemory::restartNow()
{
    // Only a noted argument of 0 leads to the bootloader; another one, or none at all, starts the
    // application. The exchange also clears the request.
    const bool intoBootloader = std::exchange(restart, std::nullopt) == 0;
    // Flashed pages take effect only when the application starts. Going to the bootloader leaves
    // the version as it was.
    if (!intoBootloader && !flashPages.isEmpty())
        firmware = flashedFirmware;
    mode = intoBootloader ? BoxComMode::Bootloader : BoxComMode::Application;
    // What belongs to a session starts afresh: reads go to the live preset again, and a names
    // batch that is still open is dropped without being applied.
    values[V::PresetContext] = 255;
    values[V::BatchState] = 0;
    values[V::ExtendedProbeFormat] = 0;
    m_names.reset();
}

SimulatedPreset &SimulatedMemory::readPreset()
{
    const quint32 slot = values[V::PresetContext];
    // The slot is compared unsigned, so 255 and every other number past the stored presets mean
    // the live one.
    return slot < m_stored.size() ? stored(static_cast<int>(slot)) : live();
}

// Only stored presets have names: the live one goes by that of its slot.
QByteArray &SimulatedMemory::presetName()
{
    const quint32 slot = values[V::PresetContext];
    return stored(static_cast<int>(slot < m_stored.size() ? slot : values[V::CurrentPreset])).name;
}

std::optional<BoxComMessage> SimulatedMemory::answer(const BoxComMessage &request)
{
    // Only notes the argument, so that the acknowledgement can still go out; restartNow() does the
    // rest. This comes before knows() and works in both modes.
    if (request.opcode == Opcode::Restart)
        restart = std::get<0>(request.read<quint8>());
    else if (!knows(request))
        return {};
    else if (opcodeOfReply(request.opcode) != Opcode::Ack)
        return read(request);
    else if (mode == BoxComMode::Bootloader ? !flash(request) : !write(request))
        return {};
    return BoxComMessage::make(Opcode::Ack);
}

bool SimulatedMemory::knows(const BoxComMessage &request) const
{
    // Only these opcodes start with a value id. The others pass here and are judged by read(),
    // write() or flash().
    switch (request.opcode) {
    case Opcode::ReadValue:
    case Opcode::ReadValueArg:
    case Opcode::ReadBytes:
    case Opcode::ReadBlock:
    case Opcode::WriteValue:
    case Opcode::WriteBytes:
    case Opcode::WriteBytesLong:
    case Opcode::WriteBlock:
        break;
    default:
        return true;
    }
    const auto [id] = request.read<V>();
    if (mode == BoxComMode::Bootloader)
        return std::ranges::count(bootloaderValues, id) > 0;
    // Only the form as bytes is new. As a number, ProbedPipes is taken from every version, which
    // is why it has no row in newValues.
    if (id == V::ProbedPipes && request.opcode == Opcode::WriteBytes)
        return firmware >= firstWithProbeBytes;
    if (id == V::DevicePortNames && request.opcode == Opcode::WriteBlock)
        return true; // Old firmware takes them, but does not tell them.
    // A value without a row is taken to be as old as the firmware itself. Passing here does not
    // promise an answer: read() and write() can still refuse the id.
    const auto *const row = std::ranges::find(newValues, id, &NewValue::id);
    return row == std::end(newValues) || firmware >= row->since;
}

std::optional<BoxComMessage> SimulatedMemory::read(const BoxComMessage &request)
{
    const auto reply = [&request](const auto &...fields) {
        return BoxComMessage::make(opcodeOfReply(request.opcode), fields...);
    };
    const HeapPipes &preset = readPreset().store;
    // The same leading bytes are decoded in several ways, and each case uses only the fields that
    // its opcode has.
    const auto [number, second] = request.read<quint8, quint8>();
    const auto [id, index] = request.read<V, quint16>();
    switch (request.opcode) {
    case Opcode::ReadPipe:
        return reply(number, preset.pipe(number));
    case Opcode::ReadPortHead:
        return reply(number, preset.getPortHead(number));
    case Opcode::ReadMappingHead:
        return reply(number, preset.getListHead(number));
    case Opcode::ReadMapping: {
        const auto [record] = request.read<quint16>();
        ParamMapping mapping;
        if (!preset.getEntry(record, mapping))
            return {};
        return reply(record, mapping);
    }
    case Opcode::ReadTuning: {
        if (number >= microtunings.size())
            return {};
        const auto words = microtunings[number].pieces.value(second);
        return reply(number, second, words.first, words.second);
    }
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
        return {};
    }
}

std::optional<quint32> SimulatedMemory::value(BoxComValue id)
{
    // Computed values come first and the table answers for the rest. The error, pipe and mapping
    // counts are those of the live preset whatever PresetContext says, but the length of the name
    // follows it.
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
    case V::StoredPresetMask: {
        quint32 mask = 0;
        // Bit n stands for slot n: with presets in slots 0 and 3 the mask is 9.
        for (int slot = 0; slot < static_cast<int>(m_stored.size()); ++slot)
            mask |= quint32(isStored(slot)) << slot;
        return mask;
    }
    case V::ProbeEventCounter:
        return now();
    default:
        return values.contains(id) ? std::optional(values[id]) : std::nullopt;
    }
}

std::optional<quint32> SimulatedMemory::value(BoxComValue id, quint32 argument)
{
    // A slot number out of range answers 0, it is not refused.
    if (id == V::IsPresetStored)
        return argument < m_stored.size() && isStored(static_cast<int>(argument));
    if (id != V::LivePipeParam)
        return {};
    // The pipe is in the lowest byte and the parameter in the top bits: eight of them since
    // firstWithWideParams, five before, enough for 0 to 31. Parameter 5 of pipe 3 is 0x05000003
    // for newer firmware and 0x28000003 for older.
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
        // Reading consumes the stream: each request takes up to 200 bytes off its front, and an
        // empty reply tells that nothing is waiting.
        const QByteArray next = probeStream.left(longestPiece);
        probeStream.remove(0, next.size());
        return next;
    }
    case V::ChangedPipes: {
        // Without changes the reply is empty instead of a bitmap of zeros. Slot 10 is bit 2 of
        // byte 1. Reading clears the set, so each change is told once.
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

std::optional<QByteArray> SimulatedMemory::block(BoxComValue id, int index)
{
    const SimulatedPreset &preset = readPreset();
    // The index is a port number for port names but a byte offset for the preset name and the
    // comments. An offset past the end of a text gives an empty piece, not a refusal.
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
        // The index holds both the tuning and the offset in its text: 16392 is 2 * 8192 + 8, so
        // tuning 2 from byte 8 on. Pieces have eight bytes, filled up with zeros.
        const auto &tuning = microtunings.at(index / descriptionStride);
        return tuning.description.mid(index % descriptionStride, 8).leftJustified(8, '\0');
    }
    default:
        return {};
    }
}

bool SimulatedMemory::write(const BoxComMessage &request)
{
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
        // A piece sent while no slot is open is refused. It cannot leak into a later tuning,
        // because setPendingMicrotuning() empties the collection when it opens a slot.
        m_microtuning.pieces[piece] = {first, second};
        return values[V::PendingMicrotuning] < microtunings.size();
    }
    default:
        return writePreset(request);
    }
}

bool SimulatedMemory::writePreset(const BoxComMessage &request)
{
    // Edits go to the live preset, even while PresetContext selects a stored one for reading.
    HeapPipes &preset = live().store;
    const auto [number, second] = request.read<quint8, quint8>();
    switch (request.opcode) {
    case Opcode::WritePipe: {
        const auto [slot, record] = request.read<pipe_id_t, pipe_t>();
        if (slot == 0)
            preset.MidiPipes::clear();
        else
            preset.setPipe(slot, record);
        break;
    }
    case Opcode::WritePipeParam: {
        const auto [slot, param, value] = request.read<pipe_id_t, quint8, quint32>();
        m_player.pipeline().setParam(slot, param, value);
        break;
    }
    case Opcode::WritePortHead:
        preset.setPortHead(number, second);
        break;
    case Opcode::WriteGeneratorOrder:
        preset.setGeneratorOrder(number, second);
        break;
    case Opcode::Clear:
        if (number == 0)
            preset.MidiPipes::clear();
        else
            preset.MidiMappings::clear();
        break;
    case Opcode::WriteMapping: {
        const auto [record, mapping] = request.read<quint16, ParamMapping>();
        if (!preset.setEntry(record, mapping))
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
    // Reached only after a successful change; the refusals above return before it.
    values[V::Modified] = 1;
    return true;
}

bool SimulatedMemory::setValue(BoxComValue id, quint32 value)
{
    // The branches with m_names come before the table. Without an open batch they do not match,
    // and the request ends in the refusal below.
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
    // The number becomes the byte string that newer firmware receives directly, so both ways start
    // the probes alike: 0x00000305 turns into 05 03 00 00.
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
    // Pipes and filters arrive in separate requests. Each restarts the probes with the latest of
    // both.
    if (id == V::ProbedPipes || id == V::ProbeFilters)
        startProbes();
    return true;
}

void SimulatedMemory::startProbes()
{
    ProbeSlots probes;
    // QDataStream yields 0 once its data has run out, so missing filters leave nothing out. The
    // filters need the byte order set, as the stream's default is big-endian.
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
    // The check comes first because the index selects an array element below. For texts it is a
    // byte offset and has no such limit.
    const bool isOfPort = id == V::PresetPortNames || id == V::DevicePortNames;
    if (isOfPort && index >= portNameCount)
        return false;
    if (id == V::PresetPortNames)
        live().portNames[index] = data;
    else if (id == V::Comments)
        overwrite(live().comments, index, data);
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
    enum { Store, Load, StoreSettings = 3 };
    if (command == StoreSettings) {
        ++settingsStored;
        return true;
    }
    // StoreSettings has been dealt with, so this turns down 2 and everything above 3, as well as
    // slots that do not exist.
    if (command > Load || argument >= m_stored.size())
        return false;
    const int slot = static_cast<int>(argument);
    if (command == Load) {
        load(slot);
        return true;
    }
    // The name belongs to the slot and not to the live preset. It is saved before the slot's
    // object is replaced and put back afterwards, so storing does not rename.
    const QByteArray name = stored(slot).name;
    m_stored[slot] = std::make_unique<SimulatedPreset>(live());
    stored(slot).name = name;
    values[V::LastStoredPreset] = argument;
    values[V::Modified] = 0;
    return true;
}

void SimulatedMemory::setPendingMicrotuning(quint32 slot)
{
    quint32 &pending = values[V::PendingMicrotuning];
    // Only closing, by a number that is no slot, takes the pieces over. Writing 2, the pieces and
    // then 255 sets tuning 2; going from 2 straight to 3 discards what was collected for 2. The
    // player's host gets the same tuning in cents.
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
    // Moves the batch out first, so it is gone whether or not it gets applied. Opening again while
    // one is open starts from nothing.
    const std::optional<Names> names = std::exchange(m_names, std::nullopt);
    if (isOpen)
        m_names.emplace();
    if (isOpen || !names)
        return;
    QByteArray lengths;
    // An empty name counts as 255: ports named "KEYS" and "" give the bytes 4 and 255. On a
    // mismatch nothing changes, yet setValue() still acknowledges the request, so the editor has
    // to read the names back to notice.
    for (const QByteArray &name : names->ports)
        lengths += static_cast<char>(name.isEmpty() ? 255 : name.size());
    if (lengths != names->portLengths)
        return;
    portNames = names->ports;
    presetName() = names->presetName.left(names->presetNameLength);
    // The device name and the USB id are optional in a batch. What was not sent keeps its old
    // value.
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
        values[id] = value;
        return id == V::FlashChunkIndex || id == V::LedAnimation;
    case Opcode::WriteBytes:
    case Opcode::WriteBytesLong:
        // Chunks fill the buffer by their index: with 64 bytes each, chunk 3 starts at 192 and
        // completes a page of 256. Bytes that are not sent again keep what the previous page left
        // there.
        overwrite(m_flashBuffer, values[V::FlashChunkIndex] * values[V::FlashChunkSize],
                  request.data);
        return id == V::FlashChunk;
    case Opcode::FirmwareErase:
        flashPages.clear();
        flashLead.clear();
        return true;
    case Opcode::FirmwareBegin:
        return true;
    case Opcode::WriteFirmwarePage:
        // Here the number is a count of bytes to take from the buffer, whereas for WritePage it is
        // the page's index.
        flashLead = m_flashBuffer.left(number);
        return true;
    case Opcode::WritePage:
        flashPages[number] = m_flashBuffer.left(static_cast<int>(values[V::FlashPageSize]));
        return true;
    default:
        return false;
    }
}
