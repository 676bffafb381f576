/*
 * Handles the parameters that the CC kinds share. Settings go to the pipe record, while the values
 * of the channels live in the run-time state and need a live context. Setting a value, changing
 * the limits or lifting the bypass leads to the sendValue of the kind, which fits the wanted value
 * to the limits. Controls for a value come through applyMapping, which clamps first and then sets
 * the parameter through the pipe list.
 */
#include "engine/kinds/cc_shared_data.h"

#include "engine/midi_pipes.h"

#include <algorithm>
#include <tuple>

namespace midilib {

using Settings = cc_value_settings_t;

namespace {

bool hasParam(const pipe_t &pipe, ParamIndex param)
{
    // Relies on the order of the indices: those from coarseCCEnabled to alwaysEmitEnd are special
    // to CC RPN and CC NRPN, the rest are common to all three kinds.
    if (param < cc_param::coarseCCEnabled || param > cc_param::alwaysEmitEnd)
        return true;
    if (pipe.kind() == kind::cc)
        return false;
    // A generator keeps its order and list link where a modifier has its value controllers.
    return param > cc_param::fineCC || pipe_accepts_input(pipe);
}

} // namespace

CCSharedData::Part CCSharedData::partOf(ParamIndex param)
{
    return static_cast<Part>(cc_param::partOfValue(param));
}

int CCSharedData::channelOf(const pipe_t &pipe, ParamIndex param)
{
    // There are three values for each place, and the first place stands for the pipe's own
    // channel. An index 7 beyond firstValue is in place 2, which is channel 1.
    const int place = (param - cc_param::firstValue) / 3;
    return place == 0 ? static_cast<int>(channel.read(pipe)) : place - 1;
}

void CCSharedData::setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const
{
    if (!hasParam(*context.pipe, param))
        return;
    if (cc_param::isValue(param))
        return setValue(context, param, static_cast<int>(value));
    setSetting(context, param, value);
    // setValue stores without limits, and they are applied on sending: 12000 goes out as 8191
    // under that maximum, and as 12000 once the maximum is raised to 16383.
    const bool changesLimits =
        param == cc_param::minimum || param == cc_param::maximum || param == cc_param::resolution;
    // sendValue does nothing during a bypass, so lifting it has to catch up.
    if (!context.isLive() || !(changesLimits || (param == bypassParam && value == 0)))
        return;
    for (int channel = 0; channel < 16; ++channel) {
        // An unknown value would go out as the upper limit, on channels that nothing has set.
        if (valueOf(context, channel).wanted.isKnown)
            sendValue(context, channel);
    }
}

std::uint32_t CCSharedData::getParam(const PipeContext &context, ParamIndex param) const
{
    const pipe_t &pipe = *context.pipe;
    // Values need the run-time state, so they read as 0 without a live context.
    if (!hasParam(pipe, param) || (cc_param::isValue(param) && !context.isLive()))
        return 0;
    if (cc_param::isValue(param))
        return readPart(valueOf(context, channelOf(pipe, param)).wanted.number, partOf(param));
    switch (param) {
    case cc_param::bothNumbers:
        return paramMSB.read(pipe) << 7 | paramLSB.read(pipe);
    case cc_param::minimum:
        return cc_get_value_settings(pipe).minimum;
    case cc_param::maximum:
        return cc_get_value_settings(pipe).maximum;
    case cc_param::updateOn:
        return cc_get_value_settings(pipe).updateOn;
    case cc_param::resolution:
        return cc_get_value_settings(pipe).resolution;
    default:
        return BasePipe::getParam(context, param);
    }
}

bool CCSharedData::applyMapping(const PipeContext &context, const ParamMapping &mapping,
                                std::uint8_t control) const
{
    const pipe_t &pipe = *context.pipe;
    const ParamIndex param = mapping.parameter;
    if (!cc_param::isValue(param))
        return BasePipe::applyMapping(context, mapping, control);
    const Part part = partOf(param);
    const Limits limits(pipe);
    // A control sets one half at a time, and just one that the resolution includes.
    if (part == Whole || !limits.include(part))
        return false;
    const int before = valueOf(context, channelOf(pipe, param)).wanted.number;
    const int value = limits.clamp(withPart(part == Upper ? 0 : before, part, control));
    if (value == before)
        return false;

    auto &state = context.stateAs<CCValueState>();
    state.wasUpperPart = part == Upper;
    // Set before setParam, as the change leads to sendValue. CC RPN and CC NRPN send nothing there
    // while this is true, so with Update On at LSB a new upper half waits for the lower.
    state.isHeldBack = !updatesOn(pipe, part);
    context.pipes->setParam(context, param, readPart(value, part));
    // Cleared at once, so that changes from elsewhere are sent again.
    state.isHeldBack = false;
    return true;
}

std::optional<std::uint32_t> CCSharedData::mappedValue(const pipe_t &pipe, ParamIndex param,
                                                       std::uint8_t control) const
{
    if (!hasParam(pipe, param))
        return {};
    // Update On has no row in the parameter table, so its scaling is given here.
    return param == cc_param::updateOn ? fraction<1, 43>(control)
                                       : BasePipe::mappedValue(pipe, param, control);
}

void CCSharedData::setSetting(const PipeContext &context, ParamIndex param,
                              std::uint32_t value) const
{
    pipe_t &pipe = *context.pipe;
    // Bounds, resolution and update rule share one packed word, so a change to one of them
    // rewrites all.
    Settings settings = cc_get_value_settings(pipe);
    switch (param) {
    case cc_param::bothNumbers:
        // 136 is split into 1 and 8; the LSB field has room for just the lower 7 bits.
        paramMSB.write(pipe, value >> 7);
        paramLSB.write(pipe, value);
        return;
    case cc_param::minimum:
        settings.minimum = static_cast<std::uint16_t>(value);
        break;
    case cc_param::maximum:
        settings.maximum = static_cast<std::uint16_t>(value);
        break;
    case cc_param::updateOn:
        settings.updateOn = static_cast<std::uint8_t>(zeroAbove<Settings::LSB>(value));
        break;
    case cc_param::resolution:
        // Going through settings would convert the bounds. On a change from SevenBitMSB to 14
        // bits, a maximum of 16256 becomes 127 here, but would stay 16256 there.
        return cc_set_resolution(pipe, value);
    default:
        return BasePipe::setParam(context, param, value);
    }
    cc_set_value_settings(pipe, settings);
}

void CCSharedData::setValue(const PipeContext &context, ParamIndex param, int data) const
{
    const pipe_t &pipe = *context.pipe;
    const Part part = partOf(param);
    const int channel = channelOf(pipe, param);
    // CC drops a half that it does not send. CC RPN and CC NRPN store it all the same.
    if (!context.isLive() || (pipe.kind() == kind::cc && !Limits(pipe).include(part)))
        return;
    Value &value = valueOf(context, channel).wanted;
    value.set(withPart(value.number, part, data));
    sendValue(context, channel);
}

CCSharedData::Limits::Limits(const pipe_t &pipe)
{
    const Settings settings = cc_get_value_settings(pipe);
    // Bounds may be stored in either order, so 100 and 20 mean 20 to 100; std::clamp requires that
    // low does not exceed high.
    std::tie(low, high) = std::minmax<int>({settings.minimum, settings.maximum});
    // Resolution and Part have to be numbered alike for this cast.
    resolution = static_cast<Part>(settings.resolution);
}

int CCSharedData::Limits::clamp(int value) const { return std::clamp(value, low, high); }

int CCSharedData::Limits::toSend(const Value &value) const
{
    // With the upper 7 bits, 643 is masked to 640. The bounds are multiples of 128 then, so the
    // clamp brings no lower bits back. An unknown value starts with all bits set and ends at the
    // upper limit.
    return clamp((value.isKnown ? value.number : ~0) & bitsOf[resolution]);
}

bool CCSharedData::takesChannel(const pipe_t &pipe, const midi_event_t &event)
{
    return usesIncomingChannel.read(pipe) ||
           event.channel() == static_cast<int>(channel.read(pipe));
}

bool CCSharedData::updatesOn(const pipe_t &pipe, Part part)
{
    const int rule = cc_get_value_settings(pipe).updateOn;
    return rule == Settings::MSBAndLSB || rule == (part == Upper ? Settings::MSB : Settings::LSB);
}

} // namespace midilib
