/*
 * Describes the Chance and Randomizer pipes, two separate classes with fixed lists of parameters
 * over the common base. What they add to the base depends on another setting of the same record:
 * in Chance the sync switch chooses how the period is read, and in Randomizer the target decides
 * which parameters apply. Neither keeps a state of its own, so each answer follows the record that
 * is passed in.
 */
#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

constexpr ChoiceCodec granularity{options::chanceModes};
constexpr IntegerCodec percent{0, 100, 0, "%1%"};
constexpr DivisionCodec clockPeriod{chancePeriodTicks};
constexpr RealCodec freePeriod{
    {.units = 1000,
     .steps = 3125,
     .minimum = 0,
     .maximum = 20000,
     .decimals = 2,
     .text = "%1 ms",
     .isShort = true,
     .isRounded = true}
};

constexpr ParamSpec chanceSpecs[] = {
    {chance_param::granularity, "Granularity",  "granularity", granularity,   0, true},
    {chance_param::chance,      "Chance",       "chance",      percent,       0, true},
    {chance_param::timedChance, "Timed Chance", "timedChance", percent,       0, true},
    {chance_param::period,      "Period",       "period",      clockPeriod,   0, true},
    {chance_param::sync,        "Sync",         "sync",        codecs::onOff, 0, true},
    {chance_param::useVelocity, "Use Velocity", "useVelocity", codecs::onOff, 0, true},
};

class ChancePipe final : public BasePipe
{
public:
    explicit ChancePipe(const IPipeContext &context) : BasePipe(context, chanceSpecs) {}

private:
    // The period is one stored number with two readings: a clock division while sync is on, and a
    // time in milliseconds while it is off. The result is a reference, so the codec chosen must
    // outlive the call, as the constant freePeriod does.
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        const bool isFree =
            spec.param == chance_param::period && !pipe_get_param(pipe, chance_param::sync);
        return isFree ? freePeriod : spec.codec;
    }
};

// A downward range, which is stored without its sign.
class NegativeCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        // A stored 20 is edited as -20. Anything above 127 is held at -127, so the value stays
        // inside the range given with it.
        return QVariant::fromValue(IntegerValue(-std::min<int>(stored, 127), -127, 0));
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        return QStringLiteral("-%1").arg(stored);
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<IntegerValue> integer = editedAs<IntegerValue>(edited);
        if (!integer)
            return {};
        // Dropping the sign undoes editValue: -20 is stored as 20, and so is a 20 entered without
        // the sign. An input that is no integer value is refused above.
        return std::abs(integer->value);
    }
};

constexpr ChoiceCodec target{options::randomizerTargets};
constexpr IntegerCodec positive{0, 127, 0, "+%1"}, stepsPerOctave{1, 16};
constexpr NegativeCodec negative;

// clang-format off
constexpr ParamSpec randomizerSpecs[] = {
    {randomizer_param::target,         "Parameter",        "parameter",      target},
    {randomizer_param::positive,       "Positive",         "positive",       positive},
    {randomizer_param::negative,       "Negative",         "negative",       negative},
    {randomizer_param::cc,             "CC",               "CC",             codecs::sevenBits},
    {randomizer_param::stepsPerOctave, "Steps per Octave", "stepsPerOctave", stepsPerOctave, 0, true},
};
// clang-format on

class RandomizerPipe final : public BasePipe
{
public:
    explicit RandomizerPipe(const IPipeContext &context) : BasePipe(context, randomizerSpecs) {}

private:
    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        // These are compared with the stored target, so they must match the places of the two
        // choices in options::randomizerTargets.
        enum { pitchOctaves = 3, ccValue = 4 };
        switch (param.getParamIndex()) {
        case randomizer_param::cc:
            return pipe_get_param(pipe, randomizer_param::target) == ccValue;
        case randomizer_param::stepsPerOctave:
            return pipe_get_param(pipe, randomizer_param::target) == pitchOctaves;
        default:
            return true;
        }
    }

    // A parameter that the target does not use has no value at all, so it is left out instead of
    // showing a number without effect.
    bool hasValue(const pipe_t &pipe, const IParam &param) const override
    {
        return isAvailable(pipe, param);
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        // An empty update refuses the edit, so the record keeps its number for a parameter that
        // the current target does not use.
        if (!isAvailable(pipe, param))
            return {};
        return BasePipe::getParamUpdate(pipe, param, edited);
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> chance(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<ChancePipe>(context);
}

std::unique_ptr<IModelPipe> randomizer(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<RandomizerPipe>(context);
}

} // namespace descriptors
