#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &transpose()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &velocityAmp()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &rescale()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &limiter()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
