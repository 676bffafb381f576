#include "engine/kinds/note_repeater_pipes.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &noteRepeater()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &arpeggiator()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_note_repeater_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::noteRepeater;
    return pipe;
}

pipe_t make_arpeggiator_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::arpeggiator;
    return pipe;
}
