#pragma once

#include "mcp-common/pipe_address.h"

#include <QJsonObject>

// The content of each resource that the editor provides, or an object that says why there is none.

QJsonObject readStatus();
QJsonObject readDocumentSnapshot();
QJsonObject readSnapshotWithPortOptions();
QJsonObject readCurrentPreset();
QJsonObject readPortNames();
QJsonObject readAvailableDevices();

QJsonObject readPipePortOptions(const PipeAddress &address);
QJsonObject readPipeMappings(const PipeAddress &address);
