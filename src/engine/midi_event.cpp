/*
 * Answers questions about a USB-MIDI packet: its filter type, its length, its channels and whether
 * it is SysEx or real-time. Most answers start from the code index, and the status byte decides
 * where one code index covers several messages. Two conventions of the engine live in bytes that
 * MIDI leaves free: code index 0 with status 0x8n is a release, and data 1 of a real-time event
 * carries its priority.
 */
#include "engine/midi_event.h"

namespace {

// Code indexes whose messages the status byte tells apart.
constexpr int byStatus = -2;

// One row for each value of the 4-bit code index, so it can be looked up without a range check.
constexpr struct {
    int size, type;
} codeIndexes[16] = {
    {0, filter_type::none           },
    {0, filter_type::none           },
    {2, byStatus                    },
    {3, byStatus                    },
    {3, filter_type::sysEx          },
    {1, byStatus                    },
    {2, filter_type::sysExEnd       },
    {3, filter_type::sysExEnd       },
    {3, filter_type::noteOff        },
    {3, filter_type::noteOn         },
    {3, filter_type::polyAftertouch },
    {3, filter_type::controlChange  },
    {2, filter_type::programChange  },
    {2, filter_type::channelPressure},
    {3, filter_type::pitchBend      },
    {1, byStatus                    },
};

// From status 0xF0 on.
constexpr int systemTypes[16] = {
    filter_type::none,        filter_type::quarterFrame, filter_type::songPosition,
    filter_type::songSelect,  filter_type::none,         filter_type::none,
    filter_type::tuneRequest, filter_type::sysExEnd,     filter_type::clock,
    filter_type::none,        filter_type::start,        filter_type::resume,
    filter_type::stop,        filter_type::none,         filter_type::activeSensing,
    filter_type::systemReset,
};

constexpr std::uint8_t firstSystemStatus = 0xF0, firstRealtimeStatus = 0xF8;

} // namespace

int midi_packet_get_filter_type(const midi_event_t &event)
{
    const int type = codeIndexes[event.codeIndex()].type;
    if (type == filter_type::noteOn && event.data2() == 0)
        return filter_type::noteOff;
    if (type != byStatus)
        return type;
    const bool isRealtime = event.status() >= firstRealtimeStatus;
    // The first test keeps the index below from going negative. The second wants real-time
    // messages under the single-byte code index and the other system messages under theirs: 0xF8
    // under code index 5 has no type.
    if (event.status() < firstSystemStatus ||
        isRealtime != (event.codeIndex() == code_index::singleByte))
        return filter_type::none;
    return systemTypes[event.status() - firstSystemStatus];
}

bool filter_type_is_channel_message(int type)
{
    // Relies on the order of the enum, where the channel messages stand together from noteOn to
    // polyAftertouch.
    return type >= filter_type::noteOn && type <= filter_type::polyAftertouch;
}

int midi_packet_get_size(const midi_event_t &event) { return codeIndexes[event.codeIndex()].size; }

std::span<const std::uint8_t> midi_packet_get_bytes(const midi_event_t &event)
{
    // Skips the byte with cable and code index. The span points into the event, which must outlive
    // it.
    return std::span(event.bytes).subspan(1, midi_packet_get_size(event));
}

int midi_packet_get_channel(const midi_event_t &event)
{
    return midi_packet_is_channel_message(event) ? event.status() & 0x0F : -1;
}

bool midi_packet_is_channel_message(const midi_event_t &event)
{
    return event.codeIndex() >= code_index::noteOff && event.codeIndex() < code_index::singleByte;
}

bool midi_packet_has_channel(const midi_event_t &event)
{
    // A release of one channel has one bit set; releaseAll has all 16 and so belongs to no
    // channel.
    const ChannelSet released = midi_packet_get_released_channels(event);
    return midi_packet_is_channel_message(event) || (released != 0 && released != allChannels);
}

bool midi_packet_is_sysex(const midi_event_t &event)
{
    return event.codeIndex() == 4 || midi_packet_is_sysex_end(event);
}

bool midi_packet_is_sysex_end(const midi_event_t &event)
{
    // Code index 5 is also used for other one-byte system messages, so only the status 0xF7 tells
    // the end of a SysEx.
    return event.codeIndex() == 6 || event.codeIndex() == 7 ||
           (event.codeIndex() == 5 && event.status() == 0xF7);
}

bool midi_packet_is_realtime(const midi_event_t &event)
{
    return event.codeIndex() == code_index::singleByte && event.status() >= firstRealtimeStatus;
}

bool midi_packet_is_significant(const midi_event_t &event)
{
    const int type = midi_packet_get_filter_type(event);
    return type != filter_type::clock && type != filter_type::activeSensing;
}

bool midi_packet_is_prioritised_realtime(const midi_event_t &event)
{
    // The top bit of data 1 marks an event that has to wait. midi_event_t::realtime leaves it
    // clear, so its events are prioritised from the start.
    return midi_packet_is_realtime(event) && event.data1() < 0x80;
}

void midi_packet_set_realtime_priority(midi_event_t &event, bool prioritised)
{
    // This byte lies beyond the single MIDI byte of the message and is not among those of
    // midi_packet_get_bytes, but operator== does compare it.
    event.bytes[2] = (event.data1() & 0x7F) | (prioritised ? 0 : 0x80);
}

ChannelSet midi_packet_get_released_channels(const midi_event_t &event)
{
    if (event.codeIndex() != 0 || (event.status() & 0xF0) != 0x80)
        return 0;
    // Data 2 tells releaseAll, whose status names channel 0, from a release of that channel alone.
    // A release of channel 3 gives 0x0008.
    return event.data2() == 1 ? allChannels : static_cast<ChannelSet>(1 << event.channel());
}

ChannelSet midi_packet_get_silenced_channels(const midi_event_t &event)
{
    constexpr int allNotesOff = 123;
    if ((event.status() & 0xF0) == 0xB0 && event.data1() == allNotesOff)
        return static_cast<ChannelSet>(1 << event.channel());
    return midi_packet_get_released_channels(event);
}
