/*
 * Builds the models of four kinds of pipe, each from a constant table that gives a parameter its
 * names and the codec for its stored number. The functions in `descriptors` pass a table and the
 * context to a BasePipe, or to a ValueSourcePipe where the meaning of "Id" hangs on another
 * parameter. That class swaps the table's codec for "Id" and takes its value away while "Any Id?"
 * is set. It reads both settings from the pipe at each call, so its answers follow every edit.
 */
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

// A factor in 1/256, shown in percent.
class AmplificationCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        // The upper bound is what the largest 16-bit number gives: 65535 * 100 >> 8 is 25599.
        return QVariant::fromValue(IntegerValue(percent(stored), 0, 25599));
    }
    QVariant displayValue(std::uint32_t stored) const override
    {
        return QStringLiteral("%1%").arg(percent(stored));
    }
    // Undoes percent(): 33 becomes (33 * 256 + 99) / 100 = 85, which reads as 33 again, while 84
    // would read as 32.
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<IntegerValue> percentage = editedAs<IntegerValue>(edited);
        if (!percentage)
            return {};
        // Rounded up, so that the percentage reads the same afterwards.
        return (percentage->value * 256u + 99) / 100;
    }

private:
    static int percent(std::uint32_t stored) { return static_cast<int>(stored * 100 >> 8); }
};

// A negative count is stored as its unsigned 32-bit pattern, and the codec casts it back to int.
constexpr SignedCodec semitones{-127, 127};
constexpr AmplificationCodec amplification;
// The codec keeps a reference to the table, which is why it can be a constant although the table
// is defined elsewhere.
constexpr ChoiceCodec valueSource{options::valueSources};

constexpr ParamSpec transposeSpecs[] = {
    {transpose_param::semitones, "Semitones", "semitones", semitones}
};

constexpr ParamSpec velocityAmpSpecs[] = {
    {velocity_amp_param::amplification, "Amplification", "amplification", amplification}
};

// The codec given here for "Id" is only the fallback; ValueSourcePipe::codec puts another in its
// place for some sources.
constexpr ParamSpec rescaleSpecs[] = {
    {rescale_param::source,  "Kind",     "kind",    valueSource      },
    {rescale_param::inLow,   "In Low",   "inLow",   codecs::sevenBits},
    {rescale_param::inHigh,  "In High",  "inHigh",  codecs::sevenBits},
    {rescale_param::outLow,  "Out Low",  "outLow",  codecs::sevenBits},
    {rescale_param::outHigh, "Out High", "outHigh", codecs::sevenBits},
    {rescale_param::anyId,   "Any Id?",  "anyId",   codecs::yesNo    },
    {rescale_param::id,      "Id",       "id",      codecs::sevenBits},
};

constexpr ParamSpec limiterSpecs[] = {
    {limiter_param::source,  "Kind",    "kind",    valueSource      },
    {limiter_param::minimum, "Minimum", "minimum", codecs::sevenBits},
    {limiter_param::maximum, "Maximum", "maximum", codecs::sevenBits},
    {limiter_param::anyId,   "Any Id?", "anyId",   codecs::yesNo    },
    {limiter_param::id,      "Id",      "id",      codecs::sevenBits},
};

// Works on the values of one kind of event, whose "Id" is a note, a controller or a channel.
class ValueSourcePipe final : public BasePipe
{
public:
    ValueSourcePipe(const IPipeContext &context, std::span<const ParamSpec> specs, ParamIndex id,
                    ParamIndex anyId)
        : BasePipe(context, specs), m_id(id), m_anyId(anyId)
    {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        // These are rows of options::valueSources and must move with them. The two sources between
        // them keep the codec of the table.
        enum { noteVelocity, channelPressure = 3 };
        if (spec.param != m_id)
            return spec.codec;
        // One class serves both pipes and reads the source through the limiter's index, so the two
        // indices must agree. Those of "Id" and "Any Id?" may differ and are passed in.
        static_assert(int(limiter_param::source) == rescale_param::source);
        switch (pipe_get_param(pipe, limiter_param::source)) {
        case noteVelocity:
            return codecs::note;
        case channelPressure:
            return codecs::channel;
        default:
            return spec.codec;
        }
    }

    bool hasValue(const pipe_t &pipe, const IParam &param) const override
    {
        // Only "Id" can lack a value, namely when any id will do; the other parameters keep
        // theirs.
        return param.getParamIndex() != m_id || !pipe_get_param(pipe, m_anyId);
    }

    const ParamIndex m_id, m_anyId;
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> transpose(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, transposeSpecs);
}

std::unique_ptr<IModelPipe> velocityAmp(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, velocityAmpSpecs);
}

std::unique_ptr<IModelPipe> rescale(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<ValueSourcePipe>(context, rescaleSpecs, rescale_param::id,
                                             rescale_param::anyId);
}

std::unique_ptr<IModelPipe> limiter(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<ValueSourcePipe>(context, limiterSpecs, limiter_param::id,
                                             limiter_param::anyId);
}

} // namespace descriptors
