#include "engine/kinds/tempo_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &tempoDivider()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &tempoDelay()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &clock()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &syncShift()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_tempo_divider_pipe(std::uint16_t)
{
    pipe_t pipe;
    pipe[10] = kind::tempoDivider;
    return pipe;
}

pipe_t make_tempo_delay_pipe(std::int16_t)
{
    pipe_t pipe;
    pipe[10] = kind::tempoDelay;
    return pipe;
}

pipe_t make_bpm_pipe(bool)
{
    pipe_t pipe;
    pipe[10] = kind::clock;
    return pipe;
}

pipe_t make_sync_shift_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::syncShift;
    return pipe;
}
