#include "engine/kinds/filter_pipes.h"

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

pipe_t make_filter_type_pipe(std::uint32_t)
{
    pipe_t pipe;
    pipe[10] = kind::filterType;
    return pipe;
}

pipe_t make_filter_channel_pipe(std::uint16_t)
{
    pipe_t pipe;
    pipe[10] = kind::filterChannel;
    return pipe;
}

pipe_t make_filter_range_notes_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::filterRangeNotes;
    return pipe;
}

pipe_t make_filter_range_cc_pipe()
{
    pipe_t pipe;
    pipe[10] = kind::filterRangeCC;
    return pipe;
}

pipe_t make_filter_range_channels_pipe(std::uint16_t)
{
    pipe_t pipe;
    pipe[10] = kind::filterRangeChannels;
    return pipe;
}
