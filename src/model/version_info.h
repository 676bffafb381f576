#pragma once

#include <QString>

// The version of a device's hardware or firmware.
struct version_info_t {
    std::uint8_t major = 0, minor = 0, patch = 0;
    std::uint8_t flag = 0; // does not count in comparisons

    // As the device sends it in a value reply.
    static constexpr version_info_t fromValue(std::uint32_t value)
    {
        const auto byte = [value](int index) {
            return static_cast<std::uint8_t>(value >> 8 * index);
        };
        return {byte(2), byte(0), byte(1), static_cast<std::uint8_t>(value >> 31)};
    }

    friend constexpr auto operator<=>(const version_info_t &a, const version_info_t &b)
    {
        return a.number() <=> b.number();
    }
    friend constexpr bool operator==(const version_info_t &a, const version_info_t &b)
    {
        return a.number() == b.number();
    }

private:
    constexpr int number() const { return major << 16 | minor << 8 | patch; }
};

QString formatVersionTriple(const version_info_t &version);   // "1.17.0"
QString formatVersionHexMinor(const version_info_t &version); // "1.0a"
