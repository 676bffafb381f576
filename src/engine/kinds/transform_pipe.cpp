#include "engine/kinds/transform_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &transform()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_transform_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::transform;
    return pipe;
}
