#include "model/files/legacy_pipe.h"

#include "engine/kinds/filter_pipes.h"
#include "engine/kinds/scale_pipes.h"
#include "engine/kinds/transform_pipe.h"
#include "engine/pipe_kind.h"

#include <QtEndian>

#include <algorithm>
#include <iterator>

namespace {

constexpr int firstWithTenParameterBytes = 260;

using Changes = std::initializer_list<std::pair<ParamIndex, std::uint32_t>>;

void set(pipe_t &pipe, Changes changes)
{
    for (const auto &[param, value] : changes)
        midilib::kindOf(pipe)->setParam({.pipe = &pipe}, param, value);
}

void copyFlags(const pipe_t &from, pipe_t &to)
{
    to[10] = static_cast<std::uint8_t>((to[10] & 0x3F) | (from[10] & 0xC0));
}

// What stands at `index`, or 0 behind the table's end.
template <std::size_t size> std::uint32_t lookUp(const std::uint8_t (&table)[size], unsigned index)
{
    return index < size ? table[index] : 0;
}

// Channels were once bits of the message filter.
std::vector<UpgradedPipe> upgradeFilter(const pipe_t &old, int format)
{
    constexpr Field types{0, 0, 32};
    constexpr std::uint32_t channelBits = 0x7FFF8000;
    std::uint32_t mask = types.read(old);
    if (format <= 258)
        mask = (mask >> 1 & channelBits) | (mask & 0xFF);
    if (format > 259 || mask == 0)
        return {
            {old, {}}
        };

    std::vector<UpgradedPipe> pipes;
    if (mask & channelBits) {
        pipe_t channels = make_filter_channel_pipe(static_cast<std::uint16_t>(mask >> 15));
        copyFlags(old, channels);
        pipes.push_back({channels, {}});
        mask &= ~channelBits;
    }
    if (mask != 0) {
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

void upgradeClock(pipe_t &pipe, int format)
{
    constexpr Field outputPorts{6, 0, 16};
    if (format <= 260) {
        const bool isStarted = pipe[7] != 0;
        outputPorts.write(pipe, pipe[6]);
        set(pipe, {
                      {2, isStarted}
        });
    }
    if (format <= 273)
        set(pipe, {
                      {22, 4},
                      {23, 2}
        }); // four quarters
}

UpgradedPipe upgradeFirstTransform(const pipe_t &old)
{
    constexpr std::uint8_t types[] = {0, 0, 3, 4, 6, 8, 9, 10};
    pipe_t pipe = make_transform_pipe();
    set(pipe, {
                  {2,                    lookUp(types, old[0])},
                  {3,                    lookUp(types,                                old[1])},
                  {1,             old[2] != 0 ? 2 : 0},
                  {6,old[3] & 0x7F       },
                  {7,                   0                       },
                  {8, 1},
                  {9,                   0                                         },
                  {11, 0},
                  {12,                   5                                                           },
                  {10, 1},
                  {13,                   0                                                                             },
                  {14, 127},
                  {15,                 0                                                                                             },
                  {16,   127}
    });
    if (old[0] == 1 || old[0] == 2)
        set(pipe, {
                      {4, 4},
                      {5, 3}
        });
    else if (old[0] <= 7)
        set(pipe, {
                      {4, 3},
                      {5, 4}
        });
    if (old[1] == 2)
        set(pipe, {
                      {4, 0},
                      {5, 3}
        });
    copyFlags(old, pipe);
    return {
        pipe, {{1, 2}, {2, 3}, {3, 6}, {4, 1}}
    };
}

constexpr std::uint8_t transformSources[] = {0, 1, 3, 4};

pipe_t upgradeSecondTransform(const pipe_t &old)
{
    constexpr std::uint8_t types[] = {0, 1, 3, 4, 5, 6, 8, 9, 10};
    pipe_t pipe = make_transform_pipe();
    set(pipe, {
                  {2,                                  lookUp(types,                             old[0])},
                  {3,                                  lookUp(types,                                                                          old[1])},
                  {1,                           old[2] <= 2 ? old[2] : 0},
                  {6,old[3] & 0x7F                              },
                  {7,                                      old[4] & 0x7F                                               },
                  {8,old[5] & 1},
                  {4,                                         transformSources[old[5] >> 1 & 3]                                                                                                        },
                  {5,transformSources[old[5] >> 3 & 3]}
    });
    copyFlags(old, pipe);
    return pipe;
}

pipe_t upgradeThirdTransform(const pipe_t &old)
{
    const unsigned word = old[0] | old[1] << 8;
    pipe_t pipe = make_transform_pipe();
    set(pipe, {
                  {2,  word >> 11                     },
                  {3,  word >> 6 & 0x1F               },
                  {1,  word >> 4 & 3                  },
                  {4,  transformSources[word >> 2 & 3]},
                  {5,  transformSources[word & 3]     },
                  {6,  old[2] & 0x7F                  },
                  {7,  old[3] & 0x7F                  },
                  {8,  old[5] >> 7                    },
                  {11, old[4] & 0x0F                  },
                  {12, old[2] & 0x80 ? 5 : 2          },
                  {9,  old[4] >> 4                    },
                  {10, old[3] >> 7                    },
                  {13, old[5] & 0x7F                  },
                  {14, old[6] & 0x7F                  },
                  {17, old[6] >> 7                    },
                  {15, old[7] & 0x7F                  },
                  {16, old[8] & 0x7F                  },
                  {18, old[7] >> 7                    }
    });
    copyFlags(old, pipe);
    return pipe;
}

UpgradedPipe upgradeTransform(const pipe_t &old, int format)
{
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
        {64,   144 },
        {72,   144 },
        {96,   192 },
        {144,  288 },
        {192,  384 },
        {288,  576 },
        {384,  768 },
        {768,  1536},
        {1536, 3072},
    };
    constexpr ParamIndex rate = 3;
    const std::uint32_t present = pipe_get_param(pipe, rate);
    const auto row = std::ranges::find_if(rates, [=](const auto &r) { return r[0] == present; });
    if (row != std::end(rates))
        set(pipe, {
                      {rate, (*row)[1]}
        });
}

void upgradeLfo(pipe_t &pipe, int format)
{
    constexpr ParamIndex syncToBPM = 12, oneShot = 16;
    if (format <= 263)
        set(pipe, {
                      {oneShot, 0}
        });
    if (format <= 274 && pipe.kind() == kind::lfoModifier && pipe_get_param(pipe, syncToBPM))
        upgradeSyncedRate(pipe);
}

// The table stood in the same nibbles, its base in another byte. Old bypass flags never counted.
UpgradedPipe upgradeScaleRemap(const pipe_t &old)
{
    constexpr Field transposeCToBase{8, 7, 1};
    pipe_t pipe = make_scale_remap_pipe(old[7] & 0x0F);
    std::copy_n(old.bytes.begin(), 6, pipe.bytes.begin());
    pipe[6] = pipe[7] = 0;
    transposeCToBase.write(pipe, old[7] >> 7);
    return {
        pipe, {{13, 17}, {15, 18}}
    };
}

std::vector<UpgradedPipe> upgradePipeRecord(pipe_t pipe, int format)
{
    switch (pipe.kind()) {
    case kind::filterType:
        return upgradeFilter(pipe, format);
    case kind::transform:
        return {upgradeTransform(pipe, format)};
    case kind::scaleRemap:
        if (format <= 276)
            return {upgradeScaleRemap(pipe)};
        break;
    case kind::clock:
        upgradeClock(pipe, format);
        break;
    case kind::lfoSource:
    case kind::lfoModifier:
        upgradeLfo(pipe, format);
        break;
    case kind::limiter:
        if (format <= 262)
            set(pipe, {
                          {4, 0},
                          {5, 1}
            }); // any id
        break;
    case kind::rescale:
        if (format <= 262)
            set(pipe, {
                          {6, 0},
                          {7, 1}
            }); // any id
        break;
    case kind::equalizer:
        if (format <= 262)
            set(pipe, {
                          {4, 0}
            }); // velocity by note
        break;
    case kind::microScale:
        if (format <= 262)
            set(pipe, {
                          {19, 60        },
                          {20, 0x4382D013}
            }); // middle C at 261.62558 Hz
        break;
    case kind::dispatcher:
        if (format <= 264)
            set(pipe, {
                          {17, 0  },
                          {18, ~0u},
                          {19, 156}
            });
        break;
    case kind::harmonizer:
    case kind::arpeggiator:
        if (format <= 276)
            set(pipe, {
                          {11, 12}
            }); // steps per octave
        break;
    case kind::randomizer:
        if (format <= 276)
            set(pipe, {
                          {5, 12}
            }); // steps per octave
        break;
    default:
        break;
    }
    return {
        {pipe, {}}
    };
}

} // namespace

std::vector<UpgradedPipe> readPipeRecord(QDataStream &stream, int format)
{
    qint32 low = 0, middle = 0;
    qint16 high = 0;
    pipe_t pipe;
    if (format >= firstWithTenParameterBytes) {
        qint8 kindByte = 0;
        stream >> kindByte >> low >> middle >> high;
        pipe[10] = static_cast<std::uint8_t>(kindByte);
    } else {
        qint16 kindWord = 0;
        stream >> kindWord >> low >> middle;
        pipe[10] = static_cast<std::uint8_t>((kindWord & 0xFF) | (kindWord >> 8 & 0xC0));
    }
    qToLittleEndian(low, &pipe.bytes[0]);
    qToLittleEndian(middle, &pipe.bytes[4]);
    qToLittleEndian(high, &pipe.bytes[8]);
    return upgradePipeRecord(pipe, format);
}
