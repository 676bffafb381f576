/*
 * Leads a tool call from a disconnected editor to a connected device, with questions to the user
 * where the client supports them. runAssessmentTool() only reports, runConnectTool() connects to a
 * named or chosen device, and connectOrStayOffline() comes before an edit and decides whether it
 * may go on. The steps return a ToolStep whose error is a finished tool result, to be passed up
 * unchanged. Connecting after a question goes through connectWithConfirmation(), and call.state
 * carries what the client can do and whether the user chose to stay offline.
 */
#include "mcp-server/connect_flow.h"

#include "mcp-server/change_feed.h"
#include "mcp-server/editor_operations.h"
#include "mcp-server/payloads.h"
#include "mcp-server/resources.h"

#include <span>

namespace {

struct Argument {
    const char *key;
    QJsonValue::Type type;
    const char *typeName, *errorCode;
};

constexpr Argument targetArguments[] = {
    {"serial", QJsonValue::String, "string", "invalid_serial"},
    {"name",   QJsonValue::String, "string", "invalid_name"  },
};

// Apart from the targets, because runConnectTool() checks the flags alone, while
// runAssessmentTool() checks both tables.
constexpr Argument flagArguments[] = {
    {"confirmDisconnect", QJsonValue::Bool, "boolean", "invalid_confirm_disconnect"},
    {"confirmReplace",    QJsonValue::Bool, "boolean", "invalid_confirm_replace"   },
};

ToolStep<> checkTypes(const ToolCall &call, std::span<const Argument> arguments)
{
    for (const auto &[key, type, typeName, errorCode] : arguments) {
        // An absent argument passes, but an explicit null is present with the type Null and fails.
        // For confirmReplace given as "yes" the error reads "confirmReplace must be a boolean when
        // provided." The first mismatch ends the check.
        if (call.arguments.contains(key) && call.arguments[key].type() != type) {
            const QString error = QString("%1 must be a %2 when provided.").arg(key, typeName);
            return failed(buildToolError(call.tool, error, errorCode));
        }
    }
    return {};
}

struct ConnectRequest {
    QString serial, name;
    bool confirmDisconnect = false, confirmReplace = false;

    bool hasTarget() const { return !serial.isEmpty() || !name.isEmpty(); }
};

ConnectRequest requestOf(const QJsonObject &arguments)
{
    // Trimming makes a serial or name of mere spaces count as no target. A flag that is absent
    // reads as false.
    return {arguments["serial"].toString().trimmed(), arguments["name"].toString().trimmed(),
            arguments["confirmDisconnect"].toBool(), arguments["confirmReplace"].toBool()};
}

QJsonObject buildConnectArguments(const ConnectRequest &request)
{
    QJsonObject body;
    // The serial wins: with serial "12" and name "A" only the serial is sent. A flag is sent only
    // if it is true.
    if (!request.serial.isEmpty())
        body.insert("serial", request.serial);
    else if (!request.name.isEmpty())
        body.insert("name", request.name);
    if (request.confirmDisconnect)
        body.insert("confirmDisconnect", true);
    if (request.confirmReplace)
        body.insert("confirmReplace", true);
    return body;
}

bool isConnectSuccessState(const QString &state)
{
    return state == "applied" || state == "equivalent_applied" || state == "already_connected";
}

// The editor's change feed says nothing of what a scan has found.
EditorCallResult announcingDevices(const EditorCallResult &scan, SessionState &state)
{
    // A scan that failed is announced as well, as long as the editor was there to answer.
    if (scan.editorAvailable)
        announceResourceIfChanged(availableDevicesUri, state);
    return scan;
}

EditorCallResult tryToConnect(const ConnectRequest &request, SessionState &state)
{
    return announcingDevices(requestConnect(buildConnectArguments(request)), state);
}

// The tool result of an attempt: the value if the device is connected now, else the failure.
ToolStep<QJsonObject> outcomeOf(const ToolCall &call, const EditorCallResult &attempt,
                                const QString &error)
{
    // A failed call is passed on as it came. A call that went through can still have missed its
    // aim, which the state tells below.
    if (!attempt.ok)
        return failed(buildToolResult(attempt));
    const QString state = attempt.payload["state"].toString();
    if (isConnectSuccessState(state))
        return buildToolResult(attempt);
    const QJsonObject details{
        {"connect", attempt.payload}
    };
    // The editor's state becomes the error code. A second "confirmation_required" therefore ends
    // the call as an error and leads to no further question.
    return failed(
        buildToolError(call.tool, error, state.isEmpty() ? "connect_failed" : state, details));
}

// Success means that the user has agreed to the replacement. Every other way out is an error that
// already holds the tool result, with the editor's reply in its details.
ToolStep<> confirmReplacement(const ToolCall &call, const QJsonObject &connectReply)
{
    const QJsonObject details{
        {"connect", connectReply}
    };
    // Without a way to ask, the offline document is left alone and the call fails.
    if (!call.state.formElicitation) {
        return failed(
            buildToolError(call.tool,
                           "This client cannot complete the destructive connect confirmation "
                           "prompt required to replace the current offline document.",
                           "connect_confirmation_required", details));
    }
    const auto confirmed = elicitReplacement(call, connectReply["device"].toObject());
    // No value means that the question itself came to nothing; false, further down, means that the
    // user declined.
    if (!confirmed)
        return failed(confirmed.error());
    if (*confirmed)
        return {};
    return failed(buildToolCanceled(
        call.tool, "connect_cancelled",
        "Connect was canceled before replacing the current offline document.", details));
}

// The request is taken by value, since the second attempt changes it.
ToolStep<QJsonObject> connectWithConfirmation(const ToolCall &call, ConnectRequest request)
{
    // Both callers leave confirmReplace false, so the first attempt lets the editor say whether a
    // document would be lost.
    const EditorCallResult first = tryToConnect(request, call.state);
    if (!first.ok || first.payload["state"] != "confirmation_required")
        return outcomeOf(call, first, "Connect did not complete successfully.");
    if (const auto confirmed = confirmReplacement(call, first.payload); !confirmed)
        return failed(confirmed.error());
    // Set only after the user has agreed. From here on the outcome is final, whatever the editor
    // replies.
    request.confirmReplace = true;
    return outcomeOf(call, tryToConnect(request, call.state),
                     "Connect did not complete successfully after destructive confirmation.");
}

// Whoever names a device to connect to gives up the one that is connected.
QJsonObject switchToDevice(const ToolCall &call, const QString &serial, const QString &name)
{
    const auto outcome =
        connectWithConfirmation(call, {.serial = serial, .name = name, .confirmDisconnect = true});
    // Value and error are both complete tool results, so the caller needs no distinction.
    return outcome ? *outcome : outcome.error();
}

QJsonObject connectToChosenDevice(const ToolCall &call, const QJsonArray &devices)
{
    const DeviceQuestion question{
        .message = "Choose a detected Zentrix to connect, or cancel without changing the current "
                   "editor state.",
        .prompt = "Choose a detected Zentrix to connect now, or cancel without changing the "
                  "current editor state.",
        .extra = {"cancel", "Cancel"},
    };
    const auto selection = elicitDeviceSelection(call, question, devices);
    if (!selection)
        return selection.error();
    // Everything else counts as canceled: the extra choice offered above is itself "cancel".
    if (selection->outcome == SelectionOutcome::Device)
        return switchToDevice(call, selection->serial, selection->name);
    return buildToolCanceled(call.tool, "connect_cancelled",
                             "Connect was canceled before selecting a device.");
}

QJsonObject connectWithoutTarget(const ToolCall &call)
{
    const EditorCallResult scan = fetchAvailableDevices();
    // A failed scan goes back to the client as it is, without an announcement; the payload is read
    // only after this.
    if (!scan.ok)
        return buildToolResult(scan);
    announceResourceIfChanged(availableDevicesUri, call.state);
    // Without a named target an existing connection is kept and reported, not replaced.
    if (scan.payload["connected"].toBool())
        return buildToolResult(
            buildAlreadyConnected(call.tool, scan.payload["currentDevice"].toObject()));

    const QJsonArray devices = scan.payload["devices"].toArray();
    const QJsonObject details{
        {"availableDevices", scan.payload}
    };
    // Comes before the question of elicitation: a client should not be told to pass a serial when
    // there is no device to name.
    if (devices.isEmpty()) {
        return buildToolError(call.tool, "No detected Zentrix devices are available to connect.",
                              "no_devices_available", details);
    }
    // The details hold the scan, so the client can pick a serial or name from it and call again.
    if (!call.state.formElicitation) {
        return buildToolError(call.tool,
                              "This client does not support form elicitation for device selection. "
                              "Pass serial or name to zentrix_connect.",
                              "device_selection_required", details);
    }
    return connectToChosenDevice(call, devices);
}

// The warning for an edit that goes on offline without a question, or null.
const char *reasonNotToAsk(const EditorCallResult &scan, const SessionState &state)
{
    // The order matters. The device list can be read only from a scan that succeeded, and
    // stayOffline counts only if there is a device to offer. The texts are literals, so the
    // pointer stays valid for the caller.
    if (!scan.ok)
        return "Zentrix Editor is disconnected and device discovery is unavailable. Continuing "
               "offline.";
    if (scan.payload["devices"].toArray().isEmpty())
        return "Zentrix Editor is disconnected and no devices are available. Continuing offline.";
    if (state.stayOffline)
        return "Zentrix Editor is disconnected. Continuing offline because this MCP session is "
               "marked stay-offline.";
    if (!state.formElicitation)
        return "Zentrix Editor is disconnected and this client does not support form elicitation. "
               "Continuing offline.";
    return nullptr;
}

// The value lets the edit go on, with a warning to show or an empty string for none. An error
// stops the edit.
ToolStep<QString> askBeforeEdit(const ToolCall &call, const QJsonArray &devices)
{
    const DeviceQuestion question{
        .message = "Zentrix Editor is disconnected. Choose a detected Zentrix to connect before "
                   "continuing with this change, or select Work offline to keep editing the "
                   "offline document.",
        .prompt = "Choose a detected Zentrix to connect before continuing, or work offline for "
                  "this MCP session.",
        .extra = {"work_offline", "Work offline"},
    };
    const auto selection = elicitDeviceSelection(call, question, devices);
    if (!selection)
        return failed(selection.error());
    // Cancelling is not the same as working offline: it stops the edit, while the extra choice
    // lets it go on.
    if (selection->outcome == SelectionOutcome::Cancelled)
        return failed(buildToolError(call.tool, "Device selection was canceled.",
                                     "device_selection_cancelled"));
    if (selection->outcome == SelectionOutcome::Extra) {
        // Remembered for later edits: reasonNotToAsk() then returns its stay-offline warning, and
        // the question is not put again.
        call.state.stayOffline = true;
        return "Zentrix Editor is disconnected. Continuing offline for this MCP session.";
    }
    // confirmDisconnect stays false here, unlike in switchToDevice(): the user was asked because
    // nothing was connected, and has not agreed to give up a device.
    const auto connected = connectWithConfirmation(call, {selection->serial, selection->name});
    if (!connected)
        return failed(connected.error());
    return QString();
}

} // namespace

// Changes no connection. The answer starts from the editor's status and adds either an assessment
// of the named device or, without a target, a fresh list of devices.
QJsonObject runAssessmentTool(const ToolCall &call)
{
    for (const auto &arguments : {std::span(targetArguments), std::span(flagArguments)}) {
        if (const auto checked = checkTypes(call, arguments); !checked)
            return checked.error();
    }
    const EditorCallResult status = fetchEditorStatus();
    if (!status.ok)
        return buildToolResult(status);

    QJsonObject summary = buildConnectStatus(status.payload["editor"].toObject());
    if (requestOf(call.arguments).hasTarget()) {
        const auto assessment =
            announcingDevices(requestConnectAssessment(call.arguments), call.state);
        // Merged even if the assessment failed, so that the client still gets the status along
        // with the failure.
        mergeConnectAssessment(summary, assessment.payload);
        return buildToolResult(summary, !assessment.ok);
    }
    // A failed scan does not fail the call: the two members are left out, and the status alone is
    // the answer.
    if (const auto scan = announcingDevices(fetchAvailableDevices(), call.state); scan.ok) {
        summary.insert("availableDevicesRefreshed", true);
        summary.insert("availableDevices", scan.payload);
    }
    return buildToolResult(summary);
}

QJsonObject runConnectTool(const ToolCall &call)
{
    if (const auto checked = checkTypes(call, flagArguments); !checked)
        return checked.error();
    const ConnectRequest request = requestOf(call.arguments);
    // Without a target the flags have no effect beyond the type check, since
    // connectWithoutTarget() does not read them.
    if (!request.hasTarget())
        return connectWithoutTarget(call);
    // A caller that passes a flag has settled the confirmations with the user by itself.
    if (call.arguments.contains("confirmDisconnect") || call.arguments.contains("confirmReplace"))
        return buildToolResult(requestConnect(buildConnectArguments(request)));
    // No flag was passed, so this way asks the user if the editor wants a replacement confirmed.
    return switchToDevice(call, request.serial, request.name);
}

// Meant to run before an edit. An empty value means go on silently, a text means go on and pass
// the warning along, and an error is the result to return in place of the edit.
ToolStep<QString> connectOrStayOffline(const ToolCall &call)
{
    const EditorCallResult status = fetchEditorStatus();
    if (!status.ok || status.payload["editor"]["connected"].toBool())
        return QString(); // the edit itself tells of an editor that is not there
    const EditorCallResult scan = fetchAvailableDevices();
    // A null pointer means that there are devices, the client can ask, and the user has not chosen
    // to stay offline.
    if (const char *const reason = reasonNotToAsk(scan, call.state))
        return reason;
    return askBeforeEdit(call, scan.payload["devices"].toArray());
}
