/*
 * Computes the Fletcher-16 checksum with both sums modulo 255; empty input gives 0.
 */
#include "device/fletcher16.h"

quint16 fletcher16(const QByteArray &bytes)
{
    unsigned sum = 0, sumOfSums = 0;
    for (const char byte : bytes) {
        sum = (sum + static_cast<quint8>(byte)) % 255;
        sumOfSums = (sumOfSums + sum) % 255;
    }
    return static_cast<quint16>(sumOfSums << 8 | sum);
}
