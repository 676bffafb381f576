#include "device/sysex_form.h"

#include "device/fletcher16.h"
#include "device/frame.h"

namespace {

constexpr char start = '\xF0', end = '\xF7';
constexpr int checkLength = 2;

// The bits of `bytes`, the highest first, in groups of another width. What is left over in the end
// fills a last group when `keepsRest` is set.
QByteArray regroup(const QByteArray &bytes, int width, int newWidth, bool keepsRest)
{
    QByteArray groups;
    unsigned bits = 0;
    int count = 0;
    for (const char byte : bytes) {
        bits = bits << width | static_cast<quint8>(byte);
        for (count += width; count >= newWidth; count -= newWidth)
            groups += static_cast<char>(bits >> (count - newWidth) & ((1 << newWidth) - 1));
    }
    if (keepsRest && count > 0)
        groups += static_cast<char>(bits << (newWidth - count) & ((1 << newWidth) - 1));
    return groups;
}

} // namespace

int sysExSize(int messageSize) { return (8 * (messageSize + checkLength) + 6) / 7 + 2; }

QByteArray encodeSysEx(const QByteArray &message)
{
    return start + regroup(message + frame::checkBytes(message), 8, 7, true) + end;
}

std::optional<QByteArray> decodeSysEx(const QByteArray &sysEx)
{
    if (!sysEx.startsWith(start) || !sysEx.endsWith(end))
        return {};
    const QByteArray checked = regroup(sysEx.mid(1, sysEx.size() - 2), 7, 8, false);
    if (checked.size() < checkLength || fletcher16(checked) != 0)
        return {};
    return checked.chopped(checkLength);
}
