#pragma once

#include "engine/pipe.h"

pipe_t make_lfo_pipe();

// Both kinds, source and modifier
namespace lfo {

enum Param : ParamIndex {
    cc = 1,
    resolution,
    rate,
    phase,
    depth,
    waveform,
    dutyCycle,
    started,
    outputEnabled,
    mode,
    retrigger,
    syncToBPM,
    retriggerOnSysCommon,
    startOnSysCommon,
    manualRetrigger,
    oneShot,
    fourteenBit
};
enum Waveform { sawUp, sawDown, sine, square, pwm, triangle, noise, sampleAndHold };
constexpr std::uint32_t freeRunning = 0; // a mode

} // namespace lfo
