/*
 * Assembles firmware files in memory from a header, lead bytes and an image, and makes image bytes
 * to put in them.
 */
#pragma once

#include <QtEndian>

inline QByteArray firmwareFile(const QByteArray &lead, const QByteArray &image,
                               quint32 deviceKind = 1)
{
    // Length 4 takes in the literal's terminating zero, so the header is 4 + 3 * 4 = 16 bytes.
    QByteArray header("VFW", 4);
    for (const quint32 word : {1u, deviceKind, quint32(lead.size())}) {
        const quint32 littleEndian = qToLittleEndian(word);
        header.append(reinterpret_cast<const char *>(&littleEndian), sizeof littleEndian);
    }
    return header + lead + image;
}

// No two pages of it are alike.
inline QByteArray imageOf(int size)
{
    QByteArray image;
    // i * 7 alone repeats every 256 bytes; i / 256 makes byte 256 a 1 where byte 0 is 0.
    for (int i = 0; i < size; ++i)
        image += static_cast<char>(i * 7 + i / 256);
    return image;
}
