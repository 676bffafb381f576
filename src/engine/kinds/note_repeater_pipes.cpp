#include "engine/kinds/note_repeater_pipes.h"

#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

// The note length is in MIDI clocks when note ends are quantized, else in steps of 320
// microseconds.
constexpr Field timeDivision{0, 0, 16}, swing{3, 0, 8}, accent{4, 0, 8}, noteLength{6, 0, 15},
    quantizeNoteEnds{7, 7, 1};
constexpr Field stepsPerOctave{5, 0, 4}, type{8, 0, 6}, retriggerRepetitions{8, 6, 1},
    retriggerOctave{8, 7, 1}, repetitions{9, 0, 4}, octaveRange{9, 4, 4, true};

constexpr Rule length = [](std::uint32_t value) {
    return std::clamp<std::uint32_t>(value & 0xFFFF, 1, 0x7FFF);
};
constexpr Rule lessEight = [](std::uint32_t value) { return value - 8; };
constexpr Rule plusEight = [](std::uint32_t value) { return value + 8; };
constexpr Rule alwaysOn = [](std::uint32_t) -> std::uint32_t { return 1; };

// The first five are those of the Note Repeater too.
// clang-format off
constexpr ParamRow arpeggiatorParams[] = {
    {1,  timeDivision},
    {2,  noteLength,           length},
    {3,  quantizeNoteEnds,     onOff},
    {4,  swing},
    {5,  accent},
    {6,  type,                 same, unmapped,      1, same,      0, 13},
    {7,  octaveRange,          lessEight, unmapped, 1, plusEight, 0, 15},
    {8,  repetitions,          lessOne, unmapped,   1, plusOne,   1, 16},
    {9,  retriggerOctave,      onOff},
    {10, retriggerRepetitions, onOff, unmapped,     1, alwaysOn}, // has no effect: can only be cleared
    {11, stepsPerOctave,       lessOne, unmapped,   1, plusOne,   1, 16},
};
// clang-format on
constexpr std::span repeaterParams = std::span(arpeggiatorParams).first<5>();

class NoteRepeaterPipe final : public BasePipe
{
public:
    using BasePipe::BasePipe;

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        if (pipe.kind() == kind::arpeggiator && value == getParam(context, param))
            return;
        BasePipe::setParam(context, param, value);
        if (param == 3)
            noteLength.write(pipe, value ? 12 : 312); // an eighth note, or 100 ms
    }
};

} // namespace

const IPipe &noteRepeater()
{
    static constexpr NoteRepeaterPipe pipe(repeaterParams);
    return pipe;
}

const IPipe &arpeggiator()
{
    static constexpr NoteRepeaterPipe pipe(arpeggiatorParams);
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_note_repeater_pipe()
{
    return {
        {12, 0, 0, 0, 128, 0, 12, 0x80, 0, 0, kind::noteRepeater}
    };
}

pipe_t make_arpeggiator_pipe()
{
    return {
        {12, 0, 0, 0, 128, 11, 12, 0x80, 0xC0, 0, kind::arpeggiator}
    };
}
