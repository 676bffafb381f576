#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &lfoSource()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &lfoModifier()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
