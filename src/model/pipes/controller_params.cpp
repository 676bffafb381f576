#include "model/pipes/controller_params.h"

#include "engine/pipe_kind.h"
#include "model/pipes/numbers.h"

#include <algorithm>

namespace {

using namespace kind;

// What another parameter must be; parameter 0 is no condition.
struct Condition {
    ParamIndex param = 0;
    Numbers value = 0;
};

struct Rule {
    Numbers kinds, params;
    std::array<Condition, 3> conditions;
};

constexpr int controlChange = 1;        // what a Limiter or Rescale pipe works on
constexpr int controlChangeMessage = 3; // of a Transform pipe

// clang-format off
constexpr Rule rules[] = {
    {{lfoSource, lfoModifier}, 1,        {}                                               },
    {ccRemap,                  {1, 4},   {}                                               },
    {limiter,                  4,        {{{1, controlChange}, {5, 0}}}                   },
    {rescale,                  6,        {{{1, controlChange}, {7, 0}}}                   },
    {transform,                {13, 14}, {{{2, controlChangeMessage}}}                    },
    {transform,                6,        {{{1, {0, 2}}, {3, controlChangeMessage}, {4, 0}}}},
    {transform,                7,        {{{1, {0, 2}}, {3, controlChangeMessage}, {4, 1}}}},
    {randomizer,               4,        {{{1, 4}}}                                       },
    {equalizer,                6,        {{{4, 2}, {5, 0}}}                               },
    {ccBank,                   {1, 8},   {}                                               },
    {cc,                       {1, 2},   {}                                               },
    {{ccRpn, ccNrpn},          9,        {{{8, 1}}}                                       },
    {{ccRpn, ccNrpn},          11,       {{{10, 1}}}                                      },
};
// clang-format on

} // namespace

bool isControllerNumber(const pipe_t &pipe, ParamIndex param)
{
    const auto holds = [&pipe](const Condition &condition) {
        return condition.param == 0 ||
               condition.value.contains(static_cast<int>(pipe_get_param(pipe, condition.param)));
    };
    return std::ranges::any_of(rules, [&](const Rule &rule) {
        return rule.kinds.contains(pipe.kind()) && rule.params.contains(param) &&
               std::ranges::all_of(rule.conditions, holds);
    });
}
