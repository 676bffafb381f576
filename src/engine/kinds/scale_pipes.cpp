#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &scaleRemap()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &noteToDegree()
{
    static constexpr TablePipe pipe;
    return pipe;
}

const IPipe &degreeToNote()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds
