#pragma once

#include "core/result.h"

#include <QByteArray>

// The bytes of a file that the user chose: a preset, device data, a tuning or firmware. A larger
// file than any of these can be is not read, nor is anything but a file: a pipe may have no end.
Result<QByteArray> readChosenFile(const QString &path);
