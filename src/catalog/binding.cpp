/*
 * Packs the address of a parameter into integers for map lookups, and builds such addresses from
 * pipes and from the texts in the database. Both sources must give the same numbers, or a pipe
 * would not find its names.
 */
#include "catalog/binding.h"

#include "engine/kinds/cc_pipes.h"
#include "engine/pipe_kind.h"

using Settings = cc_value_settings_t;

// Bits 0-6 the LSB, 7-13 the MSB, 14-15 the resolution of a CC, 16-17 the protocol, 18-28 the
// product.
std::uint32_t Binding::key() const
{
    // Product 5 with NRPN, MSB 1 and LSB 8 gives 5 << 18 | 1 << 16 | 1 << 7 | 8 = 1376392.
    const std::uint32_t protocolOfProduct = product << 18 | protocol << 16;
    if (protocol != CC)
        return protocolOfProduct | msb << 7 | lsb;
    const int usedMsb = resolution == Settings::SevenBitLSB ? 0 : msb;
    const int usedLsb = resolution == Settings::SevenBitMSB ? 0 : lsb;
    return protocolOfProduct | resolution << 14 | usedMsb << 7 | usedLsb;
}

// Bits 29 and up lie just above the product, so the resolution also tells RPNs and NRPNs apart.
std::uint32_t Binding::exactKey() const { return key() | resolution << 29; }

std::optional<Binding> Binding::ofPipe(const pipe_t &pipe)
{
    const auto binding = [&pipe](Protocol protocol) {
        const auto param = [&pipe](ParamIndex index) {
            return static_cast<int>(pipe_get_param(pipe, index));
        };
        return Binding{cc_get_catalog_id(pipe), protocol, param(1), param(2),
                       cc_get_value_settings(pipe).resolution};
    };
    switch (pipe.kind()) {
    case kind::cc:
        return binding(CC);
    case kind::ccRpn:
        return binding(RPN);
    case kind::ccNrpn:
        return binding(NRPN);
    default:
        return {};
    }
}

int Binding::protocolFromText(const QString &text)
{
    // Anything but the two texts counts as RPN.
    return text == "CC" ? CC : text == "NRPN" ? NRPN : RPN;
}

int Binding::resolutionFromText(const QString &text)
{
    return text == "7_msb"   ? Settings::SevenBitMSB
           : text == "7_lsb" ? Settings::SevenBitLSB
                             : Settings::FourteenBit;
}
