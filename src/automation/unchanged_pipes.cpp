#include "automation/unchanged_pipes.h"

#include "automation/json_patch.h"
#include "automation/pipe_object.h"
#include "core/compact_json.h"
#include "model/document/pipeline_model.h"
#include "model/preset/broken_pipes.h"

#include <algorithm>

namespace {

// As in the snapshot of the document: clients also send pipes that they have copied out of it.
constexpr char placeKey[] = "address";

struct PlacedPipe {
    Cell cell;
    QByteArray json;
    Cell before = {}; // where it stood; invalid for a new or changed pipe
};

std::vector<PlacedPipe> pipesOf(const QJsonArray &rows)
{
    std::vector<PlacedPipe> placed;
    for (int row = 0; row < rows.size(); ++row) {
        const QJsonArray pipes = rows[row]["pipes"].toArray();
        for (int column = 0; column < pipes.size(); ++column)
            placed.push_back({
                {row, column},
                compactJson(pipes[column].toObject())
            });
    }
    return placed;
}

// Of each pipe, only where it stands.
QJsonObject withPlaces(QJsonObject row, int number)
{
    const int columns = row["pipes"].toArray().size();
    QJsonArray pipes;
    for (int column = 0; column < columns; ++column)
        pipes << QJsonObject{
            {placeKey, apiAddress({number, column})}
        };
    row["pipes"] = pipes;
    return row;
}

// Changes what is in a pipe, like "/rows/0/pipes/1/parameters/bypass".
bool isInsidePipe(const QJsonValue &operation)
{
    constexpr int depthOfPipe = 4;
    return operation["path"].toString().count('/') > depthOfPipe;
}

// The patched rows, in which each pipe tells where it stood before, unless it came with a value of
// the patch.
QJsonArray patchedRowsWithPlaces(const RowsPatch &patch)
{
    QJsonObject preset = patch.preset;
    QJsonArray rows, operations;
    for (const QJsonValue row : preset["rows"].toArray())
        rows << withPlaces(row.toObject(), rows.size());
    preset["rows"] = rows;
    for (const QJsonValue operation : patch.operations) {
        // A test, or a change inside a pipe, could fail without the rest of the pipe.
        if (operation["op"] != "test" && !isInsidePipe(operation))
            operations << operation;
    }
    const auto patched = applyJsonPatch(preset, operations);
    return patched ? patched->value("rows").toArray() : QJsonArray();
}

std::vector<PlacedPipe> findUnchangedPipes(const RowsPatch &patch)
{
    const QJsonArray oldRows = patch.preset["rows"].toArray();
    const QJsonArray places = patchedRowsWithPlaces(patch);
    std::vector<PlacedPipe> old = pipesOf(oldRows), pipes = pipesOf(patch.rows);
    for (PlacedPipe &pipe : pipes) {
        const QJsonValue place = places[pipe.cell.row]["pipes"][pipe.cell.column][placeKey];
        const Cell cell = apiParseAddress(place).value_or(Cell());
        const auto known = std::ranges::find(old, cell, &PlacedPipe::cell);
        if (known != old.end() && known->json == pipe.json)
            known->before = pipe.before = cell;
    }
    std::erase_if(old, [](const PlacedPipe &pipe) { return pipe.before.isValid(); });

    // A client may send whole rows for the sake of one pipe. Of equal pipes, each stays in its row.
    for (const bool inSameRow : {true, false}) {
        for (PlacedPipe &pipe : pipes) {
            if (pipe.before.isValid())
                continue;
            const auto known = std::ranges::find_if(old, [&](const PlacedPipe &other) {
                return other.json == pipe.json &&
                       (!inSameRow || (other.cell.column == pipe.cell.column &&
                                       oldRows[other.cell.row] == patch.rows[pipe.cell.row]));
            });
            if (known == old.end())
                continue;
            pipe.before = known->cell;
            old.erase(known);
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
