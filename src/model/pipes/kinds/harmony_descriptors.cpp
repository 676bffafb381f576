#include "engine/pipe_kind.h"
#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

#include <algorithm>
#include <cmath>

namespace {

// The gain of a band in 1/64, shown in percent.
class GainCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        return QVariant::fromValue(IntegerValue(std::min(percent(stored), 200), 0, 200));
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        return QStringLiteral("%1%").arg(percent(stored));
    }
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<IntegerValue> percentage = editedAs<IntegerValue>(edited);
        if (!percentage)
            return {};
        return std::lround(percentage->value / 100.0f * 64);
    }

private:
    static int percent(std::uint32_t stored)
    {
        return static_cast<int>(std::lround(stored / 64.0f * 100));
    }
};

constexpr GainCodec gain;
constexpr ChoiceCodec source{options::equalizerSources};
constexpr SignedCodec interval{-127, 127};
constexpr IntegerCodec inversion{-16, 16}, stepsPerOctave{1, 16};

constexpr ParamIndex sourceParam = 4, anyIdParam = 5, idParam = 6;

// clang-format off
constexpr ParamSpec equalizerSpecs[] = {
    {1,           "Low",     "low",    gain},
    {2,           "Medium",  "medium", gain},
    {3,           "High",    "high",   gain},
    {sourceParam, "Kind",    "kind",   source, IParam::AffectsAll},
    {anyIdParam,  "Any Id?", "anyId",  codecs::yesNo},
    {idParam,     "Id",      "id",     codecs::sevenBits},
};

constexpr ParamSpec harmonizerSpecs[] = {
    {1,  "1st interval",     "1stInterval",    interval},
    {2,  "2nd interval",     "2ndInterval",    interval},
    {3,  "3rd interval",     "3rdInterval",    interval},
    {4,  "4th interval",     "4thInterval",    interval},
    {5,  "5th interval",     "5thInterval",    interval},
    {6,  "6th interval",     "6thInterval",    interval},
    {7,  "7th interval",     "7thInterval",    interval},
    {8,  "8th interval",     "8thInterval",    interval},
    {9,  "Play Root Note?",  "playRootNote",   codecs::yesNo,  0, true},
    {10, "Inversion",        "inversion",      inversion,      0, true},
    {11, "Steps per Octave", "stepsPerOctave", stepsPerOctave, 0, true},
};
// clang-format on

class EqualizerPipe final : public BasePipe
{
public:
    explicit EqualizerPipe(const IPipeContext &context) : BasePipe(context, equalizerSpecs) {}

private:
    enum Source { VelocityByNote, PolyAftertouch = 3, ChannelPressure, PitchBend };

    static bool isOfChannel(const pipe_t &pipe)
    {
        const std::uint32_t source = pipe_get_param(pipe, sourceParam);
        return source == ChannelPressure || source == PitchBend;
    }

    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() <= sourceParam ||
               pipe_get_param(pipe, sourceParam) != VelocityByNote;
    }

    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() > sourceParam && isOfChannel(pipe))
            return param.getParamIndex() == idParam ? "Channel" : "Any Channel?";
        return BasePipe::getName(pipe, param);
    }

    QString getKey(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() > sourceParam && isOfChannel(pipe))
            return param.getParamIndex() == idParam ? "channel" : "anyChannel";
        return BasePipe::getKey(pipe, param);
    }

    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        return isAvailable(pipe, param) ? BasePipe::getEditValue(pipe, param) : QVariant();
    }

    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        return isAvailable(pipe, param) ? BasePipe::getDisplayValue(pipe, param) : "N/A";
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        return isAvailable(pipe, param) ? BasePipe::getParamUpdate(pipe, param, edited)
                                        : ParamUpdate();
    }

    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        if (spec.param != idParam)
            return spec.codec;
        if (isOfChannel(pipe))
            return codecs::channel;
        return pipe_get_param(pipe, sourceParam) == PolyAftertouch ? codecs::note : spec.codec;
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> equalizer(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<EqualizerPipe>(context);
}

std::unique_ptr<IModelPipe> harmonizer(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, harmonizerSpecs);
}

} // namespace descriptors
