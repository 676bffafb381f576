#pragma once

#include <QInputDialog>

// What this computer is called in the account until the user renames it.
QString defaultComputerName(const QString &hostName);

// Asks for another name for this computer. Only one that the account would take can be saved.
class ComputerNameDialog : public QInputDialog
{
    Q_OBJECT

public:
    ComputerNameDialog(const QString &currentName, QWidget *parent);

    QString name() const { return textValue().trimmed(); }

private:
    void validate(const QString &text);

    const QString m_currentName;
};
