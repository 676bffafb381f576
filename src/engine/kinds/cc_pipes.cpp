#include "engine/kinds/cc_pipes.h"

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

pipe_t make_cc_pipe(bool)
{
    pipe_t pipe;
    pipe[10] = kind::cc;
    return pipe;
}

pipe_t make_cc_nrpn_pipe(bool, bool)
{
    pipe_t pipe;
    pipe[10] = kind::ccRpn;
    return pipe;
}
