#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

// What the table in a pipe's record is for.
namespace note_table {
enum Kind : int { scaleRemap, noteToDegree, degreeToNote };
}

// A scale that people choose by name; the row is the value of the Preset parameter.
struct scale_t {
    const char *name;
    // By the kind of table, packed. They give the pitch class that each one moves to, the degree of
    // each pitch class, and the pitch class of each degree.
    std::array<std::uint64_t, 3> tables;
    int degreeCount;
};
extern const std::span<const scale_t> builtin_scales;

const scale_t *scale_find_by_name(std::string_view name); // null: none
// The first with this table; null: none.
const scale_t *scale_find_by_table(std::uint64_t table, int kind);

// Up to 16 entries of 4 bits, the first one lowest. In a table 15 is no note.
constexpr std::uint64_t pack_nibbles(std::span<const std::uint8_t> entries)
{
    std::uint64_t packed = 0;
    for (std::size_t i = 0; i < entries.size(); ++i)
        packed |= std::uint64_t{entries[i] & 0x0Fu} << 4 * i;
    return packed;
}
