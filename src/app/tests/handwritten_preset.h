#pragma once

#include <QByteArray>

// A binary preset file that no writer of ours has made: Input and Transpose, with one mapping.
inline QByteArray handwrittenPreset()
{
    return "VRZP" + QByteArray::fromHex("0116 00000004 0048 0069") + // format 278, "Hi"
           QByteArray::fromHex("ffffffff").repeated(64) +            // no port names
           QByteArray::fromHex("00000001 00"                         // no comments
                               "00000001 00 0002"                    // a row of two pipes
                               "01 00000000 00000000 0000"
                               "05 00000007 00000000 0000"
                               "00000001 02 4a" // the second pipe follows CC 74
                               "0000 01 00 7f 00 02 00");
}
