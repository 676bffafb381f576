/*
 * Moves note numbers, channels or controller numbers from one range to another and drops what lies
 * outside the input range. The four bounds are the first bytes of the record, and RangeMap reads
 * them with a mask that fits the kind. Notes and controllers share sendMapped(), while the channel
 * pipe replaces the channel itself and tracks what it sends. movesNotes() and dropsNote() tell the
 * base classes what a record does to notes.
 */
#include "engine/kinds/remap_pipes.h"

#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/kinds/note_moving_pipe.h"
#include "engine/kinds/range_map.h"

namespace midilib::kinds {
namespace {

// Lowest and highest in, lowest and highest out, a byte each.
// clang-format off
constexpr ParamRow noteParams[]    = {{remap_param::inLow, {0, 0, 8}, sevenBits, same,         4, sevenBits}};
constexpr ParamRow channelParams[] = {{remap_param::inLow, {0, 0, 8}, fourBits,  choiceOf<16>, 4, fourBits }};
constexpr ParamRow ccParams[]      = {{remap_param::inLow, {0, 0, 8}, sevenBits, same,         4           }};
// clang-format on

RangeMap sevenBitMap(const pipe_t &pipe) { return RangeMap(pipe, 0x7F); }
RangeMap channelMap(const pipe_t &pipe) { return RangeMap(pipe, 0x0F); }

// What lies outside the input range is dropped, not moved.
bool movesAny(const RangeMap &map) { return map.inLow != map.outLow || map.inHigh != map.outHigh; }

void sendMapped(const PipeContext &context, const midi_event_t &event)
{
    const RangeMap map = sevenBitMap(*context.pipe);
    // Asked before mapping, because the map would go on past its ends. With 0 to 127 in and 60 to
    // 72 out, 64 becomes 60 + 12 * 64 / 127, rounded to 66.
    if (map.contains(event.data1()))
        context.send(event.withData1(map(event.data1())));
}

class NoteRemapPipe final : public NoteMovingPipe
{
public:
    constexpr NoteRemapPipe() : NoteMovingPipe(noteParams) {}

private:
    // A record with equal ranges moves nothing, yet it drops notes if the ranges are narrower than
    // 0 to 127; dropsNote() answers for that.
    bool movesNotes(const pipe_t &pipe) const override { return movesAny(sevenBitMap(pipe)); }
    bool dropsNote(const pipe_t &pipe, int note, int) const override
    {
        return !sevenBitMap(pipe).contains(note);
    }

    void processNote(const PipeContext &context, const midi_event_t &event) const override
    {
        sendMapped(context, event);
    }
};

class ChannelRemapPipe final : public NoteReleasingPipe
{
public:
    constexpr ChannelRemapPipe() : NoteReleasingPipe(channelParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        midi_event_t moved = event;
        if (context.pipe->isActive() && midi_packet_has_channel(event)) {
            const RangeMap map = channelMap(*context.pipe);
            if (!map.contains(event.channel()))
                return;
            moved = event.withChannel(map(event.channel()));
        }
        // Tracked after the move, so the held notes are those that were sent, under their new
        // channels. Dropped events do not get here.
        context.stateAs<HeldNotes>().track(moved);
        context.send(moved);
    }

private:
    bool movesNotes(const pipe_t &pipe) const override { return movesAny(channelMap(pipe)); }
    bool dropsNote(const pipe_t &pipe, int, int channel) const override
    {
        return !channelMap(pipe).contains(channel);
    }
};

class CCRemapPipe final : public BasePipe
{
public:
    constexpr CCRemapPipe() : BasePipe(ccParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        // The first data byte of a control change is the controller's number, so its value stays
        // as it is.
        if (context.pipe->isActive() && event.codeIndex() == code_index::controlChange)
            sendMapped(context, event);
        else
            context.send(event);
    }
};

} // namespace

const IPipe &noteRemap() { return instance<NoteRemapPipe>; }
const IPipe &channelRemap() { return instance<ChannelRemapPipe>; }
const IPipe &ccRemap() { return instance<CCRemapPipe>; }

} // namespace midilib::kinds

namespace {

pipe_t makeRemapPipe(int kind, const std::array<std::uint8_t, 4> &bounds)
{
    pipe_t pipe = make_pipe(kind, {});
    ParamIndex param = remap_param::inLow;
    // Relies on the four parameters being numbered in the order of the bounds, from inLow on.
    for (const std::uint8_t bound : bounds)
        pipe_set_param(pipe, param++, bound);
    return pipe;
}

} // namespace

pipe_t make_note_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                            std::uint8_t outHigh)
{
    return makeRemapPipe(kind::noteRemap, {inLow, inHigh, outLow, outHigh});
}

pipe_t make_channel_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                               std::uint8_t outHigh)
{
    // Bounds may run backwards: 0 to 15 in and 15 to 0 out turn channel 2 into 13.
    return makeRemapPipe(kind::channelRemap, {inLow, inHigh, outLow, outHigh});
}

pipe_t make_cc_remap_pipe(std::uint8_t inLow, std::uint8_t inHigh, std::uint8_t outLow,
                          std::uint8_t outHigh)
{
    // Bounds of 1, 1, 74 and 74 turn controller 1 into 74 and drop the other controllers.
    return makeRemapPipe(kind::ccRemap, {inLow, inHigh, outLow, outHigh});
}
