/*
 * Binds the parameters of a delay and of a note length pipe to titles, keys and codecs, and
 * creates the models that show and edit them. Each class passes its table to BasePipe and
 * overrides codec(), so that a time is handled as a clock division instead of milliseconds while
 * the pipe's sync parameter is set. The overrides read such flags from the pipe_t given with the
 * call, so the answer follows the current record. The factories ignore their pipe argument, since
 * the choice of class does not depend on it.
 */
#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

constexpr DivisionCodec division(timeDivisionTicks);

constexpr RealCodec delayTime = codecs::milliseconds(0, 62500),
                    echoLength = codecs::milliseconds(1, 62500);
// This milliseconds is an integer codec for the note length table, not the function
// codecs::milliseconds that builds the two real codecs above.
constexpr IntegerCodec repetitions(0, 255), milliseconds(1, 60000, 0, "%1 ms");
constexpr PercentCodec upTo200(200, 127), upTo100(100, 50);
constexpr SignedCodec semitones(-64, 63);
constexpr ChoiceCodec trigger(options::noteLengthTriggers);

constexpr ParamSpec delayParams[] = {
    {delay_param::delayTime,   "Delay Time",   "delayTime",   delayTime    },
    {delay_param::noteLength,  "Note Length",  "noteLength",  echoLength   },
    {delay_param::repetitions, "Repetitions",  "repetitions", repetitions  },
    {delay_param::feedback,    "Feedback",     "feedback",    upTo200      },
    {delay_param::dryWet,      "Dry/Wet",      "dryWet",      upTo100      },
    {delay_param::infinite,    "Infinite",     "infinite",    codecs::yesNo},
    {delay_param::sync,        "Sync",         "sync",        codecs::yesNo},
    {delay_param::fixedLength, "Fixed Length", "fixedLength", codecs::yesNo},
    {delay_param::overdub,     "Overdub",      "overdub",     codecs::yesNo},
    {delay_param::pitchShift,  "Pitch Shift",  "pitchShift",  semitones    },
};

constexpr ParamSpec noteLengthParams[] = {
    {note_length_param::length,  "Length",  "length",  milliseconds },
    {note_length_param::gate,    "Gate",    "gate",    upTo200      },
    {note_length_param::trigger, "Trigger", "trigger", trigger      },
    {note_length_param::sync,    "Sync",    "sync",    codecs::yesNo},
    {note_length_param::decay,   "Decay",   "decay",   milliseconds },
};

class DelayPipe final : public BasePipe
{
public:
    explicit DelayPipe(const IPipeContext &context) : BasePipe(context, delayParams) {}

private:
    // One stored number has two readings here: a time, or a division when sync is nonzero.
    // Changing sync converts nothing in this method, it only changes which codec interprets the
    // number. The result is a reference, so whatever is returned must outlive the call, as the
    // constant division does.
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        const bool isTime =
            spec.param == delay_param::delayTime || spec.param == delay_param::noteLength;
        return isTime && pipe_get_param(pipe, delay_param::sync) ? division : spec.codec;
    }
};

class NoteLengthPipe final : public BasePipe
{
public:
    explicit NoteLengthPipe(const IPipeContext &context) : BasePipe(context, noteLengthParams) {}

private:
    // Only the length follows sync. The decay has the same codec in the table but stays in
    // milliseconds either way.
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        return spec.param == note_length_param::length &&
                       pipe_get_param(pipe, note_length_param::sync)
                   ? division
                   : spec.codec;
    }

    // Only notes that wait for their Note Off decay.
    bool isAvailable(const pipe_t &pipe, const IParam &param) const override
    {
        // A trigger of 0 makes the decay unavailable and any other value makes it available; the
        // remaining parameters pass on the first test.
        return param.getParamIndex() != note_length_param::decay ||
               pipe_get_param(pipe, note_length_param::trigger);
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
