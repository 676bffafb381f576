#pragma once

#include "engine/pipe.h"

// What the value of a CC, CC RPN or CC NRPN pipe may be, and which half of it is sent at once.
struct cc_value_settings_t {
    enum Resolution : std::uint8_t { SevenBitMSB, SevenBitLSB, FourteenBit };
    enum UpdateOn : std::uint8_t { MSBAndLSB, MSB, LSB };

    // Up to 16383, or 127 for SevenBitLSB. SevenBitMSB counts in steps of 128.
    std::uint16_t minimum, maximum;
    std::uint8_t resolution, updateOn;

    friend bool operator==(const cc_value_settings_t &, const cc_value_settings_t &) = default;
};

cc_value_settings_t cc_get_value_settings(const pipe_t &pipe);
void cc_set_value_settings(pipe_t &pipe, const cc_value_settings_t &settings);
// Keeps the numbers of the bounds where they fit, not what they stand for.
void cc_set_resolution(pipe_t &pipe, std::uint32_t resolution);
