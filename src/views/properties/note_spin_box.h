#pragma once

#include "model/pipes/note_value_validator.h"

#include <QAbstractSpinBox>

#include <memory>

// Edits a note, or what else a NoteValue names, and shows it as noteValueText does.
class NoteSpinBox : public QAbstractSpinBox
{
    Q_OBJECT

public:
    // What is typed later must fit the bounds and the look of `initial`.
    NoteSpinBox(QWidget *parent, const NoteValue &initial);

    NoteValue value() const; // with what was just typed
    void setValue(const NoteValue &value);

    void stepBy(int steps) override;
    QValidator::State validate(QString &text, int &position) const override;
    void fixup(QString &text) const override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

signals:
    void valueChanged(const NoteValue &value);

protected:
    NoteSpinBox(QWidget *parent, const NoteValue &initial,
                std::unique_ptr<const NoteValueValidator> validator);

    void keyPressEvent(QKeyEvent *event) override;
    StepEnabled stepEnabled() const override;
    virtual int stepped(const NoteValue &from, int steps) const;
    virtual QString textOf(const NoteValue &value) const;

    void showText(const QString &text);

private:
    void takeTypedValue();
    std::optional<int> typedValue() const; // empty when the text is no note within the bounds
    QString hint() const;
    QString bounds() const;

    const std::unique_ptr<const NoteValueValidator> m_validator;
    NoteValue m_value;
    QString m_shownText; // of m_value, until the user types
};

// Has "Off" below the lowest note, with the value -1.
class OptionalNoteSpinBox : public NoteSpinBox
{
    Q_OBJECT

public:
    OptionalNoteSpinBox(QWidget *parent, const OptionalNoteValue &initial);

protected:
    int stepped(const NoteValue &from, int steps) const override;
    QString textOf(const NoteValue &value) const override;
};
