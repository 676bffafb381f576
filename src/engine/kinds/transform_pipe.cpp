/*
 * Turns events that match a type, a channel and two data ranges into messages of another type, and
 * sends the result instead of the original, beside it, or not at all. process() asks matches()
 * first, and that check also keeps damaged type numbers away from the messageTypes table, which
 * transformed() indexes without a test of its own. transformed() builds the new message step by
 * step, with valueOf() picking each data byte and the channel from the pipe's arguments or the
 * incoming event. The pipe's record is only read here, and nothing is remembered between events.
 */
#include "engine/kinds/transform_pipe.h"

#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

// By input and output type.
constexpr struct {
    // A type number is the row here, so the order must agree with MessageType and with stored
    // records.
    int codeIndex, status;
} messageTypes[] = {
    {code_index::noteOn,          0x90},
    {code_index::noteOff,         0x80},
    {code_index::noteOn,          0x90}, // Note On & Off
    {code_index::controlChange,   0xB0},
    {code_index::programChange,   0xC0},
    {code_index::polyPressure,    0xA0},
    {code_index::channelPressure, 0xD0},
    {code_index::pitchBend,       0xE0},
    {code_index::singleByte,      0xFA}, // Start
    {code_index::singleByte,      0xFB}, // Continue
    {code_index::singleByte,      0xFC}, // Stop
    {3,                           0xF2}, // Song Position Pointer
    {2,                           0xF3}, // Song Select
    {5,                           0xF6}, // Tune Request
    {code_index::singleByte,      0xF8}, // Clock
    {code_index::singleByte,      0xFE}, // Active Sense
    {code_index::singleByte,      0xFF}, // Reset
};
// Names only the rows that the code tests for. Types up to PitchBend are channel messages, and the
// later ones are system messages.
enum MessageType { NoteOff = 1, NoteOnAndOff, PitchBend = 7, Start, Stop = 10 };
constexpr std::uint32_t lastMessageType = std::size(messageTypes) - 1;

// The fields have three bits, so a record can also hold 6 or 7, which valueOf() reads as 0.
enum Source { Arg1, Arg2, ChannelArg, InputData1, InputData2, IncomingChannel };
// Before and after say where the new message goes relative to the original. Drop sends neither.
enum Mode { Replace, InsertBefore, InsertAfter, Drop };

// Fields of five 16-bit words.
constexpr Field inputType{0, 11, 5}, outputType{0, 6, 5};
constexpr Field data1Source{0, 3, 3}, data2Source{0, 0, 3}, channelSource{8, 5, 3};
constexpr Field arg1{2, 9, 7}, arg2{2, 2, 7}, channelArg{8, 12, 4};
constexpr Field mode{2, 0, 2}, prioritizesRealtime{6, 0, 1};
constexpr Field inputChannel{8, 8, 4}, anyInputChannel{6, 1, 1};

struct DataRange {
    Field low, high, isOutside;

    bool admits(const pipe_t &pipe, std::uint32_t data) const
    {
        // The bounds may be stored in either order. The braces matter: this form of minmax returns
        // copies, while the one with two arguments would return references to temporaries that are
        // gone by the next line.
        const auto [least, most] = std::minmax({low.read(pipe), high.read(pipe)});
        // With bounds 100 and 20, a value of 60 lies within, so it is admitted when isOutside is 0
        // and refused when it is 1. The bounds themselves count as inside.
        return (data < least || data > most) == (isOutside.read(pipe) != 0);
    }
};
constexpr DataRange data1Range{
    {4, 9, 7},
    {4, 2, 7},
    {4, 1, 1}
};
// The flag lies in the word of the first range, because the low bits of this word hold
// prioritizesRealtime and anyInputChannel.
constexpr DataRange data2Range{
    {6, 9, 7},
    {6, 2, 7},
    {4, 0, 1}
};

constexpr Rule typeOf = fraction<2, 15>;

// clang-format off
constexpr ParamRow transformParams[] = {
    {transform_param::mode,               mode,                 same,                       choiceOf<4>},
    {transform_param::inputType,          inputType,            zeroAbove<lastMessageType>, typeOf},
    {.param = transform_param::outputType, .field = outputType, .mapping = typeOf, .highest = lastMessageType},
    {transform_param::data1Source,        data1Source,          zeroAbove<IncomingChannel>, choiceOf<6>},
    {transform_param::data2Source,        data2Source,          zeroAbove<IncomingChannel>, choiceOf<6>},
    {transform_param::arg1,               arg1,                 same,                       same},
    {transform_param::arg2,               arg2,                 same,                       same},
    {transform_param::prioritizeRealtime, prioritizesRealtime,  onOff,                      upperHalf},
    {transform_param::inputChannel,       inputChannel,         same,                       choiceOf<16>},
    {transform_param::anyChannel,         anyInputChannel,      onOff,                      upperHalf},
    {transform_param::channelArg,         channelArg,           same,                       choiceOf<16>},
    {transform_param::channelSource,      channelSource,        zeroAbove<IncomingChannel>, choiceOf<6>},
    {transform_param::data1Low,           data1Range.low,       same,                       same},
    {transform_param::data1High,          data1Range.high,      same,                       same},
    {transform_param::data2Low,           data2Range.low,       same,                       same},
    {transform_param::data2High,          data2Range.high,      same,                       same},
    {transform_param::data1Match,         data1Range.isOutside, onOff,                      upperHalf},
    {transform_param::data2Match,         data2Range.isOutside, onOff,                      upperHalf},
};
// clang-format on

bool isOfType(const midi_event_t &event, std::uint32_t type)
{
    if (type == NoteOff)
        return event.isNoteOff();
    // Must come before the table lookup, as the row for this type holds the code index of Note On
    // and would miss the Note Offs.
    if (type == NoteOnAndOff)
        return event.isNoteOn() || event.isNoteOff();
    // A channel message carries its channel in the status, so its code index is compared.
    // Single-byte messages share one code index, and only the status tells them apart.
    return type <= PitchBend ? event.codeIndex() == messageTypes[type].codeIndex
                             : event.status() == messageTypes[type].status;
}

bool matches(const pipe_t &pipe, const midi_event_t &event)
{
    const std::uint32_t type = inputType.read(pipe);
    // Five bits can hold types up to 31, but the table ends at 16. Checking both types before
    // isOfType() runs keeps each later lookup in bounds, and an event for such a record passes
    // unchanged.
    if (std::max(type, outputType.read(pipe)) > lastMessageType || !isOfType(event, type))
        return false;
    // System messages have no channel, so the channel setting doesn't apply to them.
    if (type <= PitchBend && !anyInputChannel.read(pipe) &&
        event.channel() != static_cast<int>(inputChannel.read(pipe)))
        return false;
    const int size = midi_packet_get_size(event);
    // A range counts only for a byte that the event has: a Program Change is tested on its first
    // data byte alone, and a Start on neither.
    return (size < 2 || data1Range.admits(pipe, event.data1())) &&
           (size < 3 || data2Range.admits(pipe, event.data2()));
}

// In seven bits, the upper four of which make a channel. The substitute serves for data that the
// event does not have.
int valueOf(const pipe_t &pipe, std::uint32_t source, Source substitute, const midi_event_t &event)
{
    const int size = midi_packet_get_size(event);
    // For instance, a Program Change made into a controller has no second data byte to copy, so
    // the caller's substitute, Arg2, fills it.
    if ((source == InputData1 && size < 2) || (source == InputData2 && size < 3))
        source = substitute;
    switch (source) {
    case Arg1:
        return static_cast<int>(arg1.read(pipe));
    case Arg2:
        return static_cast<int>(arg2.read(pipe));
    case ChannelArg:
        // Channels are scaled by 8 to span seven bits, and transformed() shifts them back: channel
        // 9 becomes 72, and 72 >> 3 is 9. A data byte can serve as a channel the same way, 100
        // giving 12.
        return static_cast<int>(channelArg.read(pipe)) * 8;
    case InputData1:
        return event.data1();
    case InputData2:
        return event.data2();
    case IncomingChannel:
        return midi_packet_is_channel_message(event) ? event.channel() * 8 : 0;
    default:
        return 0;
    }
}

midi_event_t transformed(const pipe_t &pipe, const midi_event_t &event)
{
    const std::uint32_t type = outputType.read(pipe);
    midi_event_t made = event;
    // When both types are Note On & Off, the event keeps its own type, so a Note Off stays one.
    // From another input type, the table makes a Note On.
    if (type != NoteOnAndOff || inputType.read(pipe) != NoteOnAndOff)
        made = event.withType(messageTypes[type].codeIndex, messageTypes[type].status);
    if (type >= Start && type <= Stop)
        midi_packet_set_realtime_priority(made, prioritizesRealtime.read(pipe));
    // Judged by the new message, as a Start or a Clock has no data bytes to fill.
    if (midi_packet_get_size(made) < 2)
        return made;
    // Values come from the incoming event and not from made, so a new first byte can't leak into
    // the second, and the two can be swapped.
    made = made.withData1(valueOf(pipe, data1Source.read(pipe), Arg1, event))
               .withData2(valueOf(pipe, data2Source.read(pipe), Arg2, event));
    // Writing a channel into a system message such as Song Select would change its status.
    if (!midi_packet_is_channel_message(made))
        return made;
    return made.withChannel(valueOf(pipe, channelSource.read(pipe), ChannelArg, event) >> 3);
}

class TransformPipe final : public BasePipe
{
public:
    constexpr TransformPipe() : BasePipe(transformParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (!pipe.isActive() || !matches(pipe, event))
            return context.send(event);
        const std::uint32_t place = mode.read(pipe);
        // At most one of the two tests for inserting holds, so the original goes out once at most,
        // on the side that the mode names.
        if (place == InsertAfter)
            context.send(event);
        if (place != Drop)
            context.send(transformed(pipe, event));
        if (place == InsertBefore)
            context.send(event);
    }
};

} // namespace

const IPipe &transform() { return instance<TransformPipe>; }

} // namespace midilib::kinds

bool transform_changes_notes(const pipe_t &pipe)
{
    using namespace midilib::kinds;
    // Notes are affected if the input takes them and the output is a note too, or the original is
    // not sent on. Inserting a controller beside a note leaves the notes as they were, so that
    // gives false. Bypass is not considered.
    const std::uint32_t place = mode.read(pipe);
    return inputType.read(pipe) <= NoteOnAndOff &&
           (outputType.read(pipe) <= NoteOnAndOff || place == Replace || place == Drop);
}

// After each Note On it sends a controller with the velocity.
pipe_t make_transform_pipe()
{
    // The record is written out in the layout of the fields above, so moving a field means
    // changing these bytes as well.
    return {
        {0xC4, 0x00, 0x02, 0x06, 0xFC, 0x01, 0xFF, 0x01, 0xA0, 0x00, kind::transform}
    };
}
