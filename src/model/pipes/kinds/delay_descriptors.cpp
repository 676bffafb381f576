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

constexpr ParamSpec delayParams[] = {
    {1,  "Delay Time",   "delayTime",   delayTime    },
    {2,  "Note Length",  "noteLength",  echoLength   },
    {3,  "Repetitions",  "repetitions", repetitions  },
    {4,  "Feedback",     "feedback",    upTo200      },
    {5,  "Dry/Wet",      "dryWet",      upTo100      },
    {6,  "Infinite",     "infinite",    codecs::yesNo},
    {7,  "Sync",         "sync",        codecs::yesNo},
    {8,  "Fixed Length", "fixedLength", codecs::yesNo},
    {9,  "Overdub",      "overdub",     codecs::yesNo},
    {10, "Pitch Shift",  "pitchShift",  semitones    },
};

constexpr ParamSpec noteLengthParams[] = {
    {1, "Length",  "length",  milliseconds },
    {2, "Gate",    "gate",    upTo200      },
    {3, "Trigger", "trigger", trigger      },
    {4, "Sync",    "sync",    codecs::yesNo},
    {5, "Decay",   "decay",   milliseconds },
};

class DelayPipe final : public BasePipe
{
public:
    explicit DelayPipe(const IPipeContext &context) : BasePipe(context, delayParams) {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        const bool isTime = spec.param == 1 || spec.param == 2;
        return isTime && pipe_get_param(pipe, 7) ? division : spec.codec;
    }
};

class NoteLengthPipe final : public BasePipe
{
public:
    explicit NoteLengthPipe(const IPipeContext &context) : BasePipe(context, noteLengthParams) {}

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        return spec.param == 1 && pipe_get_param(pipe, 4) ? division : spec.codec;
    }

    // Only notes that wait for their Note Off decay.
    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        return param.getParamIndex() != 5 || pipe_get_param(pipe, 3);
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
