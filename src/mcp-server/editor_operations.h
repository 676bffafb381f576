#pragma once

#include "mcp-common/pipe_address.h"
#include "mcp-server/editor_client.h"

// What tools and resources ask of the editor. The values in the arguments are the editor's to
// check.

EditorCallResult fetchEditorStatus(); // the editor's reply is the payload's "editor"
EditorCallResult fetchPipeMappings(const PipeAddress &address);
EditorCallResult fetchPipePortOptions(const PipeAddress &address);
EditorCallResult applyPresetPatch(const QJsonObject &arguments);
EditorCallResult setDefaultPortNames(const QJsonObject &arguments);

// Each of these makes the editor scan for devices.
EditorCallResult fetchAvailableDevices();
EditorCallResult requestConnectAssessment(const QJsonObject &arguments);
EditorCallResult requestConnect(const QJsonObject &arguments);

EditorCallResult listProbeSlots(const QJsonObject &arguments);
EditorCallResult setProbeSlot(const QJsonObject &arguments);
EditorCallResult readProbeEvents(const QJsonObject &arguments);
