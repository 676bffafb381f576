#pragma once

#include "mcp-server/editor_client.h"

// What the tools answer with. The sentences steer the model that reads them.

// Tool results: what "tools/call" is answered with.
QJsonObject buildToolResult(const QJsonObject &payload, bool isError = false);
QJsonObject buildToolResult(const EditorCallResult &result);
QJsonObject buildPlainFailure(const QString &error);
QJsonObject buildToolError(const QString &tool, const QString &error, const QString &errorCode,
                           const QJsonObject &details = {});
// What the user has called off is no error.
QJsonObject buildToolCanceled(const QString &tool, const QString &state, const QString &message,
                              const QJsonObject &details = {});

// Payloads of tool results.
void appendWarning(QJsonObject &payload, const QString &warning); // an empty one is left out
QJsonObject buildConnectStatus(const QJsonObject &editorStatus);
void mergeConnectAssessment(QJsonObject &connectStatus, const QJsonObject &assessment);
QJsonObject buildAlreadyConnected(const QString &tool, const QJsonObject &currentDevice);

// A device as the editor lists it: "serial:123" for a program, "Studio (123, HW 2)" for a person.
QString deviceSelector(const QJsonObject &device);
QString deviceLabel(const QJsonObject &device);
