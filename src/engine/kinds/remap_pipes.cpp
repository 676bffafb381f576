#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &noteRemap()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &channelRemap()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &ccRemap()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
