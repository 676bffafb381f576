#include "model/files/preset_schema.h"

#include "core/json_schema.h"
#include "product.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>

// Resources of a static library have to be asked for, outside of any namespace.
static void registerResources() { Q_INIT_RESOURCE(preset_files); }

namespace {

QByteArray schemaText()
{
    registerResources();
    QFile file(":/zentrix_editor/Resources/preset-schema.json");
    file.open(QFile::ReadOnly);
    return file.readAll();
}

// What the schema's conditions, {"if": type, "then", "else"} each, ask of a pipe of this type.
QJsonArray rulesOfType(const QJsonArray &conditions, const QJsonValue &type)
{
    QJsonArray rules{true};
    for (const QJsonValue &condition : conditions) {
        const QJsonValue test = condition["if"]["properties"]["type"];
        const bool holds = test["const"] == type || test["enum"].toArray().contains(type);
        if (const QJsonValue rule = condition[holds ? "then" : "else"]; !rule.isUndefined())
            rules << rule;
    }
    return rules;
}

// The schema tries the conditions of all types on every pipe, which takes most of its time. This
// form of it says the same of a preset that comes with its pipes sorted by type.
QByteArray schemaByType()
{
    QJsonObject preset = QJsonDocument::fromJson(schemaText()).object();
    QJsonObject definitions = preset.take("$defs").toObject();
    QJsonObject pipe = definitions["pipe"].toObject();
    const QJsonArray conditions = pipe.take("allOf").toArray();
    definitions["pipe"] = pipe;

    QJsonObject schema, members;
    for (const QJsonValue type : pipe.value("properties")["type"]["enum"].toArray()) {
        QJsonObject rules, list;
        rules["allOf"] = rulesOfType(conditions, type);
        list["items"] = rules;
        members[type.toString()] = list;
    }
    schema["$schema"] = preset.take("$schema");
    schema["$id"] = preset.take("$id");
    schema["$defs"] = definitions;
    members["preset"] = preset;
    schema["properties"] = members;
    return QJsonDocument(schema).toJson(QJsonDocument::Compact);
}

QByteArray withPipesByType(const QJsonObject &preset)
{
    QMap<QString, QJsonArray> pipes;
    for (const QJsonValue row : preset["rows"].toArray()) {
        for (const QJsonValue pipe : row["pipes"].toArray()) {
            QJsonObject members = pipe.toObject();
            members.remove("mappings"); // the same for all types
            pipes[pipe["type"].toString()] << members;
        }
    }
    QJsonObject sorted;
    for (auto type = pipes.cbegin(); type != pipes.cend(); ++type)
        sorted[type.key()] = type.value();
    sorted["preset"] = preset;
    return QJsonDocument(sorted).toJson(QJsonDocument::Compact);
}

// In the order of SchemaFailure::Step.
constexpr const char *problems[] = {
    "Failed to parse preset JSON: %1",
    "Failed to compile embedded preset schema: %1",
    "Failed to validate preset JSON against embedded preset schema: %1",
};

PresetJsonError describe(const SchemaFailure &failure)
{
    const auto &[step, message, code, path] = failure;
    if (step != SchemaFailure::BrokenRule)
        return {QString(problems[step]).arg(message), {}};
    return {
        QStringLiteral("Preset JSON failed schema validation at %1 against %2 with keyword %3: %4")
            .arg(path.isEmpty() ? "#" : path, product::presetSchema, code, message),
        {{"code", code}, {"path", path}, {"message", message}}
    };
}

} // namespace

Result<void, PresetJsonError> checkPresetSchema(const QJsonObject &preset)
{
    static const JsonSchema quickSchema(schemaByType());
    if (quickSchema.check(withPipesByType(preset)))
        return {};
    // Only the schema itself tells the place of a fault.
    static const JsonSchema schema(schemaText());
    const auto checked = schema.check(QJsonDocument(preset).toJson(QJsonDocument::Compact));
    if (!checked)
        return failed(describe(checked.error()));
    return {};
}
