#include "mcp-server/editor_operations.h"

#include "mcp-server/json_rpc.h"

namespace {

constexpr char probeSlotsPath[] = "/api/v1/probe-slots";

bool isObjectOrNull(const QJsonValue &value) { return value.isObject() || value.isNull(); }

EditorCallResult fetchForPipe(const QByteArray &path, const PipeAddress &address)
{
    const Query::value_type item{"address", formatPipeAddress(address)};
    return callEditor({Get, withQuery(path, {item})});
}

} // namespace

EditorCallResult fetchEditorStatus()
{
    const ReplyShape anyObject{"status", {}};
    EditorCallResult result = callEditor({Get, "/api/v1/status"}, anyObject);
    if (!result.editorAvailable)
        result.error.clear(); // That no editor runs is a status, not a failure.
    if (!result.ok)
        return result;
    result.payload = QJsonObject{
        {"ok",              true                             },
        {"editorAvailable", true                             },
        {"editor",          result.payload                   },
        {"discovery",       buildDiscoveryView(result.editor)}
    };
    return result;
}

EditorCallResult fetchPipeMappings(const PipeAddress &address)
{
    return fetchForPipe("/api/v1/pipe-mappings", address);
}

EditorCallResult fetchPipePortOptions(const PipeAddress &address)
{
    return fetchForPipe("/api/v1/pipe-port-options", address);
}

EditorCallResult applyPresetPatch(const QJsonObject &arguments)
{
    return callEditor({Post, "/api/v1/apply-preset-patch", arguments});
}

EditorCallResult setDefaultPortNames(const QJsonObject &arguments)
{
    QJsonObject body = arguments;
    body.insert("destination", "default");
    return callEditor({Post, "/api/v1/set-port-names", body});
}

EditorCallResult fetchAvailableDevices()
{
    const std::vector<ReplyShape::Member> members{
        {"ok",          isTrue               },
        {"devices",     &QJsonValue::isArray },
        {"deviceCount", &QJsonValue::isDouble},
    };
    return callEditor({Get, "/api/v1/available-devices"}, ReplyShape{"available devices", members});
}

EditorCallResult requestConnectAssessment(const QJsonObject &arguments)
{
    const std::vector<ReplyShape::Member> members{
        {"ok",                   &QJsonValue::isBool  },
        {"connected",            &QJsonValue::isBool  },
        {"connectInProgress",    &QJsonValue::isBool  },
        {"device",               &QJsonValue::isObject},
        {"currentDevice",        isObjectOrNull       },
        {"unsavedChanges",       &QJsonValue::isObject},
        {"state",                &QJsonValue::isString},
        {"requiresConfirmation", &QJsonValue::isBool  },
        {"applied",              &QJsonValue::isBool  },
        {"equivalent",           &QJsonValue::isBool  },
    };
    return callEditor({Post, "/api/v1/connect-assessment", arguments},
                      ReplyShape{"connect assessment", members});
}

EditorCallResult requestConnect(const QJsonObject &arguments)
{
    return callEditor({Post, "/api/v1/connect", arguments});
}

EditorCallResult listProbeSlots(const QJsonObject &)
{
    return callEditor({Get, probeSlotsPath, {}, briefTimeout});
}

EditorCallResult setProbeSlot(const QJsonObject &arguments)
{
    return callEditor({Post, probeSlotsPath, arguments});
}

EditorCallResult readProbeEvents(const QJsonObject &arguments)
{
    Query query;
    for (const char *const key : {"slot", "sinceSeq", "maxGroups"})
        query.emplace_back(key, jsonToDecimalText(arguments[key]));
    return callEditor({Get, withQuery("/api/v1/probe-events", query), {}, briefTimeout});
}
