#include "model/files/preset_json_equivalence.h"

#include <QJsonArray>

namespace {

// Without the values of mapped parameters, which change whenever a controller is turned.
QJsonObject canonicalPipe(QJsonObject pipe)
{
    const QJsonArray mappings = pipe["mappings"].toArray();
    QJsonObject parameters = pipe["parameters"].toObject();
    for (const QJsonValue mapping : mappings)
        parameters.remove(mapping["parameter"].toString());
    pipe["parameters"] = parameters;
    pipe["mappings"] = mappings;
    return pipe;
}

QJsonObject canonicalRow(QJsonObject row)
{
    if (row["rowType"] != "pipeline")
        return row;
    QJsonArray pipes = row["pipes"].toArray();
    for (QJsonValueRef pipe : pipes)
        pipe = canonicalPipe(pipe.toObject());
    row["pipes"] = pipes;
    return row;
}

// Fills in the members that may be left out, and removes those that do not reach the document.
QJsonObject canonicalPreset(QJsonObject preset)
{
    for (const char *const key : {"version", "name", "usbFilters"})
        preset.remove(key);
    if (!preset.contains("description"))
        preset["description"] = "";
    preset["portNames"] = preset["portNames"].toObject();
    QJsonArray rows = preset["rows"].toArray();
    for (QJsonValueRef row : rows)
        row = canonicalRow(row.toObject());
    preset["rows"] = rows;
    return preset;
}

} // namespace

bool areEquivalentPresets(const QJsonObject &preset, const QJsonObject &other)
{
    return canonicalPreset(preset) == canonicalPreset(other);
}
