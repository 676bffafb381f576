/*
 * Cuts text at a byte limit, moving back to the start of a split character.
 */
#include "core/utf8.h"

QString truncateUtf8(const QString &text, int maxBytes)
{
    const QByteArray bytes = text.toUtf8();
    if (bytes.size() <= maxBytes)
        return text;
    const auto continuesCharacter = [&bytes](int i) { return (bytes[i] & 0xC0) == 0x80; };
    int end = maxBytes;
    // "a€" is 61 E2 82 AC: a limit of 2 moves back to 1, leaving "a".
    while (end > 0 && continuesCharacter(end))
        --end;
    return QString::fromUtf8(bytes.constData(), end);
}
