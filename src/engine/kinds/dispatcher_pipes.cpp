#include "engine/kinds/dispatcher_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &dispatcher()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &sustain()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_dispatcher_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::dispatcher;
    return pipe;
}

pipe_t make_sustain_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::sustain;
    return pipe;
}
