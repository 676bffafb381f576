#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

// One event as a USB-MIDI packet: cable (the port) and code index, then up to three MIDI bytes. All
// zero is no event.
struct midi_event_t {
    std::array<std::uint8_t, 4> bytes{};

    constexpr int cable() const { return bytes[0] >> 4; }
    constexpr int codeIndex() const { return bytes[0] & 0x0F; }
    constexpr std::uint8_t status() const { return bytes[1]; }
    constexpr std::uint8_t data1() const { return bytes[2]; }
    constexpr std::uint8_t data2() const { return bytes[3]; }

    friend constexpr bool operator==(const midi_event_t &, const midi_event_t &) = default;
};
static_assert(sizeof(midi_event_t) == 4);

// What filters and monitor tell apart, by the numbers of their bits.
namespace filter_type {
enum : int {
    none = -1,
    noteOn,
    noteOff,
    channelPressure,
    controlChange,
    programChange,
    pitchBend,
    polyAftertouch,
    sysEx,
    quarterFrame,
    songPosition,
    songSelect,
    tuneRequest,
    clock,
    start,
    resume,
    stop,
    activeSensing,
    systemReset,
    sysExEnd = 100
};
}

int midi_packet_get_filter_type(const midi_event_t &event);
bool filter_type_is_channel_message(int type);

int midi_packet_get_size(const midi_event_t &event); // MIDI bytes, 0-3
std::span<const std::uint8_t> midi_packet_get_bytes(const midi_event_t &event);
int midi_packet_get_channel(const midi_event_t &event); // -1: not a channel message
bool midi_packet_is_channel_message(const midi_event_t &event);
bool midi_packet_is_sysex(const midi_event_t &event);
bool midi_packet_is_sysex_end(const midi_event_t &event);
bool midi_packet_is_realtime(const midi_event_t &event);
bool midi_packet_is_significant(const midi_event_t &event); // neither clock nor active sensing

// A real-time event that is to be sent ahead of what waits in the queue.
bool midi_packet_is_prioritised_realtime(const midi_event_t &event);
void midi_packet_set_realtime_priority(midi_event_t &event, bool prioritised);

// The channel whose sounding notes the event ends, or 255 for all. The first knows only the
// engine's own event, the second also the controller that does the same.
std::optional<std::uint8_t> midi_packet_is_internal_control(const midi_event_t &event);
std::optional<std::uint8_t> midi_packet_is_all_notes_off(const midi_event_t &event);
