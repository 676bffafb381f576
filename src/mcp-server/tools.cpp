/*
 * Finds the function behind a tool name and wraps what it returns as a tool result. A single
 * static table pairs names with functions. callTool looks a name up there and runs its entry,
 * which checks its arguments where needed and turns success or refusal into a result object.
 * buildToolList walks the same table, so the table's order is the order of the list. isKnownTool
 * has to accept a name before callTool gets it.
 */
#include "mcp-server/tools.h"

#include "mcp-server/catalog.h"
#include "mcp-server/change_feed.h"
#include "mcp-server/connect_flow.h"
#include "mcp-server/editor_operations.h"
#include "mcp-server/payloads.h"
#include "mcp-server/resources.h"

namespace {

// The operation is a template argument, so every instance is a plain function whose address fits
// Tool::run.
template <EditorCallResult (*operation)(const QJsonObject &)>
QJsonObject passOn(const ToolCall &call)
{
    return buildToolResult(operation(call.arguments));
}

// For results that depend on nothing in the call, which is why the parameter has no name.
template <QJsonObject (*build)()> QJsonObject fixedResult(const ToolCall &)
{
    return buildToolResult(build());
}

QJsonObject runPipeMappingsTool(const ToolCall &call)
{
    // An address that cannot be parsed ends the call here with the parser's message, before any
    // mappings are fetched.
    const auto address = parsePipeAddressValue(call.arguments["address"]);
    return address ? buildToolResult(fetchPipeMappings(*address))
                   : buildPlainFailure(address.error());
}

QJsonObject runPresetPatchTool(const ToolCall &call)
{
    // An error ends the call before the patch is applied. A value is a notice for the client,
    // which travels in the payload beside the outcome of the patch.
    const auto offlineNotice = connectOrStayOffline(call);
    if (!offlineNotice)
        return offlineNotice.error();
    EditorCallResult result = applyPresetPatch(call.arguments);
    appendWarning(result.payload, *offlineNotice);
    return buildToolResult(result);
}

QJsonObject runReadTool(const ToolCall &call)
{
    // A missing uri, or one that is not a string, becomes an empty string here and is left to the
    // check below.
    const QString uri = call.arguments["uri"].toString();
    if (const auto readable = checkReadable(uri); !readable)
        return buildPlainFailure(readable.error());
    return buildToolResult(readResourceResult(uri));
}

QJsonObject buildSubscribeResult(const QString &uri, bool subscribed)
{
    return {
        {"uri",        uri       },
        {"subscribed", subscribed}
    };
}

QJsonObject runSubscribeTool(const ToolCall &call)
{
    const QString uri = call.arguments["uri"].toString();
    // Checked before subscribe, so a refused uri leaves the session state as it was.
    if (const auto subscribable = checkSubscribable(uri); !subscribable)
        return buildPlainFailure(subscribable.error());
    subscribe(uri, call.state);
    return buildToolResult(buildSubscribeResult(uri, true));
}

QJsonObject runUnsubscribeTool(const ToolCall &call)
{
    const QString uri = call.arguments["uri"].toString();
    // Asks checkKnown where subscribing asks checkSubscribable, so the two tools can accept
    // different uris.
    if (const auto known = checkKnown(uri); !known)
        return buildPlainFailure(known.error());
    unsubscribe(uri, call.state);
    return buildToolResult(buildSubscribeResult(uri, false));
}

struct Tool {
    const char *name; // of its descriptor in catalog/tools.json
    QJsonObject (*run)(const ToolCall &call);
};

// A new tool needs a line here and a descriptor of the same name, since buildToolList asks for the
// descriptor of each entry.
constexpr Tool tools[] = {
    {"zentrix_read_pipe_mappings",      runPipeMappingsTool                   },
    {"zentrix_connect_assessment",      runAssessmentTool                     },
    {"zentrix_connect",                 runConnectTool                        },
    {"zentrix_list_probe_slots",        passOn<listProbeSlots>                },
    {"zentrix_set_probe_slot",          passOn<setProbeSlot>                  },
    {"zentrix_read_probe_events",       passOn<readProbeEvents>               },
    {"zentrix_preset_patch",            runPresetPatchTool                    },
    {"zentrix_set_default_port_names",  passOn<setDefaultPortNames>           },
 // The resource methods once more, for clients that know only tools.
    {"zentrix_resources_list",          fixedResult<buildResourceList>        },
    {"zentrix_resources_read",          runReadTool                           },
    {"zentrix_resource_templates_list", fixedResult<buildResourceTemplateList>},
    {"zentrix_resources_subscribe",     runSubscribeTool                      },
    {"zentrix_resources_unsubscribe",   runUnsubscribeTool                    },
};

const Tool *findTool(const QString &name)
{
    for (const Tool &tool : tools) {
        if (name == tool.name)
            return &tool;
    }
    // isKnownTool turns this null into false. callTool uses the pointer as it is.
    return nullptr;
}

} // namespace

QJsonObject buildToolList()
{
    QJsonArray descriptors;
    for (const Tool &tool : tools)
        descriptors << buildToolDescriptor(tool.name);
    return {
        {"tools", descriptors}
    };
}

bool isKnownTool(const QString &tool) { return findTool(tool) != nullptr; }

QJsonObject callTool(const ToolCall &call) { return findTool(call.tool)->run(call); }
