#include "engine/kinds/delay_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &delay()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_delay_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::delay;
    return pipe;
}
