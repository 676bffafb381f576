#include "engine/kinds/remap_pipes.h"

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

pipe_t make_note_remap_pipe(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t)
{
    pipe_t pipe;
    pipe[10] = kind::noteRemap;
    return pipe;
}

pipe_t make_channel_remap_pipe(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t)
{
    pipe_t pipe;
    pipe[10] = kind::channelRemap;
    return pipe;
}

pipe_t make_cc_remap_pipe(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t)
{
    pipe_t pipe;
    pipe[10] = kind::ccRemap;
    return pipe;
}
