#include "engine/pipe_kind.h"
#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"
#include "model/pipes/value_texts.h"

namespace {

constexpr DivisionCodec division(timeDivisionTicks);

constexpr RealCodec delayTime = codecs::milliseconds(0, 62500),
                    echoLength = codecs::milliseconds(1, 62500);
constexpr IntegerCodec repetitions(0, 255), milliseconds(1, 60000, 0, "%1 ms");
constexpr PercentCodec upTo200(200, 127), upTo100(100, 50);
constexpr SignedCodec semitones(-64, 63);
constexpr ChoiceCodec trigger(options::noteLengthTriggers);

constexpr ParamIndex delayTimeParam = 1, echoLengthParam = 2, delaySyncParam = 7;

constexpr ParamSpec delayParams[] = {
    {delayTimeParam,  "Delay Time",   "delayTime",   delayTime    },
    {echoLengthParam, "Note Length",  "noteLength",  echoLength   },
    {3,               "Repetitions",  "repetitions", repetitions  },
    {4,               "Feedback",     "feedback",    upTo200      },
    {5,               "Dry/Wet",      "dryWet",      upTo100      },
    {6,               "Infinite",     "infinite",    codecs::yesNo},
    {delaySyncParam,  "Sync",         "sync",        codecs::yesNo},
    {8,               "Fixed Length", "fixedLength", codecs::yesNo},
    {9,               "Overdub",      "overdub",     codecs::yesNo},
    {10,              "Pitch Shift",  "pitchShift",  semitones    },
};

constexpr ParamIndex lengthParam = 1, triggerParam = 3, lengthSyncParam = 4, decayParam = 5;

constexpr ParamSpec noteLengthParams[] = {
    {lengthParam,     "Length",  "length",  milliseconds },
    {2,               "Gate",    "gate",    upTo200      },
    {triggerParam,    "Trigger", "trigger", trigger      },
    {lengthSyncParam, "Sync",    "sync",    codecs::yesNo},
    {decayParam,      "Decay",   "decay",   milliseconds },
};

class DelayPipe final : public BasePipe
{
public:
    explicit DelayPipe(const IPipeContext &context) : BasePipe(context, delayParams) {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        const bool isTime = spec.param == delayTimeParam || spec.param == echoLengthParam;
        return isTime && pipe_get_param(pipe, delaySyncParam) ? division : spec.codec;
    }
};

class NoteLengthPipe final : public BasePipe
{
public:
    explicit NoteLengthPipe(const IPipeContext &context) : BasePipe(context, noteLengthParams) {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        return spec.param == lengthParam && pipe_get_param(pipe, lengthSyncParam) ? division
                                                                                  : spec.codec;
    }

    // Only notes that wait for their Note Off decay.
    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() != decayParam || pipe_get_param(pipe, triggerParam);
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> delay(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<DelayPipe>(context);
}

std::unique_ptr<IModelPipe> noteLength(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<NoteLengthPipe>(context);
}

} // namespace descriptors
