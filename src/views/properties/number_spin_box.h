#pragma once

#include <QLineEdit>
#include <QSpinBox>

#include <optional>
#include <utility>

// The number that somebody means who types `text`, with its unit or without. Not every keyboard
// fits the language of the desktop: what is no number in it is read as English, and then as German.
// Whole numbers lose their decimals. Empty for a number that is out of bounds, too.
std::optional<double> typedNumber(QString text, const QLocale &language, double minimum,
                                  double maximum, bool isWhole);

// Says below an editor why its text is no value. An empty hint takes the last one away.
void showInputHint(QWidget &editor, const QString &hint);
QString boundsHint(const QString &lowest, const QString &highest);

// A QSpinBox or QDoubleSpinBox (`Base`) that takes every key, and reads the text as a whole. Qt's
// own passes over keys that it does not expect: 12.5 becomes 125, and 500 becomes 50 where 300 is
// the most. Here such a text gets a hint, and the number from before returns when the editing ends.
template <typename Base> class NumberSpinBox : public Base
{
public:
    using Number = decltype(std::declval<Base>().value());

    explicit NumberSpinBox(QWidget *parent = nullptr) : Base(parent)
    {
        QObject::connect(this, qOverload<Number>(&Base::valueChanged), this, [this](Number value) {
            if (!this->lineEdit()->isModified())
                m_beforeTyping = value;
        });
        QObject::connect(this->lineEdit(), &QLineEdit::textEdited, this,
                         [this](const QString &text) { showInputHint(*this, hint(text)); });
    }

    QValidator::State validate(QString &text, int &) const override
    {
        return number(text) ? QValidator::Acceptable : QValidator::Intermediate;
    }
    void fixup(QString &text) const override { text = this->textFromValue(m_beforeTyping); }
    void stepBy(int steps) override
    {
        if (!this->hasAcceptableInput())
            this->interpretText();
        Base::stepBy(steps);
    }

protected:
    virtual QString numberIn(const QString &text) const { return text; }
    Number valueFromText(const QString &text) const override
    {
        return static_cast<Number>(number(text).value_or(m_beforeTyping));
    }

private:
    std::optional<double> number(const QString &text) const
    {
        bool isWhole = true;
        if constexpr (requires { this->decimals(); })
            isWhole = this->decimals() == 0;
        return typedNumber(numberIn(text), this->locale(), this->minimum(), this->maximum(),
                           isWhole);
    }

    QString hint(const QString &text) const
    {
        if (number(text) || number(text + '1')) // It may still become a number.
            return {};
        return boundsHint(Base::textFromValue(this->minimum()),
                          Base::textFromValue(this->maximum()));
    }

    Number m_beforeTyping{};
};
