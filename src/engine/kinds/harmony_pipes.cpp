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
