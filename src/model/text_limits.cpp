/*
 * Measures texts in UTF-8 bytes and cuts or refuses those that are too long. The validators for
 * device and port names add their own rule and leave the length check to the base class.
 */
#include "model/text_limits.h"

#include "core/utf8.h"

namespace {

QString asPortName(const QString &text)
{
    return text.toUpper().replace('\n', ' ').replace('\t', ' ');
}

} // namespace

int utf8Length(const QString &text) { return text.toUtf8().size(); }

bool fitsInUtf8Bytes(const QString &text, int bytes) { return utf8Length(text) <= bytes; }

QValidator::State StringLengthInBytesValidator::validate(QString &text, int &) const
{
    return fitsInUtf8Bytes(text, m_maximum) ? Acceptable : Invalid;
}

void StringLengthInBytesValidator::fixup(QString &text) const
{
    text = truncateUtf8(text, m_maximum);
}

QValidator::State ZentrixNameValidator::validate(QString &text, int &position) const
{
    // ASCII characters take one byte each and others more, so equal counts mean ASCII only.
    const bool isAscii = utf8Length(text) == text.size();
    return isAscii ? StringLengthInBytesValidator::validate(text, position) : Invalid;
}

QValidator::State PortNameValidator::validate(QString &text, int &position) const
{
    // Has to come before the text is replaced, as it measures the old text up to the cursor.
    position = asPortName(text.left(position)).size(); // the capital of "ß" has two letters
    text = asPortName(text);
    // Only the copy is trimmed, so a blank can be typed before the next word.
    QString name = text.trimmed();
    return StringLengthInBytesValidator::validate(name, position);
}

// Capitals may take more bytes, so they come before the cut.
void PortNameValidator::fixup(QString &text) const
{
    text = asPortName(text);
    StringLengthInBytesValidator::fixup(text);
}
