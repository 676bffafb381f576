#pragma once

#include <QByteArray>

#include <optional>

// Messages as MIDI system exclusive: message and check bytes in groups of seven bits, between F0
// and F7. They travel so on MIDI ports only, but its length limits them everywhere.
int sysExSize(int messageSize);
QByteArray encodeSysEx(const QByteArray &message);
std::optional<QByteArray> decodeSysEx(const QByteArray &sysEx);
