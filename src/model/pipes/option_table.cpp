/*
 * Holds the names of every parameter option and finds the label for a stored number. A row's
 * position is the number that is stored, so inserting, removing or reordering rows changes what
 * existing numbers mean, while a label can be reworded freely. Each span points into the constant
 * array above it, which lives as long as the program. transformArgumentLabel adds names that
 * depend on the message type, from a second table that runs parallel to the message types.
 */
#include "model/pipes/option_table.h"

// The value is unsigned, so a negative number passed in becomes a huge one and yields an empty
// label as well.
QString optionLabel(OptionTable options, unsigned value)
{
    return value < options.size() ? options[value].label : QString();
}

namespace options {

// clang-format off
constexpr Option messageTypeRows[] = {
    {"noteOn",              "Note On"          },
    {"noteOff",             "Note Off"         },
    {"noteOnAndOff",        "Note On & Off"    },
    {"controlChange",       "Control Change"   },
    {"programChange",       "Program Change"   },
    {"polyAftertouch",      "Poly Aftertouch"  },
    {"channelPressure",     "Channel Pressure" },
    {"pitchBend",           "Pitch Bend"       },
    {"start",               "Start"            },
    {"continue",            "Continue"         },
    {"stop",                "Stop"             },
    {"songPositionPointer", "Song Pos. Pointer"},
    {"songSelect",          "Song Select"      },
    {"tuneRequest",         "Tune Request"     },
    {"clock",               "Clock"            },
    {"activeSense",         "Active Sense"     },
    {"reset",               "Reset"            },
};
// The header's extern declaration gives this constant external linkage; a namespace-scope const
// would otherwise stay private to its file. messageContents below is indexed by the same rows, so
// the two must be kept in step.
const OptionTable messageTypes = messageTypeRows;

constexpr Option transformArgumentRows[] = {
    {"arg1",            "Arg 1"       },
    {"arg2",            "Arg 2"       },
    {"channelArg",      "Ch. Arg"     },
    {"inputData1",      "Data 1"      },
    {"inputData2",      "Data 2"      },
    {"incomingChannel", "Incoming Ch."},
};
// The last three rows are the general names of the incoming data. transformArgumentLabel uses only
// the first three and words the others by message type.
const OptionTable transformArguments = transformArgumentRows;

constexpr Option transformActionRows[] = {
    {"replace",      "Replace"      },
    {"insertBefore", "Insert Before"},
    {"insertAfter",  "Insert After" },
    {"drop",         "Drop"         },
};
const OptionTable transformActions = transformActionRows;

constexpr Option equalizerSourceRows[] = {
    {"velocityNoteNumber", "Velocity (Note #)"},
    {"velocityItself",     "Velocity (itself)"},
    {"controlChange",      "Control Change"   },
    {"polyAftertouch",     "Poly Aftertouch"  },
    {"channelPressure",    "Channel Pressure" },
    {"pitchBend",          "Pitch Bend"       },
};
// Velocity takes two rows here, so the numbers are not those of valueSources: Control Change is 2
// here and 1 there.
const OptionTable equalizerSources = equalizerSourceRows;

constexpr Option valueSourceRows[] = {
    {"noteVelocity",    "Note Velocity"   },
    {"controlChange",   "Control Change"  },
    {"polyAftertouch",  "Poly Aftertouch" },
    {"channelPressure", "Channel Pressure"},
};
// ValueSourcePipe has constants of its own for rows 0 and 3, which must follow any change of
// order.
const OptionTable valueSources = valueSourceRows;

constexpr Option lfoWaveformRows[] = {
    {"sawUp",         "Saw Up"       },
    {"sawDown",       "Saw Down"     },
    {"sine",          "Sine"         },
    {"square",        "Square"       },
    {"PWM",           "PWM"          },
    {"triangle",      "Triangle"     },
    {"noise",         "Noise"        },
    {"sampleAndHold", "Sample & Hold"},
};
// Token and label may differ in more than case, as in "sampleAndHold", so neither can be derived
// from the other.
const OptionTable lfoWaveforms = lfoWaveformRows;

constexpr Option lfoRateRows[] = {
    {"8Hz",   "8 Hz"  },
    {"16Hz",  "16 Hz" },
    {"64Hz",  "64 Hz" },
    {"128Hz", "128 Hz"},
};
// The row is stored, not the frequency: 64 Hz is 2.
const OptionTable lfoRates = lfoRateRows;

constexpr Option lfoRetriggerRows[] = {
    {"none",    "None"    },
    {"onNote",  "On Note" },
    {"onChord", "On Chord"},
};
// "None" is row 0, so a plain test for zero tells whether retriggering is off.
const OptionTable lfoRetriggers = lfoRetriggerRows;

constexpr Option lfoModulationModeRows[] = {
    {"freeRunning", "Free Running"},
    {"activeMod",   "Active Mod." },
    {"passiveMod",  "Passive Mod."},
};
const OptionTable lfoModulationModes = lfoModulationModeRows;

constexpr Option beatDurationRows[] = {
    {"1",  "1" },
    {"2",  "2" },
    {"4",  "4" },
    {"8",  "8" },
    {"16", "16"},
};
// The tokens look like numbers but are not what is stored: "4" is row 2. The duration is 1 shifted
// left by the row.
const OptionTable beatDurations = beatDurationRows;

constexpr Option chanceModeRows[] = {
    {"perNote",  "Per Note" },
    {"perChord", "Per Chord"},
};
const OptionTable chanceModes = chanceModeRows;

constexpr Option randomizerTargetRows[] = {
    {"velocity",       "Velocity"         },
    {"pitchCents",     "Pitch (cents)"    },
    {"pitchSemitones", "Pitch (semitones)"},
    {"pitchOctaves",   "Pitch (octaves)"  },
    {"CCValue",        "CC Value"         },
};
// The target decides what the randomizer's controller and steps-per-octave parameters mean, as the
// dependency tables record.
const OptionTable randomizerTargets = randomizerTargetRows;

constexpr Option arpeggiatorPatternRows[] = {
    {"up",                 "Up"                  },
    {"down",               "Down"                },
    {"upAndDown",          "Up and Down"         },
    {"downAndUp",          "Down and Up"         },
    {"upAndDownIncl",      "Up and Down Incl."   },
    {"downAndUpIncl",      "Down and Up Incl."   },
    {"lowUp",              "Low Up"              },
    {"lowUpAndDown",       "Low Up and Down"     },
    {"highUp",             "High Up"             },
    {"highUpAndDown",      "High Up and Down"    },
    {"chords",             "Chords"              },
    {"random",             "Random"              },
    {"entirelyUpThenDown", "Entirely Up then Down"},
    {"entirelyDownThenUp", "Entirely Down then Up"},
};
// Fourteen rows, so 13 is the last valid number and 14 has an empty label.
const OptionTable arpeggiatorPatterns = arpeggiatorPatternRows;

constexpr Option noteLengthTriggerRows[] = {
    {"noteOn",  "Note On" },
    {"noteOff", "Note Off"},
};
const OptionTable noteLengthTriggers = noteLengthTriggerRows;

constexpr Option sustainModeRows[] = {
    {"all",           "All"           },
    {"chord",         "Chord"         },
    {"semiSostenuto", "Semi Sostenuto"},
    {"sostenuto",     "Sostenuto"     },
};
const OptionTable sustainModes = sustainModeRows;

constexpr Option dispatcherModeRows[] = {
    {"roundRobin", "Round Robin"},
    {"random",     "Random"     },
    {"pingPong",   "Ping Pong"  },
    {"chord",      "Chord"      },
    {"chordAsc",   "Chord Asc." },
    {"chordDesc",  "Chord Desc."},
};
// The three chord modes are separate rows, not one mode with a direction.
const OptionTable dispatcherModes = dispatcherModeRows;

constexpr Option ccBankModeRows[] = {
    {"takeover",  "Takeover" },
    {"immediate", "Immediate"},
};
const OptionTable ccBankModes = ccBankModeRows;

constexpr Option ccUpdateModeRows[] = {
    {"MSBAndLSB", "MSB and LSB"},
    {"MSB",       "MSB"        },
    {"LSB",       "LSB"        },
};
// The rows are not a bit mask: both bytes together are 0, the MSB alone is 1 and the LSB alone is
// 2.
const OptionTable ccUpdateModes = ccUpdateModeRows;

constexpr Option ccResolutionRows[] = {
    {"7BitMSB", "7-bit MSB"},
    {"7BitLSB", "7-bit LSB"},
    {"14Bit",   "14-bit"   },
};
// Two rows are 7 bits wide and differ in which byte they use, so the width alone does not identify
// a row.
const OptionTable ccResolutions = ccResolutionRows;

constexpr Option rangeMatchModeRows[] = {
    {"insideRange",  "Inside Range" },
    {"outsideRange", "Outside Range"},
};
const OptionTable rangeMatchModes = rangeMatchModeRows;

// A list of mappings is narrow and shows the token.
constexpr Option mappingSourceRows[] = {
    {"CC",            "CC"                },
    {"Note On",       "Note On"           },
    {"Note On & Off", "Note On & Note Off"},
};
// These tokens contain blanks and capitals, and the last differs from its label, so a lookup by
// token has to match it exactly.
const OptionTable mappingSources = mappingSourceRows;

constexpr Option mappingModeRows[] = {
    {"Scale",  "Scale" },
    {"Toggle", "Toggle"},
    {"Clip",   "Clip"  },
    {"Slice",  "Slice" },
};
// Token and label are the same text here, but rewording a token still changes what JSON holds.
const OptionTable mappingModes = mappingModeRows;
// clang-format on

} // namespace options

namespace {

// What a message carries: its two data bytes and its channel.
struct MessageContents {
    // The order matches arguments 3, 4 and 5 of the Transform pipe.
    const char *data1, *data2, *channel;
};

constexpr const char *none = "N/A", *channel = "Incoming Ch.";
// `nothing` fills the rows of types without data and also stands in for types past the end of the
// table.
constexpr MessageContents note{"Note Number", "Velocity", channel}, nothing{none, none, none};

// The row is the message type; the types behind the last carry nothing.
constexpr MessageContents messageContents[] = {
    note,
    note,
    note,
    {"CC Number",      "Value",          channel},
    {"Program Number", none,             channel},
    {"Note Number",    "Pressure",       channel},
    {"Pressure",       none,             channel},
    {"Pitch Bend LSB", "Pitch Bend MSB", channel},
    nothing,
    nothing,
    nothing,
    {"Song Pos LSB",   "Song Pos MSB",   none   },
    {"Song",           none,             none   },
};

} // namespace

// For Control Change, row 3, argument 4 is labels[1], "Value"; for Program Change the same
// argument is "N/A".
QString transformArgumentLabel(unsigned argument, unsigned messageType)
{
    if (argument < 3)
        return optionLabel(options::transformArguments, argument);

    // The check must come before the indexing, since the table ends at Song Select and later types
    // such as Clock have no row.
    const MessageContents &contents =
        messageType < std::size(messageContents) ? messageContents[messageType] : nothing;
    const char *const labels[] = {contents.data1, contents.data2, contents.channel};
    // Arguments below 3 have already returned, so the subtraction cannot wrap. An argument above 5
    // falls outside the labels and gives "N/A".
    return argument - 3 < std::size(labels) ? labels[argument - 3] : none;
}
