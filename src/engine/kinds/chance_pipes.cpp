#include "engine/kinds/chance_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &chance()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &randomizer()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_chance_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::chance;
    return pipe;
}

pipe_t make_randomizer_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::randomizer;
    return pipe;
}
