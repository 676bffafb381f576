#include "engine/kinds/cc_pipes.h"

#include "engine/kinds/kinds.h"

#include <algorithm>

namespace {

using Settings = cc_value_settings_t;

constexpr Field paramMSB{0, 0, 7}, paramLSB{3, 0, 7}, valueWord{4, 0, 30};

// The value settings as the value word holds them. The word is three times the range, plus the
// update rule; a range is two 14-bit bounds, or from 2^28 up two 7-bit ones and the resolution.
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
    if (range < sevenBitRanges + (2 << 14))
        return {range & 0x7F, range >> 7 & 0x7F, range >> 14 & 1, word % 3};
    return {};
}

void pack(pipe_t &pipe, const PackedSettings &settings)
{
    const auto &[low, high, resolution, updateOn] = settings;
    const std::uint32_t range = resolution == Settings::FourteenBit
                                    ? high << 14 | low
                                    : sevenBitRanges | resolution << 14 | high << 7 | low;
    valueWord.write(pipe, 3 * range + updateOn);
}

std::uint32_t packedBound(std::uint32_t bound, std::uint32_t resolution)
{
    bound &= 0x3FFF;
    if (resolution == Settings::SevenBitMSB)
        return bound >> 7;
    return resolution == Settings::SevenBitLSB ? std::min(bound, 127u) : bound;
}

void setResolution(PackedSettings &settings, std::uint32_t resolution)
{
    settings.resolution = std::min<std::uint32_t>(resolution, Settings::FourteenBit);
    if (settings.resolution == Settings::FourteenBit)
        return;
    if (settings.low > 127)
        settings.low = 0;
    settings.high = std::min(settings.high, 127u);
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
    if (resolution > Settings::FourteenBit || updateOn > Settings::LSB)
        return;
    pack(pipe, {packedBound(minimum, resolution), packedBound(maximum, resolution), resolution,
                updateOn});
}

std::uint16_t cc_get_catalog_id(const pipe_t &pipe)
{
    return static_cast<std::uint16_t>(pipe[9] | pipe[0] >> 7 << 8 | pipe[7] >> 6 << 9);
}

void cc_set_catalog_id(pipe_t &pipe, std::uint16_t product)
{
    constexpr Field bits0To7{9, 0, 8}, bit8{0, 7, 1}, bits9And10{7, 6, 2};
    if (product > 2047)
        return;
    bits0To7.write(pipe, product);
    bit8.write(pipe, product >> 8);
    bits9And10.write(pipe, product >> 9);
}

pipe_t make_cc_pipe(bool modifier)
{
    pipe_t pipe{
        {1, 0, 0, 33, 0, 0, 0, 0, 0, 0, kind::cc}
    };
    cc_set_value_settings(pipe, {0, 16256, Settings::SevenBitMSB, Settings::MSBAndLSB});
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}

pipe_t make_cc_nrpn_pipe(bool nrpn, bool modifier)
{
    const std::uint8_t kind = nrpn ? kind::ccNrpn : kind::ccRpn;
    pipe_t pipe{
        {0, 0x83, 0xA3, 0, 0, 0, 0, 0, 0, 0, kind}
    };
    cc_set_value_settings(pipe, {0, 16383, Settings::FourteenBit, Settings::MSBAndLSB});
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}

namespace midilib::kinds {
namespace {

// clang-format off
constexpr ParamRow ccParams[] = {
    {1,  paramMSB},
    {2,  paramLSB},
    {4,  {3, 7, 1}, onOff}, // use the incoming channel
    {5,  {8, 0, 4}}, // channel
    {8,  {1, 7, 1}, onOff}, // take the upper half of the value from an incoming controller,
    {9,  {1, 0, 7}}, // which is this one;
    {10, {2, 7, 1}, onOff}, // the same for the lower half
    {11, {2, 0, 7}},
    {13, {8, 5, 1}, onOff, unmapped, 3}, // always emit the parameter select, both halves, the end
};
// clang-format on

// Answers for all three kinds, which share their records.
class CCPipe final : public BasePipe
{
public:
    constexpr CCPipe() : BasePipe(ccParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        if (!hasParam(pipe, param))
            return;
        PackedSettings settings = unpack(pipe);
        switch (param) {
        case 3:
            paramMSB.write(pipe, value >> 7);
            paramLSB.write(pipe, value);
            return;
        case 6:
            settings.low = packedBound(value, settings.resolution);
            break;
        case 7:
            settings.high = packedBound(value, settings.resolution);
            break;
        case 12:
            settings.updateOn = zeroAbove<Settings::LSB>(value);
            break;
        case 16:
            setResolution(settings, value);
            break;
        default:
            BasePipe::setParam(context, param, value);
            return;
        }
        pack(pipe, settings);
    }

    std::uint32_t getParam(const PipeContext &context, ParamIndex param) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (!hasParam(pipe, param))
            return 0;
        switch (param) {
        case 3:
            return paramMSB.read(pipe) << 7 | paramLSB.read(pipe);
        case 6:
            return cc_get_value_settings(pipe).minimum;
        case 7:
            return cc_get_value_settings(pipe).maximum;
        case 12:
            return cc_get_value_settings(pipe).updateOn;
        case 16:
            return cc_get_value_settings(pipe).resolution;
        default:
            return BasePipe::getParam(context, param);
        }
    }

private:
    static bool hasParam(const pipe_t &pipe, ParamIndex param)
    {
        if (param < 8 || param > 15)
            return true;
        if (pipe.kind() == kind::cc)
            return false;
        // A generator keeps its order and list link where a modifier has its value controllers.
        return param > 11 || pipe_accepts_input(pipe);
    }
};

constexpr CCPipe ccPipe;

} // namespace

const IPipe &cc() { return ccPipe; }
const IPipe &ccRpn() { return ccPipe; }
const IPipe &ccNrpn() { return ccPipe; }

} // namespace midilib::kinds
