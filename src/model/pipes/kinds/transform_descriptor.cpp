/*
 * Describes the pipe that turns one type of message into another. Many of its labels and values
 * depend on the chosen types: the filter rows follow the input type and the "Set ... to" rows
 * follow the output type, while the sources on offer follow the input type. The table gives the
 * fixed part, with "%1" where the name of a message part belongs, and the class fills in the rest
 * from the current record.
 */
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

#include <algorithm>

namespace {

using namespace transform_param;

constexpr ChoiceCodec modes{options::transformActions}, messageTypes{options::messageTypes},
    sources{options::transformArguments}, matchModes{options::rangeMatchModes};

// clang-format off
constexpr ParamSpec specs[] = {
    {mode,               "Mode",                       "mode",                modes},
    {inputType,          "What",                       "inputType",           messageTypes},
    {outputType,         "Into",                       "outputType",          messageTypes},
    {channelSource,      "Set Channel to",             "outputChannelSource", sources},
    {data1Source,        "Set %1 to",                  "outputData1Source",   sources},
    {data2Source,        "Set %1 to",                  "outputData2Source",   sources},
    {arg1,               "Argument 1",                 "arg1",                codecs::sevenBits},
    {arg2,               "Argument 2",                 "arg2",                codecs::sevenBits},
    {channelArg,         "Channel Argument",           "channelArg",          codecs::channel},
    {prioritizeRealtime, "Prioritize Real-Time",       "prioritizeRealtime",  codecs::yesNo},
    {inputChannel,       "Work with Channel",          "inputChannel",        codecs::channel},
    {anyChannel,         "Work with Any Channel",      "workWithAnyChannel",  codecs::yesNo},
    {data1Low,           "Work with %1 in Range Low",  "inputData1RangeLow",  codecs::sevenBits},
    {data1High,          "Work with %1 in Range High", "inputData1RangeHigh", codecs::sevenBits},
    {data1Match,         "Use %1",                     "inputData1MatchMode", matchModes},
    {data2Low,           "Work with %1 in Range Low",  "inputData2RangeLow",  codecs::sevenBits},
    {data2High,          "Work with %1 in Range High", "inputData2RangeHigh", codecs::sevenBits},
    {data2Match,         "Use %1",                     "inputData2MatchMode", matchModes},
};

// Parameters about one part of a message, which their labels name: an argument of its type.
struct Subject {
    // The first is the row to be named; the second is the parameter whose current value gives the
    // message type.
    Param param, messageType;
    unsigned argument;
};
// These number the arguments the way transformArgumentLabel() does, and sourceChoice() passes its
// option indexes to that same function. They have to stay in step with the order of
// options::transformArguments.
constexpr unsigned data1 = 3, data2 = 4, channel = 5;
constexpr Subject subjects[] = {
    {data1Source,   outputType, data1},
    {data2Source,   outputType, data2},
    {channelSource, outputType, channel},
    {data1Low,      inputType,  data1},
    {data1High,     inputType,  data1},
    {data1Match,    inputType,  data1},
    {data2Low,      inputType,  data2},
    {data2High,     inputType,  data2},
    {data2Match,    inputType,  data2},
};
// clang-format on

constexpr char notAvailable[] = "N/A";

bool isNoteMessage(unsigned messageType) { return messageType <= 2; }

// Message types are compared by number here and above, so both tests depend on the order of
// options::messageTypes.
bool isTransport(unsigned messageType) { return messageType >= 8 && messageType <= 10; }

// What an output can be filled with: the arguments, and the parts that the input message has.
ComboValue sourceChoice(unsigned source, unsigned messageType)
{
    // Starts from the full list and only renames its options. None is removed, so an index still
    // equals the stored source.
    ComboValue choice(options::transformArguments, static_cast<int>(source));
    for (int i = 0; i < choice.labels.size(); ++i) {
        choice.labels[i] = transformArgumentLabel(i, messageType);
        if (choice.labels[i] == notAvailable) {
            // A part that the input message lacks cannot be chosen but keeps its place, which
            // matters when the record already holds it.
            choice.disabledOptions << i;
            choice.extraOptions << i;
        }
    }
    return choice;
}

class TransformPipe final : public BasePipe
{
public:
    explicit TransformPipe(const IPipeContext &context) : BasePipe(context, specs) {}

private:
    QString getName(const pipe_t &pipe, const IParam &param) const override
    {
        QString label = BasePipe::getName(pipe, param);
        // Rows without an entry in the subjects table keep their label as it is.
        const auto subject = std::ranges::find(subjects, param.getParamIndex(), &Subject::param);
        if (subject == std::end(subjects))
            return label;
        const QString part =
            transformArgumentLabel(subject->argument, pipe_get_param(pipe, subject->messageType));
        // "Set Channel to" has no "%1", but it is in the table so that it reads "(Unused)" when
        // the output type has no channel.
        return part == notAvailable ? "(Unused)" : label.replace("%1", part);
    }

    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override
    {
        if (!isSource(param))
            return BasePipe::getEditValue(pipe, param);
        // The label of this row goes by the output type but its options go by the input type,
        // because a source is taken from the incoming message.
        return QVariant::fromValue(sourceChoice(pipe_get_param(pipe, param.getParamIndex()),
                                                pipe_get_param(pipe, inputType)));
    }

    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        // Builds the label directly, with the same arguments as sourceChoice(), so the displayed
        // text matches the selected option.
        if (isSource(param))
            return transformArgumentLabel(pipe_get_param(pipe, param.getParamIndex()),
                                          pipe_get_param(pipe, inputType));
        return BasePipe::getDisplayValue(pipe, param);
    }

    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        // The stored number stays the same; only the way it is read and written switches between a
        // note and the codec of the table.
        return isNote(pipe, spec.param) ? codecs::note : spec.codec;
    }

    static bool isSource(const IParam &param)
    {
        const ParamIndex index = param.getParamIndex();
        return index == data1Source || index == data2Source || index == channelSource;
    }

    bool hasValue(const pipe_t &pipe, const IParam &param) const override
    {
        // A parameter has no value while another setting leaves it without a purpose: the output
        // type when the mode is 3, the priority unless the output type is 8, 9 or 10, and the
        // input channel while any channel is accepted.
        constexpr unsigned drop = 3;
        switch (param.getParamIndex()) {
        case outputType:
            return pipe_get_param(pipe, mode) != drop;
        case prioritizeRealtime:
            return isTransport(pipe_get_param(pipe, outputType));
        case inputChannel:
            return !pipe_get_param(pipe, anyChannel);
        default:
            return true;
        }
    }

    static bool isNote(const pipe_t &pipe, ParamIndex param)
    {
        switch (param) {
        case arg1:
            // The first argument is a note only if the output is a note message and its first data
            // part is really taken from this argument, which is source 0.
            return isNoteMessage(pipe_get_param(pipe, outputType)) &&
                   pipe_get_param(pipe, data1Source) == 0;
        case arg2:
            return isNoteMessage(pipe_get_param(pipe, outputType)) &&
                   pipe_get_param(pipe, data2Source) == 1;
        case data1Low:
        case data1High:
            // The range of the first data part follows the input type, since it filters what comes
            // in. The range of the second part is not listed, so it stays a plain number.
            return isNoteMessage(pipe_get_param(pipe, inputType));
        default:
            return false;
        }
    }
};

} // namespace

std::unique_ptr<IModelPipe> descriptors::transform(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<TransformPipe>(context);
}
