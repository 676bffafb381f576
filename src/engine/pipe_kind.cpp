#include "engine/pipe_kind.h"

#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib {

const ParamRow *BasePipe::row(ParamIndex param) const
{
    const auto row = std::ranges::find(m_rows, param, &ParamRow::param);
    return row == m_rows.end() ? nullptr : &*row;
}

void BasePipe::setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const
{
    if (param == 0)
        pipe_set_bypassed(*context.pipe, value != 0);
    else if (const ParamRow *found = row(param))
        found->field.write(*context.pipe, found->store(value));
}

std::uint32_t BasePipe::getParam(const PipeContext &context, ParamIndex param) const
{
    if (param == 0)
        return pipe_is_bypassed(*context.pipe);
    const ParamRow *found = row(param);
    return found ? found->field.read(*context.pipe) : 0;
}

namespace {

using KindFunction = const IPipe &(*)();

const IPipe &noKind()
{
    static constexpr TablePipe bypassOnly;
    return bypassOnly;
}

// The row is the kind's number.
constexpr KindFunction pipe_kinds[] = {
    noKind,
    kinds::input,
    kinds::output,
    kinds::noteRemap,
    kinds::filterType,
    kinds::transpose,
    kinds::velocityAmp,
    kinds::channelRemap,
    kinds::tempoDivider,
    kinds::tempoDelay,
    kinds::harmonizer,
    kinds::scaleRemap,
    kinds::microScale,
    kinds::clock,
    kinds::lfoSource,
    kinds::lfoModifier,
    kinds::sustain,
    kinds::filterChannel,
    kinds::ccRemap,
    kinds::limiter,
    kinds::transform,
    kinds::dispatcher,
    kinds::chance,
    kinds::randomizer,
    kinds::equalizer,
    kinds::rescale,
    kinds::filterRangeNotes,
    kinds::filterRangeCC,
    kinds::filterRangeChannels,
    kinds::noteRepeater,
    kinds::arpeggiator,
    kinds::delay,
    kinds::noteLength,
    kinds::syncShift,
    kinds::ccBank,
    kinds::cc,
    kinds::ccRpn,
    kinds::ccNrpn,
};
static_assert(std::size(pipe_kinds) == kind::noteTable);

} // namespace

const IPipe *kindOf(const pipe_t &pipe)
{
    if (pipe.kind() < kind::noteTable)
        return &pipe_kinds[pipe.kind()]();
    if (pipe.kind() > kind::noteTable)
        return &noKind();

    constexpr Field mode{8, 4, 2};
    switch (mode.read(pipe)) {
    case 0:
        return &kinds::scaleRemap();
    case 1:
        return &kinds::noteToDegree();
    case 2:
        return &kinds::degreeToNote();
    default:
        return nullptr;
    }
}

} // namespace midilib

std::uint32_t pipe_get_param(const pipe_t &pipe, ParamIndex param)
{
    const midilib::IPipe *const kind = midilib::kindOf(pipe);
    pipe_t copy = pipe;
    return kind ? kind->getParam({.pipe = &copy}, param) : 0;
}
