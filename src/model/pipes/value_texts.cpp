/*
 * Turns stored numbers into the texts that the user reads: lengths in clocks, notes, lists of
 * ranges and scales. Notes in range lists pass through the same function as single ones, so they
 * follow one display style. Two further functions unpack the stored forms of a range list into the
 * ranges that rangeListText takes.
 */
#include "model/pipes/value_texts.h"

#include "engine/kinds/scale_pipes.h"
#include "model/pipes/note_names.h"

#include <algorithm>

namespace {

struct Division {
    std::uint16_t clocks;
    const char *label;
};

// A quarter note is 24 clocks and a bar is 96. T marks two thirds of a length, so 1/8T is 12 * 2 /
// 3 = 8; the dot marks one and a half, 18.
constexpr Division divisions[] = {
    {1,    "1/64"    },
    {2,    "1/32T"   },
    {3,    "1/32"    },
    {4,    "1/16T"   },
    {6,    "1/16"    },
    {8,    "1/8T"    },
    {9,    "1/16•" },
    {12,   "1/8"     },
    {16,   "1/4T"    },
    {18,   "1/8•"  },
    {24,   "1/4"     },
    {32,   "1/2T"    },
    {36,   "1/4•"  },
    {48,   "1/2"     },
    {64,   "1T"      },
    {72,   "1/2•"  },
    {96,   "1 bar"   },
    {144,  "1.5 bars"},
    {192,  "2 bars"  },
    {288,  "3 bars"  },
    {384,  "4 bars"  },
    {576,  "6 bars"  },
    {768,  "8 bars"  },
    {1536, "16 bars" },
    {3072, "32 bars" },
    {6144, "64 bars" },
};

int applicationNoteStyle = NoteValue::MiddleC4;

std::span<const char *const> noteNamesOfType(int displayType)
{
    switch (displayType) {
    case NoteValue::PitchClass:
    case NoteValue::FullNote:
        return noteNames;
    case NoteValue::ScaleDegree:
        return scaleDegrees;
    case NoteValue::RomanNumeral:
        return romanNumerals;
    default:
        return {};
    }
}

// Note numbers end at 127, so a higher value reads as the top note, while as a plain number it is
// shown unchanged.
QString rangeEndText(std::uint8_t value, bool asNote)
{
    return asNote ? fullNoteText(std::min<int>(value, 127)) : QString::number(value);
}

} // namespace

QString timeDivisionLabel(std::uint16_t clocks)
{
    const auto division = std::ranges::find(divisions, clocks, &Division::clocks);
    if (division == std::end(divisions))
        return QStringLiteral("1 / %1 clocks").arg(clocks);
    return QString::fromUtf8(division->label);
}

ComboValue timeDivisionChoice(std::span<const std::uint16_t> ticks, std::uint16_t clocks)
{
    QStringList labels;
    for (const std::uint16_t division : ticks)
        labels << timeDivisionLabel(division);
    // `ticks` must ascend. With 6, 12 and 24, a length of 10 selects index 1, and 30 lies beyond
    // the last and gives -1.
    const auto selected = std::ranges::lower_bound(ticks, clocks);
    const int index = selected == ticks.end() ? -1 : static_cast<int>(selected - ticks.begin());
    return {labels, labels, index};
}

QString noteValueText(const NoteValue &note)
{
    const int style = note.effectiveDisplayStyle();
    const std::span<const char *const> names = noteNamesOfType(note.displayType);
    // An empty list of names also has to stop here because its size is the divisor below.
    if (names.empty() || style < NoteValue::Numbers || style > NoteValue::MiddleC3)
        return QStringLiteral("Unknown display type!");

    const int shown = note.value + note.offset, count = static_cast<int>(names.size());
    // Adding the count keeps the index positive for sums below 0: with twelve names, -1 gives (-1
    // + 12) % 12 = 11.
    const int name = (shown % count + count) % count;
    const bool hasOctave = note.displayType == NoteValue::FullNote;
    if (style == NoteValue::Numbers)
        return QString::number(hasOctave ? shown : name);
    if (!hasOctave)
        return names[name];
    // Taking off the index first makes the division exact, also below 0: 60 gives 60 / 12 = 5, and
    // -1 gives (-1 - 11) / 12 = -1. The distance of the style from MiddleC5 is then subtracted.
    return names[name] + QString::number((shown - name) / count - style + NoteValue::MiddleC5);
}

QString optionalNoteValueText(const OptionalNoteValue &note)
{
    return note.value == -1 ? QStringLiteral("Off") : noteValueText(note);
}

QString fullNoteText(int note)
{
    NoteValue value;
    value.value = note;
    return noteValueText(value);
}

int noteDisplayStyle() { return applicationNoteStyle; }

// Texts made before the change keep their old style until they are made again.
void setNoteValueDisplay(int style) { applicationNoteStyle = style; }

QString rangeListText(const std::vector<RangeValue::Range> &ranges, bool asNotes)
{
    if (ranges.empty())
        return QStringLiteral("None");
    QStringList texts;
    for (const auto [low, high] : ranges) {
        const QString first = rangeEndText(low, asNotes);
        texts << (low == high ? first : first + '-' + rangeEndText(high, asNotes));
    }
    return texts.join(", ");
}

std::vector<RangeValue::Range> unpackRangeList(std::span<const std::uint8_t> bytes)
{
    constexpr std::uint8_t rangeBit = 0x80, valueBits = 0x7F;
    std::vector<RangeValue::Range> ranges;
    // The bytes 0x81, 0x03, 0x05 read as 1-3 and 5: a set top bit makes the next byte the upper
    // end. If the list stops before that byte, the begun range is dropped.
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const std::uint8_t low = bytes[i] & valueBits;
        if (!(bytes[i] & rangeBit))
            ranges.push_back({low, low});
        else if (++i < bytes.size())
            ranges.push_back({low, static_cast<std::uint8_t>(bytes[i] & valueBits)});
    }
    return ranges;
}

std::vector<RangeValue::Range> maskToRangeList(std::uint16_t channels)
{
    std::vector<RangeValue::Range> ranges;
    for (std::uint8_t channel = 1; channel <= 16; ++channel) {
        // Bit 0 is channel 1. The mask 0x17 has the bits 0, 1, 2 and 4 set and gives 1-3 and 5.
        if (!(channels >> (channel - 1) & 1))
            continue;
        if (!ranges.empty() && ranges.back().high == channel - 1)
            ranges.back().high = channel;
        else
            ranges.push_back({channel, channel});
    }
    return ranges;
}

QString scaleName(const pipe_t &pipe)
{
    if (note_table_get_kind(pipe) > note_table::degreeToNote)
        return {};
    const scale_t *const scale = note_table_find_scale(pipe);
    return scale ? scale->name : "Custom";
}
