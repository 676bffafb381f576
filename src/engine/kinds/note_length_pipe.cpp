#include "engine/kinds/note_length_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &noteLength()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_note_length_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::noteLength;
    return pipe;
}
