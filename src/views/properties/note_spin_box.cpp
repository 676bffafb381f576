#include "views/properties/note_spin_box.h"

#include "model/pipes/value_texts.h"
#include "views/properties/number_spin_box.h"

#include <QLineEdit>
#include <QRegularExpression>

#include <algorithm>
#include <limits>

NoteSpinBox::NoteSpinBox(QWidget *parent, const NoteValue &initial)
    : NoteSpinBox(parent, initial, std::make_unique<NoteValueValidator>(initial))
{
    showText(noteValueText(initial));
}

NoteSpinBox::NoteSpinBox(QWidget *parent, const NoteValue &initial,
                         std::unique_ptr<const NoteValueValidator> validator)
    : QAbstractSpinBox(parent), m_validator(std::move(validator)), m_value(initial)
{
    setKeyboardTracking(false); // C is a note as well, and the beginning of C#4.
    connect(this, &QAbstractSpinBox::editingFinished, this, &NoteSpinBox::takeTypedValue);
    connect(lineEdit(), &QLineEdit::textEdited, this, [this] { showInputHint(*this, hint()); });
}

// Null for a note, and for the beginning of "C-1" or "Off".
QString NoteSpinBox::hint() const
{
    static const QRegularExpression beginning("^([A-G]#?-|OF?)?$");
    if (typedValue() || beginning.match(asNoteText(text())).hasMatch())
        return {};
    return bounds();
}

QString NoteSpinBox::bounds() const
{
    NoteValue lowest = m_value, highest = m_value;
    lowest.value = m_value.minimum;
    highest.value = m_value.maximum;
    return boundsHint(noteValueText(lowest), noteValueText(highest));
}

std::optional<int> NoteSpinBox::typedValue() const
{
    QString typed = lineEdit()->text();
    fixup(typed);
    return m_validator->parse(typed);
}

NoteValue NoteSpinBox::value() const
{
    if (lineEdit()->text() == m_shownText) // which the note style may read otherwise by now
        return m_value;
    NoteValue value = m_value;
    value.value = typedValue().value_or(m_value.value);
    return value;
}

void NoteSpinBox::setValue(const NoteValue &value)
{
    const QString text = textOf(value);
    if (lineEdit()->text() == text)
        return;
    m_value = value;
    showText(text);
    emit valueChanged(m_value);
}

void NoteSpinBox::showText(const QString &text)
{
    m_shownText = text;
    lineEdit()->setText(text);
}

void NoteSpinBox::takeTypedValue()
{
    const NoteValue typed = value();
    if (!typedValue()) {
        showText(textOf(m_value));
        showHintAtEnd(*this, bounds());
    }
    if (typed.value == m_value.value)
        return;
    m_value = typed;
    m_shownText = lineEdit()->text();
    emit valueChanged(m_value);
}

void NoteSpinBox::keyPressEvent(QKeyEvent *event)
{
    if (!isEnter(*event) || typedValue())
        QAbstractSpinBox::keyPressEvent(event);
    else
        showHintAtEnd(*this, bounds());
}

void NoteSpinBox::stepBy(int steps)
{
    NoteValue next = value();
    next.value = stepped(next, steps);
    setValue(next);
    showInputHint(*this, {});
    selectAll();
}

QAbstractSpinBox::StepEnabled NoteSpinBox::stepEnabled() const
{
    const NoteValue present = value();
    return (stepped(present, 1) != present.value ? StepUpEnabled : StepNone) |
           (stepped(present, -1) != present.value ? StepDownEnabled : StepNone);
}

int NoteSpinBox::stepped(const NoteValue &from, int steps) const
{
    return std::clamp(from.value + steps, from.minimum, from.maximum);
}

// Takes every key: without one of them, the text could be another note.
QValidator::State NoteSpinBox::validate(QString &text, int &position) const
{
    return std::max(m_validator->validate(text, position), QValidator::Intermediate);
}

void NoteSpinBox::fixup(QString &text) const
{
    m_validator->fixup(text);
    constexpr int highest = std::numeric_limits<int>::max();
    if (const auto number = typedNumber(text, locale(), -highest, highest, true))
        text = QString::number(*number, 'f', 0); // "12." is 12, as in other boxes.
}

QSize NoteSpinBox::sizeHint() const
{
    const int widestText = fontMetrics().horizontalAdvance("G#-1");
    return QAbstractSpinBox::sizeHint() + QSize(widestText, 0);
}

QString NoteSpinBox::textOf(const NoteValue &value) const { return noteValueText(value); }

OptionalNoteSpinBox::OptionalNoteSpinBox(QWidget *parent, const OptionalNoteValue &initial)
    : NoteSpinBox(parent, initial, std::make_unique<OptionalNoteValueValidator>(initial))
{
    showText(optionalNoteValueText(initial));
}

int OptionalNoteSpinBox::stepped(const NoteValue &from, int steps) const
{
    if (from.value == -1)
        return steps > 0 ? from.minimum : -1;
    return from.value + steps < from.minimum ? -1 : NoteSpinBox::stepped(from, steps);
}

QString OptionalNoteSpinBox::textOf(const NoteValue &value) const
{
    return optionalNoteValueText(OptionalNoteValue(value));
}
