#include "model/files/preset_schema.h"

#include "core/json_schema.h"
#include "model/files/quick_schema.h"
#include "product.h"

#include <QFile>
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
    // The validator takes two frames for a full preset: it is left with the ones to refuse.
    static const QuickSchema quick(QJsonDocument::fromJson(schemaText()).object());
    if (quick.accepts(preset))
        return {};
    static const JsonSchema schema(schemaText());
    const auto checked = schema.check(QJsonDocument(preset).toJson(QJsonDocument::Compact));
    if (!checked)
        return failed(describe(checked.error()));
    return {};
}
