/*
 * Changes notes and values as events pass through four kinds of pipe. The kinds hold no state that
 * changes: `process` reads the settings from the pipe_t in its context through the fields below,
 * and the ParamRow tables tie the same fields to parameters and mapped controls. Transposing can
 * drop a note, while the other three send on each event, changed or not. Rescale and Limiter share
 * ValuePipe, which picks the event and the byte and leaves only the arithmetic to `change`.
 */
#include "engine/kinds/value_pipes.h"

#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/kinds/note_moving_pipe.h"
#include "engine/kinds/range_map.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

constexpr Field semitones{0, 0, 8, true};
constexpr Field amplification{0, 0, 16}; // 256 leaves a velocity as it is
constexpr Field minimum{0, 0, 8}, maximum{1, 0, 8};
constexpr Field anyValue{0, 0, 8};
// Rescale and Limiter change the values of one kind of event: those of a single note, controller
// or channel, or of any.
constexpr Field source{5, 0, 8}, id{4, 0, 7}, anyId{4, 7, 1};

// A control at 16 gives 256, which changes nothing; at 127 it gives 2032, nearly eightfold.
constexpr Rule sixteenfold = [](std::uint32_t control) { return control * 16; };

// clang-format off
constexpr ParamRow transposeParams[] = {
    {transpose_param::semitones, semitones, same, fromCentre},
};
constexpr ParamRow velocityAmpParams[] = {
    {velocity_amp_param::amplification, amplification, same, sixteenfold},
};
constexpr ParamRow rescaleParams[] = {
    {rescale_param::source, source,   same,      choiceOf<4>},
    {rescale_param::inLow,  anyValue, sevenBits, same, 4}, // up to outHigh
    {rescale_param::id,     id,       same,      same},
    {rescale_param::anyId,  anyId,    onOff,     upperHalf},
};
constexpr ParamRow limiterParams[] = {
    {limiter_param::source,  source,  same,      choiceOf<4>},
    {limiter_param::minimum, minimum, sevenBits, same},
    {limiter_param::maximum, maximum, sevenBits, same},
    {limiter_param::id,      id,      same,      same},
    {limiter_param::anyId,   anyId,   onOff,     upperHalf},
};
// clang-format on

class TransposePipe final : public NoteMovingPipe
{
public:
    constexpr TransposePipe() : NoteMovingPipe(transposeParams) {}

private:
    // Zero semitones leave each note where it is, so such a pipe does not count as moving notes.
    bool movesNotes(const pipe_t &pipe) const override { return semitones.read(pipe) != 0; }

    void processNote(const PipeContext &context, const midi_event_t &event) const override
    {
        // The sum is signed and may leave the MIDI range. Such a note is dropped, not folded back:
        // 120 moved up by 12 would be 132, so nothing is sent.
        const int note = event.data1() + static_cast<int>(semitones.read(*context.pipe));
        if (note >= 0 && note < 128)
            context.send(event.withData1(note));
    }
};

class VelocityAmpPipe final : public BasePipe
{
public:
    constexpr VelocityAmpPipe() : BasePipe(velocityAmpParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive() || !(event.isNoteOn() || event.isNoteOff()))
            return context.send(event);
        // Fixed point with 8 bits of fraction: velocity 100 at 384 is 38400 >> 8 = 150, which is
        // then held at 127 to stay a data byte.
        const std::uint32_t velocity = event.data2() * amplification.read(*context.pipe) >> 8;
        context.send(event.withData2(static_cast<int>(std::min(velocity, 127u))));
    }
};

// By source: the events, and which of their bytes holds the value.
constexpr struct {
    // A row's place is the number that `source` stores, so moving a row changes what existing
    // pipes do.
    int codeIndex, valueByte;
} valueSources[] = {
    {code_index::noteOn,          3},
    {code_index::controlChange,   3},
    {code_index::polyPressure,    3},
    {code_index::channelPressure, 2},
};
// The row in valueSources, not the code index of that name.
constexpr std::uint32_t channelPressure = 3;

class ValuePipe : public BasePipe
{
public:
    constexpr ValuePipe(std::span<const ParamRow> rows, ParamIndex idParam)
        : BasePipe(rows), m_idParam(idParam)
    {}

    // With channel pressure the id is a channel, so only its low 4 bits count: 74 reads as 10. The
    // masking is done on reading alone, and another source sees 74 again.
    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        const std::uint32_t value = BasePipe::getParam(context, param);
        return isChannel(*context.pipe, param) ? value & 0x0F : value;
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        midi_event_t changed = event;
        // isMeant has to come first: it refuses a source without a row, which would index past the
        // table below.
        if (pipe.isActive() && isMeant(context, event)) {
            std::uint8_t &value = changed.bytes[valueSources[source.read(pipe)].valueByte];
            value = static_cast<std::uint8_t>(change(pipe, value));
        }
        context.send(changed);
    }

protected:
    ~ValuePipe() = default;

    virtual int change(const pipe_t &pipe, int value) const = 0;

    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        // The control picks one of 16 channels here, instead of following the id's row in the
        // table.
        return isChannel(pipe, param) ? choiceOf<16>(control)
                                      : BasePipe::mappedValue(pipe, param, control);
    }

private:
    bool isChannel(const pipe_t &pipe, ParamIndex param) const
    {
        return param == m_idParam && source.read(pipe) == channelPressure;
    }

    bool isMeant(const PipeContext &context, const midi_event_t &event) const
    {
        // The field is wider than the table needs, so the number is checked before use. A note-on
        // with velocity 0 is a note off and stays as it is: a limiter with minimum 20 would
        // otherwise make it sound.
        const std::uint32_t wanted = source.read(*context.pipe);
        if (wanted >= std::size(valueSources) ||
            event.codeIndex() != valueSources[wanted].codeIndex ||
            (event.codeIndex() == code_index::noteOn && !event.isNoteOn()))
            return false;
        // Data 1 of channel pressure is the value itself, so the channel takes the place of the
        // note or controller number.
        const int number = wanted == channelPressure ? event.channel() : event.data1();
        return anyId.read(*context.pipe) ||
               number == static_cast<int>(getParam(context, m_idParam));
    }

    const ParamIndex m_idParam;
};

class RescalePipe final : public ValuePipe
{
public:
    constexpr RescalePipe() : ValuePipe(rescaleParams, rescale_param::id) {}

private:
    int change(const pipe_t &pipe, int value) const override
    {
        const RangeMap map(pipe);
        return map(map.clamp(value));
    }
};

class LimiterPipe final : public ValuePipe
{
public:
    constexpr LimiterPipe() : ValuePipe(limiterParams, limiter_param::id) {}

private:
    int change(const pipe_t &pipe, int value) const override
    {
        // The bounds may be stored either way round: minimum 100 with maximum 20 still limits to
        // 20-100. std::clamp needs them in order.
        const auto [low, high] = std::minmax({minimum.read(pipe), maximum.read(pipe)});
        return std::clamp(value, static_cast<int>(low), static_cast<int>(high));
    }
};

} // namespace

const IPipe &transpose() { return instance<TransposePipe>; }
const IPipe &velocityAmp() { return instance<VelocityAmpPipe>; }
const IPipe &rescale() { return instance<RescalePipe>; }
const IPipe &limiter() { return instance<LimiterPipe>; }

} // namespace midilib::kinds

// clang-format off
pipe_t make_transpose_pipe(int semitones)
{
    return make_pipe(kind::transpose, {{transpose_param::semitones, semitones}});
}

pipe_t make_velocity_amp_pipe(std::uint16_t amplification)
{
    return make_pipe(kind::velocityAmp, {{velocity_amp_param::amplification, amplification}});
}

pipe_t make_rescale_pipe()
{
    return make_pipe(kind::rescale,
                     {{rescale_param::inHigh, 127},
                      {rescale_param::outHigh, 127},
                      {rescale_param::anyId, true}});
}

pipe_t make_limiter_pipe()
{
    // 127 is the highest data value, so the upper bound holds nothing back until it is lowered.
    return make_pipe(kind::limiter, {{limiter_param::maximum, 127}, {limiter_param::anyId, true}});
}
// clang-format on
