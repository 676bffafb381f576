/*
 * Describes the pipe that holds eight controllers and a value for each of them. The channel, the
 * mode and the controllers are read from the record by the base class, while the values are read
 * live through the context. A value is named after the controller that its slot sends, so its name
 * and its JSON key are worked out from the record at each call and change when that controller is
 * edited.
 */
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

constexpr ChoiceCodec mode(options::ccBankModes);

// clang-format off
constexpr ParamSpec ccBankParams[] = {
    {cc_bank_param::channel,             "Channel",   "channel", codecs::channel, 0, true},
    {cc_bank_param::mode,                "Mode",      "mode",    mode,            0, true},
    {cc_bank_param::firstController,     "1st CC Id", "1stCCId", codecs::sevenBits},
    {cc_bank_param::firstController + 1, "2nd CC Id", "2ndCCId", codecs::sevenBits},
    {cc_bank_param::firstController + 2, "3rd CC Id", "3rdCCId", codecs::sevenBits},
    {cc_bank_param::firstController + 3, "4th CC Id", "4thCCId", codecs::sevenBits},
    {cc_bank_param::firstController + 4, "5th CC Id", "5thCCId", codecs::sevenBits},
    {cc_bank_param::firstController + 5, "6th CC Id", "6thCCId", codecs::sevenBits},
    {cc_bank_param::firstController + 6, "7th CC Id", "7thCCId", codecs::sevenBits},
    {cc_bank_param::lastController,      "8th CC Id", "8thCCId", codecs::sevenBits},
    {cc_bank_param::firstValue,  "CC %1 Value", "CC%1Value", codecs::sevenBits,
     IParam::LiveOnly | IParam::InvalidatesLayout, true, 8},
};
// clang-format on

// The values of the slots live on the device, and are called after the controllers that they send.
class CCBankPipe final : public BasePipe
{
public:
    // The parameters are the same for each record of this kind, so the constructor needs no
    // record.
    explicit CCBankPipe(const IPipeContext &context) : BasePipe(context, ccBankParams) {}

private:
    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        return param.isLiveOnly() ? withController(spec(param)->label, pipe, param)
                                  : BasePipe::getName(pipe, param);
    }
    QString getKey(const pipe_t &pipe, const IParam &param) const override
    {
        return param.isLiveOnly()
                   ? withController(spec(param)->key, pipe, param) + keyEnding(pipe, param)
                   : BasePipe::getKey(pipe, param);
    }
    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        // A live value is looked up by its parameter index, not taken from the record, and then
        // goes through the same 7-bit codec as the controllers.
        return param.isLiveOnly()
                   ? codecs::sevenBits.editValue(context().liveValue(param.getParamIndex()))
                   : BasePipe::getEditValue(pipe, param);
    }
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        return getEditValue(pipe, param);
    }

    static std::uint32_t controllerOf(const pipe_t &pipe, ParamIndex value)
    {
        // The slot is the distance from the first value, so the controllers and the values must
        // each have consecutive indexes in the same slot order.
        const int slot = value - cc_bank_param::firstValue;
        return pipe_get_param(pipe, cc_bank_param::firstController + slot);
    }
    static QString withController(const char *text, const pipe_t &pipe, const IParam &param)
    {
        // The text must hold a %1, as the label and the key of the value row do.
        return QString(text).arg(controllerOf(pipe, param.getParamIndex()));
    }

    // Slots may share a controller, but a mapping in JSON must name one: "CC7Value", "CC7Value2".
    static QString keyEnding(const pipe_t &pipe, const IParam &param)
    {
        const ParamIndex value = param.getParamIndex();
        // With the controllers 7, 10 and 7, the third slot finds one earlier match and its place
        // becomes 2, which gives "CC7Value2". The first slot finds none and keeps the plain
        // "CC7Value". Places depend on the slot order, so changing an earlier controller can
        // renumber a later key.
        int place = 1;
        for (ParamIndex earlier = cc_bank_param::firstValue; earlier < value; ++earlier)
            place += controllerOf(pipe, earlier) == controllerOf(pipe, value);
        return place == 1 ? QString() : QString::number(place);
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> ccBank(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<CCBankPipe>(context);
}

} // namespace descriptors
