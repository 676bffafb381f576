#include "engine/kinds/micro_scale_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &microScale()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_micro_scale_pipe(std::uint8_t, std::uint8_t, std::uint16_t)
{
    pipe_t pipe;
    pipe[10] = kind::microScale;
    return pipe;
}
