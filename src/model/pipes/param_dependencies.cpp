#include "model/pipes/param_dependencies.h"

#include "engine/kinds/scale_pipes.h"
#include "model/pipes/numbers.h"

namespace {

using namespace kind;

constexpr int degreeToNote = kind::count; // kind 38 in that mode; noteTable is Note to Degree

struct Rule {
    Numbers kinds, params;
    bool all;
    std::array<ParamIndex, 4> prerequisites; // 0 for none
};

// clang-format off
constexpr Rule rules[] = {
    {{lfoSource, lfoModifier},    6,        true,  {}           }, // Waveform
    {{lfoSource, lfoModifier},    4,        false, {6}          },
    {{lfoSource, lfoModifier},    7,        false, {6}          },
    {lfoModifier,                 10,       true,  {}           }, // Mode
    {lfoModifier,                 12,       true,  {}           }, // Sync to BPM
    {lfoModifier,                 3,        false, {12}         },
    {lfoModifier,                 5,        false, {6, 10}      },
    {lfoModifier,                 8,        false, {12}         }, // a new sync stops it
    {limiter,                     1,        true,  {}           }, // Kind
    {limiter,                     4,        false, {1}          },
    {transform,                   {2, 3},   true,  {}           }, // What, Into
    {transform,                   {4, 5},   true,  {2, 3}       },
    {transform,                   6,        false, {3, 4}       },
    {transform,                   7,        false, {3, 5}       },
    {transform,                   12,       false, {2, 3}       },
    {transform,                   {13, 18}, false, {2}          },
    {chance,                      5,        true,  {}           }, // Sync
    {chance,                      4,        false, {5}          },
    {randomizer,                  1,        true,  {}           }, // Parameter
    {randomizer,                  {4, 5},   false, {1}          },
    {equalizer,                   4,        true,  {}           }, // Kind
    {equalizer,                   {5, 6},   false, {4}          },
    {rescale,                     1,        true,  {}           }, // Kind
    {rescale,                     6,        false, {1}          },
    {{noteRepeater, arpeggiator}, 3,        true,  {}           }, // Quantize Note Ends
    {{noteRepeater, arpeggiator}, 2,        false, {3}          },
    {delay,                       7,        true,  {}           }, // Sync
    {delay,                       {1, 2},   false, {7}          },
    {noteLength,                  {3, 4},   true,  {}           }, // Trigger, Sync
    {noteLength,                  1,        false, {4}          },
    {noteLength,                  5,        false, {3}          },
    {{cc, ccNrpn},                16,       true,  {}           }, // Resolution
    {{cc, ccNrpn},                {6, 7},   false, {16}         },
    {{cc, ccNrpn},                {17, 19}, false, {16, 5, 6, 7}},
    {{cc, ccNrpn},                {20, 67}, false, {16, 6, 7}   },
    {{noteTable, degreeToNote},   {1, 15},  false, {18, 19, 16} },
    {degreeToNote,                {21, 22}, false, {20}         },
};
// clang-format on

int kindOfRules(const pipe_t &pipe)
{
    if (pipe.kind() != noteTable)
        return pipe.kind();
    switch (note_table_get_kind(pipe)) {
    case note_table::scaleRemap:
        return scaleRemap;
    case note_table::degreeToNote:
        return degreeToNote;
    default:
        return noteTable;
    }
}

} // namespace

PipeParamDependencies paramDependencies(const pipe_t &pipe, const IParam &param)
{
    PipeParamDependencies result;
    result.all = param.getFlags() & IParam::AffectsAll;
    for (const Rule &rule : rules) {
        if (!rule.kinds.contains(kindOfRules(pipe)) || !rule.params.contains(param.getParamIndex()))
            continue;
        result.all |= rule.all;
        for (const ParamIndex prerequisite : rule.prerequisites) {
            if (prerequisite != 0)
                result.prerequisites << prerequisite;
        }
    }
    return result;
}
