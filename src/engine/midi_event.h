#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <span>

using ChannelSet = std::uint16_t; // MIDI channels, a bit each
inline constexpr ChannelSet allChannels = 0xFFFF;

// What a packet holds. Channel messages have the number in their status byte too.
namespace code_index {
enum : int {
    noteOff = 8,
    noteOn,
    polyPressure,
    controlChange,
    programChange,
    channelPressure,
    pitchBend,
    singleByte
};
}

// One event as a USB-MIDI packet: cable (the port) and code index, then up to three MIDI bytes. All
// zero is no event.
struct midi_event_t {
    std::array<std::uint8_t, 4> bytes{};

    static constexpr midi_event_t channelMessage(int codeIndex, int channel, int data1,
                                                 int data2 = 0)
    {
        return packet(codeIndex, codeIndex << 4 | channel, data1, data2);
    }
    static constexpr midi_event_t noteOn(int channel, int note, int velocity)
    {
        return channelMessage(code_index::noteOn, channel, note, velocity);
    }
    static constexpr midi_event_t noteOff(int channel, int note, int velocity = 0)
    {
        return channelMessage(code_index::noteOff, channel, note, velocity);
    }
    static constexpr midi_event_t controlChange(int channel, int controller, int value)
    {
        return channelMessage(code_index::controlChange, channel, controller, value);
    }
    static constexpr int pitchBendCentre = 8192;
    static constexpr midi_event_t pitchBend(int channel, int value)
    {
        return channelMessage(code_index::pitchBend, channel, value & 0x7F, value >> 7);
    }
    static constexpr midi_event_t realtime(int status)
    {
        return packet(code_index::singleByte, status, 0, 0);
    }
    // The engine's own event: whatever sounds on the channel is to end.
    static constexpr midi_event_t release(int channel) { return packet(0, 0x80 | channel, 0, 0); }
    static constexpr midi_event_t releaseAll() { return packet(0, 0x80, 0, 1); }

    constexpr int cable() const { return bytes[0] >> 4; }
    constexpr int codeIndex() const { return bytes[0] & 0x0F; }
    constexpr std::uint8_t status() const { return bytes[1]; }
    constexpr std::uint8_t data1() const { return bytes[2]; }
    constexpr std::uint8_t data2() const { return bytes[3]; }
    constexpr int data14() const { return data2() << 7 | data1(); } // of a pitch bend, for one
    constexpr int channel() const { return bytes[1] & 0x0F; }       // of a channel message

    constexpr bool isNoteOn() const { return codeIndex() == code_index::noteOn && data2() != 0; }
    constexpr bool isNoteOff() const
    {
        return codeIndex() == code_index::noteOff ||
               (codeIndex() == code_index::noteOn && data2() == 0);
    }
    // Data 1 is a note.
    constexpr bool isOfNote() const
    {
        return codeIndex() >= code_index::noteOff && codeIndex() <= code_index::polyPressure;
    }

    constexpr midi_event_t withCable(int cable) const
    {
        return packet(cable << 4 | codeIndex(), status(), data1(), data2());
    }
    constexpr midi_event_t withType(int codeIndex, int status) const
    {
        return packet(cable() << 4 | codeIndex, status, data1(), data2());
    }
    constexpr midi_event_t withChannel(int channel) const
    {
        return packet(bytes[0], (status() & 0xF0) | channel, data1(), data2());
    }
    constexpr midi_event_t withData1(int data) const
    {
        return packet(bytes[0], status(), data, data2());
    }
    constexpr midi_event_t withData2(int data) const
    {
        return packet(bytes[0], status(), data1(), data);
    }

    friend constexpr bool operator==(const midi_event_t &a, const midi_event_t &b)
    {
        // Quicker than the bytes one by one.
        return std::bit_cast<std::uint32_t>(a.bytes) == std::bit_cast<std::uint32_t>(b.bytes);
    }

private:
    static constexpr midi_event_t packet(int cableAndCode, int status, int data1, int data2)
    {
        return {
            {static_cast<std::uint8_t>(cableAndCode), static_cast<std::uint8_t>(status),
             static_cast<std::uint8_t>(data1), static_cast<std::uint8_t>(data2)}
        };
    }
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
// A channel message, or a `release` of one channel.
bool midi_packet_has_channel(const midi_event_t &event);
bool midi_packet_is_sysex(const midi_event_t &event);
bool midi_packet_is_sysex_end(const midi_event_t &event);
bool midi_packet_is_realtime(const midi_event_t &event);
bool midi_packet_is_significant(const midi_event_t &event); // neither clock nor active sensing

// A real-time event that is to be sent ahead of what waits in the queue.
bool midi_packet_is_prioritised_realtime(const midi_event_t &event);
void midi_packet_set_realtime_priority(midi_event_t &event, bool prioritised);

// The channels that a `release` or `releaseAll` event is for; none for other events.
ChannelSet midi_packet_get_released_channels(const midi_event_t &event);
// The channels whose notes the event ends: as a release, or as the controller All Notes Off.
ChannelSet midi_packet_get_silenced_channels(const midi_event_t &event);
