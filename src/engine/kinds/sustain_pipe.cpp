/*
 * Tracks the notes that sound and holds back their Note Offs while the pedal is down. process()
 * keeps the list in the context's state up to date even when the pedal is up or the pipe is
 * bypassed, so a pedal that goes down finds the notes already sounding. setParam() handles the
 * moments when the pedal or the bypass changes: it captures notes for the sostenuto modes, or
 * sends the Note Offs that were kept back.
 */
#include "engine/kinds/sustain_pipe.h"

#include "engine/bounded_list.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {

namespace {

constexpr Field pedal{0, 0, 8}, sustainMode{1, 0, 8};

// clang-format off
constexpr ParamRow sustainParams[] = {
    {.param = sustain_param::pedalOn, .field = pedal,       .mapping = upperHalf,   .load = onOff, .highest = 1},
    {.param = sustain_param::mode,    .field = sustainMode, .mapping = choiceOf<4>, .highest = 3},
};
// clang-format on

// Sostenuto holds only what sounds when the pedal goes down; Semi Sostenuto lets go of a key that
// is pressed again.
enum Mode { All, Chord, SemiSostenuto, Sostenuto };

// A note that sounds, by its key or by the pedal alone.
struct SustainedNote {
    // Counts the Note Ons that still wait for a Note Off; at 0 only the pedal keeps the note in
    // the list.
    std::uint8_t channel : 4, presses : 4;
    std::uint8_t note : 7, isCaptured : 1; // by a sostenuto

    bool isPressed() const { return presses != 0; }
};
using SustainedNotes = BoundedList<SustainedNote, 137>;

// Keeps Note Offs back while the pedal is down.
class SustainPipe final : public BasePipe
{
public:
    constexpr SustainPipe() : BasePipe(sustainParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        // Copied before the base class writes the new value, as the steps below compare the two
        // records.
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        // A pedal-down that leaves the record as it was ends here, so it doesn't capture notes
        // that began after the first one.
        if (!context.isLive() || *context.pipe == before)
            return;
        // Covers both a pedal that goes up and a bypass that is switched on. Keys still pressed
        // keep their notes.
        if (isHolding(before) && !isHolding(*context.pipe))
            endReleasedNotes(context);
        // Also applies when a sostenuto mode is chosen with the pedal already down. Ending a
        // bypass captures nothing new.
        if (param != bypassParam && pedal.read(*context.pipe) && hasSostenuto(*context.pipe)) {
            for (SustainedNote &note : context.stateAs<SustainedNotes>())
                note.isCaptured = true;
        }
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (event.isNoteOn())
            return startNote(context, event);
        if (event.isNoteOff() && keepsBack(context, event))
            return;
        // The event itself still goes out below; only the list is corrected first.
        if (const ChannelSet silenced = midi_packet_get_silenced_channels(event))
            releaseKeys(context, silenced);
        context.send(event);
    }

private:
    static bool isHolding(const pipe_t &pipe) { return pipe.isActive() && pedal.read(pipe); }
    // Relies on the order of Mode, where both sostenuto modes come last.
    static bool hasSostenuto(const pipe_t &pipe) { return sustainMode.read(pipe) >= SemiSostenuto; }
    static bool isHeld(const pipe_t &pipe, const SustainedNote &note)
    {
        return note.isPressed() || (isHolding(pipe) && (note.isCaptured || !hasSostenuto(pipe)));
    }

    static SustainedNote *find(SustainedNotes &notes, const midi_event_t &event)
    {
        // Gives end(), not null, when the note isn't in the list.
        return std::ranges::find_if(notes, [&](const SustainedNote &note) {
            return note.channel == event.channel() && note.note == (event.data1() & 0x7F);
        });
    }

    static void startNote(const PipeContext &context, const midi_event_t &event)
    {
        auto &notes = context.stateAs<SustainedNotes>();
        const std::uint32_t mode = sustainMode.read(*context.pipe);
        // With no key down, the new note starts another chord, so what the pedal held of the last
        // one ends. If two notes were released under the pedal, a third key silences both.
        if (mode == Chord && std::ranges::none_of(notes, &SustainedNote::isPressed))
            endReleasedNotes(context);

        SustainedNote *const sounding = find(notes, event);
        if (sounding != notes.end()) {
            // Stops at 15, since four bits would wrap to 0 and make a pressed key look released.
            sounding->presses += sounding->presses < 15;
            sounding->isCaptured &= mode != SemiSostenuto;
            // The old sound ends before the note starts again, so the receiver doesn't get two
            // Note Ons in a row.
            context.send(midi_event_t::noteOff(event.channel(), event.data1()));
        } else if (!notes.append({static_cast<std::uint8_t>(event.channel()), 1,
                                  static_cast<std::uint8_t>(event.data1() & 0x7F), false})) {
            // A note that the list can't take isn't sent either, as its Note Off could not be kept
            // back.
            return;
        }
        context.send(event);
    }

    // Lets go of a key. Does its note sound on?
    static bool keepsBack(const PipeContext &context, const midi_event_t &event)
    {
        auto &notes = context.stateAs<SustainedNotes>();
        SustainedNote *const note = find(notes, event);
        if (note == notes.end())
            return false;
        note->presses -= note->isPressed();
        // A key pressed twice is still held after one Note Off. With the pedal holding, that Note
        // Off is kept back; without it, it passes, though the entry stays for the second one.
        if (isHeld(*context.pipe, *note))
            return isHolding(*context.pipe);
        notes.remove(note);
        return false;
    }

    // The Note Offs of the channels may never come.
    static void releaseKeys(const PipeContext &context, ChannelSet channels)
    {
        auto &notes = context.stateAs<SustainedNotes>();
        for (SustainedNote &note : notes) {
            if (channels >> note.channel & 1)
                note.presses = 0;
        }
        // Notes that the pedal holds stay, with no presses, until endReleasedNotes() ends them.
        notes.removeIf([&](const SustainedNote &note) { return !isHeld(*context.pipe, note); });
    }

    static void endReleasedNotes(const PipeContext &context)
    {
        auto &notes = context.stateAs<SustainedNotes>();
        // Sends first and removes afterwards, so the list doesn't change under the loop.
        for (const SustainedNote &note : notes) {
            if (!note.isPressed())
                context.send(midi_event_t::noteOff(note.channel, note.note));
        }
        notes.removeIf([](const SustainedNote &note) { return !note.isPressed(); });
    }
};

} // namespace

const IPipe &sustain() { return instance<SustainPipe>; }

} // namespace midilib::kinds

pipe_t make_sustain_pipe() { return make_pipe(kind::sustain, {}); }
