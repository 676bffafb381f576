#pragma once

#include "device/zentrix_sync.h"

// What the editor says of its device.

QString deviceStatusText(const ZentrixSync &sync);
QString linkLostText(int linkError);
// Why there is no connection. `linkError` is what the link itself has reported.
QString connectErrorText(ZentrixSync::ConnectResult::Code code, int linkError);
// Why the devices that are there did not open in the latest scan.
QStringList unusableDevicesTexts(ICommAPI &ports);
