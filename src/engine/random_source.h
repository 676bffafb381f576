#pragma once

#include <array>
#include <bit>
#include <cstdint>

// The device's random numbers (xoshiro128**). Equal states give equal sequences; the state of a new
// source is zero and gives zeros only.
class Xoshiro128StarStarRNG
{
public:
    using State = std::array<std::uint32_t, 4>;

    void setState(const State &state) { m_state = state; }

    std::uint32_t next()
    {
        auto &[a, b, c, d] = m_state;
        const std::uint32_t result = std::rotl(a * 5, 7) * 9;
        const std::uint32_t shifted = b << 9;
        c ^= a;
        d ^= b;
        b ^= c;
        a ^= d;
        c ^= shifted;
        d = std::rotl(d, 11);
        return result;
    }

private:
    State m_state{};
};
