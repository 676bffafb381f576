#include "engine/kinds/lfo_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

// The rate is in 1/1024 Hz, or the length of a cycle in MIDI clocks when it follows the clock.
constexpr Field cc{0, 0, 7}, outputEnabled{0, 7, 1}, phase{3, 0, 8}, rate{4, 0, 15},
    started{5, 7, 1}, depth{6, 0, 8}, dutyCycle{7, 0, 8};
constexpr Field fourteenBit{8, 1, 1}, oneShot{8, 2, 1}, startOnSysCommon{8, 3, 1},
    retriggerOnSysCommon{8, 4, 1}, syncToBPM{8, 5, 1}, retrigger{8, 6, 2}, mode{9, 0, 2},
    resolution{9, 2, 2}, waveform{9, 4, 4};

constexpr ParamRow lfoParams[] = {
    {1,  cc,                   same },
    {2,  resolution,           same },
    {3,  rate,                 same },
    {4,  phase,                same },
    {5,  depth,                same },
    {6,  waveform,             same },
    {7,  dutyCycle,            same },
    {8,  started,              onOff},
    {9,  outputEnabled,        onOff},
    {10, mode,                 same },
    {11, retrigger,            same },
    {12, syncToBPM,            onOff},
    {13, retriggerOnSysCommon, onOff},
    {14, startOnSysCommon,     onOff},
    {16, oneShot,              onOff},
    {17, fourteenBit,          onOff},
};

class LFOPipe final : public BasePipe
{
public:
    constexpr LFOPipe() : BasePipe(lfoParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        if (param == 12 && (value != 0) != getParam(context, param)) {
            started.write(pipe, 0);
            rate.write(pipe, value ? 96 : 1024); // a bar, 1 Hz
        }
        if (param == 15) // restarts the cycle
            started.write(pipe, 1);
        BasePipe::setParam(context, param, value);
    }
};

constexpr LFOPipe lfo;

} // namespace

const IPipe &lfoSource() { return lfo; }
const IPipe &lfoModifier() { return lfo; }

} // namespace midilib::kinds

// A sine of 1 Hz on controller 3, running and sent 16 times a second.
pipe_t make_lfo_pipe()
{
    return {
        {0x83, 0, 0, 0, 0x00, 0x84, 64, 40, 0x18, 0x24, kind::lfoSource}
    };
}
