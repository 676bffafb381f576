#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &tempoDivider()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &tempoDelay()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &clock()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &syncShift()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
