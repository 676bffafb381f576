/*
 * Describes the CC, RPN and NRPN pipes with one class, whose constructor picks the parameters by
 * the kind of the record and by whether it accepts input. Beside the stored settings there are
 * live values in groups of three, coarse, fine and whole: one group for the selected channel and
 * one for each of the 16 channels. All three parts are worked out from the whole one, and the
 * resolution decides which parts apply and how the bounds are edited. The range of a value comes
 * from the same kind of JSON expressions that the parameter metadata carries, resolved here
 * against the record.
 */
#include "engine/kind_params.h"
#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"
#include "model/pipes/expression.h"
#include "model/pipes/param_expressions.h"

#include <QCoreApplication>

namespace {

using Settings = cc_value_settings_t;

// A bound that is stored as a 14-bit number and edited as its upper half.
class UpperHalfCodec final : public ParamCodec
{
public:
    // A stored 12927 is shown as 100, since the lower seven bits are dropped.
    QVariant editValue(std::uint32_t stored) const override
    {
        return codecs::sevenBits.editValue(stored >> 7);
    }
    // An edited 100 is stored as 12800, with the lower seven bits zero. An input that the 7-bit
    // codec refuses stays empty and is not shifted.
    std::optional<std::uint32_t> stored(const QVariant &edited) const override
    {
        const std::optional<std::uint32_t> half = codecs::sevenBits.stored(edited);
        return half ? *half << 7 : half;
    }
};

constexpr UpperHalfCodec upperHalf;
constexpr IntegerCodec fourteenBits(0, 16383);
constexpr ChoiceCodec resolution(options::ccResolutions), updateMode(options::ccUpdateModes);

constexpr quint32 notMappable = IParam::NotMappable;
// In JSON it would undo a change of the numbers that it repeats.
constexpr quint32 repeatsOthers = notMappable | IParam::NotJsonExportable;

// clang-format off
constexpr ParamSpec resolutionParams[] = {
    {cc_param::resolution, "Resolution", "resolution", resolution, notMappable | IParam::NoPreview},
};
constexpr ParamSpec ccParams[] = {
    {cc_param::msb, "CC MSB", "CCMSB", codecs::sevenBits},
    {cc_param::lsb, "CC LSB", "CCLSB", codecs::sevenBits},
};
constexpr ParamSpec nrpnParams[] = {
    {cc_param::msb,         "Param MSB",   "paramMSB",   codecs::sevenBits},
    {cc_param::lsb,         "Param LSB",   "paramLSB",   codecs::sevenBits},
    {cc_param::bothNumbers, "Param 14bit", "param14bit", fourteenBits, repeatsOthers},
};
constexpr ParamSpec boundParams[] = {
    {cc_param::minimum, "Min", "min", fourteenBits, notMappable},
    {cc_param::maximum, "Max", "max", fourteenBits, notMappable},
};
constexpr ParamSpec modifierParams[] = {
    {cc_param::useIncomingChannel, "Use Incoming Ch.", "useIncomingCh", codecs::yesNo},
};
constexpr ParamSpec channelParams[] = {
    {cc_param::channel, "Channel", "channel", codecs::channel},
};
constexpr ParamSpec nrpnModifierParams[] = {
    {cc_param::coarseCCEnabled, "Value Coarse CC Enabled", "valueCoarseCCEnabled", codecs::yesNo},
    {cc_param::coarseCC,        "Value Coarse CC",         "valueCoarseCC",        codecs::sevenBits},
    {cc_param::fineCCEnabled,   "Value Fine CC Enabled",   "valueFineCCEnabled",   codecs::yesNo},
    {cc_param::fineCC,          "Value Fine CC",           "valueFineCC",          codecs::sevenBits},
};
constexpr ParamSpec emitParams[] = {
    {cc_param::updateOn,         "Update On",                    "updateOn",                updateMode},
    {cc_param::alwaysEmitSelect, "Always Emit Param Select",     "alwaysEmitParamSelect",   codecs::yesNo},
    {cc_param::alwaysEmitBoth,   "Always Emit Both MSB and LSB", "alwaysEmitBothMSBAndLSB", codecs::yesNo},
    {cc_param::alwaysEmitEnd,    "Always Emit End",              "alwaysEmitEnd",           codecs::yesNo},
};
// clang-format on

constexpr ParamIndex catalogParam = -1;

// The numbers are offsets within a group of three parameters and also indexes into partNames, so
// the order here, in partNames and in addValue must agree.
enum Part { Coarse, Fine, Whole }; // of a value that the running pipe sends

constexpr const char *partNames[] = {"Coarse", "Fine", "14bit"};

bool isValue(const IParam &param) { return cc_param::isValue(param.getParamIndex()); }
Part partOf(const IParam &param) { return Part(cc_param::partOfValue(param.getParamIndex())); }

class CCPipe final : public BasePipe
{
public:
    CCPipe(const pipe_t &pipe, const IPipeContext &context);

private:
    QString getName(const pipe_t &pipe, const IParam &param) const override;
    QString getKey(const pipe_t &pipe, const IParam &param) const override;
    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override;
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override;
    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override;
    QVariant getToolTip(const pipe_t &pipe, const IParam &param) const override;
    bool isAvailable(const pipe_t &pipe, const IParam &param) const override;
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override;

    void addValue(ParamIndex first);
};

// The list of parameters is settled here once, so a record that changes its kind or starts to
// accept input needs a new descriptor.
CCPipe::CCPipe(const pipe_t &pipe, const IPipeContext &context) : BasePipe(context)
{
    const bool isCC = pipe.kind() == kind::cc, isModifier = pipe_accepts_input(pipe);
    // The catalog picker is offered only where there is a view to show it.
    if (context.hasView())
        addParam(catalogParam, IParam::NotMappable | IParam::CatalogPicker);
    addParams(resolutionParams);
    // RPN and NRPN pipes get their parameter number a second time as one 14-bit number; a CC pipe
    // has just the two controllers.
    if (isCC)
        addParams(ccParams);
    else
        addParams(nrpnParams);
    addParams(boundParams);
    if (isModifier)
        addParams(modifierParams);
    addParams(channelParams);
    addValue(cc_param::firstValue);
    if (!isCC && isModifier)
        addParams(nrpnModifierParams);
    if (!isCC)
        addParams(emitParams);
    // Each channel takes three indexes, so channel 15 starts 45 after the first one. valueText
    // divides by the same three to get the channel back.
    for (int channel = 0; channel < 16; ++channel)
        addValue(cc_param::firstChannelValue + 3 * channel);
}

// The index given must be that of the coarse part, because the others are counted from it.
void CCPipe::addValue(ParamIndex first)
{
    addParam(first + Coarse, IParam::LiveOnly);
    addParam(first + Fine, IParam::LiveOnly);
    addParam(first + Whole, IParam::NotMappable | IParam::LiveOnly | IParam::InvalidatesLayout);
}

// Fills in the channel and the part of a value.
QString valueText(const char *own, const char *ofChannel, const pipe_t &pipe, const IParam &param)
{
    const ParamIndex index = param.getParamIndex();
    const bool isOwn = index < cc_param::firstChannelValue;
    // The eighth index of the channel values has the offset 7, and 7 / 3 gives channel 2, shown as
    // "Ch. 3 Value Fine". The selected channel's own group takes its number from the record
    // instead, so its name and key follow the channel setting.
    const int channel =
        isOwn ? pipe_get_param(pipe, cc_param::channel) : (index - cc_param::firstChannelValue) / 3;
    return QString(isOwn ? own : ofChannel).arg(channel + 1).arg(partNames[partOf(param)]);
}

QString CCPipe::getName(const pipe_t &pipe, const IParam &param) const
{
    if (param.getParamIndex() == catalogParam)
        return QCoreApplication::translate("PipeModel", "Parameter");
    if (isValue(param))
        return valueText("Selected Ch. %1 Value %2", "Ch. %1 Value %2", pipe, param);
    return BasePipe::getName(pipe, param);
}

QString CCPipe::getKey(const pipe_t &pipe, const IParam &param) const
{
    if (param.getParamIndex() == catalogParam)
        return "parameter";
    if (isValue(param))
        return valueText("selectedCh%1Value%2", "ch%1Value%2", pipe, param);
    return BasePipe::getKey(pipe, param);
}

// Works out a part of a live value together with the range that the record allows for it.
IntegerValue valueWithRange(const pipe_t &pipe, std::uint32_t whole, Part part)
{
    const Settings settings = cc_get_value_settings(pipe);
    // The bounds are stored with 14 bits, but the expressions expect them in the units of the
    // resolution: with 7-bit MSB a stored minimum of 1280 is handed over as 10.
    const int shift = settings.resolution == Settings::SevenBitMSB ? 7 : 0;
    const auto lookUp = [&](const QString &name) -> QJsonValue {
        if (name == "resolution")
            return options::ccResolutions[settings.resolution].token;
        // Any name other than "resolution" and "min" gets the maximum, so an expression that needs
        // another parameter must have it added here first.
        return (name == "min" ? settings.minimum : settings.maximum) >> shift;
    };
    const QJsonObject range =
        zxmetadata::resolveValue(ccnrpnValueExpressions(part), lookUp).toObject();
    // A whole value of 1000 has the coarse part 7 and the fine part 104, since 7 * 128 + 104 =
    // 1000.
    const int value = part == Coarse ? whole >> 7 : part == Fine ? whole & 0x7F : whole;
    IntegerValue result(value, range["minimum"].toInt(), range["maximum"].toInt());
    // The live value can lie outside the bounds of the record, so it is moved to the nearest end
    // of the range to give the editor a consistent value.
    result.value = std::clamp(value, result.minimum, result.maximum);
    return result;
}

QVariant CCPipe::getEditValue(const pipe_t &pipe, const IParam &param) const
{
    if (!isValue(param))
        return BasePipe::getEditValue(pipe, param);
    const Part part = partOf(param);
    // Going back by the part gives the start of the group, and from there to its whole value.
    // Reading one number for all three keeps the parts in step with each other.
    const std::uint32_t whole = context().liveValue(param.getParamIndex() - part + Whole);
    return QVariant::fromValue(valueWithRange(pipe, whole, part));
}

QVariant CCPipe::getDisplayValue(const pipe_t &pipe, const IParam &param) const
{
    if (param.getParamIndex() != catalogParam)
        return getEditValue(pipe, param);
    const IParameterCatalog *const catalog = context().catalog();
    // A missing catalog and a parameter that the catalog has no name for both end up as "Custom".
    const QString name = catalog ? catalog->parameterNameForPipe(pipe) : QString();
    return name.isEmpty() ? QCoreApplication::translate("PipeModel", "Custom") : name;
}

ParamUpdate CCPipe::getParamUpdate(const pipe_t &pipe, const IParam &param,
                                   const QVariant &edited) const
{
    if (!isValue(param))
        return BasePipe::getParamUpdate(pipe, param, edited);
    // The check is against 14 bits for all parts, and a refused input gives an empty update.
    const std::optional<std::uint32_t> value = fourteenBits.stored(edited);
    if (!value)
        return {};
    // Reading goes through the whole value, but an edit is sent under the index of the part
    // itself, with the number as it was entered.
    ParamUpdate update(param.getParamIndex(), *value);
    // Marks the number as one for the running pipe, not a setting of the record.
    update.live = true;
    return update;
}

// A tooltip appears just where a value is out of use, to say which resolution rules it out.
QVariant CCPipe::getToolTip(const pipe_t &pipe, const IParam &param) const
{
    if (isAvailable(pipe, param))
        return {};
    return QString("Not applicable for %1 resolution.")
        .arg(optionLabel(options::ccResolutions, pipe_get_param(pipe, cc_param::resolution)));
}

// A 7-bit value has only its own half.
bool CCPipe::isAvailable(const pipe_t &pipe, const IParam &param) const
{
    const std::uint32_t resolution = pipe_get_param(pipe, cc_param::resolution);
    // With 7-bit LSB only the fine part passes and with 7-bit MSB only the coarse one; the whole
    // value needs 14 bits. Settings are available at any resolution.
    return !isValue(param) || resolution == Settings::FourteenBit ||
           partOf(param) == (resolution == Settings::SevenBitMSB ? Coarse : Fine);
}

// The bounds keep their stored form while the resolution changes how they are read: a stored 1280
// is edited as 10 with 7-bit MSB and as 1280 with 14 bits.
const ParamCodec &CCPipe::codec(const pipe_t &pipe, const ParamSpec &spec) const
{
    if (spec.param != cc_param::minimum && spec.param != cc_param::maximum)
        return spec.codec;
    switch (pipe_get_param(pipe, cc_param::resolution)) {
    case Settings::SevenBitMSB:
        return upperHalf;
    case Settings::SevenBitLSB:
        return codecs::sevenBits;
    default:
        return fourteenBits;
    }
}

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> cc(const pipe_t &pipe, const IPipeContext &context)
{
    return std::make_unique<CCPipe>(pipe, context);
}

} // namespace descriptors
