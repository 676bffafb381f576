/*
 * Packs the bounds, resolution and update rule of a pipe into 30 bits of its record and reads them
 * back. Callers see the bounds as values of up to 14 bits, while PackedSettings counts them in
 * steps of 128 for SevenBitMSB. Reading goes through unpack and writing through pack, so the two
 * have to mirror each other.
 */
#include "engine/kinds/cc_value_settings.h"

#include "engine/field.h"

#include <algorithm>

namespace {

using Settings = cc_value_settings_t;

// The two bits above it in byte 7 belong to the catalog number.
constexpr Field valueWord{4, 0, 30};

// The settings as the value word holds them. The word is three times the range, plus the update
// rule; a range is two 14-bit bounds, or from 2^28 up two 7-bit ones and the resolution.
struct PackedSettings {
    std::uint32_t low = 0, high = 0; // of 7 bits unless the resolution is 14-bit
    std::uint32_t resolution = Settings::FourteenBit, updateOn = Settings::MSBAndLSB;
};

constexpr std::uint32_t sevenBitRanges = 1u << 28;

PackedSettings unpack(const pipe_t &pipe)
{
    const std::uint32_t word = valueWord.read(pipe), range = word / 3;
    if (range < sevenBitRanges)
        return {range & 0x3FFF, range >> 14, Settings::FourteenBit, word % 3};
    // One bit tells the two 7-bit resolutions apart, which makes 2 times 2^14 ranges. A word
    // beyond them is no setting and reads as the defaults.
    if (range < sevenBitRanges + (2 << 14))
        return {range & 0x7F, range >> 7 & 0x7F, range >> 14 & 1, word % 3};
    return {};
}

void pack(pipe_t &pipe, const PackedSettings &settings)
{
    const auto &[low, high, resolution, updateOn] = settings;
    // Bounds of 0 and 16383 with rule 1 give 3 * 268419072 + 1 = 805257217. Each bound has to fit
    // its width, or it runs into its neighbour.
    const std::uint32_t range = resolution == Settings::FourteenBit
                                    ? high << 14 | low
                                    : sevenBitRanges | resolution << 14 | high << 7 | low;
    valueWord.write(pipe, 3 * range + updateOn);
}

std::uint32_t packedBound(std::uint32_t bound, std::uint32_t resolution)
{
    bound &= 0x3FFF;
    // The lower half is lost: 643 is stored as 5 and read back as 640.
    if (resolution == Settings::SevenBitMSB)
        return bound >> 7;
    return resolution == Settings::SevenBitLSB ? std::min(bound, 127u) : bound;
}

} // namespace

cc_value_settings_t cc_get_value_settings(const pipe_t &pipe)
{
    const PackedSettings packed = unpack(pipe);
    const int shift = packed.resolution == Settings::SevenBitMSB ? 7 : 0;
    return {static_cast<std::uint16_t>(packed.low << shift),
            static_cast<std::uint16_t>(packed.high << shift),
            static_cast<std::uint8_t>(packed.resolution),
            static_cast<std::uint8_t>(packed.updateOn)};
}

void cc_set_value_settings(pipe_t &pipe, const cc_value_settings_t &settings)
{
    const auto &[minimum, maximum, resolution, updateOn] = settings;
    // Refused as a whole, since a rule of 3 would carry over into the range.
    if (resolution > Settings::FourteenBit || updateOn > Settings::LSB)
        return;
    pack(pipe, {packedBound(minimum, resolution), packedBound(maximum, resolution), resolution,
                updateOn});
}

void cc_set_resolution(pipe_t &pipe, std::uint32_t resolution)
{
    PackedSettings settings = unpack(pipe);
    settings.resolution = std::min<std::uint32_t>(resolution, Settings::FourteenBit);
    if (settings.resolution != Settings::FourteenBit) {
        // 14-bit bounds of 200 and 8191 become 0 and 127, which SevenBitMSB then reads as 0 and
        // 16256.
        if (settings.low > 127)
            settings.low = 0;
        settings.high = std::min(settings.high, 127u);
    }
    pack(pipe, settings);
}
