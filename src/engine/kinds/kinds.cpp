/*
 * Finds the object that holds the behaviour of a pipe, by using the kind in the pipe as the row of
 * a table of functions; unknown kinds get an object that lets events through.
 */
#include "engine/kinds/kinds.h"

#include "engine/kinds/scale_pipes.h"

namespace midilib {

namespace {

using KindFunction = const IPipe &(*)();

// Can be bypassed, and lets events through.
class NoKind final : public BasePipe
{
};

const IPipe &noKind() { return kinds::instance<NoKind>; }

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
    kinds::noteTable, // Scale Remap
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
    kinds::noteTable,
};
// Catches a missing row, but not two rows in the wrong order.
static_assert(std::size(pipe_kinds) == kind::count);

} // namespace

// The result is null for a note table whose own kind is out of range, so callers have to check it.
const IPipe *kindOf(const pipe_t &pipe)
{
    // Has to come before the table is read.
    if (pipe.kind() >= kind::count)
        return &noKind();
    const bool isDamaged =
        pipe.kind() == kind::noteTable && note_table_get_kind(pipe) > note_table::degreeToNote;
    return isDamaged ? nullptr : &pipe_kinds[pipe.kind()]();
}

} // namespace midilib
