#pragma once

#include "device/device_state.h"
#include "model/text_limits.h"

#include <QDialog>

#include <vector>

class QButtonGroup;
class QCheckBox;
class QComboBox;
class QLineEdit;
class QScrollArea;
class QSpinBox;

// Edits the settings of the device: what its button does when it is held, and a few more.
class TheButtonConfigDialog final : public QDialog
{
    Q_OBJECT

public:
    TheButtonConfigDialog(const DeviceState &device, QWidget *parent);

    DeviceState settings() const; // the given state with what the form says
    void done(int result) override;
    bool eventFilter(QObject *field, QEvent *event) override;

private:
    QScrollArea *layOutGroups();
    QWidget *layOutHoldAction();
    QLayout *layOutModes();
    QLayout *layOutOutputPorts();
    QWidget *layOutPresetChange();
    QWidget *layOutGeneral();
    void showSettings();
    int bytesRemaining() const; // for the custom message; below 0 it is too long
    void showBytesRemaining();
    QString messageProblem() const;
    void editUsbOverrides();

    DeviceState m_device;
    const ZentrixNameValidator m_nameValidator;
    QButtonGroup *m_modes; // by their numbers
    std::vector<QCheckBox *> m_outputPorts;
    QLineEdit *m_hexData, *m_bytesRemaining;
    QComboBox *m_inputPort;
    QSpinBox *m_inputChannel;
    QLineEdit *m_deviceName;
    QComboBox *m_initialPreset;
};
