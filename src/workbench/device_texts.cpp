/*
 * Puts the state of the device link into translated sentences for the user. The functions keep no
 * state: the status text reads a ZentrixSync, the error texts get their codes from the caller, and
 * the scan texts ask the port interface.
 */
#include "workbench/device_texts.h"

QString deviceStatusText(const ZentrixSync &sync)
{
    const DeviceState &device = sync.device();
    const QString name = device.deviceName.isEmpty() ? "Zentrix" : device.deviceName;
    switch (sync.status()) {
    case DeviceStatus::Disconnected:
        break;
    case DeviceStatus::OutOfStep:
        return QObject::tr("%1 is connected, but not in sync.").arg(name);
    case DeviceStatus::Syncing:
        return QObject::tr("Syncing with %1...").arg(name);
    case DeviceStatus::InStep:
        // Slots are counted from zero but shown from one, so currentPreset 0 reads as preset 1.
        return QObject::tr("%1 is in sync, active preset %2.")
            .arg(name)
            .arg(device.currentPreset + 1);
    case DeviceStatus::FirmwareUpgrade:
        return QObject::tr("%1 is in firmware upgrade mode.").arg(name);
    }
    return QObject::tr("Not connected.");
}

QString linkLostText(int linkError)
{
    return QObject::tr("The connection to Zentrix was lost! Error: %1").arg(linkError);
}

QString connectErrorText(ZentrixSync::ConnectResult::Code code, int linkError)
{
    switch (code) {
    case ZentrixSync::ConnectResult::FirmwareIncompatible:
        return QObject::tr("The Editor is incompatible with the Firmware running on the device.");
    case ZentrixSync::ConnectResult::HardwareIncompatible:
        return QObject::tr("The Editor is incompatible with the Hardware version of the device.");
    // Just these other codes show the number of the link error; the two mismatches above explain
    // themselves without it.
    default:
        return QObject::tr("Connecting to Zentrix failed! Error: %1").arg(linkError);
    }
}

QStringList unusableDevicesTexts(ICommAPI &ports)
{
    QStringList texts;
    for (const CommHandle &port : ports.handles()) {
        // An empty error means nothing to tell, so the list stays empty when no port has one.
        if (const QByteArray error = ports.lastError(port.port); !error.isEmpty())
            texts << QObject::tr("Zentrix %1 can't be used: %2")
                         .arg(QString(ports.portName(port.port)), QString(error));
    }
    return texts;
}
