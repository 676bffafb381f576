#include "engine/kinds/tempo_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

constexpr Rule atLeastOne = [](std::uint32_t value) { return value & 0xFFFF ? value : 1; };
constexpr Rule thirteenBits = [](std::uint32_t value) { return value & 0x1FFF; };
constexpr Rule beatsPerMeasure = [](std::uint32_t value) {
    return zeroAbove<31>((value - 1) & 0xFF);
};
constexpr Rule beatDuration = [](std::uint32_t value) { return value < 5 ? value : 2; };

constexpr ParamIndex started = 2, manualStart = 19, manualStop = 21;

// clang-format off
constexpr ParamRow tempoDividerParams[] = {
    {1, {0, 0, 16}, atLeastOne}, // one clock in so many passes
};
constexpr ParamRow tempoDelayParams[] = {
    {1, {0, 0, 16, true}}, // clocks
};
constexpr ParamRow clockParams[] = {
    {1,       {4, 0, 16}}, // tempo in 1/32 beats per minute
    {started, {8, 0, 1}, onOff},
    {22,      {9, 3, 5}, beatsPerMeasure, unmapped, 1, plusOne},
    {23,      {9, 0, 3}, beatDuration},
};
constexpr ParamRow syncShiftParams[] = {
    {1, {4, 0, 16}, thirteenBits, unmapped, 1, thirteenBits}, // in 320 microseconds
};
// clang-format on

class ClockPipe final : public BasePipe
{
public:
    constexpr ClockPipe() : BasePipe(clockParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (param < manualStart || param > manualStop)
            BasePipe::setParam(context, param, value);
        else if (value != 0)
            BasePipe::setParam(context, started, param != manualStop);
    }
};

} // namespace

const IPipe &tempoDivider()
{
    static constexpr TablePipe pipe(tempoDividerParams);
    return pipe;
}

const IPipe &tempoDelay()
{
    static constexpr TablePipe pipe(tempoDelayParams);
    return pipe;
}

const IPipe &clock()
{
    static constexpr ClockPipe pipe;
    return pipe;
}

const IPipe &syncShift()
{
    static constexpr TablePipe pipe(syncShiftParams);
    return pipe;
}

} // namespace midilib::kinds

// clang-format off
pipe_t make_tempo_divider_pipe(std::uint16_t divideBy)
{
    return make_pipe(kind::tempoDivider, {{1, divideBy}});
}

pipe_t make_tempo_delay_pipe(std::int16_t delayBy)
{
    return make_pipe(kind::tempoDelay, {{1, delayBy}});
}

pipe_t make_bpm_pipe(bool modifier)
{
    pipe_t pipe = make_pipe(kind::clock, {{1, 120 * 32}, {2, true}, {22, 4}, {23, 2}});
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}
// clang-format on

pipe_t make_sync_shift_pipe() { return make_pipe(kind::syncShift, {}); }
