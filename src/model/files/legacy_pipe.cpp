/*
 * Reads a stored pipe and rewrites its record step by step until it has the present layout.
 * readPipeRecord() unpacks the bytes, and upgradePipeRecord() then picks the conversion by the
 * pipe's kind and the file's format number. Filter, Transform and old Scale Remap records are
 * rebuilt and returned at once; the other kinds are patched in place and then get values for
 * parameters that their format lacked. Each limit is the last format that still needs the step, so
 * one record can go through several of them.
 */
#include "model/files/legacy_pipe.h"

#include "engine/kind_params.h"
#include "engine/kinds/filter_pipes.h"
#include "engine/kinds/scale_pipes.h"
#include "engine/kinds/transform_pipe.h"
#include "engine/pipe_kind.h"
#include "model/files/record_stream.h"

#include <QtEndian>

#include <algorithm>
#include <iterator>

namespace {

// Older formats stored eight parameter bytes and a 16-bit kind word, which readPipeRecord()
// unpacks itself.
constexpr int firstWithTenParameterBytes = 260;

using Changes = std::initializer_list<std::pair<ParamIndex, std::uint32_t>>;

// Applies the changes in the order listed, which matters where setting one parameter resets
// another.
void set(pipe_t &pipe, Changes changes)
{
    for (const auto &[param, value] : changes)
        pipe_set_param(pipe, param, value);
}

// The bypass and broken flags: the upper two bits of the kind byte.
void copyFlags(const pipe_t &from, pipe_t &to)
{
    // Keeps the lower six bits of the target, which are its kind: 0x05 with flags from 0xC9 gives
    // 0xC5. Pipes built afresh need this, or a bypassed pipe would come back active.
    to[10] = static_cast<std::uint8_t>((to[10] & 0x3F) | (from[10] & 0xC0));
}

// What stands at `index`, or 0 behind the table's end.
template <std::size_t size> std::uint32_t lookUp(const std::uint8_t (&table)[size], unsigned index)
{
    // The index is a raw byte of the file and can be as high as 255, so it is checked before the
    // table is read.
    return index < size ? table[index] : 0;
}

// Up to format 259 a Filter also dropped channels, by bits 15 to 30 of its mask (16 to 31 up to
// format 258). Those become a Channel Filter in front of it.
std::vector<UpgradedPipe> upgradeFilter(pipe_t old, int format)
{
    constexpr Field types{0, 0, 32};
    // Sixteen bits, 15 to 30, one for each MIDI channel.
    constexpr std::uint32_t channelBits = 0x7FFF8000;
    std::uint32_t mask = types.read(old);
    // Moves the channel bits down by one, so that 0x00010000 becomes 0x8000, and drops bits 8 to
    // 15. From here on, formats 258 and 259 look the same.
    if (format <= 258)
        mask = (mask >> 1 & channelBits) | (mask & 0xFF);
    types.write(old, mask);
    // An empty mask must return here: neither branch below would add a pipe, and the Filter would
    // vanish from its pipeline.
    if (format > 259 || mask == 0)
        return {
            {old, {}}
        };

    std::vector<UpgradedPipe> pipes;
    // The Channel Filter is added first because the order of the result is the order in the
    // pipeline. Bit 15 becomes bit 0, so 0x18000 gives channel mask 3. If no other bit is set, it
    // replaces the Filter altogether.
    if (mask & channelBits) {
        pipe_t channels = make_filter_channel_pipe(static_cast<std::uint16_t>(mask >> 15));
        copyFlags(old, channels);
        pipes.push_back({channels, {}});
        mask &= ~channelBits;
    }
    if (mask != 0) {
        // One old bit for each group becomes one bit for each message type: 0x40 turns into bits 7
        // to 11, 0x80 into bits 12 to 17. Both old bits are cleared first, since bit 7 now belongs
        // to the first group. A mask of 0xC1 becomes 0x3FF81.
        constexpr std::uint32_t systemCommon = 0x40, realTime = 0x80;
        std::uint32_t newMask = mask & ~(systemCommon | realTime);
        newMask |= mask & systemCommon ? 0xF80 : 0;
        newMask |= mask & realTime ? 0x3F000 : 0;
        pipe_t filter = old;
        types.write(filter, newMask);
        pipes.push_back({filter, {}});
    }
    return pipes;
}

// Byte 6 held the output ports, then 8 of them, and byte 7 whether the clock runs.
void upgradeClock(pipe_t &pipe)
{
    constexpr Field outputPorts{6, 0, 16};
    // Has to be read before the ports are written, because their field is now 16 bits wide and
    // covers byte 7 too.
    const bool isStarted = pipe[7] != 0;
    outputPorts.write(pipe, pipe[6]);
    pipe_set_param(pipe, clock_param::started, isStarted);
}

using namespace transform_param;

// What an output of the Transform pipe is filled with.
enum Source : std::uint8_t { Arg1, Arg2, ChannelArg, InputData1, InputData2, IncomingChannel };
// Indexed by the two-bit source code of the second and third layouts. Today's numbers differ, as
// ChannelArg lies in between: code 2 is InputData1, which is now 3. Four entries match the mask of
// 3 at each lookup.
constexpr Source dataSources[] = {Arg1, Arg2, InputData1, InputData2};

// clang-format off
UpgradedPipe upgradeFirstTransform(const pipe_t &old)
{
    // Old type number to present one: 2 becomes 3, for example, and both 0 and 1 become 0. Numbers
    // above 7 also give 0, through lookUp().
    constexpr std::uint8_t types[] = {0, 0, 3, 4, 6, 8, 9, 10};
    pipe_t pipe = make_transform_pipe();
    set(pipe, {
        {inputType,          lookUp(types, old[0])},
        {outputType,         lookUp(types, old[1])},
        {mode,               old[2] != 0 ? 2 : 0},
        {arg1,               old[3] & 0x7F},
        {arg2,               0},
        {prioritizeRealtime, true},
        {inputChannel,       0},
        {channelArg,         0},
        {channelSource,      IncomingChannel},
        {anyChannel,         true},
        {data1Low,           0},
        {data1High,          127},
        {data2Low,           0},
        {data2High,          127},
    });
    // Input types 1 and 2 feed the outputs crosswise. For a type above 7 the sources stay as
    // make_transform_pipe() set them.
    if (old[0] == 1 || old[0] == 2)
        set(pipe, {{data1Source, InputData2}, {data2Source, InputData1}});
    else if (old[0] <= 7)
        set(pipe, {{data1Source, InputData1}, {data2Source, InputData2}});
    // Comes after the choice by input type because it overrides it: output type 2 takes its first
    // value from the argument, whatever comes in.
    if (old[1] == 2)
        set(pipe, {{data1Source, Arg1}, {data2Source, InputData1}});
    copyFlags(old, pipe);
    // The parameters were numbered differently in this layout, so mappings to old numbers 1 to 4
    // have to be redirected. The two later layouts need no such table.
    return {pipe, {{1, inputType}, {2, outputType}, {3, arg1}, {4, mode}}};
}

// Byte 5 is packed: bit 0 is prioritizeRealtime, bits 1 and 2 the source of the first value, bits
// 3 and 4 that of the second. So 0x1D means true, InputData1 and InputData2.
pipe_t upgradeSecondTransform(const pipe_t &old)
{
    constexpr std::uint8_t types[] = {0, 1, 3, 4, 5, 6, 8, 9, 10};
    pipe_t pipe = make_transform_pipe();
    set(pipe, {
        {inputType,          lookUp(types, old[0])},
        {outputType,         lookUp(types, old[1])},
        {mode,               old[2] <= 2 ? old[2] : 0},
        {arg1,               old[3] & 0x7F},
        {arg2,               old[4] & 0x7F},
        {prioritizeRealtime, old[5] & 1},
        {data1Source,        dataSources[old[5] >> 1 & 3]},
        {data2Source,        dataSources[old[5] >> 3 & 3]},
    });
    copyFlags(old, pipe);
    return pipe;
}

pipe_t upgradeThirdTransform(const pipe_t &old)
{
    // Five fields share the first two bytes, low byte first: input type in bits 11 to 15, output
    // type in 6 to 10, mode in 4 and 5, then two bits for each source. Bytes 0x2B, 0x19 make
    // 0x192B: types 3 and 4, mode 2, InputData1 and InputData2. The types already have their
    // present numbers and need no table.
    const unsigned word = old[0] | old[1] << 8;
    pipe_t pipe = make_transform_pipe();
    set(pipe, {
        {inputType,          word >> 11},
        {outputType,         word >> 6 & 0x1F},
        {mode,               word >> 4 & 3},
        {data1Source,        dataSources[word >> 2 & 3]},
        {data2Source,        dataSources[word & 3]},
        {arg1,               old[2] & 0x7F},
        {arg2,               old[3] & 0x7F},
        {prioritizeRealtime, old[5] >> 7},
        {channelArg,         old[4] & 0x0F},
        {channelSource,      old[2] & 0x80 ? IncomingChannel : ChannelArg},
        {inputChannel,       old[4] >> 4},
        {anyChannel,         old[3] >> 7},
        {data1Low,           old[5] & 0x7F},
        {data1High,          old[6] & 0x7F},
        {data1Match,         old[6] >> 7},
        {data2Low,           old[7] & 0x7F},
        {data2High,          old[8] & 0x7F},
        {data2Match,         old[7] >> 7},
    });
    copyFlags(old, pipe);
    return pipe;
}
// clang-format on

// The record of the Transform pipe had three layouts before the present one.
UpgradedPipe upgradeTransform(const pipe_t &old, int format)
{
    // The limits must be tested in rising order, as each test relies on the ones before it having
    // failed.
    if (format <= 261)
        return upgradeFirstTransform(old);
    if (format <= 263)
        return {upgradeSecondTransform(old), {}};
    return {format <= 272 ? upgradeThirdTransform(old) : old, {}};
}

// A cycle of so many MIDI clocks was once stored as half of them.
void upgradeSyncedRate(pipe_t &pipe)
{
    constexpr std::uint16_t rates[][2] = {
        {2,    4   },
        {3,    6   },
        {4,    8   },
        {6,    12  },
        {8,    16  },
        {9,    18  },
        {12,   24  },
        {16,   32  },
        {18,   36  },
        {24,   48  },
        {32,   64  },
        {36,   72  },
        {48,   96  },
        {64,   144 }, // no cycle has 128 clocks
        {72,   144 },
        {96,   192 },
        {144,  288 },
        {192,  384 },
        {288,  576 },
        {384,  768 },
        {768,  1536},
        {1536, 3072},
    };
    // The table is searched once, with the stored value, so 2 becomes 4 and is not doubled again
    // to 8. A rate that is not in the left column stays as it is.
    const std::uint32_t present = pipe_get_param(pipe, lfo_param::rate);
    const auto row = std::ranges::find_if(rates, [=](const auto &r) { return r[0] == present; });
    if (row != std::end(rates))
        pipe_set_param(pipe, lfo_param::rate, (*row)[1]);
}

// The old table stood in the same nibbles as today, its base note in byte 7. The old bypass flag
// had no effect, so it is dropped.
UpgradedPipe upgradeScaleRemap(const pipe_t &old)
{
    // The low nibble of byte 7 is the base note and its top bit the transpose switch. The six
    // bytes copied next hold twelve nibbles, one for each note.
    pipe_t pipe = make_scale_remap_pipe(old[7] & 0x0F);
    std::copy_n(old.bytes.begin(), 6, pipe.bytes.begin());
    pipe[6] = pipe[7] = 0;
    pipe_set_param(pipe, note_table_param::transposeCToBase, old[7] >> 7);
    return {
        pipe, {{13, 17}, {15, 18}}
    };
}

// A parameter that a kind got after a format, and the value that leaves older pipes as they were.
struct Addition {
    // `after` is the last format without the parameter: with 273, a pipe of format 273 gets the
    // value and one of format 274 keeps its own.
    int kind, after;
    ParamIndex param;
    std::uint32_t value;
};

// clang-format off
constexpr Addition additions[] = {
    {kind::limiter,     262, limiter_param::id,                0},
    {kind::limiter,     262, limiter_param::anyId,             true},
    {kind::rescale,     262, rescale_param::id,                0},
    {kind::rescale,     262, rescale_param::anyId,             true},
    {kind::equalizer,   262, equalizer_param::source,          0}, // velocity by note
    {kind::microScale,  262, micro_scale_param::baseNote,      60}, // middle C...
    {kind::microScale,  262, micro_scale_param::baseFrequency, 0x4382D013}, // ...at 261.62558 Hz
    {kind::lfoSource,   263, lfo_param::oneShot,               false},
    {kind::lfoModifier, 263, lfo_param::oneShot,               false},
    {kind::dispatcher,  264, dispatcher_param::algorithm,      0}, // round robin
    {kind::dispatcher,  264, dispatcher_param::surplusChannel, ~0u}, // that of the oldest note
    {kind::dispatcher,  264, dispatcher_param::gracePeriod,    156}, // 50 ms
    {kind::clock,       273, clock_param::measureDuration,     4}, // four...
    {kind::clock,       273, clock_param::beatDuration,        2}, // ...quarters
    {kind::harmonizer,  276, harmonizer_param::stepsPerOctave, 12},
    {kind::arpeggiator, 276, repeater_param::stepsPerOctave,   12},
    {kind::randomizer,  276, randomizer_param::stepsPerOctave, 12},
};
// clang-format on

std::vector<UpgradedPipe> upgradePipeRecord(pipe_t pipe, int format)
{
    // These kinds return early and never reach the additions, so a row for a Filter or Transform
    // in that table would have no effect.
    if (pipe.kind() == kind::filterType)
        return upgradeFilter(pipe, format);
    if (pipe.kind() == kind::transform)
        return {upgradeTransform(pipe, format)};
    if (pipe.kind() == kind::scaleRemap && format <= 276)
        return {upgradeScaleRemap(pipe)};
    if (pipe.kind() == kind::clock && format <= 260)
        upgradeClock(pipe);
    // Without syncToBPM the rate does not count clocks and must not be converted.
    if (pipe.kind() == kind::lfoModifier && format <= 274 &&
        pipe_get_param(pipe, lfo_param::syncToBPM))
        upgradeSyncedRate(pipe);
    for (const auto &[kind, after, param, value] : additions) {
        // Several rows can apply to one pipe: a Clock of format 260 gets both its measure and its
        // beat duration, after upgradeClock() has rearranged its bytes.
        if (kind == pipe.kind() && format <= after)
            pipe_set_param(pipe, param, value);
    }
    return {
        {pipe, {}}
    };
}

} // namespace

std::vector<UpgradedPipe> readPipeRecord(QDataStream &stream, int format)
{
    if (format >= firstWithTenParameterBytes)
        return upgradePipeRecord(readStoredPipe(stream), format);
    pipe_t pipe;
    qint16 kindWord;
    qint32 low, middle;
    stream >> kindWord >> low >> middle;
    // The flags were the top two bits of the word and move to the top of the byte: 0x8005 becomes
    // 0x85. The sign that the shift drags in is masked off.
    pipe[10] = static_cast<std::uint8_t>((kindWord & 0xFF) | (kindWord >> 8 & 0xC0));
    // The record is little-endian whatever the machine and the stream use, so the bytes are placed
    // explicitly.
    qToLittleEndian(low, &pipe.bytes[0]);
    qToLittleEndian(middle, &pipe.bytes[4]);
    return upgradePipeRecord(pipe, format);
}
