/*
 * Answers what a pipe can do from its 12-byte record alone, and switches it between generator and
 * modifier form. Most traits are 64-bit sets tested by kind number, but the form of a two-form
 * pipe is read from a flag, or from the kind itself for the LFO. pipe_is_generator feeds
 * pipe_is_listed, which in turn decides whether byte 2 counts as a list link.
 */
#include "engine/pipe.h"

#include "engine/field.h"

namespace {

// Each number sets one bit, so {13, 14} gives 0x6000. Numbers must stay below 64, which the six
// kind bits of a record guarantee.
constexpr std::uint64_t kinds(std::initializer_list<int> numbers)
{
    std::uint64_t set = 0;
    for (const int number : numbers)
        set |= std::uint64_t{1} << number;
    return set;
}

constexpr std::uint64_t timedKinds =
    kinds({kind::clock, kind::lfoSource, kind::lfoModifier, kind::dispatcher, kind::chance,
           kind::noteRepeater, kind::arpeggiator, kind::delay, kind::noteLength, kind::syncShift});
constexpr std::uint64_t twoFormKinds = kinds({kind::clock, kind::lfoSource, kind::lfoModifier,
                                              kind::ccBank, kind::cc, kind::ccRpn, kind::ccNrpn});
constexpr std::uint64_t noteKeepingKinds =
    twoFormKinds | kinds({kind::input, kind::output, kind::velocityAmp, kind::tempoDivider,
                          kind::tempoDelay, kind::ccRemap, kind::filterRangeCC});

constexpr bool contains(std::uint64_t set, const pipe_t &pipe) { return set >> pipe.kind() & 1; }

// Where the kinds with a modifier flag keep it; the LFO changes its kind instead.
constexpr Field modifierFlag(int kind)
{
    if (kind == kind::clock)
        return {8, 1, 1};
    if (kind == kind::ccBank)
        return {3, 7, 1};
    // Left for cc, ccRpn and ccNrpn: both callers deal with the LFO kinds before they ask for a
    // flag.
    return {8, 4, 1};
}

void setLfoForm(pipe_t &pipe, bool modifier)
{
    constexpr Field kindBits{10, 0, 6}, rate{4, 0, 15}, syncToBPM{8, 5, 1};
    // Only the modifier follows a clock, and its rate would mean something else without one.
    if (!modifier && syncToBPM.read(pipe)) {
        syncToBPM.write(pipe, 0);
        rate.write(pipe, 1024);
    }
    kindBits.write(pipe, modifier ? kind::lfoModifier : kind::lfoSource);
}

} // namespace

bool pipe_is_generator(const pipe_t &pipe)
{
    if (pipe.kind() == kind::input || pipe.kind() == kind::lfoSource)
        return true;
    // An empty slot, kind 0, is in no set and ends here as no generator, so pipe_accepts_input is
    // true for it.
    if (!pipe_has_modifier_mode(pipe) || pipe.kind() == kind::lfoModifier)
        return false;
    return modifierFlag(pipe.kind()).read(pipe) == 0;
}

bool pipe_accepts_input(const pipe_t &pipe) { return !pipe_is_generator(pipe); }

bool pipe_has_timing(const pipe_t &pipe) { return contains(timedKinds, pipe); }

bool pipe_is_listed(const pipe_t &pipe) { return pipe_is_generator(pipe) || pipe_has_timing(pipe); }

bool pipe_has_modifier_mode(const pipe_t &pipe) { return contains(twoFormKinds, pipe); }

bool pipe_is_clock(const pipe_t &pipe) { return pipe.kind() == kind::clock; }

void pipe_set_modifier_form(pipe_t &pipe, bool modifier)
{
    if (!pipe_has_modifier_mode(pipe))
        return;
    if (pipe.kind() == kind::lfoSource || pipe.kind() == kind::lfoModifier) {
        setLfoForm(pipe, modifier);
        return;
    }
    const Field flag = modifierFlag(pipe.kind());
    // Read before the write, so that a pipe which is a modifier already keeps its own bytes 1 and
    // 2.
    const bool wasGenerator = flag.read(pipe) == 0;
    flag.write(pipe, modifier);
    // A generator keeps its order and list link where the modifier has its value controllers.
    if (modifier && wasGenerator && (pipe.kind() == kind::ccRpn || pipe.kind() == kind::ccNrpn)) {
        pipe[1] = 0x83;
        pipe[2] = 0xA3;
    }
}

bool pipe_has_port(const pipe_t &pipe)
{
    return pipe.kind() == kind::input || pipe.kind() == kind::output;
}

bool pipe_changes_notes(const pipe_t &pipe) { return !contains(noteKeepingKinds, pipe); }

port_t pipe_get_port(const pipe_t &pipe) { return pipe[0] & 0x0F; }

std::uint8_t generator_get_order(const pipe_t &pipe) { return pipe[1]; }

// In a pipe that is not listed, byte 2 is free for parameters and must not be followed as a link.
// The setter below has no such check and would overwrite them.
pipe_id_t pipe_get_list_next(const pipe_t &pipe) { return pipe_is_listed(pipe) ? pipe[2] : 0; }

void pipe_set_list_next(pipe_t &pipe, pipe_id_t next) { pipe[2] = next; }

bool pipe_is_bypassed(const pipe_t &pipe) { return pipe[10] & 0x80; }

void pipe_set_bypassed(pipe_t &pipe, bool bypassed)
{
    pipe[10] = (pipe[10] & 0x7F) | (bypassed ? 0x80 : 0);
}
