#include "engine/kinds/cc_bank_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {

const IPipe &ccBank()
{
    // clang-format off
    static constexpr ParamRow rows[] = {
        {1,  {4, 0, 7}, same, unmapped, 4}, // the controllers of the first four slots, bit after bit
        {5,  {0, 0, 7}},
        {6,  {3, 0, 7}},
        {7,  {8, 0, 7}},
        {8,  {9, 0, 7}},
        {17, {7, 4, 4}}, // channel
        {18, {0, 7, 1}, same, unmapped, 1, same, 0, 1}, // mode
    };
    // clang-format on
    static constexpr TablePipe pipe(rows);
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_cc_bank_pipe(bool modifier)
{
    pipe_t pipe{
        {4, 0, 0, 5, 0x80, 0x80, 0x60, 0, 6, 7, kind::ccBank}
    };
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}
