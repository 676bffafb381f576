#pragma once

#include "engine/pipe.h"

#include <span>

// The parameters that RPN and NRPN controllers selected on one channel of an output port.
struct ParamSelection {
    struct Number {
        std::uint8_t msb = 127, lsb = 127; // both 127: none
        friend constexpr bool operator==(const Number &, const Number &) = default;
    };
    Number rpn, nrpn;
    bool isRpn = false; // which of the two was selected last

    // The controllers that select: NRPN, then RPN; of each the LSB comes first, and is even.
    static constexpr bool isSelector(int controller)
    {
        return controller >= 98 && controller <= 101;
    }
    constexpr void select(int controller, std::uint8_t value)
    {
        isRpn = controller >= 100;
        Number &number = isRpn ? rpn : nrpn;
        (controller % 2 ? number.msb : number.lsb) = value & 0x7F;
    }

    friend constexpr bool operator==(const ParamSelection &, const ParamSelection &) = default;
};

// What the pipes of a running preset ask of the program that runs them.
class IPipeHost
{
public:
    // Both clocks wrap around.
    virtual std::uint16_t nowTicks() const = 0; // 320 microseconds each
    virtual std::uint16_t nowMillis() const = 0;
    virtual std::uint32_t nextRandom() = 0;
    // The degrees above the base note in cents; the last is the period. Empty: no such scale.
    virtual std::span<const float> microtuningScale(int slot) const = 0;
    // Kept up to date by the pipeline.
    virtual ParamSelection &outputPortState(port_t port, int channel) = 0;

protected:
    ~IPipeHost() = default;
};
