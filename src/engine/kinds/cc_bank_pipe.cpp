#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &ccBank()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
