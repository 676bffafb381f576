/*
 * Retunes incoming notes to a microtuning scale by sending them on separate channels, bent to the
 * wanted pitch. A Note On is turned into a frequency, gets a channel and becomes a pitch bend
 * followed by a Note On. The voice kept in MicroScaleState then leads the Note Off and the key
 * pressure to the same channel and note. The state also remembers which channels are bent, since a
 * bend outlasts its note. Parameter changes and silencing messages end the voices from this state,
 * not from the parameters, which may be different by then.
 */
#include "engine/kinds/micro_scale_pipe.h"

#include "engine/bounded_list.h"
#include "engine/channel_set.h"
#include "engine/float_pack.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/note_frequency.h"

#include <cmath>

namespace midilib::kinds {

// The depth is in semitones, the frequency a single-precision number in Hz.
constexpr Field channels{0, 0, 16}, useFirstChannel{0, 0, 1}, scale{2, 0, 8},
    pitchBendDepth{3, 0, 8}, baseFrequency{4, 0, 32}, baseNote{8, 0, 7},
    alwaysSendPitchBend{8, 7, 1};

namespace {

// Control 127 gives 127 * 7.874016, about 1000 Hz. Control 0 gives 0 Hz, at which startNote passes
// notes on untuned.
constexpr Rule upTo1000Hz = [](std::uint32_t control) {
    return pack_float32(static_cast<float>(control) * 7.874016f);
};

// clang-format off
constexpr ParamRow microScaleParams[] = {
    {micro_scale_param::scale,               scale,               same,    fraction<1, 16>},
    {micro_scale_param::pitchBendDepth,      pitchBendDepth,      lessOne, fraction<1, 2>, 1, plusOne},
    {micro_scale_param::firstChannel,        useFirstChannel,     onOff,   upperHalf,      16},
    {micro_scale_param::baseNote,            baseNote,            same,    same},
    {micro_scale_param::baseFrequency,       baseFrequency,       same,    upTo1000Hz},
    {micro_scale_param::alwaysSendPitchBend, alwaysSendPitchBend, onOff,   upperHalf},
};
// clang-format on

struct Voice {
    // The first two identify the key as it came in, the last two what was sent for it, which the
    // Note Off must repeat.
    std::uint8_t channelIn, key, channel, note;

    bool isOf(const midi_event_t &event) const
    {
        return channelIn == event.channel() && key == event.data1();
    }
};

struct MicroScaleState {
    BoundedList<Voice, 16> voices; // each on a channel of its own, the oldest first
    std::uint8_t cursor;
    std::array<std::uint16_t, 16> bends; // sent last on each channel; 0: none since a release
    ChannelSet detuned; // not back at the centre, whether a note sounds there or not
};

// Cents count from the base note; the last ones of the scale are its period. 0: no such scale.
float frequencyOf(const pipe_t &pipe, std::span<const float> cents, int key)
{
    if (cents.empty())
        return 0;
    const int count = static_cast<int>(cents.size());
    const int steps = key - static_cast<int>(baseNote.read(pipe));
    // The remainder of a negative number is negative in C++, so count is added before the second
    // one. One key below the base note of a 12-note scale, steps is -1, degree 11 and periods -1;
    // with equal steps of 100 cents, above is -1200 + 1100 = -100.
    const int degree = (steps % count + count) % count;
    const int periods = (steps - degree) / count;
    // The base note itself has no entry in the list, so degree 1 is found at index 0.
    const float above =
        static_cast<float>(periods) * cents.back() + (degree == 0 ? 0 : cents[degree - 1]);
    return unpack_float32(baseFrequency.read(pipe)) * std::exp2(above * (1 / 1200.0f));
}

// Plays each note on a channel of its own, which it bends to the pitch of the scale.
class MicroScalePipe final : public BasePipe
{
public:
    constexpr MicroScalePipe() : BasePipe(microScaleParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const pipe_t before = *context.pipe;
        BasePipe::setParam(context, param, value);
        // A depth of 0 is stored as 1, but ends the notes even when that is there already.
        const bool isNoDepth = param == micro_scale_param::pitchBendDepth && value == 0;
        // alwaysSendPitchBend matters only to later notes, so the sounding ones go on.
        if (!context.isLive() || !before.isActive() || (*context.pipe == before && !isNoDepth) ||
            param == micro_scale_param::alwaysSendPitchBend)
            return;
        endNotes(context, Order::NoteFirst);
        // In bypass ordinary notes come through these channels.
        for (int channel = 0; param == bypassParam && channel < 16; ++channel)
            centre(context, channel);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive())
            return context.send(event);
        if (event.isNoteOn())
            return startNote(context, event);
        if (event.isNoteOff())
            return endNote(context, event);
        if (event.codeIndex() == code_index::polyPressure)
            return pressNote(context, event);
        // A bend from outside would overwrite the one that tunes a channel, so it is dropped.
        if (event.codeIndex() == code_index::pitchBend)
            return;
        // One silenced channel is enough to end all voices, as a voice need not sound on the
        // channel it came in on.
        if (midi_packet_get_silenced_channels(event) != 0)
            endNotes(context, Order::BendFirst);
        context.send(event);
    }

private:
    enum class Order { NoteFirst, BendFirst };

    static void startNote(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<MicroScaleState>();
        const float frequency =
            frequencyOf(pipe, context.host->microtuningScale(static_cast<int>(scale.read(pipe))),
                        event.data1());
        // No voice is kept here, so the Note Off finds none and endNote passes it on unchanged
        // too.
        if (!std::isfinite(frequency) || frequency <= 0)
            return context.send(event);
        const int channel = takeChannel(context);
        if (channel < 0)
            return;

        // The field holds one semitone less than the depth: a stored 1 means 2 semitones.
        const auto depth = static_cast<std::uint8_t>(pitchBendDepth.read(pipe) + 1);
        const auto [note, bend] = note_bend_from_frequency(depth, frequency);
        // The bend goes out before the Note On, so that the note starts at its pitch. It is left
        // out when it was the last one sent on the channel, unless alwaysSendPitchBend is set.
        if (bend != state.bends[channel] || alwaysSendPitchBend.read(pipe))
            context.send(midi_event_t::pitchBend(channel, bend));
        state.bends[channel] = static_cast<std::uint16_t>(bend);
        state.detuned |= 1 << channel;
        // The list has room: takeChannel gave a channel without a voice, and there are 16
        // channels.
        state.voices.append({static_cast<std::uint8_t>(event.channel()), event.data1(),
                             static_cast<std::uint8_t>(channel), static_cast<std::uint8_t>(note)});
        context.send(event.withChannel(channel).withData1(note));
    }

    // A free channel, or else the channel of the oldest note. Negative: no channel may be used.
    static int takeChannel(const PipeContext &context)
    {
        auto &[voices, cursor, bends, detuned] = context.stateAs<MicroScaleState>();
        // One bit per channel: with channels 1 and 2 allowed (0b0110) and a voice on 1, 0b0100 is
        // left.
        int free = static_cast<int>(channels.read(*context.pipe));
        for (const Voice &voice : voices)
            free &= ~(1 << voice.channel);
        if (free != 0 || voices.isEmpty())
            return channel_set_next(static_cast<ChannelSet>(free), cursor);
        // Its Note Off goes out before the new bend, which would otherwise change the pitch of the
        // old note.
        const Voice oldest = voices.takeFirst();
        context.send(midi_event_t::noteOff(oldest.channel, oldest.note));
        return oldest.channel;
    }

    // A key pressed twice may have two voices, and both end here. The channel stays bent, so the
    // note can fade at its pitch.
    static void endNote(const PipeContext &context, const midi_event_t &event)
    {
        auto &voices = context.stateAs<MicroScaleState>().voices;
        for (const Voice &voice : voices) {
            if (voice.isOf(event))
                context.send(midi_event_t::noteOff(voice.channel, voice.note, event.data2()));
        }
        if (voices.removeIf([&](const Voice &voice) { return voice.isOf(event); }) == 0)
            context.send(event);
    }

    // Goes by ascending channel, not by the age of the voices. The pressure on a key without a
    // voice is dropped.
    static void pressNote(const PipeContext &context, const midi_event_t &event)
    {
        for (int channel = 0; channel < 16; ++channel) {
            for (const Voice &voice : context.stateAs<MicroScaleState>().voices) {
                if (voice.channel == channel && voice.isOf(event))
                    context.send(event.withChannel(channel).withData1(voice.note));
            }
        }
    }

    // Sends nothing when the channel is back at the centre already, so it may be called again. It
    // leaves the entry in bends alone, which endNotes clears.
    static void centre(const PipeContext &context, int channel)
    {
        ChannelSet &detuned = context.stateAs<MicroScaleState>().detuned;
        if (detuned >> channel & 1)
            context.send(midi_event_t::pitchBend(channel, midi_event_t::pitchBendCentre));
        detuned &= ~(1 << channel);
    }

    static void endNotes(const PipeContext &context, Order order)
    {
        auto &state = context.stateAs<MicroScaleState>();
        for (const Voice &voice : state.voices) {
            if (order == Order::BendFirst)
                centre(context, voice.channel);
            context.send(midi_event_t::noteOff(voice.channel, voice.note));
            // After BendFirst the bit is cleared already, and this sends nothing.
            centre(context, voice.channel);
        }
        // detuned is kept, because a channel whose notes ended earlier may still be bent. The
        // bends must go, or a next note with the same bend would skip it although the channel was
        // centred.
        state = {{}, 0, {}, state.detuned};
    }
};

} // namespace

const IPipe &microScale() { return instance<MicroScalePipe>; }

} // namespace midilib::kinds

// Tuned to middle C at 261.62558 Hz.
pipe_t make_micro_scale_pipe(std::uint8_t scale, std::uint8_t pitchBendDepth,
                             std::uint16_t channels)
{
    // Bytes 4 to 7 are baseFrequency, lowest byte first, and byte 8 is baseNote, so key 60 sounds
    // at this frequency.
    pipe_t pipe = {
        {0, 0, scale, 0, 0x13, 0xD0, 0x82, 0x43, 60, 0, kind::microScale}
    };
    midilib::kinds::pitchBendDepth.write(pipe, midilib::lessOne(pitchBendDepth));
    midilib::kinds::channels.write(pipe, channels);
    return pipe;
}
