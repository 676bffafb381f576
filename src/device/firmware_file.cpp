/*
 * Reads the header of a firmware file and decides whether this editor may flash it.
 * firmwareRefusal() parses first, then checks the device and the editor version, and returns the
 * first reason that applies.
 */
#include "device/firmware_file.h"

#include "device/serial_number.h"
#include "product.h"

#include <QCoreApplication>
#include <QVersionNumber>
#include <QtEndian>

namespace {

constexpr char magic[4] = {'V', 'F', 'W', 0};
constexpr int longestHeader = 20, lastKind = 6;

QString tr(const char *text) { return QCoreApplication::translate("FirmwareFile", text); }

} // namespace

std::optional<FirmwareHeader> parseFirmwareHeader(const QByteArray &file)
{
    // More than the longer header must be there, so word(4) stays within the file for version 2.
    if (file.size() <= longestHeader || !file.startsWith(QByteArray::fromRawData(magic, 4)))
        return {};
    const auto word = [&file](int index) {
        return qFromLittleEndian<quint32>(file.constData() + index * 4);
    };
    const quint32 version = word(1), deviceKind = word(2), leadLength = word(3);
    if (version != 1 && version != 2)
        return {};
    const int size = version == 1 ? 16 : longestHeader;
    // At least one image byte must remain: with 100 bytes and version 2, leadLength is at most 79.
    // The bounds also keep both casts to int from overflowing.
    if (leadLength >= static_cast<quint32>(file.size() - size) || deviceKind > lastKind)
        return {};
    return FirmwareHeader{size, static_cast<int>(deviceKind), static_cast<int>(leadLength),
                          version == 1 ? 0 : word(4)};
}

QString firmwareRefusal(const QByteArray &file)
{
    const std::optional<FirmwareHeader> header = parseFirmwareHeader(file);
    if (!header)
        return tr("Invalid or unsupported firmware file.");
    if (header->deviceKind != zentrixProductCode)
        return tr("This firmware is for a different device.");
    // 0x00010203 stands for 1.2.3.
    const int major = static_cast<int>(header->minimumEditor >> 16);
    const int minor = header->minimumEditor >> 8 & 0xFF, patch = header->minimumEditor & 0xFF;
    if (QVersionNumber(major, minor, patch) > QVersionNumber::fromString(product::version))
        return tr("This firmware requires Zentrix Editor %1.%2.%3 or newer.")
            .arg(major)
            .arg(minor)
            .arg(patch);
    return {};
}
