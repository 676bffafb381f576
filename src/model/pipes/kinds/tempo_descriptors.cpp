#include "model/pipes/kinds/descriptors.h"
#include "model/pipes/table_pipe.h"

namespace {

constexpr IntegerCodec divisor{1, 65535}, clocks{-24, 32767}, beatsPerMeasure{1, 32};
constexpr RealCodec milliseconds{
    {.steps = 3.125,
     .minimum = 0,
     .maximum = 1000,
     .editorStep = 0.32,
     .decimals = 2,
     .text = "%1 ms",
     .isRounded = true}
};
constexpr RealCodec tempo{
    {.steps = 32, .minimum = 0.1, .maximum = 300, .decimals = 1, .text = "%1"}
};
constexpr ChoiceCodec beatDuration{options::beatDurations};
constexpr ButtonCodec start{"Start"}, resume{"Continue"}, stop{"Stop"}, tap{"Tap..."}, faster{"+"},
    slower{"-"};

constexpr ParamIndex nudgeUp = 25, nudgeDown = 26;

// clang-format off
constexpr ParamSpec tempoDividerSpecs[] = {{1, "Divide by", "divideBy", divisor}};
constexpr ParamSpec tempoDelaySpecs[]   = {{1, "Delay by",  "delayBy",  clocks}};
constexpr ParamSpec syncShiftSpecs[]    = {{1, "Delay by",  "delayBy",  milliseconds}};

constexpr ParamSpec clockSpecs[] = {
    {1,         "BPM",              "BPM",             tempo,           0, true},
    {2,         "Started",          "started",         codecs::yesNo,   0, true},
    {19,        "Manual Start",     "manualStart",     start},
    {20,        "Manual Continue",  "manualContinue",  resume},
    {21,        "Manual Stop",      "manualStop",      stop},
    {22,        "Measure Duration", "measureDuration", beatsPerMeasure, 0, true},
    {23,        "Beat Duration",    "beatDuration",    beatDuration,    0, true},
    {24,        "Tap Tempo",        "tapTempo",        tap,    IParam::LiveOnly},
    {nudgeUp,   "Nudge Up",         "nudgeUp",         faster, IParam::LiveOnly},
    {nudgeDown, "Nudge Down",       "nudgeDown",       slower, IParam::LiveOnly},
};
// clang-format on

// A longer delay than the editor takes reads as the longest.
class SyncShiftPipe final : public BasePipe
{
public:
    explicit SyncShiftPipe(const IPipeContext &context) : BasePipe(context, syncShiftSpecs) {}

private:
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override
    {
        const auto delay = editedAs<RealValue>(getEditValue(pipe, param));
        return delay ? QStringLiteral("%1 ms").arg(delay->value, 0, 'f', 2)
                     : BasePipe::getDisplayValue(pipe, param);
    }
};

class ClockPipe final : public BasePipe
{
public:
    explicit ClockPipe(const IPipeContext &context) : BasePipe(context, clockSpecs) {}

private:
    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        if (getDisplayValue(pipe, param).userType() != qMetaTypeId<ButtonValue>())
            return BasePipe::getParamUpdate(pipe, param, edited);

        // A nudge lasts while its button is held, so the release counts too.
        const ParamIndex index = param.getParamIndex();
        const bool isPressed = editedBool(edited);
        if (!isPressed && index != nudgeUp && index != nudgeDown)
            return {};
        ParamUpdate update(index, isPressed);
        update.live = true;
        return update;
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> tempoDivider(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, tempoDividerSpecs);
}

std::unique_ptr<IModelPipe> tempoDelay(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<BasePipe>(context, tempoDelaySpecs);
}

std::unique_ptr<IModelPipe> clock(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<ClockPipe>(context);
}

std::unique_ptr<IModelPipe> syncShift(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<SyncShiftPipe>(context);
}

} // namespace descriptors
