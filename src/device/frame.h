#pragma once

#include <QByteArray>

// Frames on the serial line: payload length (16 bits, big-endian), payload, two check bytes.
namespace frame {

constexpr int maxPayload = 1023;

enum class State { Incomplete, Damaged, Complete };

struct Received {
    State state = State::Incomplete;
    QByteArray payload; // of a complete frame
};

QByteArray wrap(const QByteArray &payload);
// With its two check bytes behind it, a text has the Fletcher-16 sum 0.
QByteArray checkBytes(const QByteArray &payload);

// Takes the first frame off the front of `buffer`; an incomplete one stays there. A length that no
// frame can have empties the buffer: where the next one starts is not known.
Received takeFirst(QByteArray &buffer);

} // namespace frame
