#include "mcp-common/configurator.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

#include <algorithm>
#include <optional>

namespace {

constexpr int maxTools = 20, maxNameBytes = 32;

// The row is the ToolStatus.
constexpr const char *statusWords[] = {"not_detected", "unconfigured", "outdated", "configured"};

Result<QJsonObject> parseReport(const QByteArray &report)
{
    QJsonParseError error;
    const QJsonDocument json = QJsonDocument::fromJson(report, &error);
    if (!json.isObject())
        return failed("zentrix-mcp-config returned invalid JSON: " + error.errorString());
    return json.object();
}

// An element that is no text becomes an empty one.
QStringList textsOf(const QJsonValue &array)
{
    QStringList texts;
    for (const QJsonValue element : array.toArray())
        texts << element.toString();
    return texts;
}

bool holdsOnlyTexts(const QJsonValue &value)
{
    const QJsonArray array = value.toArray();
    return std::all_of(array.begin(), array.end(), std::mem_fn(&QJsonValue::isString));
}

bool isName(const QJsonValue &value)
{
    const int bytes = value.toString().toUtf8().size();
    return bytes > 0 && bytes <= maxNameBytes;
}

bool isWellFormed(const QJsonValue &tool)
{
    const auto mayBe = [&tool](const char *key, QJsonValue::Type type) {
        return tool[key].isUndefined() || tool[key].isNull() || tool[key].type() == type;
    };
    return isName(tool["id"]) && isName(tool["name"]) && mayBe("website", QJsonValue::String) &&
           mayBe("config_path", QJsonValue::String) && mayBe("config_paths", QJsonValue::Array) &&
           holdsOnlyTexts(tool["config_paths"]) && mayBe("error", QJsonValue::String) &&
           mayBe("restart_to_apply", QJsonValue::Bool);
}

std::optional<ConfiguratorToolEntry> readTool(const QJsonValue &tool, const char *stateKey)
{
    const auto word =
        std::find(std::begin(statusWords), std::end(statusWords), tool[stateKey].toString());
    if (word == std::end(statusWords) || !isWellFormed(tool))
        return std::nullopt;
    return ConfiguratorToolEntry{
        .id = tool["id"].toString(),
        .name = tool["name"].toString(),
        .website = tool["website"].toString(),
        .status = ToolStatus(word - statusWords),
        .configPath = tool["config_path"].toString(),
        .configPaths = textsOf(tool["config_paths"]),
        .error = tool["error"].toString(),
        .restartToApply = tool["restart_to_apply"].toBool(),
    };
}

// The program and its arguments, from one text or an array of texts.
Result<QStringList> readConfiguratorCommand(const QJsonObject &report, const QString &key)
{
    const QJsonValue value = report[key];
    const QStringList words = value.isString() ? QStringList(value.toString()) : textsOf(value);
    if (words.value(0).isEmpty() || !holdsOnlyTexts(value))
        return failed(
            QString("zentrix-mcp-config manual response did not contain a valid %1 command.")
                .arg(key));
    return words;
}

} // namespace

QString toolStatusWord(ToolStatus status) { return statusWords[int(status)]; }

Result<ConfiguratorToolsReply> parseToolsReply(const QByteArray &report, const char *stateKey)
{
    const auto json = parseReport(report);
    if (!json)
        return failed(json.error());
    if (!json->value("tools").isArray())
        return failed("zentrix-mcp-config response did not contain a tools array.");

    const QJsonArray entries = json->value("tools").toArray();
    ConfiguratorToolsReply reply;
    for (int i = 0; i < std::min(entries.size(), maxTools); ++i) {
        const QJsonValue entry = entries[i];
        if (const auto tool = readTool(entry, stateKey))
            reply.tools << *tool;
        else if (entry[stateKey] == "error" && isWellFormed(entry))
            reply.failures << QString("%1 cannot be linked or unlinked: %2")
                                  .arg(entry["name"].toString(),
                                       entry["error"].toString().trimmed());
    }
    reply.ignoredCount = entries.size() - reply.tools.size();
    std::sort(reply.tools.begin(), reply.tools.end(),
              [](const auto &a, const auto &b) { return a.name.localeAwareCompare(b.name) < 0; });
    return reply;
}

Result<ConfiguratorManualReply> parseManualReply(const QByteArray &report)
{
    const auto json = parseReport(report);
    if (!json)
        return failed(json.error());
    const auto mcp = readConfiguratorCommand(*json, "zentrix_mcp");
    const auto augury = readConfiguratorCommand(*json, "zentrix_augury_mcp");
    if (!mcp || !augury)
        return failed(mcp ? augury.error() : mcp.error());
    const QString help = json->value("help").toString();
    if (help.isEmpty())
        return failed("zentrix-mcp-config manual response was incomplete.");
    return ConfiguratorManualReply{
        .mcpCommand = mcp->first(),
        .mcpArguments = mcp->mid(1),
        .auguryCommand = augury->first(),
        .auguryArguments = augury->mid(1),
        .passthroughEnvironment = textsOf(json->value("zentrix_augury_passthrough_environment")),
        .help = help,
    };
}
