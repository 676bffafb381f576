/*
 * Holds the state of the simulated device, decides which requests it accepts, and lets time and
 * events act on the live preset. A request passes answer(), which asks knows() whether mode,
 * firmware and habits admit it, and then goes to reading, writing or flashing. Everything that
 * plays goes through perform(), which catches up with the clock first and then notes the changed
 * pipes for the editor. The live preset is a copy of a stored one, and the player works directly
 * on its store. A restart is only noted by answer(); restartNow() has to follow.
 */
#include "testing/simulator/simulated_memory.h"

#include <QtEndian>

#include <algorithm>
#include <chrono>

namespace {

using V = BoxComValue;

struct NewValue {
    V id;
    version_info_t since; // older firmware refuses it
};
// Ids that are not listed here count as known to all firmware. With 1.16.8, for example,
// ExtendedProbeFormat is answered and ProbeFilters is refused.
constexpr NewValue newValues[] = {
    {V::FormatRevision,      {1, 11, 5} },
    {V::MidiControlBlock,    {1, 11, 5} },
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
// Concerns only the writing of ProbedPipes as bytes; its other forms are not bound to a version.
constexpr version_info_t firstWithProbeBytes{1, 16, 9};

// The ids that the bootloader knows.
constexpr V bootloaderValues[] = {
    V::HardwareVersion, V::FirmwareVersion, V::SerialNumber,    V::Model,      V::Mode,
    V::FlashPageSize,   V::FlashPageCount,  V::FlashChunkIndex, V::FlashChunk, V::LedAnimation,
    V::FlashChunkSize};

} // namespace

// Lines up the pairs in the order of their keys. After the number come signed fixed-point words:
// 3276800 is 100 cents, and -16384 is half a cent down. Missing pieces leave no gap, and the
// result ends with the number or the words, whichever runs out first.
std::vector<float> SimulatedMicrotuning::cents() const
{
    constexpr float stepsPerCent = 32768;
    std::vector<quint64> words; // the first is their number
    for (const auto &[first, second] : pieces)
        words.insert(words.end(), {first, second});
    std::vector<float> cents;
    for (std::size_t i = 1; i < words.size() && i <= words.front(); ++i)
        cents.push_back(static_cast<float>(static_cast<qint64>(words[i])) / stepsPerCent);
    return cents;
}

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
          {V::MappingCapacity,             MidiMappings::usualCapacity       },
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
    // The array starts with null pointers, and stored() follows them without looking.
    for (auto &preset : m_stored)
        preset = std::make_unique<SimulatedPreset>();
}

// The slot must be 0 to 7. The old pipes are copied first, for the comparison. The assignment
// destroys the store that was playing, so the player gets the new one before anything else can
// run.
void SimulatedMemory::load(int slot)
{
    const HeapPipes before = live().store;
    m_live = std::make_unique<SimulatedPreset>(stored(slot));
    m_player.play(live().store);
    markChanges(before);
    values[V::CurrentPreset] = slot;
    values[V::Modified] = 0;
}

void SimulatedMemory::markChanges(const MidiPipes &before)
{
    // Adds to what is already marked, so changes pile up until the editor reads them.
    for (int id = 0; id < MidiPipes::maxSlots; ++id) {
        if (before.pipe(id) != m_live->store.pipe(id))
            changedPipes.set(id);
    }
}

void SimulatedMemory::turnKnob(pipe_id_t pipe, ParamIndex param, quint32 value)
{
    perform([=](MidiPipeline &pipeline) { pipeline.setParam(pipe, param, value); });
}

void SimulatedMemory::receive(const midi_event_t &event)
{
    quint32 &captured = values[V::CapturedEvent];
    // The first note-on or control change stays until the value is set to 0 again; later ones do
    // not replace it. The first byte ends up lowest: 09 90 3C 40 becomes 0x403C9009.
    if (captured == 0 && (event.isNoteOn() || event.codeIndex() == code_index::controlChange))
        captured = qFromLittleEndian<quint32>(event.bytes.data());
    perform([&event](MidiPipeline &pipeline) { pipeline.processEvent(event); });
}

void SimulatedMemory::advance()
{
    perform([](MidiPipeline &) {});
}

// Plays up to now, then runs the action. The editor is told of the pipes that either changes.
void SimulatedMemory::perform(const std::function<void(MidiPipeline &)> &action)
{
    // Validates once after live() has handed out the preset, as it may have been changed to
    // anything. The code below uses m_live directly, since live() would demand the check again
    // each time.
    if (!std::exchange(m_isChecked, true))
        m_player.pipeline().validate();
    const MidiPipes before = m_live->store;
    // Throws away marks from edits made outside, so that those taken below come from this call
    // alone.
    m_live->store.takeDirty();
    m_player.advance(now());
    action(m_player.pipeline());
    const auto changed = m_live->store.takeDirty();
    // While the editor has control, changes are undone and not reported.
    if (values[V::MidiControlBlock] == 0)
        changedPipes |= changed;
    else if (changed.any())
        putBack(before);
}

// Events pass the pipes, but the editor has stopped them from changing any.
void SimulatedMemory::putBack(const MidiPipes &before)
{
    MidiPipes &pipes = live().store;
    for (int id = 0; id < MidiPipes::maxSlots; ++id)
        pipes.setPipe(static_cast<pipe_id_t>(id), before.pipe(static_cast<pipe_id_t>(id)));
    for (int list = 0; list < MidiPipes::listCount; ++list)
        pipes.setPortHead(list, before.getPortHead(list));
}

// A tick is 320 microseconds, so a second has 3125. The result wraps around after 2^32 ticks,
// about 16 days. A value set in ticks stops the clock there.
quint32 SimulatedMemory::now() const
{
    using Ticks = std::chrono::duration<qint64, std::ratio<320, 1000000>>;
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    return ticks.value_or(std::chrono::duration_cast<Ticks>(time).count());
}

// Presets and settings lie in the memory that an erase of the firmware empties.
void SimulatedMemory::forgetWhatWasStored()
{
    // A new memory supplies the defaults, so they are written down only once. Firmware, serial
    // number and flashed pages are left as they are.
    SimulatedMemory fresh;
    m_stored = std::move(fresh.m_stored);
    bytes = fresh.bytes;
    portNames = {};
    microtunings = {};
    for (const V setting : {V::ButtonMode, V::ButtonMask, V::PresetChangePortAndChannel, V::Flags0,
                            V::LastStoredPreset, V::UsbIdOverride})
        values[setting] = fresh.values[setting];
    // Comes last, because it copies the preset from the slots that were just emptied.
    load(0);
}

void SimulatedMemory::restartNow()
{
    // Only a request for mode 0 leads to the bootloader; another mode, or none, starts the
    // application. Taking the request out keeps the device from restarting again after the next
    // message.
    const bool intoBootloader = std::exchange(restart, std::nullopt) == 0;
    // A flashed image takes effect when the application starts, not while it is being written.
    if (!intoBootloader && !flashPages.isEmpty())
        firmware = flashedFirmware;
    mode = intoBootloader ? BoxComMode::Bootloader : BoxComMode::Application;
    values[V::PresetContext] = 255;
    values[V::BatchState] = 0;
    values[V::ExtendedProbeFormat] = 0;
    m_names.reset();
}

SimulatedPreset &SimulatedMemory::readPreset()
{
    // Slots 0 to 7 select a stored preset. Anything above, such as the 255 after a restart, means
    // the live one.
    const quint32 slot = values[V::PresetContext];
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
    // Comes before knows(), so a restart is accepted in both modes. The reply's opcode then
    // separates reads from the requests that are merely acknowledged, and an empty result is a
    // refusal.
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
    // Only these requests begin with the id of a value. Others pass here, even in the bootloader,
    // and are judged where they are carried out.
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
    // The state of the batch itself must stay within reach, or the batch could not be ended.
    if (habits.batchesOnlyRecords && values[V::BatchState] == batch_state::writing)
        return id == V::BatchState;
    if (id == V::ProbedPipes && request.opcode == Opcode::WriteBytes)
        return firmware >= firstWithProbeBytes;
    if (id == V::DevicePortNames && request.opcode == Opcode::WriteBlock)
        return true; // Old firmware takes them, but does not tell them.
    const auto *const row = std::ranges::find(newValues, id, &NewValue::id);
    return row == std::end(newValues) || firmware >= row->since;
}
