#include "views/properties/note_spin_box.h"

#include "model/pipes/value_texts.h"

#include <QLineEdit>

#include <algorithm>

NoteSpinBox::NoteSpinBox(QWidget *parent, const NoteValue &initial)
    : NoteSpinBox(parent, initial, std::make_unique<NoteValueValidator>(initial))
{
    showText(noteValueText(initial));
}

NoteSpinBox::NoteSpinBox(QWidget *parent, const NoteValue &initial,
                         std::unique_ptr<const NoteValueValidator> validator)
    : QAbstractSpinBox(parent), m_validator(std::move(validator)), m_value(initial)
{
    connect(this, &QAbstractSpinBox::editingFinished, this, &NoteSpinBox::takeTypedValue);
}

NoteValue NoteSpinBox::value() const
{
    QString typed = lineEdit()->text();
    if (typed == m_shownText) // which the note style may read otherwise by now
        return m_value;
    fixup(typed);
    NoteValue value = m_value;
    value.value = m_validator->parse(typed).value_or(m_value.value);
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
    if (typed.value == m_value.value)
        return;
    m_value = typed;
    m_shownText = lineEdit()->text();
    emit valueChanged(m_value);
}

void NoteSpinBox::stepBy(int steps)
{
    NoteValue next = value();
    next.value = stepped(next, steps);
    setValue(next);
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

QValidator::State NoteSpinBox::validate(QString &text, int &position) const
{
    return m_validator->validate(text, position);
}

void NoteSpinBox::fixup(QString &text) const { m_validator->fixup(text); }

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
