#include "model/files/preset_schema.h"

#include "product.h"

#include <QFile>
#include <QJsonDocument>

// These headers cost half a minute: no other file includes them.
#include <jsoncons/json.hpp>
#include <jsoncons_ext/jsonschema/jsonschema.hpp>

// Resources of a static library have to be asked for, outside of any namespace.
static void registerResources() { Q_INIT_RESOURCE(preset_files); }

namespace {

namespace jsonschema = jsoncons::jsonschema;
// Keeps the order of members, and so the order in which the rules are checked.
using Json = jsoncons::ojson;

jsonschema::json_schema<Json> compileSchema()
{
    registerResources();
    QFile file(":/zentrix_editor/Resources/preset-schema.json");
    file.open(QFile::ReadOnly);
    return jsonschema::make_json_schema(Json::parse(file.readAll().toStdString()));
}

// The deepest place in the document says the most.
const jsonschema::validation_message &mostSpecific(const jsonschema::validation_message &message)
{
    const auto depth = [](const jsonschema::validation_message &m) {
        return m.instance_location().string().size();
    };
    const jsonschema::validation_message *best = &message;
    for (const jsonschema::validation_message &detail : message.details()) {
        const jsonschema::validation_message &candidate = mostSpecific(detail);
        if (depth(candidate) >= depth(*best))
            best = &candidate;
    }
    return *best;
}

PresetJsonError describe(const jsonschema::validation_message &violation)
{
    const QString code = QString::fromStdString(violation.keyword());
    const QString path = QString::fromStdString(violation.instance_location().string());
    const QString message = QString::fromStdString(violation.message());
    return {
        QStringLiteral("Preset JSON failed schema validation at %1 against %2 with keyword %3: %4")
            .arg(path.isEmpty() ? "#" : path, product::presetSchema, code, message),
        {{"code", code}, {"path", path}, {"message", message}}
    };
}

} // namespace

bool matchesPresetSchema(const QJsonObject &preset, PresetJsonError &error)
{
    const char *problem = "Failed to parse preset JSON: %1";
    try {
        const Json document =
            Json::parse(QJsonDocument(preset).toJson(QJsonDocument::Compact).toStdString());
        problem = "Failed to compile embedded preset schema: %1";
        static const jsonschema::json_schema<Json> schema = compileSchema();
        problem = "Failed to validate preset JSON against embedded preset schema: %1";

        bool isValid = true;
        schema.validate(document, [&](const jsonschema::validation_message &violation) {
            isValid = false;
            error = describe(mostSpecific(violation));
            return jsonschema::walk_result::abort;
        });
        return isValid;
    } catch (const std::exception &exception) {
        error = {QString(problem).arg(exception.what()), {}};
        return false;
    }
}
