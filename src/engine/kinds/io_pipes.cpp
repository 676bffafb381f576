#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &input()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &output()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
