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
