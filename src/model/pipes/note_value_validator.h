#pragma once

#include "model/pipes/edit_values.h"

#include <QValidator>

#include <optional>

// What was typed, in the letters of noteValueText: capitals, the digits 0 to 9, and no blanks.
QString asNoteText(const QString &typed);

// Reads notes as noteValueText writes them, or as numbers. Bounds and looks are those of `note`.
class NoteValueValidator : public QValidator
{
public:
    explicit NoteValueValidator(const NoteValue &note) : m_note(note) {}

    // The value for NoteValue::value; empty when the text is no note within the bounds.
    virtual std::optional<int> parse(const QString &text) const;
    State validate(QString &text, int &position) const override;
    void fixup(QString &text) const override;

private:
    const NoteValue m_note;
};

// Reads "Off" as well, which is -1.
class OptionalNoteValueValidator : public NoteValueValidator
{
public:
    using NoteValueValidator::NoteValueValidator;

    std::optional<int> parse(const QString &text) const override;
    State validate(QString &text, int &position) const override;
    void fixup(QString &text) const override;
};
