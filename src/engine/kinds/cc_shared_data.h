#pragma once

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

    // What a pipe has of a value, in the order of the resolutions.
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
        bool wasUpperPart; // that a control or an event changed last
        bool isHeldBack;   // until the other part changes

        // Of CC RPN and CC NRPN: what events that passed have selected, in place of what.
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
        {1,  paramMSB,            same,  same},
        {2,  paramLSB,            same,  same},
        {4,  usesIncomingChannel, onOff, upperHalf},
        {5,  channel,             same,  choiceOf<16>},
        {8,  takesUpperCC,        onOff, upperHalf},
        {9,  upperCC,             same,  same},
        {10, takesLowerCC,        onOff, upperHalf},
        {11, lowerCC,             same,  same},
        {13, alwaysSelects,       onOff, upperHalf},
        {14, alwaysSendsBoth,     onOff, upperHalf},
        {15, alwaysEnds,          onOff, upperHalf},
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
