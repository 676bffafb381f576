#include "engine/kinds/value_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &transpose()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &velocityAmp()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &rescale()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &limiter()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_transpose_pipe(int)
{
    pipe_t pipe;
    pipe[10] = kind::transpose;
    return pipe;
}

pipe_t make_velocity_amp_pipe(std::uint16_t)
{
    pipe_t pipe;
    pipe[10] = kind::velocityAmp;
    return pipe;
}

pipe_t make_rescale_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::rescale;
    return pipe;
}

pipe_t make_limiter_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::limiter;
    return pipe;
}
