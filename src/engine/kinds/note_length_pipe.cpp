#include "engine/kinds/note_length_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

// The length is in MIDI clocks when synced, else in milliseconds like the decay.
constexpr Field length{0, 0, 16}, sync{3, 0, 1}, startsOnNoteOn{3, 1, 1}, gate{4, 0, 8},
    decay{6, 0, 16};

// clang-format off
constexpr ParamRow noteLengthParams[] = {
    {1, length},
    {2, gate},
    {3, startsOnNoteOn, inverted, unmapped, 1, inverted}, // trigger: 0 Note On, 1 Note Off
    {4, sync,           onOff},
    {5, decay},
};
// clang-format on

class NoteLengthPipe final : public BasePipe
{
public:
    using BasePipe::BasePipe;

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (param == 4 && onOff(value) != sync.read(*context.pipe))
            length.write(*context.pipe, value ? 24 : 250);
        BasePipe::setParam(context, param, value);
    }
};

} // namespace

const IPipe &noteLength()
{
    static constexpr NoteLengthPipe pipe(noteLengthParams);
    return pipe;
}

} // namespace midilib::kinds

pipe_t make_note_length_pipe()
{
    return {
        {24, 0, 0, 0x03, 128, 0, 0x60, 0xEA, 0, 0, kind::noteLength}
    };
}
