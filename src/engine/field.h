#pragma once

#include "engine/pipe.h"

// A number in a pipe's record: `width` bits, from bit `bit` of byte `byte` upwards, low byte first.
struct Field {
    int byte, bit, width;
    bool isSigned = false;

    // A negative number comes back as its 32-bit two's complement.
    constexpr std::uint32_t read(const pipe_t &pipe) const
    {
        std::uint32_t value = static_cast<std::uint32_t>(word(pipe) >> bit) & mask();
        if (isSigned && value >> (width - 1) & 1)
            value |= ~mask();
        return value;
    }

    constexpr void write(pipe_t &pipe, std::uint32_t value) const
    {
        const std::uint64_t field = std::uint64_t{mask()} << bit;
        const std::uint64_t bits = (word(pipe) & ~field) | (std::uint64_t{value & mask()} << bit);
        for (int i = 0; i < byteCount(); ++i)
            pipe[byte + i] = static_cast<std::uint8_t>(bits >> 8 * i);
    }

private:
    constexpr int byteCount() const { return (bit + width + 7) / 8; }
    constexpr std::uint32_t mask() const { return width == 32 ? ~0u : (1u << width) - 1; }
    constexpr std::uint64_t word(const pipe_t &pipe) const
    {
        std::uint64_t bits = 0;
        for (int i = 0; i < byteCount(); ++i)
            bits |= std::uint64_t{pipe[byte + i]} << 8 * i;
        return bits;
    }
};
