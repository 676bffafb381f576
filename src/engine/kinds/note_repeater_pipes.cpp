/*
 * Turns held keys into notes that repeat in time with the MIDI clock, either together or one by
 * one in a pattern. process() records the keys, holds back note events and passes clocks to
 * countClock(), which starts steps on the beat; a step delayed by swing waits for tick().
 * beginStep() ends the old step, calls the subclass's playStep() and sets the note length, which
 * clocks or ticks count down to endStep(). What changes between calls is in RepeaterState, so old
 * notes must end before playStep() overwrites the key and transposition they were started with.
 */
#include "engine/kinds/note_repeater_pipes.h"

#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/arpeggio.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

// The note length is in MIDI clocks when note ends are quantized, else in steps of 320
// microseconds.
constexpr Field timeDivision{0, 0, 16}, swing{3, 0, 8}, accent{4, 0, 8}, noteLength{6, 0, 15},
    quantizeNoteEnds{7, 7, 1};
// Counts are stored less 1, so that 16 fits in four bits. The octave range is signed and runs from
// -8 to 7.
constexpr Field stepsPerOctave{5, 0, 4}, type{8, 0, 6}, retriggerRepetitions{8, 6, 1},
    retriggerOctave{8, 7, 1}, repetitions{9, 0, 4}, octaveRange{9, 4, 4, true};

// Cuts to 16 bits before it clamps: 0x10000 becomes 0 and then 1, while 40000 becomes 32767, the
// most that the 15 bits of the field hold.
constexpr Rule length = [](std::uint32_t value) {
    return std::clamp<std::uint32_t>(value & 0xFFFF, 1, 0x7FFF);
};
// Parameter 8 stands for no further octave. Parameter 5 becomes 5 - 8 = -3, wrapped as unsigned,
// whose low four bits 1101 the signed field reads as -3; plusEight makes that 5 again.
constexpr Rule lessEight = [](std::uint32_t value) { return value - 8; };
constexpr Rule plusEight = [](std::uint32_t value) { return value + 8; };
// ArpeggiatorPipe::setParam() compares a new value with this 1, so setting 1 returns before it
// touches the record, while 0 clears the bit.
constexpr Rule alwaysOn = [](std::uint32_t) -> std::uint32_t { return 1; };
constexpr Rule sevenOctaves = [](std::uint32_t control) { return fraction<14, 127>(control) + 1; };

// The first five rows serve the Note Repeater too. Retrigger Repetitions has no effect, and can
// only be cleared.
// clang-format off
constexpr ParamRow arpeggiatorParams[] = {
    {repeater_param::timeDivision,         timeDivision,         same,      divisionOf<timeDivisionTicks>},
    {repeater_param::noteLength,           noteLength,           length,    squared<4, 12500>},
    {repeater_param::quantizeNoteEnds,     quantizeNoteEnds,     onOff,     upperHalf},
    {repeater_param::swing,                swing,                same,      upTo<255>},
    {repeater_param::accent,               accent,               same,      upTo<255>},
    {repeater_param::type,                 type,                 same,      choiceOf<14>, 1, same,      0, 13},
    {repeater_param::octaveRange,          octaveRange,          lessEight, sevenOctaves, 1, plusEight, 0, 15},
    {repeater_param::repetitions,          repetitions,          lessOne,   oneTo16,      1, plusOne,   1, 16},
    {repeater_param::retriggerOctave,      retriggerOctave,      onOff,     upperHalf},
    {repeater_param::retriggerRepetitions, retriggerRepetitions, onOff,     upperHalf,    1, alwaysOn},
    {repeater_param::stepsPerOctave,       stepsPerOctave,       lessOne,   oneTo16,      1, plusOne,   1, 16},
};
// clang-format on
constexpr std::span repeaterParams = std::span(arpeggiatorParams).first<5>();

struct RepeaterState {
    HeldNotes keys;
    std::uint32_t sinceOnBeat;   // in steps of 320 microseconds, like the next one
    std::uint32_t untilOffBeat;  // while one that swings is due
    std::uint16_t clocks;        // since the start, modulo 16 bars
    std::uint16_t untilNotesEnd; // in the unit of the note length, while some sound
    std::uint16_t lastClock;     // its time
    std::uint8_t velocity;
    bool isOffBeat; // true for every second step; of the step to come

    // Of the Arpeggiator alone
    Arpeggio way;
    Arpeggio::Key key;
    // Fits a signed byte even at the extremes: -8 octaves of 16 steps are -128.
    std::int8_t transposition; // of the last step
    std::uint8_t repetitionsLeft : 5, isNoteSounding : 1, isChordSounding : 1;
};

// Takes the keys that are down, and plays something of them with each step of the clock.
class SteppingPipe : public BasePipe
{
public:
    using BasePipe::BasePipe;

    // When the bypass goes on, the sounding notes end first and the pattern starts anew, since
    // process() in bypass no longer follows the clocks and key releases that would end them.
    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (context.isLive() && param == bypassParam && value != 0 && context.pipe->isActive()) {
            auto &state = context.stateAs<RepeaterState>();
            endNotes(context);
            state.untilNotesEnd = 0;
            reset(state);
        }
        BasePipe::setParam(context, param, value);
        // The two settings count in different units, so the old number would mean another length:
        // 12 clocks, read as time, would be under 4 ms. 312 * 320 microseconds are 99.84 ms.
        if (param == repeater_param::quantizeNoteEnds)
            noteLength.write(*context.pipe, value ? 12 : 312); // an eighth note, or 100 ms
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        auto &state = context.stateAs<RepeaterState>();
        const bool isActive = context.pipe->isActive();
        // Comes before keepPosition(), because the first clock after a start must still find the
        // count at 0 to begin a step. It also sees a released key before track() removes it.
        if (isActive)
            follow(context, event);
        keepPosition(context, event);
        state.keys.track(event);
        if (!isActive || !(event.isNoteOn() || event.isNoteOff()))
            context.send(event);
    }

    void tick(const PipeContext &context, std::uint8_t elapsed) const override
    {
        auto &state = context.stateAs<RepeaterState>();
        if (state.untilOffBeat > elapsed) {
            state.untilOffBeat -= elapsed;
        } else if (state.untilOffBeat > 0) {
            state.untilOffBeat = 0;
            beginStep(context, true);
        }
        if (!quantizeNoteEnds.read(*context.pipe))
            countDown(context, elapsed);
        state.sinceOnBeat += elapsed;
    }

protected:
    ~SteppingPipe() = default;

    virtual void playStep(const PipeContext &context, int velocity) const = 0;
    // Must bear a call when nothing sounds, as when the bypass goes on between steps.
    virtual void endNotes(const PipeContext &context) const = 0; // of the last step
    virtual void releaseKey(const PipeContext &context, const midi_event_t &event) const = 0;
    virtual void reset(RepeaterState &state) const { resetBeat(state); }

    void endStep(const PipeContext &context) const
    {
        auto &left = context.stateAs<RepeaterState>().untilNotesEnd;
        // The remaining length is also the sign that a step is still open, so a second call does
        // not end the notes again.
        if (left > 0)
            endNotes(context);
        left = 0;
    }

private:
    // A quantized note length is a number of clocks, so a controller picks it from the divisions;
    // otherwise the parameter's row decides.
    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        return param == repeater_param::noteLength && quantizeNoteEnds.read(pipe)
                   ? divisionOf<timeDivisionTicks>(control)
                   : BasePipe::mappedValue(pipe, param, control);
    }

    // At least 1, because the result is used as a divisor and a record may hold 0.
    static int division(const pipe_t &pipe)
    {
        return std::max(static_cast<int>(timeDivision.read(pipe)), 1);
    }

    static void resetBeat(RepeaterState &state)
    {
        state.sinceOnBeat = state.untilOffBeat = 0;
        state.isOffBeat = false;
    }

    void follow(const PipeContext &context, const midi_event_t &event) const
    {
        auto &state = context.stateAs<RepeaterState>();
        switch (midi_packet_get_filter_type(event)) {
        case filter_type::noteOn:
        case filter_type::polyAftertouch:
            // A pressure of 0 becomes 1, since a note-on with velocity 0 counts as a note-off in
            // MIDI.
            state.velocity = std::max<std::uint8_t>(event.data2(), 1);
            break;
        case filter_type::channelPressure:
            state.velocity = std::max<std::uint8_t>(event.data1(), 1);
            break;
        case filter_type::noteOff:
            return releaseKey(context, event);
        case filter_type::start:
            // Does not end the notes: their key, transposition and remaining length stay, so the
            // countdown still reaches them.
            return reset(state);
        case filter_type::songPosition:
            endStep(context);
            return resetBeat(state);
        case filter_type::clock:
            return countClock(context);
        }
    }

    // Also in bypass, so that the steps are on the beat when the bypass ends.
    static void keepPosition(const PipeContext &context, const midi_event_t &event)
    {
        auto &state = context.stateAs<RepeaterState>();
        const int type = midi_packet_get_filter_type(event);
        if (type == filter_type::start) {
            state.clocks = 0;
        } else if (type == filter_type::songPosition) {
            // A song position counts sixteenth notes of 6 clocks. Position 3 with a division of 12
            // gives 18 % 12 = 6, so the next step is due after 6 more clocks.
            state.clocks = 6 * event.data14() % division(*context.pipe);
        } else if (type == filter_type::clock) {
            state.clocks = (state.clocks + 1) % 1536;
            state.lastClock = context.host->nowTicks();
        }
    }

    void countClock(const PipeContext &context) const
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<RepeaterState>();
        if (state.clocks % division(pipe) == 0) {
            // An off-beat step is delayed by a share of the time measured since the on-beat, so
            // the swing follows the tempo. If that was 250 ms, or 781 steps of 320 microseconds, a
            // swing of 64 gives 64 * 781 / 320 = 156, about 50 ms. The highest share, 255 / 320,
            // is less than a whole step.
            if (state.isOffBeat)
                state.untilOffBeat = swing.read(pipe) * state.sinceOnBeat / 320;
            else
                state.sinceOnBeat = 0;
            if (!state.isOffBeat || state.untilOffBeat == 0)
                beginStep(context, state.isOffBeat);
            state.isOffBeat = !state.isOffBeat;
        }
        if (quantizeNoteEnds.read(pipe))
            countDown(context, 1);
    }

    void beginStep(const PipeContext &context, bool isAccented) const
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<RepeaterState>();
        std::uint32_t velocity = state.velocity;
        // An accent of 128 leaves the velocity as it is: 2 * 100 * 128 / 255 = 100. A setting of
        // 255 doubles it, up to 127, and 0 silences the step.
        if (isAccented)
            velocity = std::min(2 * velocity * accent.read(pipe) / 255, 127u);
        endStep(context);
        playStep(context, velocity);
        // At least 1, since 0 would tell endStep() that there is nothing to end.
        state.untilNotesEnd = std::max(noteLength.read(pipe), 1u);
    }

    void countDown(const PipeContext &context, int elapsed) const
    {
        auto &left = context.stateAs<RepeaterState>().untilNotesEnd;
        if (left > elapsed)
            left -= elapsed;
        else
            endStep(context);
    }
};

// Plays all keys that are down again.
class NoteRepeaterPipe final : public SteppingPipe
{
public:
    constexpr NoteRepeaterPipe() : SteppingPipe(repeaterParams) {}

private:
    void playStep(const PipeContext &context, int velocity) const override
    {
        // An accent of 0 leads here. A note-on with velocity 0 would act as a note-off.
        if (velocity == 0)
            return;
        for (const auto &[note, channel] : context.stateAs<RepeaterState>().keys)
            context.send(midi_event_t::noteOn(channel, note, velocity));
    }
    void endNotes(const PipeContext &context) const override { context.releaseAllChannels(); }
    void releaseKey(const PipeContext &context, const midi_event_t &event) const override
    {
        context.send(event);
    }
};

// Plays the keys that are down one after another, in the order of a pattern.
class ArpeggiatorPipe final : public SteppingPipe
{
public:
    constexpr ArpeggiatorPipe() : SteppingPipe(arpeggiatorParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (value == getParam(context, param))
            return;
        const pipe_t before = *context.pipe;
        SteppingPipe::setParam(context, param, value);
        if (!context.isLive() || *context.pipe == before)
            return;

        auto &way = context.stateAs<RepeaterState>().way;
        // The range runs up or down from 0: 3 allows octaves 0 to 3, and -2 allows -2 to 0. An
        // octave outside a new range moves to its nearer end, so 3 becomes 1 when the range
        // shrinks to 1.
        const auto [lowest, highest] = std::minmax({lastOctave(*context.pipe), 0});
        const int octave = std::clamp<int>(way.octave, lowest, highest);
        if (param == repeater_param::type || param == repeater_param::stepsPerOctave ||
            octave != way.octave)
            endStep(context);
        way.octave = static_cast<std::int8_t>(octave);
    }

    void tick(const PipeContext &context, std::uint8_t elapsed) const override
    {
        SteppingPipe::tick(context, elapsed);
        // The clock ends a chord, whether its keys are up or not. But the clock may have stopped.
        constexpr int aSecond = 3125;
        const auto &state = context.stateAs<RepeaterState>();
        // Cut to 16 bits like lastClock, so the difference stays right when the tick counter
        // passes a multiple of 65536. 3125 steps of 320 microseconds are one second.
        const std::uint16_t pause = context.host->nowTicks() - state.lastClock;
        // Chords need this because releaseKey() acts on single notes alone.
        if (state.isChordSounding && quantizeNoteEnds.read(*context.pipe) && pause >= aSecond &&
            state.keys.channels() == 0)
            endStep(context);
    }

private:
    enum : std::uint32_t { Chords = 10, Random };

    static int lastOctave(const pipe_t &pipe) { return static_cast<int>(octaveRange.read(pipe)); }

    void reset(RepeaterState &state) const override
    {
        SteppingPipe::reset(state);
        state.way = {};
        state.repetitionsLeft = 0;
    }

    void playStep(const PipeContext &context, int velocity) const override
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<RepeaterState>();
        if (state.keys.channels() == 0)
            return rest(context);
        // With 3 repetitions, a new key sets the count to 3 and takes 1 at once. The next two
        // steps repeat the key, and the fourth finds 0 and chooses again.
        const bool isRepeated = state.repetitionsLeft > 0;
        if (!isRepeated)
            state.repetitionsLeft = repetitions.read(pipe) + 1;
        --state.repetitionsLeft;

        const std::uint32_t pattern = type.read(pipe);
        if (!isRepeated && pattern == Random)
            drawKey(context);
        else if (!isRepeated && pattern != Chords)
            state.key = state.way.next(state.keys, static_cast<int>(pattern), lastOctave(pipe));

        // Comes after the choice of the key, because drawKey() sets the octave that is read here.
        // Octave -1 with 12 steps gives -12.
        state.transposition = state.way.octave * static_cast<int>(stepsPerOctave.read(pipe) + 1);
        if (pattern == Chords)
            playChord(context, velocity);
        else
            state.isNoteSounding = play(context, state.key.note, state.key.channel, velocity);
    }

    static bool play(const PipeContext &context, int key, int channel, int velocity)
    {
        return velocity > 0 && send(context, midi_event_t::noteOn(channel, key, velocity));
    }

    // Moves the event to the octave of the step. False: there is no such note.
    static bool send(const PipeContext &context, const midi_event_t &keyEvent)
    {
        // Note-ons and note-offs both pass here, and the transposition changes with a new step
        // alone, so they meet on the same note.
        const int note = keyEvent.data1() + context.stateAs<RepeaterState>().transposition;
        if (note < 0 || note > 127)
            return false;
        context.send(keyEvent.withData1(note));
        return true;
    }

    static void drawKey(const PipeContext &context)
    {
        auto &state = context.stateAs<RepeaterState>();
        auto key = state.keys.begin();
        for (auto skipped = context.host->nextRandom() % state.keys.count(); skipped > 0; --skipped)
            ++key;
        state.key = {static_cast<std::uint8_t>((*key).number),
                     static_cast<std::uint8_t>((*key).channel)};
        const int last = lastOctave(*context.pipe);
        // Both ends can be drawn: a range of -2 gives 0 to 2 here, and the sign then makes it 0 to
        // -2.
        const int octave = static_cast<int>(context.host->nextRandom() % (std::abs(last) + 1));
        state.way.octave = static_cast<std::int8_t>(last < 0 ? -octave : octave);
    }

    static void playChord(const PipeContext &context, int velocity)
    {
        auto &state = context.stateAs<RepeaterState>();
        for (const auto &[note, channel] : state.keys)
            state.isChordSounding |= play(context, note, channel, velocity);
        // The octave moves on after the last repetition. The transposition of this step is already
        // set, so the move shows from the next step on.
        if (!state.isChordSounding)
            rest(context);
        else if (state.repetitionsLeft == 0)
            state.way.moveOctave(lastOctave(*context.pipe));
    }

    // The next key that is pressed begins the pattern.
    static void rest(const PipeContext &context)
    {
        auto &state = context.stateAs<RepeaterState>();
        state.way.rewind();
        // Without this, the next key would have to wait until the repetitions of the old one were
        // used up.
        state.repetitionsLeft = 0;
        if (retriggerOctave.read(*context.pipe))
            state.way.octave = 0;
    }

    void releaseKey(const PipeContext &context, const midi_event_t &event) const override
    {
        auto &state = context.stateAs<RepeaterState>();
        const bool isItsNote = state.isNoteSounding && state.key.note == event.data1() &&
                               state.key.channel == event.channel();
        if (!isItsNote)
            return;
        // Cleared so that the end of the step does not send a second note-off.
        state.isNoteSounding = false;
        send(context, event);
    }

    void endNotes(const PipeContext &context) const override
    {
        auto &state = context.stateAs<RepeaterState>();
        if (state.isNoteSounding)
            send(context, midi_event_t::noteOff(state.key.channel, state.key.note));
        if (state.isChordSounding)
            context.releaseAllChannels();
        state.isNoteSounding = state.isChordSounding = false;
    }
};

} // namespace

const IPipe &noteRepeater() { return instance<NoteRepeaterPipe>; }
const IPipe &arpeggiator() { return instance<ArpeggiatorPipe>; }

} // namespace midilib::kinds

pipe_t make_note_repeater_pipe()
{
    // A step every 12 clocks, an eighth note, without swing. Accent 128 keeps the velocity, and
    // the length is 12 clocks, with 0x80 as the bit that quantizes note ends.
    return {
        {12, 0, 0, 0, 128, 0, 12, 0x80, 0, 0, kind::noteRepeater}
    };
}

pipe_t make_arpeggiator_pipe()
{
    // Adds to the repeater's values 11 for 12 steps per octave and 0xC0 for both retrigger bits.
    // The zeros mean pattern 0, one repetition and no further octave.
    return {
        {12, 0, 0, 0, 128, 11, 12, 0x80, 0xC0, 0, kind::arpeggiator}
    };
}

bool arpeggiator_get_retrigger_repetitions(const pipe_t &pipe)
{
    // Goes past the parameter rules, where alwaysOn would hide a cleared bit.
    return midilib::kinds::retriggerRepetitions.read(pipe);
}
