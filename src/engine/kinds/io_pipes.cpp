#include "engine/kinds/io_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &input()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &output()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_input_pipe(port_t)
{
    pipe_t pipe;
    pipe[10] = kind::input;
    return pipe;
}

pipe_t make_output_pipe(port_t)
{
    pipe_t pipe;
    pipe[10] = kind::output;
    return pipe;
}
