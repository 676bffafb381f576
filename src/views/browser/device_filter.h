#pragma once

#include "views/browser/picker_data.h"

#include <QPushButton>

#include <functional>

class QFrame;
class QLineEdit;
class QListWidget;

// Limits the parameter browser to one device. A click opens the list of devices, with a search.
class DeviceFilter final : public QPushButton
{
    Q_OBJECT
    Q_PROPERTY(int deviceId READ deviceId) // of a PickerDevice

public:
    explicit DeviceFilter(QWidget *parent = nullptr);

    void setDevices(const QVector<PickerDevice> &devices);
    int deviceId() const { return m_device.productId; }
    void setDevice(int id); // an unknown one stands for all devices

    std::function<void()> onChanged; // called when the user has chosen

    bool eventFilter(QObject *watched, QEvent *event) override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    void showPopup();
    void hidePopup();
    void search(const QString &text);
    void choose();

    QVector<PickerDevice> m_devices;
    PickerDevice m_device;
    QFrame *m_popup;
    QLineEdit *m_search;
    QListWidget *m_results;
};
