/*
 * Ties the parameters of the dispatcher and sustain kinds to bit fields in the pipe's bytes,
 * through tables that one TablePipe object per kind reads, and builds pipes of both kinds.
 */
#include "engine/kinds/dispatcher_pipes.h"

#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {

namespace {

constexpr Field firstChannel{0, 0, 1}, algorithm{3, 0, 3};
constexpr Field surplusChannel{3, 3, 5, true}; // -1: that of the oldest note
constexpr Field gracePeriod{4, 0, 16};         // in steps of 320 microseconds

constexpr Field pedal{0, 0, 8}, sustainMode{1, 0, 8};

// A grace period of 0 becomes 1, and 70000 becomes 65535, the most that the 16 bits hold.
constexpr Rule atLeastOne = [](std::uint32_t value) {
    return std::clamp<std::uint32_t>(value, 1, 0xFFFF);
};

constexpr ParamRow dispatcherParams[] = {
    {1,  firstChannel,   onOff,      unmapped, 16},
    {17, algorithm,      atMost<5>,  unmapped, 1 },
    {18, surplusChannel, same,       unmapped, 1 },
    {19, gracePeriod,    atLeastOne, unmapped, 1 },
};

constexpr ParamRow sustainParams[] = {
    {.param = 1, .field = pedal,       .load = onOff, .highest = 1},
    {.param = 2, .field = sustainMode, .load = same,  .highest = 3},
};

} // namespace

const IPipe &dispatcher()
{
    static constexpr TablePipe pipe(dispatcherParams);
    return pipe;
}

const IPipe &sustain()
{
    static constexpr TablePipe pipe(sustainParams);
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_dispatcher_pipe()
{
    // Bits 3 to 7 of 0xF8 hold the surplus channel, -1, and the grace period of 156 steps is 49.92
    // ms.
    return {
        {0xFF, 0xFF, 0, 0xF8, 156, 0, 0, 0, 0, 0, kind::dispatcher}
    };
}

pipe_t make_sustain_pipe() { return make_pipe(kind::sustain, {}); }
