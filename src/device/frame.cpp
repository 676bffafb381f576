/*
 * Builds frames and takes them from a receive buffer, which may hold only part of one; wrap() and
 * takeFirst() rely on the same checksum.
 */
#include "device/frame.h"

#include "device/fletcher16.h"

#include <QtEndian>

namespace frame {

constexpr int lengthBytes = 2, checkLength = 2;

QByteArray checkBytes(const QByteArray &payload)
{
    const int sums = fletcher16(payload);
    const int sum = sums & 0xFF, sumOfSums = sums >> 8;
    // Payload bytes 1 and 2 give sum 3 and sumOfSums 4, so the check bytes are 248 and 4; both
    // sums then end at 0.
    const int first = 255 - (sum + sumOfSums) % 255;
    const int second = 255 - (sum + first) % 255;
    return QByteArray().append(static_cast<char>(first)).append(static_cast<char>(second));
}

QByteArray wrap(const QByteArray &payload)
{
    QByteArray bytes(lengthBytes, Qt::Uninitialized);
    qToBigEndian(static_cast<quint16>(payload.size()), bytes.data());
    return bytes + payload + checkBytes(payload);
}

Received takeFirst(QByteArray &buffer)
{
    if (buffer.size() < lengthBytes)
        return {State::Incomplete, {}};
    const int length = qFromBigEndian<quint16>(buffer.constData());
    if (length > maxPayload) {
        buffer.clear();
        return {State::Damaged, {}};
    }
    const int end = lengthBytes + length + checkLength;
    if (buffer.size() < end)
        return {State::Incomplete, {}};

    const QByteArray checked = buffer.mid(lengthBytes, length + checkLength);
    // Removed before the check, so that a damaged frame does not block the next call.
    buffer.remove(0, end);
    if (fletcher16(checked) != 0)
        return {State::Damaged, {}};
    return {State::Complete, checked.left(length)};
}

} // namespace frame
