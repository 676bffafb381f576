#include "automation/unchanged_pipes.h"

#include "automation/json_patch.h"
#include "automation/pipe_object.h"
#include "model/document/pipeline_model.h"
#include "model/preset/broken_pipes.h"

#include <QJsonDocument>

#include <algorithm>

namespace {

// As in the snapshot of the document: clients also send pipes that they have copied out of it.
constexpr char placeKey[] = "address";

struct PlacedPipe {
    Cell cell;
    QByteArray json, jsonOfRow;
    Cell before = {}; // where it stood; invalid for a new or changed pipe
};

QByteArray toText(const QJsonObject &json)
{
    return QJsonDocument(json).toJson(QJsonDocument::Compact);
}

std::vector<PlacedPipe> pipesOf(const QJsonArray &rows)
{
    std::vector<PlacedPipe> placed;
    for (int row = 0; row < rows.size(); ++row) {
        const QByteArray jsonOfRow = toText(rows[row].toObject());
        const QJsonArray pipes = rows[row]["pipes"].toArray();
        for (int column = 0; column < pipes.size(); ++column)
            placed.push_back({
                {row, column},
                toText(pipes[column].toObject()), jsonOfRow
            });
    }
    return placed;
}

QJsonObject withPlaces(QJsonObject row, int number)
{
    QJsonArray pipes;
    for (const QJsonValue json : row["pipes"].toArray()) {
        QJsonObject pipe = json.toObject();
        pipe[placeKey] = apiAddress({number, pipes.size()});
        pipes << pipe;
    }
    row["pipes"] = pipes;
    return row;
}

// The patched rows, in which the pipes tell where they stood before. Those that came with the
// values of the patch do not.
QJsonArray patchedRowsWithPlaces(const RowsPatch &patch)
{
    QJsonObject preset = patch.preset;
    QJsonArray rows, operations;
    for (const QJsonValue row : preset["rows"].toArray())
        rows << withPlaces(row.toObject(), rows.size());
    preset["rows"] = rows;
    for (const QJsonValue operation : patch.operations) {
        if (operation["op"] != "test") // The places would make it fail.
            operations << operation;
    }
    const auto patched = applyJsonPatch(preset, operations);
    return patched ? patched->value("rows").toArray() : QJsonArray();
}

std::vector<PlacedPipe> findUnchangedPipes(const RowsPatch &patch)
{
    const std::vector<PlacedPipe> old = pipesOf(patch.preset["rows"].toArray());
    std::vector<PlacedPipe> gone = old, pipes = pipesOf(patch.rows);
    const QJsonArray rows = patchedRowsWithPlaces(patch);
    for (PlacedPipe &pipe : pipes) {
        const QJsonValue place = rows[pipe.cell.row]["pipes"][pipe.cell.column][placeKey];
        const Cell cell = apiParseAddress(place).value_or(Cell());
        const auto known = std::ranges::find(old, cell, &PlacedPipe::cell);
        if (known == old.end() || known->json != pipe.json)
            continue;
        pipe.before = cell;
        std::erase_if(gone, [cell](const PlacedPipe &other) { return other.cell == cell; });
    }

    // A client may send whole rows for the sake of one pipe. Of equal pipes, each stays in its row.
    for (const bool inSameRow : {true, false}) {
        for (PlacedPipe &pipe : pipes) {
            if (pipe.before.isValid())
                continue;
            const auto known = std::ranges::find_if(gone, [&](const PlacedPipe &other) {
                return other.json == pipe.json &&
                       (!inSameRow || (other.cell.column == pipe.cell.column &&
                                       other.jsonOfRow == pipe.jsonOfRow));
            });
            if (known == gone.end())
                continue;
            pipe.before = known->cell;
            gone.erase(known);
        }
    }
    return pipes;
}

} // namespace

PresetContent withUnchangedPipes(PresetContent patched, const PipelineModel &document,
                                 const RowsPatch &patch)
{
    HeapPipes &pipes = patched.store;
    MidiPipelineTableModel table;
    table.attach(pipes, pipes);
    table.setAnnotations(patched.comments);

    // Where the patch closes a loop, it must not silence a pipeline that it has left alone: the
    // pipes that it has changed are broken rather than others.
    std::vector<pipe_id_t> breakable, broken;
    for (const PlacedPipe &pipe : findUnchangedPipes(patch)) {
        const pipe_id_t id = table.getPipeIdAt(pipe.cell);
        // At the start of a pipeline other parameters apply than behind it.
        if (!pipe.before.isValid() || (pipe.before.column == 0) != (pipe.cell.column == 0)) {
            if (pipe_has_port(pipes.pipe(id)))
                breakable.push_back(id);
            continue;
        }
        const pipe_t record = document.table().getPipeAt(pipe.before);
        PipeGraph(pipes).updateRouting(id, record);
        if (record.isBroken())
            broken.push_back(id);
    }
    breakable.insert(breakable.end(), broken.begin(), broken.end());
    breakLoopsAt(pipes, breakable);
    return patched;
}
