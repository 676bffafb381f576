#pragma once

#include "engine/field.h"
#include "engine/kinds/scales.h"

// The pitch class that each one moves to; 15: none.
using PitchClassTable = std::array<std::uint8_t, 12>;
inline constexpr PitchClassTable chromaticTable{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};

// Pipes that look notes up in a table: kind 11, and kind 38 in its three modes.
pipe_t make_scale_remap_pipe(int base, const PitchClassTable &table = chromaticTable);
pipe_t make_note_to_degree_pipe();
pipe_t make_degree_to_note_pipe();

namespace note_table {
inline constexpr Field kindField{8, 4, 2}; // a Scale Remap has none
}

std::array<std::uint8_t, 16> note_table_get_entries(const pipe_t &pipe);
// A note_table::Kind, or 3 in a damaged record. Asked for each event.
constexpr int note_table_get_kind(const pipe_t &pipe)
{
    return pipe.kind() == kind::scaleRemap ? note_table::scaleRemap
                                           : static_cast<int>(note_table::kindField.read(pipe));
}
int note_table_get_degree_count(const pipe_t &pipe);
// The built-in scale that the pipe holds; null for a table of its own.
const scale_t *note_table_find_scale(const pipe_t &pipe);
// A Degree to Note table of the natural minor scale, whose 6th and 7th can be raised.
bool note_table_is_minor_scale(const pipe_t &pipe);
