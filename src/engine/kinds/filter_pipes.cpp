/*
 * Drops events by their type, channel, note number or controller number, and passes the rest along
 * the chain. What to drop lies in the bytes of the pipe, as bit sets or as a list of numbers and
 * ranges, and the process methods read it there as events come in. The filters of channels and
 * notes also keep the notes that have passed as state. Their setParam compares the pipe before and
 * after a change, so that notes which the new settings would cut off are ended while it is known
 * which ones sound.
 */
#include "engine/kinds/filter_pipes.h"

#include "engine/held_notes.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace {

// The layouts overlap, as a pipe is of one kind at a time: byte 0 belongs to a set of types, a set
// of channels, a list or a switch.
constexpr Field droppedTypes{0, 0, 32}, droppedChannels{0, 0, 16};
// A list of numbers and ranges: the top bit of a byte starts a range that ends in the next one.
constexpr Field listBytes{0, 0, 8}, lastListByte{8, 0, 8}, listLength{9, 0, 4}, dropsList{9, 7, 1};
constexpr Field dropsSet{0, 0, 8}, channelSet{2, 0, 16};
constexpr Field firstBit{0, 0, 1};

} // namespace

namespace midilib::kinds {

namespace {

// Bytes 0 to 8. The four bits of the length could say up to 15, so isListed limits it.
constexpr int listCapacity = 9;

constexpr ParamRow typeParams[] = {
    {filter_param::first, firstBit, onOff, upperHalf, 32}
};

constexpr ParamRow channelParams[] = {
    {channel_filter_param::firstChannel, firstBit, onOff, upperHalf, 16}
};

// clang-format off
constexpr ParamRow listParams[] = {
    {range_filter_param::dropInRange, dropsList,    onOff,     upperHalf},
    {range_filter_param::ranges,      listLength,   atMost<9>, unmapped, 1, atMost<9>},
    {range_filter_param::firstByte,   listBytes,    same,      unmapped, 8},
    {range_filter_param::lastByte,    lastListByte, sevenBits, unmapped, 1, sevenBits}, // starts no range
};
// clang-format on

constexpr ParamRow setParams[] = {
    {range_filter_param::dropInRange, dropsSet,   onOff, upperHalf, 1, onOff},
    {range_filter_param::ranges,      channelSet, same,  unmapped,  1, same },
};

class FilterTypePipe final : public BasePipe
{
public:
    constexpr FilterTypePipe() : BasePipe(typeParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const int type = midi_packet_get_filter_type(event);
        const bool isOfSysEx = type == filter_type::sysEx || type == filter_type::sysExEnd;
        if (!(isOfSysEx ? dropsSysEx(context, event) : drops(*context.pipe, type)))
            context.send(event);
    }

private:
    static bool drops(const pipe_t &pipe, int type)
    {
        // Bit n stands for type n: a set of 0x20 drops type 5. Events of type none pass.
        return type != filter_type::none && pipe.isActive() && droppedTypes.read(pipe) >> type & 1;
    }

    // A message takes several events. It goes whole or not at all, even if the filter changes.
    static bool dropsSysEx(const PipeContext &context, const midi_event_t &event)
    {
        constexpr int messageStart = 0xF0;
        auto &isMessageDropped = context.stateAs<bool>();
        // The first event decides for the rest, by the bit of sysEx; that of sysExEnd has no say.
        if (event.status() == messageStart)
            isMessageDropped = drops(*context.pipe, filter_type::sysEx);
        return isMessageDropped;
    }
};

// When it starts to drop a channel, the notes there have to end: their Note Offs will not pass.
class FilterChannelPipe final : public BasePipe
{
public:
    using DroppedChannels = ChannelSet (*)(const pipe_t &); // by a pipe that is not bypassed

    constexpr FilterChannelPipe(std::span<const ParamRow> rows, DroppedChannels dropped)
        : BasePipe(rows), m_dropped(dropped)
    {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        if (!context.isLive() || *context.pipe == before)
            return;
        auto &notes = context.stateAs<HeldNotes>(); // those that have passed
        // Channels that were open before and are dropped now need a release: if 0x0003 was dropped
        // and 0x0006 is now, that leaves 0x0004, channel 2 counted from 0.
        int passed = ~m_dropped(before);
        // A bypass leaves the set as it was, so the difference would be empty. When the bypass of
        // this kind ends, the channels with held notes count; when it begins, none do.
        if (param == bypassParam && before.kind() == kind::filterChannel)
            passed = context.pipe->isActive() ? notes.channels() : 0;
        else if (param == bypassParam) // A range filter releases all, also when bypass begins.
            passed = allChannels;
        const auto released = static_cast<ChannelSet>(m_dropped(*context.pipe) & passed);
        // The release goes out first; then the notes are forgotten, so that a later change does
        // not count them again.
        context.releaseChannels(released);
        notes.clearChannels(released);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (pipe.isActive() && midi_packet_has_channel(event) &&
            m_dropped(pipe) >> event.channel() & 1)
            return;
        // Bypassed events are tracked too: their notes may be cut off when the bypass ends.
        context.stateAs<HeldNotes>().track(event);
        context.send(event);
    }

private:
    const DroppedChannels m_dropped;
};

bool isListed(const pipe_t &pipe, int number)
{
    const int length = std::min<int>(listLength.read(pipe), listCapacity);
    for (int i = 0; i < length; ++i) {
        // A single number is a range that ends where it starts. With the bytes 0x24, 0xBC, 0x48
        // and a length of 3, 36 is listed, and so are 60 to 72.
        const int low = pipe[i] & 0x7F;
        // The last byte has no successor, so its top bit is ignored.
        if (pipe[i] != low && i < listCapacity - 1)
            ++i;
        // A range whose end lies beyond the length lists nothing, not even its start.
        if (i < length && number >= low && number <= (pipe[i] & 0x7F))
            return true;
    }
    return false;
}

bool dropsNumber(const pipe_t &pipe, int number)
{
    // With the switch off, the list names what may pass. An empty list then drops every number;
    // with the switch on it drops none.
    return isListed(pipe, number) == (dropsList.read(pipe) != 0);
}

class FilterRangeCC final : public BasePipe
{
public:
    constexpr FilterRangeCC() : BasePipe(listParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive() || event.codeIndex() != code_index::controlChange ||
            !dropsNumber(*context.pipe, event.data1()))
            context.send(event);
    }
};

class FilterRangeNotes final : public BasePipe
{
public:
    constexpr FilterRangeNotes() : BasePipe(listParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        // While a new list comes in, byte by byte, its length is 0.
        const bool isComplete =
            param < range_filter_param::ranges || listLength.read(*context.pipe) != 0;
        if (context.isLive() && isComplete && *context.pipe != before)
            endDroppedNotes(context);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        auto &passed = context.stateAs<HeldNotes>();
        passed.track(event);
        const bool isNote = event.isNoteOn() || event.isNoteOff();
        if (!context.pipe->isActive() || !isNote || !dropsNumber(*context.pipe, event.data1()))
            context.send(event);
        else
            passed.set(event.data1(), event.channel(), false);
    }

private:
    static void endDroppedNotes(const PipeContext &context)
    {
        auto &passed = context.stateAs<HeldNotes>();
        for (const auto &[note, channel] : passed) {
            if (!dropsNumber(*context.pipe, note))
                continue;
            // Sent on directly, because process would drop it: the new settings are already in the
            // pipe.
            context.send(midi_event_t::noteOff(channel, note));
            passed.set(note, channel, false);
        }
    }
};

} // namespace

const IPipe &filterType() { return instance<FilterTypePipe>; }

const IPipe &filterChannel()
{
    static constexpr FilterChannelPipe pipe(channelParams, [](const pipe_t &pipe) {
        return static_cast<ChannelSet>(droppedChannels.read(pipe));
    });
    return pipe;
}

const IPipe &filterRangeNotes() { return instance<FilterRangeNotes>; }
const IPipe &filterRangeCC() { return instance<FilterRangeCC>; }

const IPipe &filterRangeChannels()
{
    static constexpr FilterChannelPipe pipe(setParams, [](const pipe_t &pipe) {
        // If the sense is reversed, a set of 0x0003 drops channels 2 to 15, counted from 0.
        const std::uint32_t set = channelSet.read(pipe);
        return static_cast<ChannelSet>(dropsSet.read(pipe) ? set : ~set);
    });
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
    // 0x80 sets the switch to drop what is listed, with a length of 0, so a new pipe drops
    // nothing. With 0 there it would drop all notes.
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
