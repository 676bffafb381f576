#include "model/files/preset_schema.h"

#include "core/compact_json.h"
#include "core/json_schema.h"
#include "model/files/quick_schema.h"
#include "product.h"

#include <QFile>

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

// The validator needs some 4 kB for each value that is wrong. A full preset has at most 15,000.
constexpr int mostValues = 20'000;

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
    const QByteArray json = compactJson(preset);
    if (json.count(',') > mostValues) // a comma before each but the first of a list
        return failed(PresetJsonError{"Preset JSON has more values than a preset can hold.", {}});
    static const JsonSchema schema(schemaText());
    const auto checked = schema.check(json);
    if (!checked)
        return failed(describe(checked.error()));
    return {};
}
