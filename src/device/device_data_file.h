#pragma once

#include "core/replace_file.h"
#include "device/zentrix_dump.h"

// The file with the whole memory of a device (.zxd).

bool writeDeviceData(QIODevice &file, const ZentrixDump &dump);
// Replaces the file whole. A dump that is not valid would read back as valid: it is not written.
Result<void, FileFailure> saveDeviceData(const QString &path, const ZentrixDump &dump);
// Valid only when the file is whole and undamaged.
ZentrixDump readDeviceData(QIODevice &file);
