#include "engine/kinds/harmony_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

constexpr ParamIndex equalizerSource = 4, equalizerId = 6;

// clang-format off
constexpr ParamRow equalizerParams[] = {
    {1,               {0, 0, 8}, same, unmapped,     3},               // gain of three bands, 64 is neutral
    {equalizerSource, {3, 0, 3}, same, unmapped,     1, zeroAbove<5>},
    {5,               {4, 7, 1}, inverted, unmapped, 1, inverted},     // any note, controller or channel
    {equalizerId,     {4, 0, 7}},
};
// clang-format on

class EqualizerPipe final : public BasePipe
{
public:
    constexpr EqualizerPipe() : BasePipe(equalizerParams) {}

    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        const std::uint32_t value = BasePipe::getParam(context, param);
        if (param != equalizerId)
            return value;
        switch (BasePipe::getParam(context, equalizerSource)) {
        case 0: // every note
            return 0xFF;
        case 4: // channel pressure
        case 5: // pitch bend
            return value & 0x0F;
        default:
            return value;
        }
    }
};

// clang-format off
constexpr ParamRow harmonizerParams[] = {
    {1,  {0, 0, 8, true}, same, unmapped,     8},                // intervals; 0 is none
    {9,  {8, 0, 1},       inverted, unmapped, 1, inverted},      // play the root note
    {10, {8, 1, 7, true}},                             // inversion
    {11, {9, 0, 4},       lessOne, unmapped,  1, plusOne, 1, 16}, // steps per octave
};
// clang-format on

} // namespace

const IPipe &equalizer()
{
    static constexpr EqualizerPipe pipe;
    return pipe;
}

const IPipe &harmonizer()
{
    static constexpr TablePipe pipe(harmonizerParams);
    return pipe;
}

} // namespace midilib::kinds

// clang-format off
pipe_t make_equalizer_pipe()
{
    return make_pipe(kind::equalizer, {{1, 64}, {2, 64}, {3, 64}});
}

pipe_t make_harmonizer_pipe(const std::array<std::int8_t, 8> &intervals)
{
    pipe_t pipe = make_pipe(kind::harmonizer, {{11, 12}});
    std::copy(intervals.begin(), intervals.end(), pipe.bytes.begin());
    return pipe;
}
// clang-format on
