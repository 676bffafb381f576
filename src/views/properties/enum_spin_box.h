#pragma once

#include "model/pipes/edit_values.h"
#include "views/properties/number_spin_box.h"
#include "views/properties/picker_spin_box.h"

#include <QListWidget>

// The text of a value with a name, "Off (12)", or else the number.
QString enumValueText(const EnumDefinition &names, int value);

// Edits a number whose values have names. It steps from name to name, and a list offers them all;
// typing changes only the number.
class EnumSpinBox final : public PickerSpinBox<NumberSpinBox<QSpinBox>>
{
public:
    EnumSpinBox(QWidget *parent, EnumDefinitionPtr names);

    const EnumDefinitionPtr &names() const { return m_names; }
    void stepBy(int steps) override;

protected:
    bool eventFilter(QObject *object, QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    QValidator::State validate(QString &text, int &position) const override;
    StepEnabled stepEnabled() const override;
    QString numberIn(const QString &text) const override;
    QString textFromValue(int value) const override;

private:
    std::vector<EnumDefinition::Entry> entriesInRange() const; // by their first values
    void selectNumber();
    void openPopup();
    void placePopup();
    void chooseCurrent();
    void closePopup();

    const EnumDefinitionPtr m_names;
    QListWidget m_popup{this};
    std::vector<EnumDefinition::Entry> m_offered; // the rows of the popup
};
