/*
 * Spreads incoming notes over a set of channels and remembers where each went, so that Note Offs
 * and polyphonic pressure can follow. startNote looks for a channel that no voice uses, and
 * chooseChannel picks among these by the algorithm. Notes that get none take the surplus channel
 * or the place of the oldest voice. The sorting algorithms send nothing at first: the notes wait
 * in the state until tick sees the grace period run out or the last channel is taken, and
 * playChord then sends them. Changes of settings and silencing messages end notes through
 * endVoices and endNotes.
 */
#include "engine/kinds/dispatcher_pipe.h"

#include "engine/bounded_list.h"
#include "engine/channel_set.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {

namespace {

// firstChannel is the lowest bit of channels; its table row covers 16 parameters, one for each
// channel.
constexpr Field channels{0, 0, 16}, firstChannel{0, 0, 1}, algorithm{3, 0, 3};
constexpr Field surplusChannel{3, 3, 5, true}; // negative: take the channel of the oldest note
constexpr Field gracePeriod{4, 0, 16};         // in steps of 320 microseconds

// A grace period of 0 would count as already over, so a second note could never join a chord and a
// sorted chord would not be played by tick.
constexpr Rule atLeastOne = [](std::uint32_t value) {
    return std::clamp<std::uint32_t>(value, 1, 0xFFFF);
};
// A result of 0 wraps to all ones here, which the signed field reads back as -1, meaning no
// surplus channel.
constexpr Rule noneOrChannel = [](std::uint32_t control) { return fraction<2, 15>(control) - 1; };

// clang-format off
constexpr ParamRow dispatcherParams[] = {
    {dispatcher_param::firstChannel,   firstChannel,   onOff,      upperHalf, 16},
    {dispatcher_param::algorithm,      algorithm,      atMost<5>,  fraction<1, 22>},
    {dispatcher_param::surplusChannel, surplusChannel, same,       noneOrChannel},
    {dispatcher_param::gracePeriod,    gracePeriod,    atLeastOne, squared<4, 3125>},
};
// clang-format on

// From Chord on, the notes that follow each other within the grace period belong together. The last
// two algorithms wait for all of them and sort them.
enum Algorithm { RoundRobin, Random, PingPong, Chord, ChordAscending, ChordDescending };

struct Voice {
    std::uint8_t channelIn, note, velocity, channel;

    bool isOf(const midi_event_t &event) const
    {
        return channelIn == event.channel() && note == event.data1();
    }
    bool isMoved() const { return channel != channelIn; }
    midi_event_t noteOff() const { return midi_event_t::noteOff(channel, note); }
};
using Voices = BoundedList<Voice, 32>;

struct DispatcherState {
    Voices voices;  // each on a channel of its own, the oldest first
    Voices surplus; // notes without such a channel: they found none free, or began in bypass
    std::uint16_t graceLeft;
    std::uint8_t cursor;
    bool isDownward; // Ping Pong

    std::array<Voices *, 2> all() { return {&voices, &surplus}; }
};

ChannelSet channelsOf(const Voices &voices)
{
    int channels = 0;
    for (const Voice &voice : voices)
        channels |= 1 << voice.channel;
    return static_cast<ChannelSet>(channels);
}

// Ping Pong: the next free channel in the present direction, which turns where none is left.
int nextToAndFro(DispatcherState &state, ChannelSet free)
{
    // Bits from the cursor on, in the present direction: with a cursor of 3, these are channels 0
    // to 3 downward and 3 to 15 upward.
    const int ahead = free & (state.isDownward ? (2 << state.cursor) - 1 : 0xFFFF << state.cursor);
    const auto choice = static_cast<unsigned>(ahead != 0 ? ahead : free);
    // Picks the free channel nearest to the cursor. If none is ahead, the nearest lies on the
    // other side, so the end to search from is swapped. The set must not be empty, which startNote
    // ensures.
    const bool takesLowest = state.isDownward == (ahead == 0);
    const int channel = takesLowest ? std::countr_zero(choice) : std::bit_width(choice) - 1;

    const int further = state.isDownward ? free & ((1 << channel) - 1) : free >> (channel + 1);
    // Turns as soon as the last free channel in this direction is taken, so the ends don't repeat:
    // with channels 0 to 2 free each time, the order is 0, 1, 2, 1, 0, 1.
    if (further == 0)
        state.isDownward = !state.isDownward;
    state.cursor = (channel + (state.isDownward ? -1 : 1)) & 0x0F;
    return channel;
}

class DispatcherPipe final : public BasePipe
{
public:
    constexpr DispatcherPipe() : BasePipe(dispatcherParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        if (!context.isLive() || *context.pipe == before)
            return;
        // Notes that were passed in bypass keep their own channels, so nothing has to end when
        // bypass is switched off.
        if (param == bypassParam && before.isActive())
            endNotes(context);
        else if (param <= dispatcher_param::lastChannel && before.isActive())
            endVoices(context);
        else if (param == dispatcher_param::algorithm && algorithm.read(before) <= Chord)
            context.stateAs<DispatcherState>().graceLeft = 0; // its notes sound already
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive())
            return passInBypass(context, event);
        if (event.isNoteOn())
            return startNote(context, event);
        if (event.isNoteOff())
            return endNote(context, event);
        if (event.codeIndex() == code_index::polyPressure)
            return pressNote(context, event);

        auto &state = context.stateAs<DispatcherState>();
        // The Note Offs go out before the silencing message, which can't be relied on to reach the
        // channels that the notes were moved to.
        if (const ChannelSet silenced = midi_packet_get_silenced_channels(event)) {
            endNotes(context, silenced);
        } else if (midi_packet_get_filter_type(event) == filter_type::start) {
            state.cursor = 0;
            state.isDownward = false;
            state.graceLeft = 0;
        }
        context.send(event);
    }

    void tick(const PipeContext &context, std::uint8_t elapsed) const override
    {
        auto &left = context.stateAs<DispatcherState>().graceLeft;
        if (left == 0)
            return;
        left = static_cast<std::uint16_t>(std::max(left - elapsed, 0));
        // Up to Chord the notes sound from the start, and the end of the grace period just closes
        // the chord to further notes.
        if (left == 0 && algorithm.read(*context.pipe) > Chord)
            playChord(context);
    }

private:
    // When bypass ends under a held key, its Note Off must still go where its Note On went.
    static void passInBypass(const PipeContext &context, const midi_event_t &event)
    {
        Voices &passed = context.stateAs<DispatcherState>().surplus;
        // A repeated Note On replaces the earlier entry, so a held key is listed once.
        if (event.isNoteOn() || event.isNoteOff())
            passed.removeIf([&](const Voice &voice) { return voice.isOf(event); });
        if (event.isNoteOn())
            addVoice(passed, event, event.channel());
        context.send(event);
    }

    static int surplusChannelOf(const PipeContext &context) // negative: none
    {
        return static_cast<int>(surplusChannel.read(*context.pipe));
    }

    static void startNote(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<DispatcherState>();
        const auto free = static_cast<ChannelSet>(channels.read(pipe) & ~channelsOf(state.voices));
        const bool isOfChord = algorithm.read(pipe) >= Chord;
        // While voices of a chord are held after the grace period, further notes count as surplus
        // even if channels are free.
        const bool isTooLate = isOfChord && !state.voices.isEmpty() && state.graceLeft == 0;
        if (free == 0 || isTooLate)
            return startSurplusNote(context, event);

        const int channel = chooseChannel(context, free);
        addVoice(state.voices, event, channel);
        if (isOfChord)
            state.graceLeft = static_cast<std::uint16_t>(gracePeriod.read(pipe));
        if (algorithm.read(pipe) <= Chord)
            context.send(event.withChannel(channel));
        else if (free == 1 << channel)
            playChord(context);
    }

    static void startSurplusNote(const PipeContext &context, const midi_event_t &event)
    {
        auto &state = context.stateAs<DispatcherState>();
        // No voice and still no free channel means that the set of channels is empty, and the note
        // is dropped.
        if (state.voices.isEmpty()) // no channel is in use
            return;
        int channel = surplusChannelOf(context);
        Voices &voices = channel >= 0 ? state.surplus : state.voices;
        if (channel < 0) {
            // The oldest voice ends before the new note starts on its channel. The new one goes to
            // the end of the list, so it is the last to be replaced.
            const Voice oldest = voices.takeFirst();
            context.send(oldest.noteOff());
            channel = oldest.channel;
        }
        addVoice(voices, event, channel); // a note that finds no room ends on the surplus channel
        context.send(event.withChannel(channel));
    }

    static void addVoice(Voices &voices, const midi_event_t &event, int channel)
    {
        voices.append({static_cast<std::uint8_t>(event.channel()), event.data1(), event.data2(),
                       static_cast<std::uint8_t>(channel)});
    }

    static int chooseChannel(const PipeContext &context, ChannelSet free)
    {
        auto &state = context.stateAs<DispatcherState>();
        switch (algorithm.read(*context.pipe)) {
        case Random:
            return channel_set_pick(free, context.host->nextRandom());
        case PingPong:
            return nextToAndFro(state, free);
        default:
            return channel_set_next(free, state.cursor);
        }
    }

    static void playChord(const PipeContext &context)
    {
        auto &state = context.stateAs<DispatcherState>();
        state.graceLeft = 0;
        ChannelSet channels = channelsOf(state.voices);
        Voice *const first = state.voices.begin(), *const end = state.voices.end();
        // An insertion sort in place: each note is rotated to its position among the sorted ones
        // before it. Equal notes keep their order.
        for (Voice *next = first; next != end; ++next) {
            Voice *const higher = std::upper_bound(
                first, next, *next, [](const Voice &a, const Voice &b) { return a.note < b.note; });
            std::rotate(higher, next, next + 1);
        }
        if (algorithm.read(*context.pipe) == ChordDescending)
            std::reverse(first, end);
        for (Voice &voice : state.voices) {
            // Deals out the channels chosen earlier, the lowest first. Notes 67, 60 and 64 on
            // channels 0, 1 and 2 become 60, 64 and 67 when ascending. There is one channel for
            // each voice, so the set can't run out.
            voice.channel = static_cast<std::uint8_t>(std::countr_zero(channels));
            channels &= channels - 1;
            context.send(midi_event_t::noteOn(voice.channel, voice.note, voice.velocity));
        }
    }

    static void endNote(const PipeContext &context, const midi_event_t &event)
    {
        auto &state = context.stateAs<DispatcherState>();
        int ended = 0;
        for (Voices *const voices : state.all()) {
            // A note can be in both lists or several times in one, and every match gets its Note
            // Off with the release velocity of the key.
            for (const Voice &voice : *voices) {
                if (voice.isOf(event))
                    context.send(
                        midi_event_t::noteOff(voice.channel, event.data1(), event.data2()));
            }
            ended += voices->removeIf([&](const Voice &voice) { return voice.isOf(event); });
        }
        const int surplus = surplusChannelOf(context);
        // An unknown note may have found no room in the list, so its Note Off goes where surplus
        // notes are sent.
        if (ended == 0)
            context.send(
                surplus < 0 ? event : midi_event_t::noteOff(surplus, event.data1(), event.data2()));
        if (state.voices.isEmpty()) {
            state.graceLeft = 0;
            // The next chord starts from the first channel again.
            if (algorithm.read(*context.pipe) >= Chord)
                state.cursor = 0;
        }
    }

    static void pressNote(const PipeContext &context, const midi_event_t &event)
    {
        // Collecting the channels in a set first keeps a channel from getting the pressure twice.
        // Without a match or a surplus channel, the event is dropped.
        int channels = 0;
        for (const Voices *const voices : context.stateAs<DispatcherState>().all()) {
            for (const Voice &voice : *voices)
                channels |= voice.isOf(event) << voice.channel;
        }
        if (const int surplus = surplusChannelOf(context); channels == 0 && surplus >= 0)
            channels = 1 << surplus;
        for (int channel = 0; channel < 16; ++channel) {
            if (channels >> channel & 1)
                context.send(event.withChannel(channel));
        }
    }

    static void endVoices(const PipeContext &context)
    {
        auto &state = context.stateAs<DispatcherState>();
        for (const Voice &voice : state.voices)
            context.send(voice.noteOff());
        // Saved across the reset, which clears the voices, the cursor, the direction and the grace
        // period.
        const Voices surplus = state.surplus;
        state = {};
        state.surplus = surplus;
    }

    // Surplus notes on their own channel go on: whatever ends them there passes. But not those on a
    // silenced channel, since an instrument may ignore that.
    static void endNotes(const PipeContext &context, ChannelSet silenced = 0)
    {
        endVoices(context);
        Voices &surplus = context.stateAs<DispatcherState>().surplus;
        const auto isEnded = [silenced](const Voice &voice) {
            // A moved note sounds on a channel that a later message for its own channel wouldn't
            // reach.
            return voice.isMoved() || silenced >> voice.channel & 1;
        };
        for (const Voice &voice : surplus) {
            if (isEnded(voice))
                context.send(voice.noteOff());
        }
        surplus.removeIf(isEnded);
    }
};

} // namespace

const IPipe &dispatcher() { return instance<DispatcherPipe>; }

} // namespace midilib::kinds

pipe_t make_dispatcher_pipe()
{
    // All 16 channels take part. 0xF8 holds algorithm 0, Round Robin, in its low three bits and
    // -1, no surplus channel, in the upper five. The grace period of 156 steps is about 50 ms.
    return {
        {0xFF, 0xFF, 0, 0xF8, 156, 0, 0, 0, 0, 0, kind::dispatcher}
    };
}
