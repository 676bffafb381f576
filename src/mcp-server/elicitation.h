#pragma once

#include "core/result.h"
#include "mcp-server/session_state.h"

#include <QJsonArray>

// Questions to the user, put through the AI client. The main thread waits for the answer and serves
// the client's requests meanwhile, which may ask questions of their own.

// A value, or the result with which the tool ends early.
template <typename Value = void> using ToolStep = Result<Value, QJsonObject>;

struct Choice {
    QString value, title;
};

struct DeviceQuestion {
    QString message, prompt;
    Choice extra; // offered after the devices
};

enum class SelectionOutcome { Extra, Device, Cancelled };

struct DeviceSelection {
    SelectionOutcome outcome;
    QString serial = {}, name = {};
};

ToolStep<DeviceSelection> elicitDeviceSelection(const ToolCall &call,
                                                const DeviceQuestion &question,
                                                const QJsonArray &devices);

// Whether the device's preset may replace the offline document. Only a plain Continue is a yes.
ToolStep<bool> elicitReplacement(const ToolCall &call, const QJsonObject &device);
