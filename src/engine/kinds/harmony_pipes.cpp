/*
 * Changes notes and other channel events on their way through the chain. The equalizer checks that
 * an event is of the chosen source, then scales its velocity, controller, pressure or pitch bend
 * value by a gain that it reads off a smooth curve through three bands. The harmonizer turns a
 * note into a chord, which it builds anew from the bytes of the pipe and shifts by the inversion.
 * Neither class declares state of its own.
 */
#include "engine/kinds/harmony_pipes.h"

#include "engine/bounded_list.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/kinds/note_moving_pipe.h"

#include <algorithm>
#include <cmath>

namespace midilib::kinds {
namespace {

constexpr Field firstGain{0, 0, 8}; // of three bands, 64 is neutral
constexpr Field source{3, 0, 3}, id{4, 0, 7}, hasId{4, 7, 1};

// What changes, and in which byte. All but the first may be that of a single note, controller or
// channel.
enum Source { VelocityByNote, ChannelPressure = 4, PitchBend };
// The row is the Source. The last row's valueByte is not used, as bent changes both data bytes of
// a pitch bend.
constexpr struct {
    int eventType, valueByte;
} sources[] = {
    {filter_type::noteOn,          3},
    {filter_type::noteOn,          3},
    {filter_type::controlChange,   3},
    {filter_type::polyAftertouch,  3},
    {filter_type::channelPressure, 2},
    {filter_type::pitchBend,       3},
};

constexpr Field firstInterval{0, 0, 8, true}; // 0 is none
constexpr Field hidesRoot{8, 0, 1}, inversion{8, 1, 7, true}, lastStep{9, 0, 4};

// Controls 0, 64 and 127 give -16, 0 and 16. Below 61 the unsigned result wraps, and the low bits
// that the field keeps are still right.
constexpr Rule upTo16EitherWay = [](std::uint32_t control) { return (control + 3) / 4 - 16; };

// clang-format off
constexpr ParamRow equalizerParams[] = {
    {equalizer_param::low,    firstGain, same,     same,            3},
    {equalizer_param::source, source,    same,     fraction<1, 22>, 1, zeroAbove<PitchBend>},
    {equalizer_param::anyId,  hasId,     inverted, upperHalf,       1, inverted},
    {equalizer_param::id,     id,        same,     same},
};
// Two parameters are stored so that zeros have a use: a root that plays, and one step per octave.
// 16 steps become 15, which fits four bits.
constexpr ParamRow harmonizerParams[] = {
    {harmonizer_param::firstInterval,  firstInterval, same,     fromCentre, 8},
    {harmonizer_param::playRootNote,   hidesRoot,     inverted, upperHalf,  1, inverted},
    {harmonizer_param::inversion,      inversion,     same,     upTo16EitherWay},
    {harmonizer_param::stepsPerOctave, lastStep,      lessOne,  oneTo16,    1, plusOne, 1, 16},
};
// clang-format on

// The parabola through the gains of the bands, which lie at 24, 60 and 96.
float gainAt(const pipe_t &pipe, float x)
{
    // With gains of 64, 64 and 128, x = 78 gives 88 / 64 = 1.375. Outside the bands the curve runs
    // on and can fall below 0: gains of 0, 64 and 0 give about -1.78 at x = 0.
    constexpr float x0 = 24, x1 = 60, x2 = 96;
    constexpr float d = 1 / ((x0 - x1) * (x0 - x2) * (x1 - x2));
    const float y0 = pipe[0], y1 = pipe[1], y2 = pipe[2];
    const float q2 = ((y1 - y0) * x2 + (y0 - y2) * x1 + (y2 - y1) * x0) * d;
    const float q1 = ((y1 - y2) * x0 * x0 + (y0 - y1) * x2 * x2 + (y2 - y0) * x1 * x1) * d;
    const float q0 =
        (y0 * x1 * x2 * (x1 - x2) + y1 * x2 * x0 * (x2 - x0) + y2 * x0 * x1 * (x0 - x1)) * d;
    return (q2 * x * x + q1 * x + q0) / 64;
}

int equalized(const pipe_t &pipe, float x, int value, int lowest, int highest)
{
    // 100 at a gain of 1.375 rounds to 138 and, with a highest value of 127, is cut to that.
    const long changed = std::lround(gainAt(pipe, x) * static_cast<float>(value));
    return static_cast<int>(std::clamp<long>(changed, lowest, highest));
}

class EqualizerPipe final : public BasePipe
{
public:
    constexpr EqualizerPipe() : BasePipe(equalizerParams) {}

    // Shows the id that counts for the present source: the stored seven bits stay, but a channel
    // takes the lower four of them.
    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        return param == equalizer_param::id ? idOf(*context.pipe)
                                            : BasePipe::getParam(context, param);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (!pipe.isActive() || !isMeant(pipe, event))
            return context.send(event);
        const std::uint32_t wanted = sourceOf(pipe);
        if (wanted == PitchBend)
            return context.send(bent(pipe, event));

        midi_event_t changed = event;
        std::uint8_t &value = changed.bytes[sources[wanted].valueByte];
        // By note, the curve runs over the keyboard; otherwise over the value itself, so that low
        // and high values can be treated apart.
        const int x = wanted == VelocityByNote ? event.data1() : value;
        const int lowest = event.isNoteOn(); // 0 would end the note
        value =
            static_cast<std::uint8_t>(equalized(pipe, static_cast<float>(x), value, lowest, 127));
        context.send(changed);
    }

private:
    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        return param == equalizer_param::id && isOfChannel(pipe)
                   ? choiceOf<16>(control)
                   : BasePipe::mappedValue(pipe, param, control);
    }

    static std::uint32_t sourceOf(const pipe_t &pipe)
    {
        // The field can hold 6 and 7, for which there is no row in sources.
        return zeroAbove<PitchBend>(source.read(pipe));
    }
    static bool isOfChannel(const pipe_t &pipe) { return sourceOf(pipe) >= ChannelPressure; }
    static std::uint32_t idOf(const pipe_t &pipe)
    {
        if (sourceOf(pipe) == VelocityByNote)
            return 0xFF; // every note
        return id.read(pipe) & (isOfChannel(pipe) ? 0x0F : 0x7F);
    }

    static bool isMeant(const pipe_t &pipe, const midi_event_t &event)
    {
        const std::uint32_t wanted = sourceOf(pipe);
        if (midi_packet_get_filter_type(event) != sources[wanted].eventType)
            return false;
        const int number = isOfChannel(pipe) ? event.channel() : event.data1();
        return wanted == VelocityByNote || !hasId.read(pipe) ||
               number == static_cast<int>(idOf(pipe));
    }

    // By its distance from the centre: there is one step less above than below.
    static midi_event_t bent(const pipe_t &pipe, const midi_event_t &event)
    {
        constexpr int centre = midi_event_t::pitchBendCentre;
        const int bend = event.data14() - centre;
        const int furthest = bend < 0 ? centre : centre - 1;
        // Full bend either way gives x = 127. The centre gives 0 and stays where it is, whatever
        // the gain.
        const float x = 127.0f * static_cast<float>(std::abs(bend)) / static_cast<float>(furthest);
        const int changed = centre + equalized(pipe, x, bend, -centre, centre - 1);
        return event.withData1(changed & 0x7F).withData2(changed >> 7);
    }
};

// Plays a chord for each note.
class HarmonizerPipe final : public NoteMovingPipe
{
public:
    constexpr HarmonizerPipe() : NoteMovingPipe(harmonizerParams) {}

private:
    using Chord = BoundedList<int, 9>; // the steps from the root note to the others

    static Chord chordOf(const pipe_t &pipe)
    {
        // The capacity is enough for the root and eight different intervals. An interval named
        // twice would sound the same note twice, so it goes in once.
        Chord chord;
        if (!hidesRoot.read(pipe))
            chord.append(0);
        for (int i = 0; i < 8; ++i) {
            const int interval = static_cast<std::int8_t>(pipe[i]);
            if (interval != 0 && std::ranges::find(chord, interval) == chord.end())
                chord.append(interval);
        }
        return chord;
    }

    bool movesNotes(const pipe_t &pipe) const override
    {
        const Chord chord = chordOf(pipe);
        // False for a chord of the root alone, without inversion. A hidden root with no intervals
        // gives an empty chord, which counts as moving: processNote then sends nothing.
        return inversion.read(pipe) != 0 || chord.size() != 1 || chord[0] != 0;
    }

    void processNote(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        const Chord chord = chordOf(pipe);
        const int size = chord.size(), octave = static_cast<int>(lastStep.read(pipe)) + 1;
        const int first = static_cast<int>(inversion.read(pipe));
        // The chord goes on in both directions, an octave further each time round. For note 60,
        // chord 0, 4, 7 and 12 steps, inversion 1 gives 64, 67, 72 and -1 gives 55, 60, 64.
        for (int i = first; i < first + size; ++i) {
            // Presets rely on it: below the root, the first note of each octave is one too low.
            const int octaves = i / size - (i < 0);
            // In C++ the remainder of a negative number is negative or 0; adding size brings the
            // index back into the chord.
            const int note = event.data1() + octaves * octave + chord[(i % size + size) % size];
            if (note >= 0 && note < 128)
                context.send(event.withData1(note));
        }
    }
};

} // namespace

const IPipe &equalizer() { return instance<EqualizerPipe>; }
const IPipe &harmonizer() { return instance<HarmonizerPipe>; }

} // namespace midilib::kinds

// clang-format off
pipe_t make_equalizer_pipe()
{
    // 64 in all three bands makes the curve flat, at a gain of 1.
    return make_pipe(kind::equalizer,
                     {{equalizer_param::low, 64},
                      {equalizer_param::medium, 64},
                      {equalizer_param::high, 64}});
}

pipe_t make_harmonizer_pipe(const std::array<std::int8_t, 8> &intervals)
{
    pipe_t pipe = make_pipe(kind::harmonizer, {{harmonizer_param::stepsPerOctave, 12}});
    // Goes past the parameters: the signed intervals land as bytes 0 to 7, and chordOf reads their
    // sign again.
    std::copy(intervals.begin(), intervals.end(), pipe.bytes.begin());
    return pipe;
}
// clang-format on
