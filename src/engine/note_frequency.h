#pragma once

// A key and the pitch bend, 0-16383, that tunes it.
struct TunedNote {
    int note, bend;
    friend constexpr bool operator==(const TunedNote &, const TunedNote &) = default;
};

// The frequency is positive, in Hz. A full bend is `range` semitones.
TunedNote note_bend_from_frequency(int range, float frequency);
float frequency_from_note_bend(int range, TunedNote tuned);
