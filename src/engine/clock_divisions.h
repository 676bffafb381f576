#pragma once

#include "engine/pipe_kind.h"

// Lengths in MIDI clocks, 24 per quarter note, to choose from for a time that follows the clock.
inline constexpr std::uint16_t timeDivisionTicks[] = {
    2, 3, 4, 6, 8, 9, 12, 16, 18, 24, 32, 36, 48, 64, 72, 96, 144, 192, 288, 384, 768, 1536};
inline constexpr std::uint16_t chancePeriodTicks[] = {
    1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48, 64, 96, 192, 384, 768, 1536, 3072, 6144};

// The length from such a table that the value of a control chooses.
template <const auto &ticks>
inline constexpr midilib::Rule divisionOf = [](std::uint32_t value) -> std::uint32_t {
    return ticks[midilib::choiceOf<std::size(ticks)>(value)];
};
