#include "engine/kinds/filter_pipes.h"

#include "engine/kinds/kinds.h"

namespace {

constexpr Field droppedTypes{0, 0, 32}, droppedChannels{0, 0, 16};
// A list of numbers and ranges: the top bit of a byte starts a range that ends in the next one.
constexpr Field listBytes{0, 0, 8}, lastListByte{8, 0, 8}, listLength{9, 0, 4}, dropsList{9, 7, 1};
constexpr Field dropsSet{0, 0, 8}, channelSet{2, 0, 16};
constexpr Field firstBit{0, 0, 1};

} // namespace

namespace midilib::kinds {

namespace {

constexpr ParamRow typeParams[] = {
    {1, firstBit, onOff, unmapped, 32}
};

constexpr ParamRow channelParams[] = {
    {1, firstBit, onOff, unmapped, 16}
};

constexpr ParamRow listParams[] = {
    {1,  dropsList,    onOff,     unmapped, 1, same     },
    {2,  listLength,   atMost<9>, unmapped, 1, atMost<9>},
    {3,  listBytes,    same,      unmapped, 8, same     },
    {11, lastListByte, sevenBits, unmapped, 1, sevenBits}, // starts no range
};

constexpr ParamRow setParams[] = {
    {1, dropsSet,   onOff, unmapped, 1, onOff},
    {2, channelSet, same,  unmapped, 1, same },
};

} // namespace

const IPipe &filterType()
{
    static constexpr TablePipe pipe(typeParams);
    return pipe;
}

const IPipe &filterChannel()
{
    static constexpr TablePipe pipe(channelParams);
    return pipe;
}

const IPipe &filterRangeNotes()
{
    static constexpr TablePipe pipe(listParams);
    return pipe;
}

const IPipe &filterRangeCC()
{
    static constexpr TablePipe pipe(listParams);
    return pipe;
}

const IPipe &filterRangeChannels()
{
    static constexpr TablePipe pipe(setParams);
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_filter_type_pipe(std::uint32_t types)
{
    pipe_t pipe = make_pipe(kind::filterType, {});
    droppedTypes.write(pipe, types);
    return pipe;
}

pipe_t make_filter_channel_pipe(std::uint16_t channels)
{
    pipe_t pipe = make_pipe(kind::filterChannel, {});
    droppedChannels.write(pipe, channels);
    return pipe;
}

pipe_t make_filter_range_notes_pipe()
{
    return {
        {0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, kind::filterRangeNotes}
    };
}

pipe_t make_filter_range_cc_pipe()
{
    return {
        {0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, kind::filterRangeCC}
    };
}

pipe_t make_filter_range_channels_pipe(std::uint16_t channels)
{
    pipe_t pipe = make_pipe(kind::filterRangeChannels, {});
    dropsSet.write(pipe, true);
    channelSet.write(pipe, channels);
    return pipe;
}
