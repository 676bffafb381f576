#pragma once

#include <QDialog>

class QComboBox;
class QPlainTextEdit;
class ZentrixSync;

// Shows the microtunings of the device, and exchanges them with Scala files.
class MicrotuningsDialog final : public QDialog
{
    Q_OBJECT

public:
    MicrotuningsDialog(ZentrixSync &sync, QWidget *parent);

private:
    void layOut();
    QString slotText(int slot) const;
    void showSlot();
    void importScala();
    void exportScala();

    ZentrixSync &m_sync;
    QComboBox *m_slot;
    QPlainTextEdit *m_contents;
    QPushButton *m_import, *m_export;
};
