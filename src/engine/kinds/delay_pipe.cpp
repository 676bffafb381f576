#include "engine/kinds/delay_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

// Times are MIDI clocks when synced, else steps of 320 microseconds.
constexpr Field delayTime{0, 0, 16}, repetitions{3, 0, 8}, noteLength{4, 0, 16}, feedback{6, 0, 8},
    dryWet{7, 0, 8}, infinite{8, 0, 1}, sync{8, 1, 1}, fixedLength{8, 2, 1}, overdub{8, 3, 1},
    pitchShift{9, 0, 8, true};

constexpr ParamRow delayParams[] = {
    {1,  delayTime,   same },
    {2,  noteLength,  same },
    {3,  repetitions, same },
    {4,  feedback,    same },
    {5,  dryWet,      same },
    {6,  infinite,    onOff},
    {7,  sync,        onOff},
    {8,  fixedLength, onOff},
    {9,  overdub,     onOff},
    {10, pitchShift,  same },
};

class DelayPipe final : public BasePipe
{
public:
    using BasePipe::BasePipe;

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        if (param == 7 && onOff(value) != sync.read(pipe)) {
            // The old numbers mean nothing in the other unit: a quarter note each, or 250 and 100
            // ms.
            delayTime.write(pipe, value ? 24 : 781);
            noteLength.write(pipe, value ? 24 : 312);
        }
        BasePipe::setParam(context, param, value);
    }
};

} // namespace

const IPipe &delay()
{
    static constexpr DelayPipe pipe(delayParams);
    return pipe;
}

} // namespace midilib::kinds

// Four echoes, 16 clocks apart, each at 90 % of the one before.
pipe_t make_delay_pipe()
{
    return {
        {16, 0, 0, 4, 12, 0, 115, 127, 0x0A, 0, kind::delay}
    };
}
