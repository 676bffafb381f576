/*
 * Stores the held notes as one set of channels per note, so an event switches a single bit, while
 * silencing a channel has to go through all notes.
 */
#include "engine/held_notes.h"

void HeldNotes::track(const midi_event_t &event)
{
    if (event.isNoteOn() || event.isNoteOff())
        set(event.data1(), event.channel(), event.isNoteOn());
    else if (const ChannelSet silenced = midi_packet_get_silenced_channels(event))
        clearChannels(silenced);
}

void HeldNotes::set(int note, int channel, bool isHeld)
{
    // Channel 3 is bit 3, so `channel` must be 0 to 15.
    ChannelSet &channels = m_channels[note & 0x7F];
    const int bit = 1 << channel;
    channels = static_cast<ChannelSet>(isHeld ? channels | bit : channels & ~bit);
}

void HeldNotes::clearChannels(ChannelSet channels)
{
    for (ChannelSet &held : m_channels)
        held &= ~channels;
}

ChannelSet HeldNotes::channels() const
{
    ChannelSet all = 0;
    for (const ChannelSet held : m_channels)
        all |= held;
    return all;
}

// A note held on two channels counts twice.
int HeldNotes::count() const
{
    int count = 0;
    for (const ChannelSet held : m_channels)
        count += std::popcount(held);
    return count;
}
