#include "model/text_limits.h"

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
    const QByteArray bytes = text.toUtf8();
    if (bytes.size() <= m_maximum)
        return;
    const auto continuesCharacter = [&bytes](int i) { return (bytes[i] & 0xC0) == 0x80; };
    int end = m_maximum;
    while (end > 0 && continuesCharacter(end))
        --end;
    text = QString::fromUtf8(bytes.constData(), end);
}

QValidator::State ZentrixNameValidator::validate(QString &text, int &position) const
{
    const bool isAscii = utf8Length(text) == text.size();
    return isAscii ? StringLengthInBytesValidator::validate(text, position) : Invalid;
}

QValidator::State PortNameValidator::validate(QString &text, int &position) const
{
    text = asPortName(text);
    QString name = text.trimmed();
    return StringLengthInBytesValidator::validate(name, position);
}

// Capitals may take more bytes, so they come before the cut.
void PortNameValidator::fixup(QString &text) const
{
    text = asPortName(text);
    StringLengthInBytesValidator::fixup(text);
}
