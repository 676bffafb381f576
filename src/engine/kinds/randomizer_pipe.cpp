/*
 * Changes notes, velocities or controller values by random amounts. process() passes the events
 * that the target asks for to change(), which alters the event, bends its channel or starts a
 * moved note. A moved note is listed with the key that caused it, so that endNote() and
 * pressNote() can later reach the note that was really sent. For cents, the player's bend and the
 * random one are kept apart for each channel and added in sendBend(). A new target ends the listed
 * notes before the state is cleared.
 */
#include "engine/kinds/randomizer_pipe.h"

#include "engine/bounded_list.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

constexpr Field target{0, 0, 8}, positive{1, 0, 8}, negative{2, 0, 8}, cc{3, 0, 8},
    stepsPerOctave{4, 0, 4};
// The number is stored in the record, so the order has to stay. CCValue is also the upper bound in
// the parameter's row.
enum Target { Velocity, PitchCents, PitchSemitones, PitchOctaves, CCValue };

// clang-format off
constexpr ParamRow randomizerParams[] = {
    {randomizer_param::target,         target,         same,      fraction<1, 26>, 1, same,    0, CCValue},
    {randomizer_param::positive,       positive,       sevenBits, same},
    {randomizer_param::negative,       negative,       sevenBits, same},
    {randomizer_param::cc,             cc,             sevenBits, same},
    {randomizer_param::stepsPerOctave, stepsPerOctave, lessOne,   oneTo16,         1, plusOne, 1, 16},
};
// clang-format on

struct MovedNote {
    std::uint8_t channel, key, note;

    bool isOf(const midi_event_t &event) const
    {
        return channel == event.channel() && key == event.data1();
    }
    midi_event_t noteOff(int velocity = 0) const
    {
        return midi_event_t::noteOff(channel, note, velocity);
    }
};

struct RandomizerState {
    BoundedList<MovedNote, 68> notes;                // the oldest first
    std::array<std::int16_t, 16> bends, randomBends; // of the channels, from the centre
};

// Adds random numbers to notes, or to the values of a controller.
class RandomizerPipe final : public BasePipe
{
public:
    constexpr RandomizerPipe() : BasePipe(randomizerParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        // Parameters above the target leave the sounding notes alone: a MovedNote remembers what
        // was sent, whatever the range is now.
        if (!context.isLive() || *context.pipe == before || param > randomizer_param::target)
            return;
        endNotes(context, allChannels);
        auto &state = context.stateAs<RandomizerState>();
        for (int channel = 0; channel < 16; ++channel) {
            // The random part is set to 0 first, so this sends the player's own bend again. It
            // must come before the state is cleared, because sendBend() reads that bend.
            if (std::exchange(state.randomBends[channel], 0) != 0)
                sendBend(context, channel);
        }
        state = {};
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive())
            return context.send(event);
        if (isMeant(*context.pipe, event))
            return change(context, event);
        if (event.isNoteOff())
            return endNote(context, event);
        if (event.codeIndex() == code_index::polyPressure)
            return pressNote(context, event);
        if (event.codeIndex() == code_index::pitchBend)
            return bend(context, event);
        context.send(event);
        if (const ChannelSet silenced = midi_packet_get_silenced_channels(event))
            endNotes(context, silenced);
    }

private:
    static bool isMeant(const pipe_t &pipe, const midi_event_t &event)
    {
        if (target.read(pipe) != CCValue)
            return event.isNoteOn();
        return event.codeIndex() == code_index::controlChange && event.data1() == cc.read(pipe);
    }

    static void change(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        const int up = static_cast<int>(positive.read(pipe)),
                  down = static_cast<int>(negative.read(pipe));
        switch (target.read(pipe)) {
        case PitchCents:
            // A setting of 127 gives 127 * 32 + 31 = 4095, about half the bend to one side. The
            // bend goes out before the note, so that the note starts at its pitch; it also reaches
            // other notes that sound on the channel.
            context.stateAs<RandomizerState>().randomBends[event.channel()] =
                static_cast<std::int16_t>(randomNumber(context, up * 32 + 31, down * 32 + 31));
            sendBend(context, event.channel());
            return context.send(event);
        case PitchSemitones:
            return startNote(context, event, randomNumber(context, up, down));
        case PitchOctaves:
            return startNote(context, event,
                             randomNumber(context, up, down) *
                                 static_cast<int>(stepsPerOctave.read(pipe) + 1));
        default:
            // Velocity and controller value are both the second data byte, so they share this
            // branch: 120 + 10 becomes 127.
            return context.send(event.withData2(
                std::clamp(event.data2() + randomNumber(context, up, down), 0, 127)));
        }
    }

    static int randomNumber(const PipeContext &context, int up, int down)
    {
        // Both ends are included: 5 up and 2 down draw 0 to 7, and taking away 2 gives -2 to 5.
        return static_cast<int>(context.host->nextRandom() % (up + down + 1)) - down;
    }

    static void startNote(const PipeContext &context, const midi_event_t &event, int steps)
    {
        constexpr int velocityOfForgotten = 119;
        auto &notes = context.stateAs<RandomizerState>().notes;
        // A full list gives up its oldest note. It has to end here, because without the entry its
        // key release could no longer find it.
        if (notes.isFull())
            context.send(notes.takeFirst().noteOff(velocityOfForgotten));
        const int note = std::clamp(event.data1() + steps, 0, 127);
        notes.append({static_cast<std::uint8_t>(event.channel()), event.data1(),
                      static_cast<std::uint8_t>(note)});
        context.send(event.withData1(note));
    }

    static void endNote(const PipeContext &context, const midi_event_t &event)
    {
        auto &notes = context.stateAs<RandomizerState>().notes;
        // If a key has several entries, one note-off ends the oldest of them. Without an entry,
        // the note-off goes on as it came.
        MovedNote *const oldest =
            std::ranges::find_if(notes, [&](const MovedNote &note) { return note.isOf(event); });
        if (oldest == notes.end())
            return context.send(event);
        context.send(oldest->noteOff(event.data2()));
        notes.remove(oldest);
    }

    static void pressNote(const PipeContext &context, const midi_event_t &event)
    {
        bool isMoved = false;
        // Goes on after a match, because a key may have several notes in the list.
        for (const MovedNote &note : context.stateAs<RandomizerState>().notes) {
            if (!note.isOf(event))
                continue;
            context.send(event.withData1(note.note));
            isMoved = true;
        }
        if (!isMoved)
            context.send(event);
    }

    static void endNotes(const PipeContext &context, ChannelSet channels)
    {
        const auto isMeant = [&](const MovedNote &note) { return channels >> note.channel & 1; };
        auto &notes = context.stateAs<RandomizerState>().notes;
        // The note-offs go out in a pass of their own, since removing the entries loses the notes
        // to end.
        for (const MovedNote &note : notes) {
            if (isMeant(note))
                context.send(note.noteOff());
        }
        notes.removeIf(isMeant);
    }

    static constexpr int centre = midi_event_t::pitchBendCentre, highestBend = 2 * centre - 1;

    static void bend(const PipeContext &context, const midi_event_t &event)
    {
        context.stateAs<RandomizerState>().bends[event.channel()] =
            static_cast<std::int16_t>(event.data14() - centre);
        sendBend(context, event.channel());
    }

    static void sendBend(const PipeContext &context, int channel)
    {
        const auto &state = context.stateAs<RandomizerState>();
        // Both parts count from the centre, and their sum may leave the range: 8192 + 8000 + 4000
        // = 20192 is sent as 16383.
        const int bend = centre + state.bends[channel] + state.randomBends[channel];
        context.send(midi_event_t::pitchBend(channel, std::clamp(bend, 0, highestBend)));
    }
};

} // namespace

const IPipe &randomizer() { return instance<RandomizerPipe>; }

} // namespace midilib::kinds

pipe_t make_randomizer_pipe()
{
    // 11 stands for 12 steps per octave. The target is Velocity with a range of 0 both ways, so
    // values stay as they are until a range is set.
    return {
        {0, 0, 0, 0, 11, 0, 0, 0, 0, 0, kind::randomizer}
    };
}
