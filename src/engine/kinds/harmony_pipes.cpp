#include "engine/kinds/harmony_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &equalizer()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &harmonizer()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_equalizer_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::equalizer;
    return pipe;
}

pipe_t make_harmonizer_pipe(const std::array<std::int8_t, 8> &)
{
    pipe_t pipe;
    pipe[10] = kind::harmonizer;
    return pipe;
}
