#pragma once

#include <QByteArray>

#include <tuple>

constexpr int zentrixProductCode = 1;

// A product's serial number: a prefix, then seven symbols that hold variant and number.
struct serial_number_t {
    QByteArray text; // "ZX-0000001"; empty: none
    int productCode = 0;
    int variant = 0;
    quint32 number = 0;

    // Takes small letters, and letters that look like digits. The text ends at a zero byte.
    static serial_number_t parse(const QByteArray &text);

    bool isValid() const { return productCode != 0 && number != 0; }

    friend bool operator==(const serial_number_t &a, const serial_number_t &b)
    {
        return a.key() == b.key();
    }
    friend auto operator<=>(const serial_number_t &a, const serial_number_t &b)
    {
        return a.key() <=> b.key();
    }

private:
    std::tuple<int, int, quint32> key() const { return {productCode, variant, number}; }
};
