/*
 * Files the numbers and byte strings that a device reports in a DeviceState. A table ties each
 * value id to the connection mode and the lowest firmware in which it is read, and to a function
 * that stores it. keepReply unpacks a reply and hands numbers to keepValue, which finds the row
 * and calls its function. The table is also handed out through deviceValues() as the reading list
 * for a connection, so the order of its rows matters.
 */
#include "device/device_state.h"

#include "model/text_limits.h"

#include <algorithm>

namespace {

// Makes a plain function for one member, so that the table can hold a pointer to it. A number too
// large for the member loses its upper bits: 0x1FF becomes 255 in a quint8. For a bool anything
// but 0 is true.
template <auto field> void keep(DeviceState &state, quint32 value)
{
    using Kept = std::remove_reference_t<decltype(state.*field)>;
    if constexpr (std::is_same_v<Kept, version_info_t>)
        state.*field = version_info_t::fromValue(value);
    else
        state.*field = static_cast<Kept>(value);
}

// Relies on the mode being known already, which is why Mode must stand before FirmwareVersion in
// the table. In the bootloader the reported version is the bootloader's own; in the application
// that one has a row of its own.
void keepFirmwareVersion(DeviceState &state, quint32 value)
{
    state.firmwareVersion = version_info_t::fromValue(value);
    if (state.mode == BoxComMode::Bootloader)
        state.bootloaderVersion = state.firmwareVersion;
}

// A mode beyond the last known one is ignored and the previous mode stays, so the member never
// gets an unnamed value from here.
void keepButtonMode(DeviceState &state, quint32 value)
{
    if (value <= static_cast<quint32>(BoxComButtonMode::CustomMessage))
        state.buttonMode = static_cast<BoxComButtonMode>(value);
}

// Slots run from 0 to 7. Any larger number is taken as no slot, not cut to a wrong one.
void keepPendingMicrotuning(DeviceState &state, quint32 value)
{
    state.pendingMicrotuning = value < 8 ? static_cast<quint8>(value) : noMicrotuning;
}

// Only the low byte is the count: 0x0108 gives 8 slots. Tunings already loaded stay as far as they
// fit, but pointers from microtuning() may no longer be valid afterwards.
void keepMicrotuningCount(DeviceState &state, quint32 value)
{
    state.microtunings.resize(value & 0xFF);
}

using S = DeviceState;
using V = BoxComValue;
using D = DeviceValue;
// The lowest version for values that have no later one of their own. The rows read in either mode
// leave it empty.
constexpr version_info_t first{1, 0, 0};

// clang-format off
constexpr DeviceValue values[] = {
    {V::Model,                       D::Always,        {},          keep<&S::model>},
    {V::Mode,                        D::Always,        {},          keep<&S::mode>},
    {V::HardwareVersion,             D::Always,        {},          keep<&S::hardwareVersion>},
    {V::FirmwareVersion,             D::Always,        {},          keepFirmwareVersion},
    {V::FlashChunkIndex,             D::InBootloader,  first,       keep<&S::flashChunkIndex>},
    {V::FlashPageSize,               D::InBootloader,  first,       keep<&S::flashPageSize>},
    {V::FlashPageCount,              D::InBootloader,  first,       keep<&S::flashPageCount>},
    {V::PresetPipeCount,             D::InApplication, first,       keep<&S::presetPipeCount>},
    {V::PipeCapacity,                D::InApplication, first,       keep<&S::pipeCapacity>},
    {V::PresetPortCount,             D::InApplication, first,       keep<&S::presetPortCount>},
    {V::BatchState,                  D::InApplication, first,       keep<&S::batchState>},
    {V::PresetError,                 D::InApplication, first,       keep<&S::presetError>},
    {V::Modified,                    D::InApplication, first,       keep<&S::modified>},
    {V::ButtonMode,                  D::InApplication, first,       keepButtonMode},
    {V::ButtonMask,                  D::InApplication, first,       keep<&S::buttonMask>},
    {V::CustomButtonMessageCapacity, D::InApplication, first,       keep<&S::customButtonMessageCapacity>},
    {V::CurrentPreset,               D::InApplication, first,       keep<&S::currentPreset>},
    {V::PresetCount,                 D::InApplication, first,       keep<&S::presetCount>},
    {V::PresetChangePortAndChannel,  D::InApplication, first,       keep<&S::presetChangePortAndChannel>},
    {V::PresetMappingCount,          D::InApplication, first,       keep<&S::presetMappingCount>},
    {V::MappingCapacity,             D::InApplication, first,       keep<&S::mappingCapacity>},
    {V::PendingMicrotuning,          D::InApplication, first,       keepPendingMicrotuning},
    {V::MicrotuningCount,            D::InApplication, first,       keepMicrotuningCount},
    {V::BootloaderVersion,           D::InApplication, first,       keep<&S::bootloaderVersion>},
    {V::FormatRevision,              D::InApplication, {1, 11, 5},  keep<&S::formatRevision>},
    {V::Flags0,                      D::InApplication, {1, 11, 11}, keep<&S::flags0>},
    {V::LastStoredPreset,            D::InApplication, {1, 11, 11}, keep<&S::lastStoredPreset>},
    {V::StoredPresetMask,            D::InApplication, {1, 11, 12}, keep<&S::storedPresetMask>},
    {V::UsbIdOverride,               D::InApplication, {1, 14, 0},  keep<&S::usbIdOverride>},
    {V::MidiControlBlock,            D::Never,         {},          keep<&S::midiControlBlocked>},
    {V::FlashChunkSize,              D::Never,         {},          keep<&S::flashChunkSize>},
};
// clang-format on

} // namespace

// The limit counts UTF-8 bytes, not characters: ten times "ü" are 20. A longer name is dropped
// whole, not cut.
QString nameFrom(const QByteArray &bytes)
{
    return bytes.size() <= nameByteLimit ? QString::fromUtf8(bytes) : QString();
}

std::span<const DeviceValue> deviceValues() { return values; }

// Looks just at the numbers from the capacity upwards. With a capacity of 100 a pipe in slot 100
// already fails, even if lower slots are free, for nothing is renumbered. With no device the
// capacities are 0, and only an empty preset passes.
bool DeviceState::hasPlacesFor(const MidiPipes &pipes, const MidiMappings &mappings) const
{
    for (int id = pipeCapacity; id < pipes.capacity(); ++id) {
        if (pipes.pipe(static_cast<pipe_id_t>(id)).kind() != 0)
            return false;
    }
    ParamMapping mapping;
    // The list's own end stops the loop, when getEntry() finds no further record.
    for (int id = mappingCapacity; mappings.getEntry(id, mapping); ++id) {
        if (mapping.pipe != 0)
            return false;
    }
    return true;
}

// An id without a row is ignored. Rows marked Never are found as well: the mark concerns the
// reading at connect, not the storing.
void DeviceState::keepValue(BoxComValue id, quint32 value)
{
    const auto *const row = std::ranges::find(values, id, &DeviceValue::id);
    if (row != std::end(values))
        row->keep(*this, value);
}

// The answer to a ReadValueArg is also a ReadValue and is kept the same way. Replies with another
// opcode, and byte strings with another id, change nothing.
void DeviceState::keepReply(const BoxComMessage &reply)
{
    if (reply.opcode == Opcode::ReadValue) {
        // The types must match the fields of the reply: 2 bytes of id and 4 of value, which with
        // the header are the 8 bytes in the opcode table.
        const auto [id, value] = reply.read<BoxComValue, quint32>();
        keepValue(id, value);
    } else if (reply.opcode == Opcode::ReadBytes) {
        const auto [id] = reply.read<BoxComValue>();
        if (id == BoxComValue::CustomButtonMessage)
            customButtonMessage = reply.data;
        else if (id == BoxComValue::DeviceName)
            deviceName = nameFrom(reply.data);
    }
}
