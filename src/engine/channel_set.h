#pragma once

#include "engine/midi_event.h"

#include <bit>

// The lowest channel of the set from the cursor upwards, or else the lowest of all; -1: it is
// empty. The cursor moves behind it.
inline int channel_set_next(ChannelSet set, std::uint8_t &cursor)
{
    const auto above = static_cast<ChannelSet>(set & 0xFFFF << cursor);
    const int channel = set == 0 ? -1 : std::countr_zero(above != 0 ? above : set);
    cursor = (channel + 1) % 16;
    return channel;
}

// The channel that a random number picks; -1: the set is empty.
inline int channel_set_pick(ChannelSet set, std::uint32_t random)
{
    if (set == 0)
        return -1;
    for (auto skipped = random % std::popcount(set); skipped > 0; --skipped)
        set &= set - 1;
    return std::countr_zero(set);
}
