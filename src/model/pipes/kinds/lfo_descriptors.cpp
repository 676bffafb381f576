/*
 * Describes the parameters of an LFO in two forms, a source that generates and a modifier that
 * works on input. Both use LFOPipe with shared tables at the start and end and one of their own
 * between them. What a parameter means depends on others: codec() and hasValue() look at waveform,
 * mode and sync in the given pipe, and getParamUpdate() consults hasValue() before it accepts an
 * edit. Some edits also carry an action that resets the preview.
 */
#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/lfo_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/base_pipe.h"
#include "model/pipes/descriptors.h"

namespace {

using namespace lfo;
using namespace lfo_param;

constexpr ChoiceCodec resolutions{options::lfoRates}, waveforms{options::lfoWaveforms},
    modes{options::lfoModulationModes}, retriggers{options::lfoRetriggers};
// The minimum is one of the 1024 steps, which keeps 0 Hz out of the editor's range.
constexpr RealCodec hertz{
    {.steps = 1024,
     .minimum = 1 / 1024.0,
     .maximum = 30,
     .decimals = 3,
     .text = "%1 Hz",
     .isShort = true,
     .isRounded = true}
};
// The 256 steps make a full circle, so a stored 64 is 90°. The last step, 255, is about 358.6°,
// which is why the maximum is 359 and not 360.
constexpr RealCodec degrees{
    {.units = 360,
     .steps = 256,
     .minimum = 0,
     .maximum = 359,
     .decimals = 1,
     .text = "%1°",
     .isRounded = true}
};
// How much of a cycle is high, and how much of a sample is passed on.
constexpr RealCodec highShare{
    {.units = 100,
     .steps = 255,
     .minimum = 0,
     .maximum = 100,
     .decimals = 2,
     .text = "%1%",
     .isRounded = true}
};
// Reads the depth as a share of the sampled input, in place of amplitude, in the cases that
// codec() selects below.
constexpr PercentCodec sampleShare{200, 100};
constexpr DivisionCodec divisions{timeDivisionTicks};
constexpr IntegerCodec amplitude{0, 255};
constexpr ButtonCodec retriggerButton{"Retrigger"};

// clang-format off
constexpr ParamSpec firstSpecs[] = {
    {started,       "Started",        "started",       codecs::yesNo,     0, true},
    {cc,            "CC",             "CC",            codecs::sevenBits, 0, true},
    {resolution,    "Resolution",     "resolution",    resolutions,       0, true},
    {rate,          "Rate",           "rate",          hertz,             0, true},
    {phase,         "Phase",          "phase",         degrees,           0, true},
    {depth,         "Depth",          "depth",         amplitude,         0, true},
    {waveform,      "Waveform",       "waveform",      waveforms,         0, true},
    {dutyCycle,     "Duty Cycle",     "dutyCycle",     highShare,         0, true},
    {outputEnabled, "Output Enabled", "outputEnabled", codecs::yesNo,     0, true},
};
// A source has no mode, sync or retrigger settings to show, and its button is marked LiveOnly,
// unlike that of the modifier.
constexpr ParamSpec sourceSpecs[] = {
    {manualRetrigger, "Manual Retrigger", "manualRetrigger", retriggerButton, IParam::LiveOnly},
};
constexpr ParamSpec modifierSpecs[] = {
    {mode,                 "Mode",                   "mode",                 modes,         0, true},
    {retrigger,            "Retrigger",              "retrigger",            retriggers,    0, true},
    {syncToBPM,            "Sync to BPM",            "syncToBPM",            codecs::yesNo, 0, true},
    {retriggerOnSysCommon, "Retrigger on SysCommon", "retriggerOnSysCommon", codecs::yesNo, 0, true},
    {startOnSysCommon,     "Start on SysCommon",     "startOnSysCommon",     codecs::yesNo, 0, true},
    {manualRetrigger,      "Manual Retrigger",       "manualRetrigger",      retriggerButton},
};
constexpr ParamSpec lastSpecs[] = {
    {oneShot,     "One Shot", "oneShot", codecs::yesNo, 0, true},
    {fourteenBit, "14-Bit",   "14Bit",   codecs::yesNo, 0, true},
};
// clang-format on

// A generator has only random values to hold.
bool samplesInput(const pipe_t &pipe)
{
    // The kind must be tested too, because a source can have the same waveform without any input
    // to sample.
    return pipe.kind() == kind::lfoModifier && pipe_get_param(pipe, waveform) == sampleAndHold;
}

void resetPreview(IPipeModelActions &actions) { actions.resetPreview(); }

// The result of pressing the button. The 0 is a fixed value and not taken from the edit; the
// update is marked live and resets the preview as well.
ParamUpdate restart()
{
    ParamUpdate update(manualRetrigger, 0);
    update.live = true;
    update.action = resetPreview;
    return update;
}

class LFOPipe final : public BasePipe
{
public:
    LFOPipe(const IPipeContext &context, std::span<const ParamSpec> specsOfForm)
        : BasePipe(context, firstSpecs)
    {
        // The parameters are added in the order first, own, last, so the ones particular to a form
        // stand between the shared ones.
        addParams(specsOfForm);
        addParams(lastSpecs);
    }

private:
    const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const override
    {
        // With sync the stored rate selects a clock division instead of a frequency. The number
        // itself stays as it is when sync is switched.
        if (spec.param == rate && pipe_get_param(pipe, syncToBPM))
            return divisions;
        // In free running mode the depth has no meaning for a sampled input. hasValue() says so,
        // and here the codec of the table remains in place.
        if (spec.param == depth && samplesInput(pipe) && pipe_get_param(pipe, mode) != freeRunning)
            return sampleShare;
        return spec.codec;
    }

    bool hasValue(const pipe_t &pipe, const IParam &param) const override
    {
        const std::uint32_t shape = pipe_get_param(pipe, waveform);
        switch (param.getParamIndex()) {
        case phase:
            return shape != noise;
        case depth:
            // The exact opposite of the case without meaning: the depth counts unless the input is
            // sampled in free running mode. Keep this in step with the condition in codec().
            return !samplesInput(pipe) || pipe_get_param(pipe, mode) != freeRunning;
        case dutyCycle:
            // The duty cycle serves two waveforms: the high part of a pulse, or the share of a
            // sample that is passed on.
            return shape == pwm || shape == sampleAndHold;
        default:
            return true;
        }
    }

    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override
    {
        const ParamIndex index = param.getParamIndex();
        // A file brings back such a value too: it counts again with another waveform.
        if (!hasValue(pipe, param))
            return context().hasView() ? ParamUpdate()
                                       : BasePipe::getParamUpdate(pipe, param, edited);
        // Acts on the press and ignores the release, so one click restarts once. It has to come
        // before the call of BasePipe, as a button press is no value to store.
        if (index == manualRetrigger)
            return editedBool(edited) ? restart() : ParamUpdate();
        // An edit that leads to the stored number already there gives an empty update. An edit the
        // codec refuses yields an empty optional, which equals no number, and goes on to BasePipe.
        if (index == depth && samplesInput(pipe) &&
            sampleShare.stored(edited) == pipe_get_param(pipe, depth))
            return {};

        ParamUpdate update = BasePipe::getParamUpdate(pipe, param, edited);
        // This change takes effect on the preview as well as on the record, so the action is added
        // to the normal update.
        if (index == fourteenBit)
            update.action = resetPreview;
        return update;
    }
};

} // namespace

namespace descriptors {

std::unique_ptr<IModelPipe> lfoSource(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<LFOPipe>(context, sourceSpecs);
}

std::unique_ptr<IModelPipe> lfoModifier(const pipe_t &, const IPipeContext &context)
{
    return std::make_unique<LFOPipe>(context, modifierSpecs);
}

} // namespace descriptors
