#pragma once

#include "engine/pipe.h"

#include <algorithm>
#include <cmath>

// Stretches one range of numbers to another; either may run backwards. A pipe has them in its first
// four bytes.
struct RangeMap {
    int inLow, inHigh, outLow, outHigh;

    explicit RangeMap(const pipe_t &pipe, int mask = 0xFF)
        : inLow(pipe[0] & mask), inHigh(pipe[1] & mask), outLow(pipe[2] & mask),
          outHigh(pipe[3] & mask)
    {}

    int clamp(int number) const
    {
        return std::clamp(number, std::min(inLow, inHigh), std::max(inLow, inHigh));
    }
    bool contains(int number) const { return clamp(number) == number; }

    int operator()(int number) const
    {
        if (inLow == inHigh)
            return outLow;
        const float place = static_cast<float>(number - inLow) / static_cast<float>(inHigh - inLow);
        return static_cast<int>(
            std::lround(place * static_cast<float>(outHigh - outLow) + static_cast<float>(outLow)));
    }
};
