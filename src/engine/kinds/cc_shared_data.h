#pragma once

#include "engine/kind_params.h"
#include "engine/kinds/cc_value_settings.h"
#include "engine/pipe_kind.h"

namespace midilib {

// What CC, CC RPN and CC NRPN share: their records, and a value for each channel that parameters,
// controls and events change. Each kind sends it in its own way.
class CCSharedData : public BasePipe
{
public:
    constexpr CCSharedData() : BasePipe(params) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override;
    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override;
    bool applyMapping(const PipeContext &context, const ParamMapping &mapping,
                      std::uint8_t control) const override;

protected:
    // The numbers are those of two controllers, or of an RPN or NRPN.
    static constexpr Field paramMSB{0, 0, 7}, paramLSB{3, 0, 7}, usesIncomingChannel{3, 7, 1},
        channel{8, 0, 4};
    // CC has none of these. Incoming controllers change the two halves of the value.
    static constexpr Field upperCC{1, 0, 7}, takesUpperCC{1, 7, 1}, lowerCC{2, 0, 7},
        takesLowerCC{2, 7, 1};
    static constexpr Field alwaysSelects{8, 5, 1}, alwaysSendsBoth{8, 6, 1}, alwaysEnds{8, 7, 1};

    // The 7 upper bits of a value, the 7 lower, or all 14: in the order of the resolutions.
    enum Part { Upper, Lower, Whole };
    static constexpr int bitsOf[] = {0x3F80, 0x7F, 0x3FFF};
    static int readPart(int value, Part part)
    {
        return part == Upper ? value >> 7 : value & bitsOf[part];
    }
    static int withPart(int value, Part part, int data)
    {
        return (value & ~bitsOf[part]) | ((part == Upper ? data << 7 : data) & bitsOf[part]);
    }

    struct Value {
        std::uint16_t number : 14, isKnown : 1;

        int changedBits(int value) const { return isKnown ? number ^ value : bitsOf[Whole]; }
        void set(int value)
        {
            number = value & bitsOf[Whole];
            isKnown = true;
        }
    };
    struct ChannelValue {
        Value wanted, sent;
    };
    struct CCValueState {
        std::array<ChannelValue, 16> channels;
        bool wasUpperPart; // the part that a control or an event changed last
        bool isHeldBack;   // the value is not sent until the part that "Update On" names changes

        // CC RPN and CC NRPN: the parameter that passing events have selected, and the selection at
        // the output that they replace once they arrive there.
        ParamSelection selected, replaced;
        int selectedChannel;
    };

    struct Limits {
        explicit Limits(const pipe_t &pipe);

        bool include(Part part) const { return resolution == Whole || resolution == part; }
        int clamp(int value) const;
        int toSend(const Value &value) const;

        int low, high;
        Part resolution;
    };

    ~CCSharedData() = default;

    virtual void sendValue(const PipeContext &context, int channel) const = 0;

    static ChannelValue &valueOf(const PipeContext &context, int channel)
    {
        return context.stateAs<CCValueState>().channels[channel];
    }
    static bool takesChannel(const pipe_t &pipe, const midi_event_t &event);
    static bool updatesOn(const pipe_t &pipe, Part part);

private:
    // clang-format off
    static constexpr ParamRow params[] = {
        {cc_param::msb,                paramMSB,            same,  same},
        {cc_param::lsb,                paramLSB,            same,  same},
        {cc_param::useIncomingChannel, usesIncomingChannel, onOff, upperHalf},
        {cc_param::channel,            channel,             same,  choiceOf<16>},
        {cc_param::coarseCCEnabled,    takesUpperCC,        onOff, upperHalf},
        {cc_param::coarseCC,           upperCC,             same,  same},
        {cc_param::fineCCEnabled,      takesLowerCC,        onOff, upperHalf},
        {cc_param::fineCC,             lowerCC,             same,  same},
        {cc_param::alwaysEmitSelect,   alwaysSelects,       onOff, upperHalf},
        {cc_param::alwaysEmitBoth,     alwaysSendsBoth,     onOff, upperHalf},
        {cc_param::alwaysEmitEnd,      alwaysEnds,          onOff, upperHalf},
    };
    // clang-format on

    static Part partOf(ParamIndex param);
    static int channelOf(const pipe_t &pipe, ParamIndex param);

    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override;
    void setSetting(const PipeContext &context, ParamIndex param, std::uint32_t value) const;
    void setValue(const PipeContext &context, ParamIndex param, int data) const;
};

} // namespace midilib
