#pragma once

#include "model/pipes/edit_values.h"

// How stored values read. None of these texts is translated.

QString timeDivisionLabel(std::uint16_t clocks); // "1/8T", "4 bars", "1 / 5 clocks"
// A choice among `ticks`: selects the first that is at least `clocks` long, or none.
ComboValue timeDivisionChoice(std::span<const std::uint16_t> ticks, std::uint16_t clocks);

QString noteValueText(const NoteValue &note);
QString optionalNoteValueText(const OptionalNoteValue &note); // "Off" for -1
QString fullNoteText(int note); // "C4" in the application's note style

// How notes read everywhere: a NoteValue::DisplayStyle, MiddleC4 at first.
int noteDisplayStyle();
void setNoteValueDisplay(int style);

QString rangeListText(const std::vector<RangeValue::Range> &ranges,
                      bool asNotes); // "None" for none
// The list in the record of a range filter, and the channel set of one.
std::vector<RangeValue::Range> unpackRangeList(std::span<const std::uint8_t> bytes);
std::vector<RangeValue::Range> maskToRangeList(std::uint16_t channels);

QString scaleName(const pipe_t &pipe); // "Custom" for a table that is no built-in scale
