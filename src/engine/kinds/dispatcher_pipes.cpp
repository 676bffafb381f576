#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &dispatcher()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &sustain()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
