#pragma once

#include "engine/pipe.h"

// The parameters of each kind by number, as mapping records and the device's messages name them.
// Stored presets rely on these numbers: none may change. A run of like parameters is given by its
// first and its last.

inline constexpr ParamIndex bypassParam = 0; // of every kind

// Input and Output
namespace io_param {
enum : ParamIndex { port = 1 };
}

// Filter: a switch for each filter_type, in the same order
namespace filter_param {
constexpr ParamIndex first = 1, last = 18;
}

namespace channel_filter_param {
enum : ParamIndex { firstChannel = 1, lastChannel = 16 };
}

// The three range filters. For channels `ranges` is the set of channels; for notes and controllers
// it is the number of bytes in the list that follows.
namespace range_filter_param {
enum : ParamIndex { dropInRange = 1, ranges, firstByte, lastByte = 11 };
}

namespace dispatcher_param {
enum : ParamIndex { firstChannel = 1, lastChannel = 16, algorithm, surplusChannel, gracePeriod };
}

namespace sustain_param {
enum : ParamIndex { pedalOn = 1, mode };
}

// Note Remap, Channel Remap and CC Remap
namespace remap_param {
enum : ParamIndex { inLow = 1, inHigh, outLow, outHigh };
}

namespace transpose_param {
enum : ParamIndex { semitones = 1 };
}

namespace velocity_amp_param {
enum : ParamIndex { amplification = 1 };
}

namespace rescale_param {
enum : ParamIndex { source = 1, inLow, inHigh, outLow, outHigh, id, anyId };
}

namespace limiter_param {
enum : ParamIndex { source = 1, minimum, maximum, id, anyId };
}

namespace transform_param {
enum Param : ParamIndex {
    mode = 1,
    inputType,
    outputType,
    data1Source,
    data2Source,
    arg1,
    arg2,
    prioritizeRealtime,
    inputChannel,
    anyChannel,
    channelArg,
    channelSource,
    data1Low,
    data1High,
    data2Low,
    data2High,
    data1Match,
    data2Match
};
}

namespace equalizer_param {
enum : ParamIndex { low = 1, medium, high, source, anyId, id };
}

namespace harmonizer_param {
enum : ParamIndex { firstInterval = 1, lastInterval = 8, playRootNote, inversion, stepsPerOctave };
}

namespace tempo_divider_param {
enum : ParamIndex { divideBy = 1 };
}

// Sync Delay and Sync Delay Ms
namespace sync_delay_param {
enum : ParamIndex { delayBy = 1 };
}

namespace clock_param {
enum : ParamIndex {
    bpm = 1,
    started,
    firstPort, // one for each port; the engine neither sets nor reads them as parameters
    manualStart = 19,
    manualContinue,
    manualStop,
    measureDuration,
    beatDuration,
    tapTempo,
    nudgeUp,
    nudgeDown
};
}

// Scale Remap, Note to Degree and Degree to Note
namespace note_table_param {
enum : ParamIndex {
    firstEntry = 1,
    lastEntry = 15,
    base,
    transposeCToBase,
    type,
    degreeCount,
    preset, // loads a built-in scale
    natural6th,
    natural7th
};
}

namespace micro_scale_param {
enum : ParamIndex {
    scale = 1,
    pitchBendDepth,
    firstChannel,
    lastChannel = 18,
    baseNote,
    baseFrequency,
    alwaysSendPitchBend
};
}

namespace chance_param {
enum : ParamIndex { granularity = 1, chance, timedChance, period, sync, useVelocity };
}

namespace randomizer_param {
enum : ParamIndex { target = 1, positive, negative, cc, stepsPerOctave };
}

namespace delay_param {
enum : ParamIndex {
    delayTime = 1,
    noteLength,
    repetitions,
    feedback,
    dryWet,
    infinite,
    sync,
    fixedLength,
    overdub,
    pitchShift
};
}

namespace note_length_param {
enum : ParamIndex { length = 1, gate, trigger, sync, decay };
}

// Note Repeater and Arpeggiator
namespace repeater_param {
enum : ParamIndex {
    timeDivision = 1,
    noteLength,
    quantizeNoteEnds,
    swing,
    accent,
    // Arpeggiator only
    type,
    octaveRange,
    repetitions,
    retriggerOctave,
    retriggerRepetitions,
    stepsPerOctave
};
}

// CC LFO as source and as modifier
namespace lfo_param {
enum : ParamIndex {
    cc = 1,
    resolution,
    rate,
    phase,
    depth,
    waveform,
    dutyCycle,
    started,
    outputEnabled,
    mode,
    retrigger,
    syncToBPM,
    retriggerOnSysCommon,
    startOnSysCommon,
    manualRetrigger,
    oneShot,
    fourteenBit
};
}

// CC Table
namespace cc_bank_param {
enum : ParamIndex {
    firstController = 1,
    lastController = 8,
    firstValue,
    lastValue = 16,
    channel,
    mode
};
}

// CC, CC RPN and CC NRPN
namespace cc_param {
enum : ParamIndex {
    msb = 1,
    lsb,
    bothNumbers,
    useIncomingChannel,
    channel,
    minimum,
    maximum,
    // CC RPN and CC NRPN only, up to `alwaysEmitEnd`
    coarseCCEnabled,
    coarseCC,
    fineCCEnabled,
    fineCC,
    updateOn,
    alwaysEmitSelect,
    alwaysEmitBoth,
    alwaysEmitEnd,
    resolution,
    // The values that the running pipe sends, three parameters each: the upper 7 bits, the lower 7,
    // all 14. First comes the value of the pipe's own channel, then one for each of the 16
    // channels.
    firstValue,
    firstChannelValue = 20,
    lastValue = 67
};

constexpr bool isValue(ParamIndex param) { return param >= firstValue && param <= lastValue; }
// 0, 1 or 2, in the order of cc_value_settings_t::Resolution
constexpr int partOfValue(ParamIndex param) { return (param - firstValue) % 3; }
} // namespace cc_param
