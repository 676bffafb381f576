/*
 * Converts between a frequency and the nearest tempered key plus a pitch bend, counted from key 69
 * at 440 Hz.
 */
#include "engine/note_frequency.h"

#include "engine/midi_event.h"

#include <cmath>

namespace {

constexpr float concertPitch = 440;
constexpr int concertNote = 69, centre = midi_event_t::pitchBendCentre;

float temperedFrequency(int note)
{
    return concertPitch * std::exp2(static_cast<float>(note - concertNote) / 12.0f);
}

} // namespace

TunedNote note_bend_from_frequency(int range, float frequency)
{
    // A range of 0 would divide by zero in the bend.
    if (range == 0)
        return {0, 0};
    // 880 Hz gives 12 semitones, so key 81 with the bend at its centre.
    const auto semitones = static_cast<int>(std::lround(12 * std::log2(frequency / concertPitch)));
    const int note = (semitones + concertNote) & 0x7F;
    const float bend = static_cast<float>(centre) / static_cast<float>(range) * 12 *
                       std::log2(frequency / temperedFrequency(note));
    return {note, (static_cast<int>(std::lround(bend)) + centre) & 0x3FFF};
}

float frequency_from_note_bend(int range, TunedNote tuned)
{
    // With range 2, bend 0 gives -1/6 octave, two semitones down.
    const float octaves = static_cast<float>(range * (tuned.bend - centre)) / (12 * centre);
    return temperedFrequency(tuned.note) * std::exp2(octaves);
}
