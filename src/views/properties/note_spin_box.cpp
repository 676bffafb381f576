#include "views/properties/note_spin_box.h"

#include "model/pipes/note_value_validator.h"
#include "model/pipes/value_texts.h"

#include <QRegularExpression>

#include <limits>

NoteSpinBox::NoteSpinBox(QWidget *parent, const NoteValue &initial) : NumberSpinBox(parent)
{
    setKeyboardTracking(false); // C is a note as well, and the beginning of C#4.
    setRange(initial.minimum, initial.maximum);
    setNote(initial);
}

NoteSpinBox::NoteSpinBox(QWidget *parent, const OptionalNoteValue &initial)
    : NoteSpinBox(parent, static_cast<const NoteValue &>(initial))
{
    setMinimum(-1);
    setValue(initial.value);
}

NoteValue NoteSpinBox::note() const
{
    NoteValue note = m_note;
    note.value = valueFromText(lineEdit()->text());
    return note;
}

void NoteSpinBox::setNote(const NoteValue &note)
{
    m_note = note;
    m_note.displayStyle = note.effectiveDisplayStyle(); // which may change while the box is open
    setValue(note.value);
}

// From "Off", any step up leads to the lowest note.
void NoteSpinBox::stepBy(int steps)
{
    NumberSpinBox::stepBy(note().value == -1 ? std::min(steps, 1) : steps);
}

// Empty, for more may follow, in the beginning of "C-1" or "Off"
QString NoteSpinBox::numberIn(const QString &text) const
{
    static const QRegularExpression beginning("^([A-G]#?-|OF?)?$");
    constexpr int highest = std::numeric_limits<int>::max();
    const auto number = typedNumber(text, locale(), -highest, highest, true); // "12." is 12
    const QString typed = number ? QString::number(*number, 'f', 0) : asNoteText(text);
    if (const auto value = OptionalNoteValueValidator(m_note).parse(typed))
        return QString::number(*value);
    return beginning.match(typed).hasMatch() ? QString() : "no note";
}

QString NoteSpinBox::textFromValue(int value) const
{
    OptionalNoteValue note(m_note);
    note.value = value;
    return optionalNoteValueText(note);
}
