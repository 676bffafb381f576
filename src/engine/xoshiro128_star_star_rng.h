#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <functional>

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

    // Goes as far as 2^64 calls of next() would.
    void jump()
    {
        constexpr State polynomial{0x8764000B, 0xF542D2D3, 0x6FA035C3, 0x77F2DB5B};
        State sum{};
        for (int bit = 0; bit < 128; ++bit) {
            if (polynomial[bit / 32] >> bit % 32 & 1)
                std::ranges::transform(sum, m_state, sum.begin(), std::bit_xor());
            next();
        }
        m_state = sum;
    }

private:
    State m_state{};
};
