/*
 * Builds the JSON objects that tool calls are answered with, and the sentences inside them. Some
 * functions wrap a payload as structuredContent beside an error flag; others make or extend such a
 * payload. A connect status starts in buildConnectStatus from the editor's status, and
 * mergeConnectAssessment then writes the outcome of an assessment over it. The functions share no
 * state beyond constant texts, so the order of calls matters for that pair alone.
 */
#include "mcp-server/payloads.h"

#include "mcp-server/resources.h"

#include <QJsonArray>

namespace {

constexpr char statusHint[] = "Read zentrix-mcp://status for the latest connection status, and "
                              "read zentrix-mcp://document-snapshot-with-port-options for the "
                              "latest connected device-backed document state.";
constexpr char rescanHint[] = "Read zentrix-mcp://available-devices to trigger a fresh device scan "
                              "and get the latest list of detected Zentrixs.";

struct DeviceDetail {
    const char *key, *prefix;
};

constexpr DeviceDetail deviceDetails[] = {
    {"serial",          ""   },
    {"hardwareVersion", "HW "},
    {"firmwareVersion", "FW "},
    {"mode",            ""   },
};

QString connectedDeviceGuidance()
{
    // Both hints go into one arg call, which fills %1 and %2 in a single pass; text that is filled
    // in is not searched for markers again.
    return QString("Use the currently connected device for preset edits. %1 Only when looking for "
                   "another device: %2")
        .arg(statusHint, rescanHint);
}

QString disconnectedGuidance()
{
    return QString("%1 Then call zentrix_connect with the target serial or name to connect.")
        .arg(rescanHint);
}

QString connectionMessage(bool connected, const QJsonObject &device)
{
    return connected
               ? QString("Zentrix Editor is currently connected to %1.").arg(deviceLabel(device))
               : "Zentrix Editor is not currently connected to a device.";
}

// With a blank in front; empty if the reply tells neither a state nor an error.
QString assessmentMessage(const QJsonObject &assessment)
{
    const QString state = assessment["state"].toString(), error = assessment["error"].toString();
    // A state counts only together with ok. With ok false, a state and no error, neither branch
    // has a text and the result is empty.
    if (assessment["ok"].toBool() && !state.isEmpty()) {
        return QString(" Assessment for %1 returned state '%2'.")
            .arg(deviceLabel(assessment["device"].toObject()), state);
    }
    return error.isEmpty() ? QString() : " Assessment failed: " + error;
}

// The payload is taken by value, so the caller's object stays as it was. Empty details leave the
// key out instead of adding an empty object.
QJsonObject withDetails(QJsonObject payload, const QJsonObject &details)
{
    if (!details.isEmpty())
        payload.insert("details", details);
    return payload;
}

} // namespace

QJsonObject buildToolResult(const QJsonObject &payload, bool isError)
{
    return {
        {"content",           QJsonArray()},
        {"structuredContent", payload     },
        {"isError",           isError     }
    };
}

QJsonObject buildToolResult(const EditorCallResult &result)
{
    // The payload is passed on for a failed call too, so what it says about the failure reaches
    // the client.
    return buildToolResult(result.payload, !result.ok);
}

QJsonObject buildPlainFailure(const QString &error)
{
    const QJsonObject payload{
        {"ok",    false},
        {"error", error}
    };
    return buildToolResult(payload, true);
}

QJsonObject buildToolError(const QString &tool, const QString &error, const QString &errorCode,
                           const QJsonObject &details)
{
    const QJsonObject payload{
        {"ok",        false    },
        {"tool",      tool     },
        {"error",     error    },
        {"errorCode", errorCode}
    };
    return buildToolResult(withDetails(payload, details), true);
}

QJsonObject buildToolCanceled(const QString &tool, const QString &state, const QString &message,
                              const QJsonObject &details)
{
    const QJsonObject payload{
        {"ok",       false  },
        {"tool",     tool   },
        {"state",    state  },
        {"canceled", true   },
        {"message",  message}
    };
    // The error flag keeps its default of false, although the payload says ok false; a client
    // recognizes this case by canceled and state.
    return buildToolResult(withDetails(payload, details));
}

void appendWarning(QJsonObject &payload, const QString &warning)
{
    // value() returns a copy, so the longer array has to be inserted again. A missing member reads
    // as an empty array, so the first warning starts the list.
    if (!warning.isEmpty())
        payload.insert("warnings", payload.value("warnings").toArray() + warning);
}

QJsonObject buildConnectStatus(const QJsonObject &editorStatus)
{
    const bool connected = editorStatus["connected"].toBool();
    const QJsonObject device = editorStatus["currentDevice"].toObject();
    QJsonObject connection{
        {"connected",         connected                                    },
        {"connectInProgress", editorStatus["connectInProgress"].toBool()   },
        {"currentDevice",     connected ? QJsonValue(device) : QJsonValue()},
        {"unsavedChanges",    editorStatus["unsavedChanges"].toObject()    },
    };
    // Copied before the next two inserts: the four members stand at the top level as well as in
    // editorConnection, while statusResourceUri and connectTool are found in editorConnection
    // alone.
    QJsonObject status = connection;
    connection.insert("statusResourceUri", statusUri);
    connection.insert("connectTool", "zentrix_connect");

    status.insert("ok", true);
    status.insert("editorAvailable", true);
    status.insert("assessmentRequested", false);
    status.insert("availableDevicesRefreshResourceUri", availableDevicesUri);
    status.insert("editorConnection", connection);
    status.insert("message", connectionMessage(connected, device));
    status.insert("guidance", connected ? connectedDeviceGuidance() : disconnectedGuidance());
    return status;
}

// Expects what buildConnectStatus has made, since it replaces ok and assessmentRequested and
// extends the message. A second call could append a second sentence.
void mergeConnectAssessment(QJsonObject &connectStatus, const QJsonObject &assessment)
{
    connectStatus.insert("ok", assessment["ok"].toBool());
    connectStatus.insert("assessmentRequested", true);
    connectStatus.insert("assessment", assessment);
    connectStatus.insert("device", assessment["device"].toObject());
    connectStatus.insert("state", assessment["state"].toString());
    // Copied only if the assessment has them, so a missing key stays missing and doesn't turn into
    // null.
    for (const char *const key :
         {"requiresConfirmation", "applied", "equivalent", "error", "errorCode"}) {
        if (assessment.contains(key))
            connectStatus.insert(key, assessment[key]);
    }
    connectStatus.insert("message",
                         connectStatus.value("message").toString() + assessmentMessage(assessment));
}

QJsonObject buildAlreadyConnected(const QString &tool, const QJsonObject &currentDevice)
{
    // An unknown device is given as null, not as an empty object; the label in the message then
    // falls back to "Zentrix".
    const QJsonValue device = currentDevice.isEmpty() ? QJsonValue() : QJsonValue(currentDevice);
    const QString message =
        QString("Zentrix Editor is already connected to %1. No connect action was performed.")
            .arg(deviceLabel(currentDevice));
    const QJsonArray warnings{
        "Zentrix Editor is already connected. No connect action was performed."};
    return {
        {"ok",                                         true                      },
        {"tool",                                       tool                      },
        {"state",                                      "already_connected"       },
        {"connected",                                  true                      },
        {"currentDevice",                              device                    },
        {"message",                                    message                   },
        {"warnings",                                   warnings                  },
        {"guidance",                                   connectedDeviceGuidance() },
        {"availableDevicesResourceUri",                availableDevicesUri       },
        {"statusResourceUri",                          statusUri                 },
        {"documentSnapshotWithPortOptionsResourceUri", snapshotWithPortOptionsUri},
    };
}

QString deviceSelector(const QJsonObject &device)
{
    // The serial wins over the name, and blanks around either are dropped: serial " 123 " gives
    // "serial:123", a blank serial with name "Studio" gives "name:Studio".
    const QString serial = device["serial"].toString().trimmed();
    return serial.isEmpty() ? "name:" + device["name"].toString().trimmed() : "serial:" + serial;
}

QString deviceLabel(const QJsonObject &device)
{
    QStringList details;
    for (const DeviceDetail &detail : deviceDetails) {
        // toString() gives an empty text for a missing member and for one that isn't a string, so
        // a numeric version is left out like a missing one.
        if (const QString text = device[detail.key].toString().trimmed(); !text.isEmpty())
            details << detail.prefix + text;
    }
    const QString name = device["name"].toString().trimmed();
    const QString title = name.isEmpty() ? "Zentrix" : name;
    // A device without a name but with firmwareVersion "1.4" reads "Zentrix (FW 1.4)"; one without
    // details has no brackets.
    return details.isEmpty() ? title : QString("%1 (%2)").arg(title, details.join(", "));
}
