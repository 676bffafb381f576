#pragma once

#include "engine/pipe.h"

pipe_t make_lfo_pipe();

// Values of the parameters `waveform` and `mode`
namespace lfo {

enum Waveform { sawUp, sawDown, sine, square, pwm, triangle, noise, sampleAndHold };
enum Mode { freeRunning, activeModulation, passiveModulation };

} // namespace lfo
