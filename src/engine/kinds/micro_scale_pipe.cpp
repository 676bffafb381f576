#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &microScale()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
