#pragma once

#include "mcp-server/session_state.h"

// The thirteen tools. What goes wrong in one is told in its result, never as a JSON-RPC error.

QJsonObject buildToolList();
bool isKnownTool(const QString &tool);
QJsonObject callTool(const ToolCall &call); // of a known tool
