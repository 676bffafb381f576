#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &cc()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &ccRpn()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &ccNrpn()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
