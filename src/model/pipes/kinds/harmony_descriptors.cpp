/*
 * Describes an equalizer and a harmonizer pipe. The harmonizer is a plain table on BasePipe. The
 * equalizer's last two parameters change with its source: EqualizerPipe reads the source from the
 * pipe on each call and from it derives whether they apply, what they are called and which codec
 * reads them. These overrides have to agree with one another, since a name, a key and a value
 * shown together must mean the same thing.
 */
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

#include <algorithm>
#include <cmath>

namespace {

// The gain of a band in 1/64, shown in percent.
class GainCodec final : public ParamCodec
{
public:
    QVariant editValue(std::uint32_t stored) const override
    {
        // The editor stops at 200%, while displayValue() has no such limit. A stored 192 is
        // displayed as 300% but offered for editing as 200.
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
        // 100% is stored as 64 and 200% as 128. A step of 1/64 is coarser than one percent, so a
        // value may come back changed: 1% is 0.64 steps, stored as 1, which reads as 2%.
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

// clang-format off
constexpr ParamSpec equalizerSpecs[] = {
    {equalizer_param::low,    "Low",     "low",    gain},
    {equalizer_param::medium, "Medium",  "medium", gain},
    {equalizer_param::high,   "High",    "high",   gain},
    {equalizer_param::source, "Kind",    "kind",   source, IParam::AffectsAll},
    {equalizer_param::anyId,  "Any Id?", "anyId",  codecs::yesNo},
    {equalizer_param::id,     "Id",      "id",     codecs::sevenBits},
};

// The eight intervals occupy consecutive indexes from firstInterval on, so lastInterval has to be
// firstInterval + 7 for the rows to be without gap or overlap.
constexpr ParamSpec harmonizerSpecs[] = {
    {harmonizer_param::firstInterval,     "1st interval",     "1stInterval",    interval},
    {harmonizer_param::firstInterval + 1, "2nd interval",     "2ndInterval",    interval},
    {harmonizer_param::firstInterval + 2, "3rd interval",     "3rdInterval",    interval},
    {harmonizer_param::firstInterval + 3, "4th interval",     "4thInterval",    interval},
    {harmonizer_param::firstInterval + 4, "5th interval",     "5thInterval",    interval},
    {harmonizer_param::firstInterval + 5, "6th interval",     "6thInterval",    interval},
    {harmonizer_param::firstInterval + 6, "7th interval",     "7thInterval",    interval},
    {harmonizer_param::lastInterval,      "8th interval",     "8thInterval",    interval},
    {harmonizer_param::playRootNote,      "Play Root Note?",  "playRootNote",   codecs::yesNo,  0, true},
    {harmonizer_param::inversion,         "Inversion",        "inversion",      inversion,      0, true},
    {harmonizer_param::stepsPerOctave,    "Steps per Octave", "stepsPerOctave", stepsPerOctave, 0, true},
};
// clang-format on

class EqualizerPipe final : public BasePipe
{
public:
    explicit EqualizerPipe(const IPipeContext &context) : BasePipe(context, equalizerSpecs) {}

private:
    // These are the stored numbers of the source parameter, so they must keep to the order of
    // options::equalizerSources. The numbers 1 and 2 have no name here because they need no
    // special treatment: the id then keeps its title and codec from the table.
    enum Source { VelocityByNote, PolyAftertouch = 3, ChannelPressure, PitchBend };

    // Channel pressure and pitch bend messages carry no note or controller number, so for them the
    // id can only select a channel.
    static bool isOfChannel(const pipe_t &pipe)
    {
        const std::uint32_t source = pipe_get_param(pipe, equalizer_param::source);
        return source == ChannelPressure || source == PitchBend;
    }

    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        // Relies on the order of the indexes: the bands and the source come first and apply with
        // any source, while anyId and id lie above it and do not apply to VelocityByNote.
        return param.getParamIndex() <= equalizer_param::source ||
               pipe_get_param(pipe, equalizer_param::source) != VelocityByNote;
    }

    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        // Above the source there are just anyId and id, so what is not the id must be the flag.
        // getKey() makes the same distinction and must be changed together with this.
        if (param.getParamIndex() > equalizer_param::source && isOfChannel(pipe))
            return param.getParamIndex() == equalizer_param::id ? "Channel" : "Any Channel?";
        return BasePipe::getName(pipe, param);
    }

    QString getKey(const pipe_t &pipe, const IParam &param) const override
    {
        if (param.getParamIndex() > equalizer_param::source && isOfChannel(pipe))
            return param.getParamIndex() == equalizer_param::id ? "channel" : "anyChannel";
        return BasePipe::getKey(pipe, param);
    }

    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        // An invalid QVariant stands for a parameter that does not apply, so the number still in
        // the record is not offered for editing.
        return isAvailable(pipe, param) ? BasePipe::getEditValue(pipe, param) : QVariant();
    }

    bool hasValue(const pipe_t &pipe, const IParam &param) const override
    {
        return isAvailable(pipe, param);
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        // Whether an edit counts is decided by the source already in the given pipe. To set the
        // source and the id together, the source has to be applied first, or the id gives an empty
        // update.
        return isAvailable(pipe, param) ? BasePipe::getParamUpdate(pipe, param, edited)
                                        : ParamUpdate();
    }

    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        // The id is read as a channel for sources 4 and 5, as a note for 3, and as a plain
        // seven-bit number otherwise. Its stored number is not converted when the source changes.
        if (spec.param != equalizer_param::id)
            return spec.codec;
        if (isOfChannel(pipe))
            return codecs::channel;
        return pipe_get_param(pipe, equalizer_param::source) == PolyAftertouch ? codecs::note
                                                                               : spec.codec;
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
