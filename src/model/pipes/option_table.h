#pragma once

#include <QString>

#include <span>

// The named options of a parameter; the row is the stored value. JSON writes the token.
struct Option {
    const char *token, *label;
};
using OptionTable = std::span<const Option>;

// Empty for a value outside the table.
QString optionLabel(OptionTable options, unsigned value);

namespace options {

extern const OptionTable messageTypes;
extern const OptionTable transformArguments;
extern const OptionTable transformActions;
extern const OptionTable equalizerSources;
extern const OptionTable valueSources;
extern const OptionTable lfoWaveforms;
extern const OptionTable lfoRates;
extern const OptionTable lfoRetriggers;
extern const OptionTable lfoModulationModes;
extern const OptionTable beatDurations;
extern const OptionTable chanceModes;
extern const OptionTable randomizerTargets;
extern const OptionTable arpeggiatorPatterns;
extern const OptionTable noteLengthTriggers;
extern const OptionTable sustainModes;
extern const OptionTable dispatcherModes;
extern const OptionTable ccBankModes;
extern const OptionTable ccUpdateModes;
extern const OptionTable ccResolutions;
extern const OptionTable rangeMatchModes; // inside or outside
extern const OptionTable mappingSources;
extern const OptionTable mappingModes;

} // namespace options

// What an argument (0-5) of the Transform pipe is called for a message type; "N/A" where it has
// none.
QString transformArgumentLabel(unsigned argument, unsigned messageType);
