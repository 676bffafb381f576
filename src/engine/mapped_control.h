#pragma once

#include "engine/midi_event.h"
#include "engine/param_mapping.h"

#include <optional>

// Does the event come from the mapping's control? The controller or note number is not compared:
// the caller has found the mapping in the list of that number.
bool mapping_matches(const ParamMapping &mapping, const midi_event_t &event);

// What the parameter gets when the control moved; none: it stays as it is. `last` belongs to the
// mapping and starts as 0xFF: the value before, and in the top bit the turn of a toggle.
std::optional<std::uint8_t> mapping_convert(const ParamMapping &mapping, const midi_event_t &event,
                                            std::uint8_t &last);
