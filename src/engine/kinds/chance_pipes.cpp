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
