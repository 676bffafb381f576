#include "device/zentrix_sync.h"

bool ZentrixSync::setPortName(PortDir, port_t, const QString &) { return false; }
QString ZentrixSync::portName(PortDir, port_t) const { return {}; }
QString ZentrixSync::devicePortName(PortDir, port_t) const { return {}; }
PortNames ZentrixSync::getDevicePortNames() const { return {}; }
QString ZentrixSync::presetName(int) { return {}; }
bool ZentrixSync::downloadPresetPortNames(PortNames &, int) { return false; }
bool ZentrixSync::saveDevicePortNames(const PortNames &) { return false; }
bool ZentrixSync::setAnnotations(const Annotations &) { return false; }
Annotations ZentrixSync::downloadAnnotations(int) { return {}; }
