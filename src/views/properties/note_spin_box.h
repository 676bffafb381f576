#pragma once

#include "model/pipes/edit_values.h"
#include "views/properties/number_spin_box.h"

// Edits a note, or what else a NoteValue names, and shows it as noteValueText does.
class NoteSpinBox : public NumberSpinBox<QSpinBox>
{
    Q_OBJECT

public:
    NoteSpinBox(QWidget *parent, const NoteValue &initial);
    // Has "Off" below the lowest note, with the value -1.
    NoteSpinBox(QWidget *parent, const OptionalNoteValue &initial);

    NoteValue note() const; // with what was just typed
    void setNote(const NoteValue &note);

    void stepBy(int steps) override;

protected:
    QString numberIn(const QString &text) const override;
    QString textFromValue(int value) const override;
    QString boundText(int value) const override { return textFromValue(value); }

private:
    NoteValue m_note; // The box has the value.
};
