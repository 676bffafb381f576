#pragma once

#include "device/zentrix_dump.h"

class QIODevice;

// The file with the whole memory of a device (.zxd).

bool writeDeviceData(QIODevice &file, const ZentrixDump &dump);
// Valid only when the file is whole and undamaged.
ZentrixDump readDeviceData(QIODevice &file);
