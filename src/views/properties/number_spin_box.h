#pragma once

#include <QKeyEvent>
#include <QLineEdit>
#include <QSpinBox>

#include <algorithm>
#include <optional>
#include <utility>

// The number that somebody means who types `text`, with its unit or without. Not every keyboard
// fits the language of the desktop: what is no number in it is read as English, and then as German.
// Whole numbers lose their decimals. Empty for a number that is out of bounds, too.
std::optional<double> typedNumber(QString text, const QLocale &language, double minimum,
                                  double maximum, bool isWhole);

// Says below an editor why its text is no value. An empty hint takes the last one away.
void showInputHint(QWidget &editor, const QString &hint);
// The same at Enter, and when the editing ends with such a text and the value from before is back.
void showHintAtEnd(const QWidget &editor, const QString &hint);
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
        QObject::connect(this->lineEdit(), &QLineEdit::textEdited, this,
                         [this](const QString &text) {
                             if (!m_beforeTyping) // The box reads the text only after this.
                                 m_beforeTyping = this->value();
                             showInputHint(*this, hint(text));
                         });
        QObject::connect(this, &Base::editingFinished, this, [this] { m_beforeTyping.reset(); });
    }

    QValidator::State validate(QString &text, int &) const override
    {
        return number(text) ? QValidator::Acceptable : QValidator::Intermediate;
    }
    void fixup(QString &text) const override
    {
        text = this->textFromValue(valueBefore());
        showHintAtEnd(*this, bounds());
    }
    void stepBy(int steps) override
    {
        this->setValue(valueFromText(this->lineEdit()->text()));
        Base::stepBy(steps);
        endTyping();
    }

protected:
    // Enter goes on to the OK button of a dialog, but not while the text is no value.
    void keyPressEvent(QKeyEvent *event) override
    {
        const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        if (!isEnter || number(this->lineEdit()->text()))
            Base::keyPressEvent(event);
        else
            showHintAtEnd(*this, bounds());
    }

    // Steps begin at what was typed, which the box may not have read yet.
    QAbstractSpinBox::StepEnabled stepEnabled() const override
    {
        const Number typed = valueFromText(this->lineEdit()->text());
        return (typed < this->maximum() ? Base::StepUpEnabled : Base::StepNone) |
               (typed > this->minimum() ? Base::StepDownEnabled : Base::StepNone);
    }

    // After a step, which has made a value of what was typed.
    void endTyping()
    {
        m_beforeTyping.reset();
        showInputHint(*this, {});
    }

    virtual QString numberIn(const QString &text) const { return text; }
    virtual QString boundText(Number value) const { return Base::textFromValue(value); }
    Number valueFromText(const QString &text) const override
    {
        return static_cast<Number>(number(text).value_or(valueBefore()));
    }

private:
    Number valueBefore() const { return m_beforeTyping.value_or(this->value()); }

    std::optional<double> number(const QString &text) const
    {
        return read(numberIn(text), this->minimum(), this->maximum());
    }
    std::optional<double> read(const QString &typed, double minimum, double maximum) const
    {
        bool isWhole = true;
        if constexpr (requires { this->decimals(); })
            isWhole = this->decimals() == 0;
        return typedNumber(typed, this->locale(), minimum, maximum, isWhole);
    }

    // Null for a value, and for what more digits may make one: "-", or 1 where 64 is the least.
    QString hint(const QString &text) const
    {
        const QString typed = numberIn(text);
        const double lowest = std::min<double>(this->minimum(), 0);
        const double highest = std::max<double>(this->maximum(), 0);
        if (read(typed, lowest, highest) || read(typed + '1', lowest, highest))
            return {};
        return bounds();
    }

    QString bounds() const
    {
        return boundsHint(boundText(this->minimum()), boundText(this->maximum()));
    }

    std::optional<Number> m_beforeTyping; // while the user types
};
