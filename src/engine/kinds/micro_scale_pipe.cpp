#include "engine/kinds/micro_scale_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

// The depth is in semitones, the frequency a single-precision number in Hz.
constexpr Field channels{0, 0, 16}, useFirstChannel{0, 0, 1}, scale{2, 0, 8},
    pitchBendDepth{3, 0, 8}, baseFrequency{4, 0, 32}, baseNote{8, 0, 7},
    alwaysSendPitchBend{8, 7, 1};

// clang-format off
constexpr ParamRow microScaleParams[] = {
    {1,  scale},
    {2,  pitchBendDepth,      lessOne, unmapped, 1, plusOne},
    {3,  useFirstChannel,     onOff, unmapped,   16},
    {19, baseNote},
    {20, baseFrequency},
    {21, alwaysSendPitchBend, onOff},
};
// clang-format on

const IPipe &microScale()
{
    static constexpr TablePipe pipe(microScaleParams);
    return pipe;
}

} // namespace midilib::kinds

// Tuned to middle C at 261.62558 Hz.
pipe_t make_micro_scale_pipe(std::uint8_t scale, std::uint8_t pitchBendDepth,
                             std::uint16_t channels)
{
    pipe_t pipe = {
        {0, 0, scale, 0, 0x13, 0xD0, 0x82, 0x43, 60, 0, kind::microScale}
    };
    midilib::kinds::pitchBendDepth.write(pipe, midilib::lessOne(pitchBendDepth));
    midilib::kinds::channels.write(pipe, channels);
    return pipe;
}
