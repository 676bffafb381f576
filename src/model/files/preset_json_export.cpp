/*
 * Builds the JSON form of a preset, row by row and pipe by pipe. exportPresetJson collects the
 * rows and port names, exportRows walks the table, and exportPipe trims what exportPipeJson gives
 * for a single pipe. An error in one pipe ends the whole export, whereas a synthesizer that cannot
 * be named only adds to the list of warnings that is handed down through the calls.
 */
#include "model/files/preset_json_export.h"

#include "core/compact_json.h"
#include "engine/kinds/cc_pipes.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "model/preset/midi_pipeline_table_model.h"
#include "product.h"

namespace {

template <typename Member>
void insertUnlessEmpty(QJsonObject &json, const QString &key, const Member &member)
{
    // Works for strings, objects and arrays alike, since each has isEmpty(). A missing key
    // therefore stands for an empty member.
    if (!member.isEmpty())
        json[key] = member;
}

// The names that differ from the built-in ones.
QJsonObject portNamesToJson(const PresetContent &preset, PortDir direction)
{
    QJsonObject json;
    // The key is the built-in name and the value the user's, so the reader can find the port again
    // through portByDefaultName. A port with an empty name is left out as well.
    for (int port = 0; port < portCount; ++port) {
        const QString name = preset.portNames[PresetNames].of(direction, port);
        if (name != defaultPortName(port))
            insertUnlessEmpty(json, defaultPortName(port), name);
    }
    return json;
}

// The synthesizer that a CC pipe is for; empty for any.
QJsonObject productToJson(const pipe_t &pipe, Cell cell, const IPipeContext &context,
                          QStringList &warnings)
{
    const std::uint16_t id = pipe_is_cc(pipe) ? cc_get_catalog_id(pipe) : 0;
    // Id 0 means that no synthesizer is chosen, so there is nothing to look up and nothing to warn
    // about.
    if (id == 0)
        return {};
    const IParameterCatalog *const catalog = context.catalog();
    // A missing catalog and an id that the catalog cannot name end the same way: a warning and an
    // empty object, which the caller then leaves out. The pipe itself is still exported.
    if (const auto product = catalog ? catalog->productNames(id) : std::nullopt)
        return {
            {"manufacturer", product->manufacturer},
            {"name",         product->name        }
        };
    warnings << QStringLiteral("Row %1 pipe %2: product association could not be resolved; "
                               "exported as custom. %3")
                    .arg(QString::number(cell.row + 1), QString::number(cell.column + 1),
                         catalog ? catalog->errorString() : QString());
    return {};
}

Result<QJsonObject> exportPipe(const HeapPipes &store, pipe_id_t id, Cell cell,
                               const IPipeContext &context, QStringList &warnings)
{
    const pipe_t &pipe = store.pipe(id);
    // Column 0 is the start of the chain, which decides the form in which the pipe's settings are
    // written.
    const auto whole = exportPipeJson(pipe, store.mappingsOfPipe(id), cell.column == 0, context);
    if (!whole)
        return whole;
    QJsonObject json;
    json["type"] = whole->value("type");
    insertUnlessEmpty(json, "product", productToJson(pipe, cell, context, warnings));
    insertUnlessEmpty(json, "parameters", whole->value("parameters").toObject());
    insertUnlessEmpty(json, "mappings", whole->value("mappings").toArray());
    return json;
}

Result<QJsonArray> exportRows(const PresetContent &preset, const IPipeContext &context,
                              QStringList &warnings)
{
    // Declared before the table that is attached to it, so that it is destroyed after it.
    HeapPipes store(preset.store);
    MidiPipelineTableModel table;
    table.attach(store, store);
    table.setAnnotations(preset.comments);
    QJsonArray rows;
    // Each table row, comments included, adds exactly one entry to the array. The row number in a
    // warning is thus the entry's index plus 1.
    for (int row = 0; row < table.getRowCount(); ++row) {
        if (table.getRowType(row) == MidiPipelineTableModel::CommentRow) {
            rows << QJsonObject{
                {"rowType", "comment"            },
                {"comment", table.getComment(row)}
            };
            continue;
        }
        QJsonArray pipes;
        for (const pipe_id_t id : store.MidiPipes::chain(table.rows()[row].firstPipe)) {
            // The number of pipes gathered so far is the column of this one: 0 for the first, 1
            // for the second.
            const auto pipe = exportPipe(store, id, {row, pipes.size()}, context, warnings);
            if (!pipe)
                return failed(pipe.error());
            pipes << *pipe;
        }
        rows << QJsonObject{
            {"rowType", "pipeline"},
            {"pipes",   pipes     }
        };
    }
    return rows;
}

} // namespace

// The pipe is taken by value because its form is changed below. Unlike in a preset, empty
// "parameters" and "mappings" stay in the result, so callers can rely on all three members.
Result<QJsonObject> exportPipeJson(pipe_t pipe,
                                   const std::vector<MidiMappings::param_info_t> &mappings,
                                   bool startsChain, const IPipeContext &context)
{
    // Must come first, as the later steps are meant for known kinds only.
    if (!findPipeKind(pipe))
        return failed("Unsupported pipe type for JSON export: " + getPipeDisplayName(pipe));
    // Records from older versions can hold settings that only the pipe's other form has.
    pipe_set_modifier_form(pipe, !startsChain);
    // Parameters and mappings are both taken from the pipe after its form is set, so that they
    // describe the same form.
    const Result<QJsonObject> parameters = exportPipeParametersJson(pipe, context);
    if (!parameters)
        return parameters;
    const Result<QJsonArray> mapped = exportPipeMappingsJson(pipe, mappings, context);
    if (!mapped)
        return failed(mapped.error());
    return QJsonObject{
        {"type",       getPipeDisplayName(pipe)},
        {"parameters", *parameters             },
        {"mappings",   *mapped                 }
    };
}

QByteArray ExportedPreset::text() const { return compactJson(json); }

Result<ExportedPreset> exportPresetJson(const PresetContent &preset, const IPipeContext &context)
{
    QStringList warnings;
    const Result<QJsonArray> rows = exportRows(preset, context, warnings);
    if (!rows)
        return failed(rows.error());

    QJsonObject json{
        {"$schema",     product::presetSchema},
        {"version",     1                    },
        {"description", preset.description   },
        {"rows",        *rows                }
    };
    QJsonObject portNames;
    // Each direction is left out when it has no names of its own, and then "portNames" too when
    // both are missing. The description, by contrast, is written even when empty.
    insertUnlessEmpty(portNames, "inputs", portNamesToJson(preset, PortDir::Input));
    insertUnlessEmpty(portNames, "outputs", portNamesToJson(preset, PortDir::Output));
    insertUnlessEmpty(json, "portNames", portNames);
    return ExportedPreset{json, warnings};
}
