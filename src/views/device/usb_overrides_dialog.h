#pragma once

#include <QDialog>
#include <QValidator>

class QLineEdit;

// A number of 16 bits: four hexadecimal digits, with or without "0x" before them.
class HexValidator final : public QValidator
{
public:
    State validate(QString &text, int &position) const override;
};

// Edits what the Zentrix says it is on USB.
class UsbOverridesDialog final : public QDialog
{
    Q_OBJECT

public:
    UsbOverridesDialog(quint16 vendorId, quint16 productId, QWidget *parent);

    quint16 vendorId() const;
    quint16 productId() const;

private:
    const HexValidator m_validator;
    QLineEdit *m_vendorId, *m_productId;
};
