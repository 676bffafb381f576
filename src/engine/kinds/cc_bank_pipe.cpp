#include "engine/kinds/cc_bank_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &ccBank()
{
    static constexpr TablePipe pipe;
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_cc_bank_pipe(bool)
{
    pipe_t pipe;
    pipe[10] = kind::ccBank;
    return pipe;
}
