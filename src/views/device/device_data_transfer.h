#pragma once

#include "core/result.h"

class QWidget;
class ZentrixSync;
struct ZentrixDump;

// The device's whole memory on its way to a file and back, under a progress dialog.

// A failure may also tell of damaged presets, which the file lacks.
Result<> exportDeviceData(ZentrixSync &sync, const QString &path, QWidget *parent);
Result<ZentrixDump> readDeviceDataFile(const QString &path);
bool askToReplaceDeviceData(QWidget *parent);
// After a failure the rest has been written all the same.
Result<> importDeviceData(ZentrixSync &sync, const ZentrixDump &dump, QWidget *parent);
