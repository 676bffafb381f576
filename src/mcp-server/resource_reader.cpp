/*
 * Fetches the content of each resource from the editor, with a new call per read. Most readers
 * hand on the payload as it came, including the one that a failed call carries. readCurrentPreset
 * and readPortNames ask for a certain shape instead, and build their content from the members that
 * this shape names.
 */
#include "mcp-server/resource_reader.h"

#include "mcp-server/editor_operations.h"

namespace {

// The members that the shape names, and which editor they come from.
QJsonObject checkedMembers(const EditorCallResult &result, const ReplyShape &shape)
{
    QJsonObject content{
        {"editorAvailable", true                             },
        {"discovery",       buildDiscoveryView(result.editor)}
    };
    // The shape that the reply was checked against is also the list of what is copied, so a member
    // added to it is both checked and shown; others in the payload are dropped.
    for (const ReplyShape::Member &member : shape.members)
        content.insert(member.key, result.payload[member.key]);
    return content;
}

} // namespace

QJsonObject readStatus() { return fetchEditorStatus().payload; }

QJsonObject readDocumentSnapshot()
{
    return callEditor({Get, "/api/v1/document-snapshot"}).payload;
}

QJsonObject readSnapshotWithPortOptions()
{
    return callEditor({Get, "/api/v1/document-snapshot-with-port-options"}).payload;
}

QJsonObject readCurrentPreset()
{
    const std::vector<ReplyShape::Member> members{
        {"ok",       isTrue               },
        {"revision", isPresent            },
        {"preset",   &QJsonValue::isObject},
    };
    const ReplyShape shape{"current preset", members};
    const EditorCallResult result = callEditor({Get, "/api/v1/current-preset"}, shape);
    return result.ok ? checkedMembers(result, shape) : result.payload;
}

QJsonObject readPortNames()
{
    const std::vector<ReplyShape::Member> members{
        {"ok",                     isTrue               },
        {"revision",               isPresent            },
        {"presetPortNames",        &QJsonValue::isObject},
        {"defaultPortNames",       &QJsonValue::isObject},
        {"effectivePortNames",     &QJsonValue::isObject},
        {"portNameOverrideOrder",  &QJsonValue::isArray },
        {"portNameUtf8BytesTotal", isPresent            },
    };
    const ReplyShape shape{"port names", members};
    const EditorCallResult result = callEditor({Get, "/api/v1/port-names"}, shape);
    if (!result.ok)
        return result.payload;
    QJsonObject content = checkedMembers(result, shape);
    // Not part of the shape: a reply without it is still accepted and reads as not connected.
    content.insert("connected", result.payload["connected"].toBool());
    // Optional too, but left out unless it is an array.
    if (const QJsonValue table = result.payload["portSummaryTable"]; table.isArray())
        content.insert("portSummaryTable", table);
    return content;
}

QJsonObject readAvailableDevices() { return fetchAvailableDevices().payload; }

QJsonObject readPipePortOptions(const PipeAddress &address)
{
    return fetchPipePortOptions(address).payload;
}

QJsonObject readPipeMappings(const PipeAddress &address)
{
    return fetchPipeMappings(address).payload;
}
