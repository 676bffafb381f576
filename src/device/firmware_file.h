#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

// A firmware file: header, a lead block, then the image to the end of the file.
struct FirmwareHeader {
    int size;       // of the header itself
    int deviceKind; // the product code in serial numbers
    int leadLength;
    quint32 minimumEditor; // major * 65536 + minor * 256 + patch; 0: none

    int imageStart() const { return size + leadLength; }
};

std::optional<FirmwareHeader> parseFirmwareHeader(const QByteArray &file);

// Why this editor cannot flash the file to a Zentrix; empty for a good file.
QString firmwareRefusal(const QByteArray &file);
