/*
 * Turns a MIDI event into the new value of a mapped parameter. The caller first asks
 * mapping_matches whether port, channel and kind of event fit, then has mapping_convert work out
 * the value by the mapping's mode. `last` is both input and output, so each mapping needs its own,
 * kept from call to call.
 */
#include "engine/mapped_control.h"

#include <algorithm>
#include <cmath>

namespace {

bool isOfSource(const midi_event_t &event, ParamMapping::Source source)
{
    switch (source) {
    case ParamMapping::ControlChange:
        return event.codeIndex() == code_index::controlChange;
    case ParamMapping::NoteOn:
        return event.isNoteOn();
    case ParamMapping::NoteOnAndOff:
        return event.isNoteOn() || event.isNoteOff();
    default:
        return false;
    }
}

// A controller toggles when it comes up to the middle, a note whenever it is heard.
std::optional<std::uint8_t> toggle(const ParamMapping &mapping, std::uint8_t value,
                                   std::uint8_t &last)
{
    constexpr int highNext = 0x80, middle = 0x40;
    // From 0xFF a controller must first fall below 64: value 0 leaves 0x80, then 127 gives `high`
    // and leaves 0x7F. After the next 0, 127 gives `low`.
    const int turn = last & highNext;
    const bool isController = mapping.source() == ParamMapping::ControlChange;
    const bool toggles = !isController || (!(last & middle) && value >= middle);
    last = static_cast<std::uint8_t>((value & 0x7F) | (toggles ? turn ^ highNext : turn));
    if (!toggles)
        return {};
    return turn ? mapping.high : mapping.low;
}

} // namespace

bool mapping_matches(const ParamMapping &mapping, const midi_event_t &event)
{
    return mapping.port() == event.cable() && mapping.channel() == event.channel() &&
           isOfSource(event, mapping.source());
}

std::optional<std::uint8_t> mapping_convert(const ParamMapping &mapping, const midi_event_t &event,
                                            std::uint8_t &last)
{
    // A note off counts as 0, whatever its release velocity.
    const std::uint8_t value = event.isNoteOff() ? 0 : event.data2();
    const int low = mapping.low, high = mapping.high;
    const int clipped = std::clamp<int>(value, std::min(low, high), std::max(low, high));
    switch (mapping.mode()) {
    case ParamMapping::Toggle:
        return toggle(mapping, value, last);
    case ParamMapping::Scale:
        // Low may lie above high: from 100 to 20, value 64 gives 100 - 40.3, rounded to 60.
        if (value < 128)
            last = static_cast<std::uint8_t>(std::lround(low + value * (high - low) / 127.0f));
        else
            last = value; // damaged: no kind gets it
        return last;
    case ParamMapping::Slice:
        // Outside the range the parameter and `last` both stay as they are.
        if (clipped != value)
            return {};
        [[fallthrough]];
    case ParamMapping::Clip:
        // A reversed range mirrors the value: with low 100 and high 20, 30 becomes 90.
        last = static_cast<std::uint8_t>(low <= high ? clipped : low + high - clipped);
        return last;
    }
    return {};
}
