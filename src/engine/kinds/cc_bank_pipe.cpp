/*
 * Turns eight value parameters into control changes, each slot with its own controller number and
 * all on one channel. Values arrive either directly through setParam or from a mapped control
 * through applyMapping, and both end in sendValue, which sends the message and remembers the
 * value. Unless the pipe is in immediate mode, a slot also remembers which mapping drives it, and
 * another control has to move past that one's position first.
 */
#include "engine/kinds/cc_bank_pipe.h"

#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/midi_mappings.h"

namespace midilib::kinds {
namespace {

constexpr int slotCount = 8;
// The first four controllers fill 28 bits from byte 4 on, which leaves the upper half of byte 7 to
// the channel.
constexpr Field channel{7, 4, 4}, immediate{0, 7, 1};

// clang-format off
constexpr ParamRow ccBankParams[] = {
    {cc_bank_param::firstController,     {4, 0, 7}, same, same,      4}, // four in a row
    {cc_bank_param::firstController + 4, {0, 0, 7}, same, same},
    {cc_bank_param::firstController + 5, {3, 0, 7}, same, same},
    {cc_bank_param::firstController + 6, {8, 0, 7}, same, same},
    {cc_bank_param::lastController,      {9, 0, 7}, same, same},
    {cc_bank_param::channel,             channel,   same, choiceOf<16>},
    {cc_bank_param::mode,                immediate, same, upperHalf, 1, same, 0, 1},
};
// clang-format on

struct CCTableState {
    std::array<std::uint16_t, slotCount> owners; // the mapping that a slot belongs to; 0: to none
    std::array<std::uint8_t, slotCount> values;
};

// Sends the values that its slots are given.
class CCBank final : public BasePipe
{
public:
    constexpr CCBank() : BasePipe(ccBankParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (!isValue(param))
            return BasePipe::setParam(context, param, value);
        if (!context.isLive() || !context.pipe->isActive())
            return;
        auto &[owners, values] = context.stateAs<CCTableState>();
        // A value set directly takes the slot from its mapping, even if the value is the same and
        // nothing is sent.
        owners[param - cc_bank_param::firstValue] = 0;
        if (value != values[param - cc_bank_param::firstValue])
            sendValue(context, param, value);
    }

    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        if (!isValue(param))
            return BasePipe::getParam(context, param);
        return context.isLive()
                   ? context.stateAs<CCTableState>().values[param - cc_bank_param::firstValue]
                   : 0;
    }

    // True only if the stored value has changed. An accepted value is sent even when it equals the
    // old one.
    bool applyMapping(const PipeContext &context, const ParamMapping &mapping,
                      std::uint8_t value) const override
    {
        const ParamIndex param = mapping.parameter;
        if (!isValue(param))
            return BasePipe::applyMapping(context, mapping, value);
        if (!context.pipe->isActive())
            return false;
        // Immediate mode skips takesOver, so the slot's owner stays as it was.
        if (!immediate.read(*context.pipe) && !takesOver(context, mapping, value))
            return false;
        const std::uint32_t before = getParam(context, param);
        sendValue(context, param, value);
        return getParam(context, param) != before;
    }

private:
    static bool isValue(ParamIndex param)
    {
        return param >= cc_bank_param::firstValue && param <= cc_bank_param::lastValue;
    }

    void sendValue(const PipeContext &context, ParamIndex param, std::uint32_t value) const
    {
        // Parameter 11 is slot 2, whose controller number is parameter 3.
        const int slot = param - cc_bank_param::firstValue;
        const auto controller = getParam(context, cc_bank_param::firstController + slot);
        context.send(
            midi_event_t::controlChange(channel.read(*context.pipe), controller, value & 0x7F));
        context.stateAs<CCTableState>().values[slot] = value & 0x7F;
    }

    // Lest a value jumps, a control gets the slot of another one only when it moves past it.
    static bool takesOver(const PipeContext &context, const ParamMapping &mapping, int value)
    {
        const std::uint16_t id = context.mappings->idOf(mapping);
        std::uint16_t &owner =
            context.stateAs<CCTableState>().owners[mapping.parameter - cc_bank_param::firstValue];
        // The mapping's last value must still be the one before this move, or no movement could be
        // seen.
        const int place = context.mappings->lastValue(owner),
                  before = context.mappings->lastValue(id);
        // With the owner at 64, a move from 60 to 70 passes it. A move from 60 to 64 does not yet,
        // but the next one from 64 to 65 does, and likewise downwards.
        const bool passes =
            value < before ? value < place && place <= before : before <= place && place < value;
        const bool hasNoOwner = place > 127;
        // A control without an earlier position cannot pass an owner, so its first move is
        // refused.
        if (owner != id && !hasNoOwner && (before > 127 || !passes))
            return false;
        owner = id;
        return true;
    }
};

} // namespace

const IPipe &ccBank() { return instance<CCBank>; }

} // namespace midilib::kinds

// The packed bytes hold the controllers 0 to 7 for the eight slots, in order, on channel 0 and
// with immediate mode off.
pipe_t make_cc_bank_pipe(bool modifier)
{
    pipe_t pipe{
        {4, 0, 0, 5, 0x80, 0x80, 0x60, 0, 6, 7, kind::ccBank}
    };
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}
