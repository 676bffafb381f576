#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &filterType()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &filterChannel()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &filterRangeNotes()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &filterRangeCC()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &filterRangeChannels()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
