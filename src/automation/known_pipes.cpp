#include "automation/known_pipes.h"

#include "automation/json_patch.h"
#include "automation/pipe_object.h"
#include "core/compact_json.h"
#include "model/document/pipeline_model.h"
#include "model/document/preset_exchange.h"
#include "model/preset/broken_pipes.h"

#include <algorithm>

namespace {

constexpr char placeKey[] = "place"; // no member of a preset, so no client can send it

struct PlacedPipe {
    Cell cell;
    QByteArray json, row;     // of the pipe, and of its whole row
    QStringList types;        // of all pipes in its row
    Cell before = {};         // where it stood, or what it is a copy of; invalid for a new pipe
    bool isUnchanged = false; // since then
};

std::vector<PlacedPipe> pipesOf(const QJsonArray &rows)
{
    std::vector<PlacedPipe> placed;
    for (int row = 0; row < rows.size(); ++row) {
        const QByteArray rowJson = compactJson(rows[row].toObject());
        const QJsonArray pipes = rows[row]["pipes"].toArray();
        QStringList types;
        for (const QJsonValue pipe : pipes)
            types << pipe["type"].toString();
        for (int column = 0; column < pipes.size(); ++column)
            placed.push_back({
                {row, column},
                compactJson(pipes[column].toObject()), rowJson, types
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

// Changes or copies what is in a pipe, like "/rows/0/pipes/1/parameters/bypass", or replaces the
// whole pipe.
bool isInsidePipe(const QJsonValue &operation)
{
    constexpr int depthOfPipe = 4;
    const int depth = operation["path"].toString().count('/');
    return depth > depthOfPipe || operation["from"].toString().count('/') > depthOfPipe ||
           (depth == depthOfPipe && operation["op"] == "replace");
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

// A client may send whole rows for the sake of one pipe. What tells best which pipe of the document
// it means by one of them comes first.
using IsSame = bool (*)(const PlacedPipe &pipe, const PlacedPipe &old);
constexpr IsSame likenesses[] = {
    [](const PlacedPipe &pipe, const PlacedPipe &old) { // in the same row
        return pipe.cell.column == old.cell.column && pipe.row == old.row;
    },
    [](const PlacedPipe &pipe, const PlacedPipe &old) { // in a row with other values
        return pipe.cell.column == old.cell.column && pipe.types == old.types;
    },
    [](const PlacedPipe &pipe, const PlacedPipe &old) { return pipe.json == old.json; },
};

std::vector<PlacedPipe> findPipes(const RowsPatch &patch)
{
    const QJsonArray places = patchedRowsWithPlaces(patch);
    std::vector<PlacedPipe> old = pipesOf(patch.preset["rows"].toArray());
    std::vector<PlacedPipe> pipes = pipesOf(patch.rows);
    const auto match = [&old](PlacedPipe &pipe, const auto &isSame) {
        const auto known = std::ranges::find_if(old, [&](const PlacedPipe &other) {
            // At the start of a pipeline other parameters apply than behind it.
            return pipe.types[pipe.cell.column] == other.types[other.cell.column] &&
                   (pipe.cell.column == 0) == (other.cell.column == 0) && isSame(other);
        });
        if (known == old.end())
            return;
        known->before = pipe.before = known->cell;
        pipe.isUnchanged = known->json == pipe.json;
    };
    for (PlacedPipe &pipe : pipes) {
        const QJsonValue place = places[pipe.cell.row]["pipes"][pipe.cell.column][placeKey];
        const Cell source = apiParseAddress(place).value_or(Cell());
        match(pipe, [&](const PlacedPipe &other) { return other.cell == source; });
    }
    for (const IsSame isSame : likenesses) {
        for (PlacedPipe &pipe : pipes) {
            if (!pipe.before.isValid())
                match(pipe, [&](const PlacedPipe &other) {
                    return !other.before.isValid() && isSame(pipe, other);
                });
        }
    }
    return pipes;
}

} // namespace

PresetContent withKnownPipes(PresetContent patched, const PipelineModel &document,
                             const RowsPatch &patch)
{
    HeapPipes &pipes = patched.store;
    MidiPipelineTableModel table;
    table.attach(pipes, pipes);
    table.setAnnotations(patched.comments);

    // Where the patch closes a loop, it must not silence a pipeline that it has left alone: the
    // pipes that it has changed are broken rather than others.
    std::vector<pipe_id_t> breakable, broken;
    PipeNumbers numbers{};
    for (const PlacedPipe &pipe : findPipes(patch)) {
        const pipe_id_t id = table.getPipeIdAt(pipe.cell);
        numbers[id] = document.table().getPipeIdAt(pipe.before);
        if (!pipe.isUnchanged) {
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
    keepNumbers(pipes, document.content().store, numbers);
    return patched;
}
