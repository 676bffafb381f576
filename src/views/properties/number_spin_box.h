#pragma once

#include <QSpinBox>

#include <utility>

// The number that somebody means who types `text`. Not every keyboard fits the language of the
// desktop, so a point and a comma are both decimal signs, unless they separate thousands. Of a
// whole number, only what stands before the sign is left.
QString typedNumber(QString text, const QLocale &language, double maximum, bool isWhole);

// A QSpinBox or QDoubleSpinBox (`Base`) that reads numbers so. Qt's own passes over a sign that it
// does not expect, and takes 12.5 for 125.
template <typename Base> class NumberSpinBox : public Base
{
public:
    using Base::Base;

    QValidator::State validate(QString &text, int &) const override
    {
        QString number = numberIn(text);
        int end = number.size();
        return Base::validate(number, end);
    }
    void fixup(QString &) const override {} // would drop a sign

protected:
    virtual QString numberIn(const QString &text) const
    {
        bool isWhole = true;
        if constexpr (requires { this->decimals(); })
            isWhole = this->decimals() == 0;
        return typedNumber(text, this->locale(), this->maximum(), isWhole);
    }

private:
    decltype(std::declval<Base>().value()) valueFromText(const QString &text) const override
    {
        return Base::valueFromText(numberIn(text));
    }
};
