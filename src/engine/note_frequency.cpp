#include "engine/note_frequency.h"

#include <cmath>

TunedNote note_bend_from_frequency(int range, float frequency)
{
    constexpr float concertPitch = 440;
    constexpr int concertNote = 69, centre = 8192;
    if (range == 0)
        return {0, 0};
    const auto semitones = static_cast<int>(std::lround(12 * std::log2(frequency / concertPitch)));
    const int note = (semitones + concertNote) & 0x7F;
    const float tempered = concertPitch * std::exp2(static_cast<float>(note - concertNote) / 12.0f);
    const float bend = static_cast<float>(centre) / static_cast<float>(range) * 12 *
                       std::log2(frequency / tempered);
    return {note, (static_cast<int>(std::lround(bend)) + centre) & 0x3FFF};
}
