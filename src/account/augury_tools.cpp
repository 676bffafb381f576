/*
 * Holds the notice text, the list of tools that may be run twice, and the derivation of a
 * replacement call's id, each computed from its arguments alone.
 */
#include "account/augury_tools.h"

#include "account/encoding.h"
#include "account/strict_json.h"

#include <QStringList>

namespace zxaccount {

QString auguryNoticeMessage()
{
    return "MCP Sync error occurred. Please sign in again in Zentrix Editor.";
}

bool isReplaySafeToolCall(const QByteArray &message)
{
    // Names must match exactly. A tool that isn't listed is never repeated, so leaving one out
    // costs only the retry.
    static const QStringList replaySafeTools = {
        "zentrix_resources_list",
        "zentrix_resources_read",
        "zentrix_resource_templates_list",
        "zentrix_search_reference",
        "zentrix_list_pipes",
        "zentrix_get_pipe",
        "zentrix_list_examples",
        "zentrix_list_mappable_targets",
        "zentrix_minimize_preset",
        "zentrix_scaffold_pipeline",
        "zentrix_validate_preset",
        "zentrix_describe_layout",
        "zentrix_simulate_preset",
    };
    const QJsonObject call = parseJsonObject(message).value_or(QJsonObject());
    // A notification has no id and so is refused, as is a message that doesn't parse.
    return call["method"] == "tools/call" && call.contains("id") &&
           replaySafeTools.contains(call["params"]["name"].toString());
}

QString auguryRecomputeKey(const QString &scope, const QString &operationId)
{
    return digestOf(("augury-recompute:" + scope + ':' + operationId).toUtf8());
}

} // namespace zxaccount
