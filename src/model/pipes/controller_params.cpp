/*
 * Decides from a table of rules whether a parameter holds a controller number. A rule applies when
 * kind, parameter and conditions all fit, and one such rule is enough. Conditions read other
 * parameters of the same pipe at the time of the call, so an answer can be outdated after an edit.
 */
#include "model/pipes/controller_params.h"

#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/numbers.h"

#include <algorithm>

namespace {

// The values that another parameter must have. Without a parameter the condition always holds.
struct Condition {
    // Rules with fewer than three conditions leave the rest at this default, which is why 0 cannot
    // be used as a condition's parameter.
    ParamIndex param = 0;
    Numbers value = 0;
};

struct Rule {
    Numbers kinds, params;
    std::array<Condition, 3> conditions;
};

// Stored values of the parameters that the conditions ask about
constexpr int off = 0, on = 1;
// Each kind numbers its sources in its own way: CC is 1 for the limiter and rescale, 2 for the
// equalizer and 4 for the randomizer.
constexpr int valueOfCC = 1, equalizesCC = 2, randomizesCC = 4;
constexpr int ccMessage = 3, fromArg1 = 0, fromArg2 = 1;
constexpr Condition transformsToCC{transform_param::outputType, ccMessage};
constexpr Condition transformSends{
    transform_param::mode, {0, 2}
}; // every mode but Drop

// clang-format off
constexpr Rule rules[] = {
    {{kind::lfoSource, kind::lfoModifier}, lfo_param::cc, {}},
    {kind::ccRemap, {remap_param::inLow, remap_param::outHigh}, {}},
    {kind::ccBank, {cc_bank_param::firstController, cc_bank_param::lastController}, {}},
    {kind::cc, {cc_param::msb, cc_param::lsb}, {}},
    {{kind::ccRpn, kind::ccNrpn}, cc_param::coarseCC, {{{cc_param::coarseCCEnabled, on}}}},
    {{kind::ccRpn, kind::ccNrpn}, cc_param::fineCC,   {{{cc_param::fineCCEnabled, on}}}},
    {kind::randomizer, randomizer_param::cc, {{{randomizer_param::target, randomizesCC}}}},
    {kind::limiter, limiter_param::id,
     {{{limiter_param::source, valueOfCC}, {limiter_param::anyId, off}}}},
    {kind::rescale, rescale_param::id,
     {{{rescale_param::source, valueOfCC}, {rescale_param::anyId, off}}}},
    {kind::equalizer, equalizer_param::id,
     {{{equalizer_param::source, equalizesCC}, {equalizer_param::anyId, off}}}},
    {kind::transform, {transform_param::data1Low, transform_param::data1High},
     {{{transform_param::inputType, ccMessage}}}},
    {kind::transform, transform_param::arg1,
     {{transformSends, transformsToCC, {transform_param::data1Source, fromArg1}}}},
    {kind::transform, transform_param::arg2,
     {{transformSends, transformsToCC, {transform_param::data1Source, fromArg2}}}},
};
// clang-format on

} // namespace

bool isControllerNumber(const pipe_t &pipe, ParamIndex param)
{
    const auto holds = [&pipe](const Condition &condition) {
        return condition.param == 0 ||
               condition.value.contains(static_cast<int>(pipe_get_param(pipe, condition.param)));
    };
    // Example: arg1 of a transform counts only while the mode sends, the output type is 3 and
    // data1Source is 0. With data1Source at 1, arg2 counts instead.
    return std::ranges::any_of(rules, [&](const Rule &rule) {
        return rule.kinds.contains(pipe.kind()) && rule.params.contains(param) &&
               std::ranges::all_of(rule.conditions, holds);
    });
}
