#pragma once

#include <array>

// What notes and the entries of a scale are called, from the lowest on.

inline constexpr std::array noteNames{"C",  "C#", "D",  "D#", "E",  "F",
                                      "F#", "G",  "G#", "A",  "A#", "B"};
inline constexpr std::array scaleDegrees{"I", "I#", "II", "II#", "III", "IV", "IV#",
                                         "V", "V#", "VI", "VI#", "VII", "I^"};
inline constexpr std::array romanNumerals{"I",  "II", "III", "IV",  "V",    "VI",  "VII", "VIII",
                                          "IX", "X",  "XI",  "XII", "XIII", "XIV", "XV"};
