#include "engine/kinds/chance_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

// The period is in MIDI clocks when it follows the clock, else in steps of 320 microseconds.
constexpr Field chanceOfNote{3, 0, 8}, granularity{4, 0, 8}, timedChance{5, 0, 8}, sync{6, 0, 8},
    useVelocity{7, 0, 8}, period{8, 0, 16};

// clang-format off
constexpr ParamRow chanceParams[] = {
    {1, granularity,  onOff},
    {2, chanceOfNote, atMost<100>},
    {3, timedChance,  atMost<100>},
    {4, period},
    {5, sync,         onOff, unmapped, 1, onOff},
    {6, useVelocity,  onOff},
};
// clang-format on

class ChancePipe final : public BasePipe
{
public:
    constexpr ChancePipe() : BasePipe(chanceParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const bool switchesUnit = param == 5 && (value != 0) != getParam(context, param);
        BasePipe::setParam(context, param, value);
        if (switchesUnit)
            period.write(*context.pipe, value ? 24 : 1563); // a quarter note, half a second
    }
};

constexpr Field target{0, 0, 8}, positive{1, 0, 8}, negative{2, 0, 8}, cc{3, 0, 8},
    stepsPerOctave{4, 0, 4};

// clang-format off
constexpr ParamRow randomizerParams[] = {
    {1, target,         same, unmapped,      1, same,    0, 4},
    {2, positive,       sevenBits},
    {3, negative,       sevenBits},
    {4, cc,             sevenBits},
    {5, stepsPerOctave, lessOne, unmapped,   1, plusOne, 1, 16},
};
// clang-format on

} // namespace

const IPipe &chance()
{
    static constexpr ChancePipe pipe;
    return pipe;
}

const IPipe &randomizer()
{
    static constexpr TablePipe pipe(randomizerParams);
    return pipe;
}

} // namespace midilib::kinds

// Half of the notes pass.
pipe_t make_chance_pipe()
{
    return {
        {0, 0, 0, 50, 0, 100, 1, 0, 24, 0, kind::chance}
    };
}

pipe_t make_randomizer_pipe()
{
    return {
        {0, 0, 0, 0, 11, 0, 0, 0, 0, 0, kind::randomizer}
    };
}
