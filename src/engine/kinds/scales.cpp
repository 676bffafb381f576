/*
 * Builds a table of scales at compile time and searches it by name or by packed table. Each row is
 * written as two strings of twelve digits. entries() turns a string into numbers, and scale()
 * works out the third table and the degree count from the second string, then packs all three for
 * the comparison in scale_find_by_table(). Nothing here changes at run time, so the pointers that
 * the searches return stay valid as long as the program runs.
 */
#include "engine/kinds/scales.h"

#include <algorithm>

namespace {

using Entries = std::array<std::uint8_t, 12>;

// One digit per entry: 0-9, A, B, and - for no note.
constexpr Entries entries(std::string_view digits)
{
    Entries entries{};
    for (std::size_t i = 0; i < entries.size(); ++i) {
        // Twelve characters are read whatever the length, so each string needs one for every pitch
        // class.
        const char digit = digits[i];
        // The dash has to be tested first: its character code lies below that of 0, so the last
        // branch would make it negative. B gives 66 - 65 + 10 = 11, and 7 gives 55 - 48 = 7.
        entries[i] = digit == '-' ? 15 : digit >= 'A' ? digit - 'A' + 10 : digit - '0';
    }
    return entries;
}

// `moves` is the table of a Scale Remap, `degrees` that of a Note to Degree pipe. A degree that two
// notes share plays the lower one.
constexpr scale_t scale(const char *name, std::string_view moves, std::string_view degrees)
{
    const Entries degreeOfNote = entries(degrees);
    // Entries from count on stay 0, not 15, so only the degree count tells them from a real degree
    // that plays pitch class 0.
    Entries noteOfDegree{};
    int count = 0;
    for (std::uint8_t note = 0; note < degreeOfNote.size(); ++note) {
        // Takes a note only when it carries the next degree due, so the degrees in a string must
        // rise from 0 without gaps. In Minor, 0-12-3-45566, notes 8 and 9 both have degree 5: note
        // 8 is stored and count becomes 6, so note 9 is passed over. The result is 0, 2, 3, 5, 7,
        // 8, 10 with a count of 7. A dash is 15 and can't equal count, which is at most 11 here.
        if (degreeOfNote[note] == count)
            noteOfDegree[count++] = note;
    }
    // The order of the three tables must follow note_table::Kind, which indexes them. Twelve
    // entries fill the low 48 bits, and the rest stay zero.
    return {
        name,
        {pack_nibbles(entries(moves)), pack_nibbles(degreeOfNote), pack_nibbles(noteOfDegree)},
        count
    };
}

// clang-format off
constexpr scale_t scales[] = {
    scale("Chromatic",            "0123456789AB", "0123456789AB"),
    scale("Black Keys Only",      "-1-3--6-8-A-", "-0-1--2-3-4-"),
    scale("5 White Keys",         "0-2-45-7----", "0-1-23-4----"),
    scale("6 White Keys",         "0-2-45-7-9--", "0-1-23-4-5--"),
    scale("7 White Keys (Major)", "0-2-45-7-9-B", "0-1-23-4-5-6"),
    scale("8 Chromatic Keys",     "01234567----", "01234567----"),
    scale("9 Chromatic Keys",     "012345678---", "012345678---"),
    scale("Major",                "00224557799B", "0-1-23-4-5-6"),
    scale("Minor",                "0023355788AA", "0-12-3-45566"),
    scale("Harmonic Major",       "0022455788BB", "0-1-23-45--6"),
    scale("Harmonic Minor",       "0023355788BB", "0-12-3-45--6"),
    scale("Jazz/Melodic Minor",   "00233557799B", "0-12-3-4-5-6"),
    scale("Dorian",               "0023355779AA", "0-12-3-4-56-"),
    scale("Phrygian",             "0113355788AA", "01-2-3-45-6-"),
    scale("Lydian",               "00224467799B", "0-1-2-34-5-6"),
    scale("Mixolydian",           "0022455779AA", "0-1-23-4-56-"),
    scale("Locrian",              "0113356688AA", "01-2-34-5-6-"),
    scale("Major Pentatonic",     "002244777999", "0-1-2--3-4--"),
    scale("Minor Pentatonic",     "003335577AAA", "0--1-2-3--4-"),
    scale("Suspended Pentatonic", "002255577AAA", "0-1--2-3--4-"),
    scale("Blues Hexatonic",      "003356777AAA", "0--1-234--5-"),
    scale("Blues Seven-Note",     "002335677AAA", "0-12-345--6-"),
    scale("Blues Nine-Note",      "0023356779AB", "0-12-345-678"),
    scale("Boogie-Woogie",        "0023455779AB", "0-1234-5-678"),
    scale("Altered",              "0113446688AA", "01-23-4-5-6-"),
    scale("Bebop Dominant",       "0022455779AB", "0-1-23-4-567"),
    scale("Bebop Major",          "00224557899B", "0-1-23-456-7"),
    scale("Bebop Minor",          "00233557899B", "0-12-3-456-7"),
    scale("Bebop Dorian",         "0023455779AA", "0-1234-5-67-"),
    scale("Diminished (H-W)",     "0113446779AA", "01-23-45-67-"),
    scale("Diminished (W-H)",     "00233566899B", "0-12-34-56-7"),
    scale("Lydian Dominant",      "0022446779AA", "0-1-2-34-56-"),
    scale("Whole-Tone",           "0022446688AA", "0-1-2-3-4-5-"),
    scale("Augmented",            "0033447788BB", "0--12--34--5"),
    scale("Enigmatic",            "011446688AAB", "01--2-3-4-56"),
    scale("Gypsy",                "0023366788AA", "0-12--345-6-"),
    scale("Hungarian Major",      "0033466779AA", "0-12--34-56-"),
    scale("Hungarian Minor",      "0023366788BB", "0-12--345--6"),
    scale("Leading Whole-Tone",   "0022446688AB", "0-1-2-3-4-56"),
    scale("Mystic",               "002246677AAA", "0-1-2-34--5-"),
    scale("Neapolitan Dorian",    "0113355779AA", "01-2-3-4-56-"),
    scale("Neapolitan Major",     "01144557799B", "01-23--4-5-6"),
    scale("Neapolitan Minor",     "0113355788BB", "01-2-3-45--6"),
    scale("Neapolitan Mixolydian","0114455779AA", "01--23-4-56-"),
    scale("Prometheus",           "0022446699AA", "0-1-2-3--45-"),
    scale("Algerian",             "0023356788BB", "0-12-3456--7"),
    scale("Arabian",              "0022456688AA", "0-1-234-5-6-"),
    scale("Egyptian",             "0114455788BB", "01--23-45--6"),
    scale("Egyptian Pentatonic",  "011155778888", "01---2-34---"),
    scale("Minor Locrian",        "0023356688AA", "0-12-34-5-6-"),
    scale("Oriental",             "0114456699AA", "01--234--56-"),
    scale("Persian",              "0114456688BB", "01--234-5--6"),
    scale("Phrygian Dominant",    "0114455788AA", "01--23-45-6-"),
    scale("Saba",                 "0113366788AA", "01-2--345-6-"),
    scale("Syrian",               "0114455888BB", "01--23--4--5"),
    scale("Akebono Pentatonic",   "002333777999", "0-12---3-4--"),
    scale("Chinese",              "0004446777BB", "0---1-23---4"),
    scale("Hirajoshi Pentatonic", "002333778888", "0-12---34---"),
    scale("Iwato Pentatonic",     "011155666AAA", "01---23---4-"),
    scale("Kokinjoshi Pentatonic","011115577AAA", "01---2-3--4-"),
    scale("Pelog Pentatonic",     "011333778888", "01-2---34---"),
    scale("Yo",                   "002255577999", "0-1--2-3-4--"),
    scale("Mela Kosalam",         "00334667799B", "0-12--34-5-6"),
    scale("Mela Ramapriya",       "0113366779AA", "01-2--34-56-"),
    scale("Mela Rhisabhapriya",   "0022466788AA", "0-1-2-345-6-"),
};
// clang-format on

} // namespace

// Gives other files access to the array, which is private to this one. A new row belongs at the
// end: one put in between would shift the Preset values of those after it.
constexpr std::span<const scale_t> builtin_scales = scales;

const scale_t *scale_find_by_name(std::string_view name)
{
    // Compares the text, not the pointers, and the whole of it with its case: "Minor" does not
    // find "Minor Pentatonic", and "minor" finds nothing.
    const auto found = std::ranges::find(scales, name, &scale_t::name);
    return found == std::end(scales) ? nullptr : &*found;
}

const scale_t *scale_find_by_table(std::uint64_t table, int kind)
{
    // The kind indexes an array of three below, and a damaged record can give 3.
    if (kind < note_table::scaleRemap || kind > note_table::degreeToNote)
        return nullptr;
    // All 64 bits must agree. Different scales can share a table: Major and 7 White Keys (Major)
    // have the same degrees, so for kinds 1 and 2 the search gives the latter, which stands first.
    // Their Scale Remap tables differ, and there each is found.
    const auto found =
        std::ranges::find(scales, table, [kind](const scale_t &s) { return s.tables[kind]; });
    return found == std::end(scales) ? nullptr : &*found;
}
