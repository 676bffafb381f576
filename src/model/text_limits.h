#pragma once

#include <QValidator>

// Texts on the device are limited in bytes of UTF-8, not in characters.
constexpr int descriptionByteLimit = 1024;
constexpr int nameByteLimit = 32; // of a device or a port

int utf8Length(const QString &text);
bool fitsInUtf8Bytes(const QString &text, int bytes);

class StringLengthInBytesValidator : public QValidator
{
public:
    explicit StringLengthInBytesValidator(int maximum) : m_maximum(maximum) {}

    State validate(QString &text, int &position) const override;
    void fixup(QString &text) const override; // cuts the text

private:
    const int m_maximum;
};

// A device name: ASCII only.
class ZentrixNameValidator : public StringLengthInBytesValidator
{
public:
    ZentrixNameValidator() : StringLengthInBytesValidator(31) {}

    State validate(QString &text, int &position) const override;
};

// A port name: one line in capitals, which typing and fixup turn the text into. Blanks around it do
// not count.
class PortNameValidator : public StringLengthInBytesValidator
{
public:
    using StringLengthInBytesValidator::StringLengthInBytesValidator;

    State validate(QString &text, int &position) const override;
    void fixup(QString &text) const override;
};
