/*
 * Gives notes a set length, however long their keys are held. Depending on the trigger, a note
 * starts on the Note On, or on the Note Off with a velocity that falls with the time the key was
 * down. Both ways keep a TimedNote in the state, whose start endDueNotes compares with the current
 * time, on MIDI clocks when synced and on ticks otherwise. The Note Off of a known key is held
 * back, and another is sent when the length is over. Times have 16 bits and wrap around, so only
 * their differences mean something.
 */
#include "engine/kinds/note_length_pipe.h"

#include "engine/bounded_list.h"
#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

// The length is in MIDI clocks when synced, else in milliseconds like the decay.
constexpr Field length{0, 0, 16}, sync{3, 0, 1}, startsOnNoteOn{3, 1, 1}, gate{4, 0, 8},
    decay{6, 0, 16};

// clang-format off
constexpr ParamRow noteLengthParams[] = {
    {note_length_param::length,  length,         same,     squared<1, 4000>},
    {note_length_param::gate,    gate,           same,     upTo<255>},
    {note_length_param::trigger, startsOnNoteOn, inverted, upperHalf, 1, inverted}, // 0 Note On, 1 Note Off
    {note_length_param::sync,    sync,           onOff,    upperHalf},
    {note_length_param::decay,   decay,          same,     squared<1, 60000>},
};
// clang-format on

// A note that sounds, or whose key is down.
struct TimedNote {
    std::uint16_t start = 0;   // of the sound, else of the press, which is always in milliseconds
    std::uint8_t velocity = 0; // of the Note Off to come, else of the press
    // An entry stays while either is true: a silent one still waits for its Note Off, a sounding
    // one for its end.
    bool isKeyDown : 1 = false, isSounding : 1 = false;
    std::uint8_t channel : 4 = 0;
    std::uint8_t note = 0;

    bool isOf(const midi_event_t &event) const
    {
        return note == event.data1() && channel == event.channel();
    }
};

struct NoteLengthState {
    BoundedList<TimedNote, 44> notes;
    std::uint16_t clocks, lastClock; // the count of MIDI clocks, and the time of the last
};

class NoteLengthPipe final : public BasePipe
{
public:
    constexpr NoteLengthPipe() : BasePipe(noteLengthParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        if (*context.pipe == before)
            return;
        // The old number would be in the wrong unit. 24 MIDI clocks are a quarter note, while 250
        // is in milliseconds.
        if (param == note_length_param::sync)
            length.write(*context.pipe, value ? 24 : 250);
        // A new length or gate releases nothing, because endDueNotes reads both anew at each check
        // and so applies them to sounding notes.
        const bool endsNotes = param == note_length_param::trigger ||
                               param == note_length_param::sync ||
                               (param == bypassParam && before.isActive());
        if (context.isLive() && endsNotes)
            endAllNotes(context);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        const bool playsAtOnce = startsOnNoteOn.read(pipe);
        if (!pipe.isActive())
            return context.send(event);
        if (event.isNoteOn())
            return playsAtOnce ? startNote(context, event) : pressKey(context, event);
        if (event.isNoteOff())
            return playsAtOnce ? keepNote(context, event) : releaseKey(context, event);
        if (midi_packet_get_released_channels(event)) // notes end by their length
            return;

        auto &state = context.stateAs<NoteLengthState>();
        // These notes are forgotten without Note Offs, since the message sent on below silences
        // them itself.
        if (const ChannelSet silenced = midi_packet_get_silenced_channels(event)) {
            state.notes.removeIf(
                [&](const TimedNote &note) { return silenced >> note.channel & 1; });
        } else if (midi_packet_get_filter_type(event) == filter_type::clock && sync.read(pipe)) {
            // Counting comes before the check, so a note due on this clock ends before the clock
            // is sent on.
            ++state.clocks;
            state.lastClock = context.host->nowMillis();
            endDueNotes(context);
        }
        context.send(event);
    }

    void tick(const PipeContext &context, std::uint8_t) const override
    {
        // When synced, the clocks end the notes, and the rest only watches for the clocks to stop.
        if (!sync.read(*context.pipe))
            return endDueNotes(context);
        constexpr int longestPause = 999;
        auto &lastClock = context.stateAs<NoteLengthState>().lastClock;
        const std::uint16_t now = context.host->nowMillis();
        // The cast keeps the difference right across the wrap: from 65000 to 500 it is 1036
        // milliseconds, so the notes end, as no clock counts their length any more.
        if (static_cast<std::uint16_t>(now - lastClock) > longestPause) {
            // Starts the wait again, or each further tick would release all channels.
            lastClock = now;
            endAllNotes(context);
        }
    }

private:
    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        return param == note_length_param::length && sync.read(pipe)
                   ? divisionOf<timeDivisionTicks>(control)
                   : BasePipe::mappedValue(pipe, param, control);
    }

    static std::uint16_t now(const PipeContext &context)
    {
        return sync.read(*context.pipe) ? context.stateAs<NoteLengthState>().clocks
                                        : context.host->nowMillis();
    }

    // Ends an earlier sound of the same key first, so that its Note Off cannot cut the new note
    // short.
    static void startNote(const PipeContext &context, const midi_event_t &event)
    {
        endNote(context, event);
        add(context, event, {.start = now(context), .isKeyDown = true, .isSounding = true});
        context.send(event);
    }

    // Holds the Note Off back and keeps its velocity for the one that endDueNotes sends. If the
    // sound is over already, nothing is left to wait for and the entry goes.
    static void keepNote(const PipeContext &context, const midi_event_t &event)
    {
        auto &notes = context.stateAs<NoteLengthState>().notes;
        const auto note =
            std::ranges::find_if(notes, [&](const TimedNote &note) { return note.isOf(event); });
        // Such a key may have been forgotten, when add made room or endAllNotes cleared the list.
        if (note == notes.end())
            return context.send(event);
        note->velocity = event.data2();
        note->isKeyDown = false;
        if (!note->isSounding)
            notes.remove(note);
    }

    // A note of the key that still sounds counts its length anew from the press. When it counts in
    // clocks it cannot, because a press is timed in milliseconds: the key gets an entry of its own.
    static void pressKey(const PipeContext &context, const midi_event_t &event)
    {
        auto &notes = context.stateAs<NoteLengthState>().notes;
        const auto known = std::ranges::find_if(notes, [&](const TimedNote &note) {
            return note.isOf(event) && (note.isKeyDown || !sync.read(*context.pipe));
        });
        // The reference points into the list, so nothing may be added or removed while it is in
        // use.
        TimedNote &key = known != notes.end() ? *known : add(context, event, {});
        key.start = context.host->nowMillis();
        key.velocity = event.data2();
        key.isKeyDown = true;
    }

    // The longer the key was down, the softer the note.
    static void releaseKey(const PipeContext &context, const midi_event_t &event)
    {
        auto &notes = context.stateAs<NoteLengthState>().notes;
        const auto key = std::ranges::find_if(
            notes, [&](const TimedNote &note) { return note.isOf(event) && note.isKeyDown; });
        if (key == notes.end())
            return context.send(event);
        const std::uint32_t silentAfter = decay.read(*context.pipe);
        const std::uint16_t held = context.host->nowMillis() - key->start;
        // With a decay of 60000, a key held for 15000 and a press of velocity 100, this is 45000 *
        // 100 / 60000 = 75. A decay of 0 takes the other branch, so nothing is divided by zero.
        const std::uint32_t velocity =
            held < silentAfter ? (silentAfter - held) * key->velocity / silentAfter : 0;

        // This removes the entry that key points to, so the velocity has to be worked out before.
        // It also ends a note of the key that still sounds.
        endNote(context, event);
        // A Note On with velocity 0 would count as a Note Off.
        if (velocity == 0)
            return;
        add(context, event, {.start = now(context), .velocity = event.data2(), .isSounding = true});
        context.send(midi_event_t::noteOn(event.channel(), event.data1(), velocity));
    }

    // Takes key and channel from the event, whatever the given note holds. When all 44 places are
    // taken, the oldest entry makes room, and its sound ends early rather than hanging.
    static TimedNote &add(const PipeContext &context, const midi_event_t &event, TimedNote note)
    {
        note.note = event.data1();
        note.channel = event.channel() & 0x0F;
        auto &notes = context.stateAs<NoteLengthState>().notes;
        if (notes.isFull())
            silence(context, notes.takeFirst(), 0);
        notes.append(note);
        return notes[notes.size() - 1];
    }

    // Leaves isSounding as it is: the caller must clear it or remove the entry, or the Note Off
    // would be sent again.
    static void silence(const PipeContext &context, const TimedNote &note, int velocity)
    {
        if (note.isSounding)
            context.send(midi_event_t::noteOff(note.channel, note.note, velocity));
    }

    // While the key is down no Note Off velocity is known yet, so 0 is sent instead.
    static void endNote(const PipeContext &context, const midi_event_t &event)
    {
        context.stateAs<NoteLengthState>().notes.removeIf([&](const TimedNote &note) {
            if (note.isOf(event))
                silence(context, note, note.isKeyDown ? 0 : note.velocity);
            return note.isOf(event);
        });
    }

    static void endDueNotes(const PipeContext &context)
    {
        // 0xF000 is 61440, which leaves 4096 units to notice the end before a 16-bit difference
        // starts again at 0.
        constexpr std::uint32_t longest = 0xF000; // the time of a note wraps around soon after
        const pipe_t &pipe = *context.pipe;
        // A gate of 128 gives about the full length: 2 * 128 * 24 / 255 = 24 clocks. 255 doubles
        // it, and 0 ends the note at the next check.
        const std::uint32_t sounding =
            std::min(2 * gate.read(pipe) * length.read(pipe) / 255, longest);
        auto &notes = context.stateAs<NoteLengthState>().notes;
        for (TimedNote &note : notes) {
            // When synced, the start of a pressed key is in milliseconds and is compared with
            // clocks here. That has no effect, as the entry does not sound yet and stays while the
            // key is down.
            if (static_cast<std::uint16_t>(now(context) - note.start) < sounding)
                continue;
            silence(context, note, note.velocity);
            note.isSounding = false;
        }
        // Keys still down stay in the list, so that keepNote or releaseKey finds them at their
        // Note Off.
        notes.removeIf([](const TimedNote &note) { return !note.isKeyDown && !note.isSounding; });
    }

    // Keys that are down are forgotten too, so their Note Offs will be passed on.
    static void endAllNotes(const PipeContext &context)
    {
        context.releaseAllChannels();
        context.stateAs<NoteLengthState>().notes.clear();
    }
};

} // namespace

const IPipe &noteLength() { return instance<NoteLengthPipe>; }

} // namespace midilib::kinds

pipe_t make_note_length_pipe()
{
    // Synced and starting on the Note On (the two bits of 0x03), 24 clocks long at gate 128. The
    // decay is 0xEA60, lowest byte first, which is 60000 milliseconds.
    return {
        {24, 0, 0, 0x03, 128, 0, 0x60, 0xEA, 0, 0, kind::noteLength}
    };
}
