#pragma once

#include <QString>

class QWidget;

bool isPresetName(const QString &file); // by its ending
// These ask for a file, beginning in the folder of the last one. Empty when the user cancels.
QString askPresetToOpen(QWidget *parent);
QString askPresetToSave(QWidget *parent, const QString &proposal);
QString askDeviceDataToOpen(QWidget *parent);
QString askDeviceDataToSave(QWidget *parent);

QByteArray checksum(const QByteArray &bytes);
// Asks when the file exists but no longer has this checksum: somebody else has saved there.
bool mayReplaceChanged(QWidget *parent, const QString &file, QByteArray known);
