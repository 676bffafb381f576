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

pipe_t make_cc_pipe(bool modifier);
pipe_t make_cc_nrpn_pipe(bool nrpn, bool modifier);

cc_value_settings_t cc_get_value_settings(const pipe_t &pipe);
void cc_set_value_settings(pipe_t &pipe, const cc_value_settings_t &settings);

// The synthesizer in the parameter catalog, 0 to 2047; 0 is none.
std::uint16_t cc_get_catalog_id(const pipe_t &pipe);
void cc_set_catalog_id(pipe_t &pipe, std::uint16_t product);
