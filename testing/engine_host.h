#pragma once

#include "engine/i_pipe_host.h"
#include "engine/xoshiro128_star_star_rng.h"

#include <deque>
#include <vector>

// What pipes find around them in tests and in the simulated device: time stands still until it is
// moved, random numbers are the same each time.
class EngineHost final : public IPipeHost
{
public:
    EngineHost() { random.setState({1, 2, 3, 4}); }

    std::uint16_t nowTicks() const override { return static_cast<std::uint16_t>(ticks); }
    std::uint16_t nowMillis() const override
    {
        return static_cast<std::uint16_t>(ticks * 8 / 25); // 0.32 each
    }
    std::uint32_t nextRandom() override
    {
        if (draws.empty())
            return random.next();
        const std::uint32_t drawn = draws.front();
        draws.pop_front();
        return drawn;
    }
    std::span<const float> microtuningScale(int slot) const override
    {
        return slot < static_cast<int>(microtunings.size()) ? microtunings[slot]
                                                            : std::span<const float>();
    }
    ParamSelection &outputPortState(port_t port, int channel) override
    {
        return selections[port][channel];
    }

    std::uint64_t ticks = 0;         // 320 microseconds each
    std::deque<std::uint32_t> draws; // come before random numbers
    Xoshiro128StarStarRNG random;
    std::array<std::vector<float>, 8> microtunings;
    std::array<std::array<ParamSelection, 16>, 16> selections;
};
