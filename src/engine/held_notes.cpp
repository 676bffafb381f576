#include "engine/held_notes.h"

void HeldNotes::track(const midi_event_t &event)
{
    if (event.isNoteOn() || event.isNoteOff())
        set(event.data1(), event.channel(), event.isNoteOn());
    else if (const std::uint16_t silenced = midi_packet_is_all_notes_off(event))
        clearChannels(silenced);
}

void HeldNotes::set(int note, int channel, bool isHeld)
{
    std::uint16_t &channels = m_channels[note & 0x7F];
    const int bit = 1 << channel;
    channels = static_cast<std::uint16_t>(isHeld ? channels | bit : channels & ~bit);
}

void HeldNotes::clearChannels(std::uint16_t channels)
{
    for (std::uint16_t &held : m_channels)
        held &= ~channels;
}

std::uint16_t HeldNotes::channels() const
{
    std::uint16_t all = 0;
    for (const std::uint16_t held : m_channels)
        all |= held;
    return all;
}

int HeldNotes::count() const
{
    int count = 0;
    for (const std::uint16_t held : m_channels)
        count += std::popcount(held);
    return count;
}
