#include "engine/kinds/lfo_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &lfoSource()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &lfoModifier()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_lfo_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::lfoSource;
    return pipe;
}
