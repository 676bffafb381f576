#pragma once

#include "engine/held_notes.h"

#include <compare>

// The way of an arpeggiator through the keys that are down. Each step looks for the next key from
// the place of the last one, whatever was pressed or let go since. Zeros are its beginning.
struct Arpeggio {
    struct Key { // ordered by note, then channel
        std::uint8_t note, channel;
        friend constexpr auto operator<=>(const Key &, const Key &) = default;
    };

    // Needs a held note. Each cycle of the pattern is an octave further, up to the last one.
    Key next(const HeldNotes &notes, int pattern, int lastOctave);
    void moveOctave(int lastOctave); // begins again after the last one
    void rewind() { hasBegun = isReturning = isSecond = false; }

    Key lastKey; // where the walk stands; some patterns play a second key with each key
    std::int8_t octave;
    bool hasBegun : 1, isReturning : 1;
    bool isSecond : 1; // the next key is the second of such a pair
};
