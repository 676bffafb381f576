#pragma once

#include "automation/api_values.h"
#include "device/device_value.h"
#include "device/zentrix_finder.h"
#include "workbench/unsaved_work.h"

class Workbench;
struct ApiEditor;

// The state of editor and device, as several replies tell it.

// File name, revision, number of rows, and how much room is used and left.
QJsonObject apiDocumentSummary(const Workbench &bench);
QJsonObject apiModificationFlags(const UnsavedWork &work);
QJsonObject apiDeviceInfo(const ZentrixFinder::Zentrix &device, bool isConnected);
// The members of the device's description that a link knows too.
QJsonObject apiVersionsAndMode(const version_info_t &hardware, const version_info_t &firmware,
                               BoxComMode mode);

// Asks the device whether its preset is modified: it does not tell that by itself.
void refreshDeviceModified(Workbench &bench);
ApiReply apiStatus(ApiEditor &editor);
