/*
 * Reads a serial number into product code, variant and number, and spells it in one standard way.
 * Seven symbols of five bits make 35 bits: the top three hold the variant, the low 32 the number.
 * Text that does not fit gives an empty result with product code 0.
 */
#include "device/serial_number.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr int longestText = 11, symbolCount = 7, bitsPerSymbol = 5;
constexpr char symbols[] = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
// By product code, from 1 on.
constexpr const char *prefixes[] = {"ZX-", "KV-", "KVT-", "QD-", "ZX2-", "TW-"};

int valueOf(char symbol)
{
    if (symbol == 'O')
        return 0;
    if (symbol == 'I' || symbol == 'L')
        return 1;
    const char *const found = std::find(std::begin(symbols), std::end(symbols) - 1, symbol);
    return found == std::end(symbols) - 1 ? -1 : static_cast<int>(found - symbols);
}

QByteArray symbolsOf(quint64 value)
{
    QByteArray text;
    for (int i = symbolCount - 1; i >= 0; --i)
        text += symbols[value >> i * bitsPerSymbol & 0x1F];
    return text;
}

} // namespace

serial_number_t serial_number_t::parse(const QByteArray &text)
{
    const QByteArray upper = QByteArray(text.constData()).toUpper();
    const auto *const prefix = std::ranges::find_if(
        prefixes, [&upper](const char *candidate) { return upper.startsWith(candidate); });
    if (prefix == std::end(prefixes) || upper.size() > longestText)
        return {};
    const QByteArray digits = upper.mid(static_cast<int>(qstrlen(*prefix)));
    if (digits.size() < symbolCount)
        return {};

    quint64 value = 0;
    for (const char digit : digits) {
        // Refuses a digit that would push the value past 35 bits. After ZX- the length check lets
        // eight digits through, but they pass here only if the first is 0.
        if (valueOf(digit) < 0 || value >> (symbolCount - 1) * bitsPerSymbol != 0)
            return {};
        value = value << bitsPerSymbol | valueOf(digit);
    }
    // ZX-4000001 has the value 4 << 30 | 1, which gives variant 1 and number 1.
    return {*prefix + symbolsOf(value), static_cast<int>(prefix - prefixes) + 1,
            static_cast<int>(value >> 32), static_cast<quint32>(value)};
}
