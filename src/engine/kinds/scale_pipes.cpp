#include "engine/kinds/scale_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &scaleRemap()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &noteToDegree()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &degreeToNote()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_scale_remap_pipe(int)
{
    pipe_t pipe;
    pipe[10] = kind::scaleRemap;
    return pipe;
}

pipe_t make_note_to_degree_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::noteTable;
    return pipe;
}

pipe_t make_degree_to_note_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::noteTable;
    return pipe;
}
