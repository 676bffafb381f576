#include "model/files/preset_json_export.h"

#include "engine/kinds/cc_pipes.h"
#include "model/document/midi_pipeline_table_model.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "product.h"

#include <QIODevice>
#include <QJsonDocument>

namespace {

template <typename Member>
void insertUnlessEmpty(QJsonObject &json, const QString &key, const Member &member)
{
    if (!member.isEmpty())
        json[key] = member;
}

// The names that differ from the built-in ones.
QJsonObject portNamesToJson(const PresetContent &preset, PortDir direction)
{
    QJsonObject json;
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
    if (id == 0)
        return {};
    const IParameterCatalog *const catalog = context.catalog();
    IParameterCatalog::Product product;
    if (catalog && catalog->productNames(id, product))
        return {
            {"manufacturer", product.manufacturer},
            {"name",         product.name        }
        };
    warnings << QStringLiteral("Row %1 pipe %2: product association could not be resolved; "
                               "exported as custom. %3")
                    .arg(QString::number(cell.row + 1), QString::number(cell.column + 1),
                         catalog ? catalog->errorString() : QString());
    return {};
}

// Adds a pipe to its row. Returns what is wrong, or nothing.
QString exportPipe(const HeapPipes &store, pipe_id_t id, int row, const IPipeContext &context,
                   QJsonArray &pipes, QStringList &warnings)
{
    pipe_t pipe = store.pipe(id);
    if (!findPipeKind(pipe))
        return "Unsupported pipe type for JSON export: " + getPipeDisplayName(pipe);
    // Older versions left in it what only the other form has.
    pipe_set_modifier_form(pipe, !pipes.isEmpty());
    QJsonObject parameters;
    if (const QString problem = exportPipeParametersJson(pipe, context, parameters);
        !problem.isEmpty())
        return problem;
    QJsonArray mappings;
    if (const QString problem =
            exportPipeMappingsJson(pipe, store.mappingsOfPipe(id), context, mappings);
        !problem.isEmpty())
        return problem;

    QJsonObject json{
        {"type", getPipeDisplayName(pipe)}
    };
    insertUnlessEmpty(json, "product", productToJson(pipe, {row, pipes.size()}, context, warnings));
    insertUnlessEmpty(json, "parameters", parameters);
    insertUnlessEmpty(json, "mappings", mappings);
    pipes << json;
    return {};
}

// Returns what is wrong, or nothing.
QString exportRows(const PresetContent &preset, const IPipeContext &context, QJsonArray &rows,
                   QStringList &warnings)
{
    HeapPipes store(preset.store);
    MidiPipelineTableModel table;
    table.attach(store, store);
    table.setAnnotations(preset.comments);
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
            const QString problem = exportPipe(store, id, row, context, pipes, warnings);
            if (!problem.isEmpty())
                return problem;
        }
        rows << QJsonObject{
            {"rowType", "pipeline"},
            {"pipes",   pipes     }
        };
    }
    return {};
}

} // namespace

QString exportPresetJson(const PresetContent &preset, const IPipeContext &context,
                         QJsonObject &json, QStringList *warnings)
{
    QStringList unread;
    QStringList &unknownProducts = warnings ? *warnings : unread;
    unknownProducts.clear();
    QJsonArray rows;
    const QString problem = exportRows(preset, context, rows, unknownProducts);
    if (!problem.isEmpty())
        return problem;

    json = {
        {"$schema",     product::presetSchema},
        {"version",     1                    },
        {"description", preset.description   },
        {"rows",        rows                 }
    };
    QJsonObject portNames;
    insertUnlessEmpty(portNames, "inputs", portNamesToJson(preset, PortDir::Input));
    insertUnlessEmpty(portNames, "outputs", portNamesToJson(preset, PortDir::Output));
    insertUnlessEmpty(json, "portNames", portNames);
    return {};
}

bool writePresetJson(QIODevice &device, const PresetContent &preset, const IPipeContext &context,
                     QString *error, QStringList *warnings)
{
    QJsonObject json;
    QString problem = exportPresetJson(preset, context, json, warnings);
    if (problem.isEmpty()) {
        const QByteArray text = QJsonDocument(json).toJson(QJsonDocument::Compact);
        if (device.write(text) == text.size())
            return true;
        problem = device.errorString();
    }
    if (error)
        *error = problem;
    return false;
}
