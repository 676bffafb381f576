#pragma once

#include "mcp-server/elicitation.h"

// How the tools bring the editor and a device together. The user is asked which device, and before
// its preset replaces the offline document.

QJsonObject runAssessmentTool(const ToolCall &call);
QJsonObject runConnectTool(const ToolCall &call);

// Comes before an edit, and offers to connect an editor that has no device. The value is the
// warning for an edit that goes on offline, else empty.
ToolStep<QString> connectOrStayOffline(const ToolCall &call);
