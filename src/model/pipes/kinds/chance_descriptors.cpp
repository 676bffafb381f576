#include "engine/pipe_kind.h"
#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"
#include "model/pipes/value_texts.h"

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

constexpr ParamIndex periodParam = 4, syncParam = 5;

constexpr ParamSpec chanceSpecs[] = {
    {1,           "Granularity",  "granularity", granularity,   0, true},
    {2,           "Chance",       "chance",      percent,       0, true},
    {3,           "Timed Chance", "timedChance", percent,       0, true},
    {periodParam, "Period",       "period",      clockPeriod,   0, true},
    {syncParam,   "Sync",         "sync",        codecs::onOff, 0, true},
    {6,           "Use Velocity", "useVelocity", codecs::onOff, 0, true},
};

class ChancePipe final : public BasePipe
{
public:
    explicit ChancePipe(const IPipeContext &context) : BasePipe(context, chanceSpecs) {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        const bool isFree = spec.param == periodParam && !pipe_get_param(pipe, syncParam);
        return isFree ? freePeriod : spec.codec;
    }
};

// A downward range, which is stored without its sign.
class NegativeCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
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
        return std::abs(integer->value);
    }
};

constexpr ChoiceCodec target{options::randomizerTargets};
constexpr IntegerCodec positive{0, 127, 0, "+%1"}, stepsPerOctave{1, 16};
constexpr NegativeCodec negative;

constexpr ParamIndex targetParam = 1, ccParam = 4, stepsParam = 5;

// clang-format off
constexpr ParamSpec randomizerSpecs[] = {
    {targetParam, "Parameter",        "parameter",      target},
    {2,           "Positive",         "positive",       positive},
    {3,           "Negative",         "negative",       negative},
    {ccParam,     "CC",               "CC",             codecs::sevenBits},
    {stepsParam,  "Steps per Octave", "stepsPerOctave", stepsPerOctave, 0, true},
};
// clang-format on

class RandomizerPipe final : public BasePipe
{
public:
    explicit RandomizerPipe(const IPipeContext &context) : BasePipe(context, randomizerSpecs) {}

private:
    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        enum { pitchOctaves = 3, ccValue = 4 };
        switch (param.getParamIndex()) {
        case ccParam:
            return pipe_get_param(pipe, targetParam) == ccValue;
        case stepsParam:
            return pipe_get_param(pipe, targetParam) == pitchOctaves;
        default:
            return true;
        }
    }

    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        if (!isAvailable(pipe, param))
            return QStringLiteral("N/A");
        return BasePipe::getDisplayValue(pipe, param);
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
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
