#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

// Single-precision numbers in pipe records. Zero has one form, and so has what is no number.
inline std::uint32_t pack_float32(float number)
{
    if (std::isnan(number))
        return 0x7F8004D2;
    return number == 0 ? 0 : std::bit_cast<std::uint32_t>(number);
}

inline float unpack_float32(std::uint32_t bits)
{
    const auto number = std::bit_cast<float>(bits);
    return number == 0 ? 0 : number;
}
