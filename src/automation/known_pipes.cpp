#include "automation/known_pipes.h"

#include "automation/alignment.h"
#include "automation/json_patch.h"
#include "automation/pipe_object.h"
#include "core/compact_json.h"
#include "model/document/pipeline_model.h"
#include "model/document/preset_exchange.h"
#include "model/preset/broken_pipes.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr char placeKey[] = "place"; // no member of a preset, so no client can send it

struct PlacedPipe {
    Cell cell;
    QString type;
    QByteArray mappings, json; // the latter of the whole pipe
    Cell before = {};          // where it stood, or what it is a copy of; invalid for a new pipe
    bool isUnchanged = false;  // since then
};
using Row = std::vector<PlacedPipe>;

std::vector<Row> pipesOf(const QJsonArray &rows)
{
    std::vector<Row> placed(rows.size());
    for (int row = 0; row < rows.size(); ++row) {
        for (const QJsonValue value : rows[row]["pipes"].toArray()) {
            const Cell cell{row, static_cast<int>(placed[row].size())};
            const QJsonObject mappings{
                {"mappings", value["mappings"]}
            };
            placed[row].push_back({cell, value["type"].toString(), compactJson(mappings),
                                   compactJson(value.toObject())});
        }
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

// At the start of a pipeline other parameters apply than behind it.
bool isSameKind(const PlacedPipe &pipe, const PlacedPipe &old)
{
    return pipe.type == old.type && (pipe.cell.column == 0) == (old.cell.column == 0);
}

// One pipe of a higher likeness counts for more than a whole preset of lower ones.
constexpr Likeness unlike = 0, sameKind = 1, otherValues = 1 << 10, same = 1 << 20,
                   wholeRow = 1 << 30;

Likeness likenessOfPipes(const PlacedPipe &pipe, const PlacedPipe &old)
{
    if (pipe.before.isValid() || old.before.isValid())
        return pipe.before == old.cell ? same : unlike;
    if (!isSameKind(pipe, old))
        return unlike;
    if (pipe.json == old.json)
        return same;
    return pipe.mappings == old.mappings ? otherValues : sameKind;
}

// Of rows in which all pipes are the same
Likeness fullLikeness(const Row &row, const Row &old)
{
    return same * std::max(row.size(), old.size());
}

Likeness likenessOfRows(const Row &row, const Row &old)
{
    const Likenesses all = compareAll(row, old, likenessOfPipes);
    const Likeness sum = sumOf(all, align(all));
    return sum > 0 && sum == fullLikeness(row, old) ? wholeRow + sum : sum;
}

// The rows that came back word for word, but pass for new ones, or for others of which more than
// one pipe has changed.
int countMistaken(const Pairs &pairs, const Likenesses &all, const std::vector<Row> &rows,
                  const std::vector<Row> &old)
{
    std::vector<bool> isMistaken;
    for (const std::vector<Likeness> &likenesses : all)
        isMistaken.push_back(!likenesses.empty() && std::ranges::max(likenesses) >= wholeRow);
    for (const auto &[i, j] : pairs) {
        if (all[i][j] + same >= fullLikeness(rows[i], old[j]))
            isMistaken[i] = false;
    }
    return std::ranges::count(isMistaken, true);
}

// A row that came back word for word in another place has moved. Or another row has become like it,
// while it was changed itself. A move counts as much as one changed pipe, a mistaken row as two.
Pairs pairRows(const std::vector<Row> &rows, const std::vector<Row> &old)
{
    const Likenesses all = compareAll(rows, old, likenessOfRows);
    const Pairs moved = alignMoved(all, wholeRow);
    Likenesses sums = all;
    for (Likeness &likeness : sums | std::views::join)
        likeness = likeness % wholeRow + likeness / wholeRow; // Equal sums: a whole row wins.
    const Pairs changed = alignMoved(sums, sameKind);
    const auto worth = [&](const Pairs &pairs) {
        Likeness oddities = 2 * countMistaken(pairs, all, rows, old);
        for (std::size_t i = 1; i < pairs.size(); ++i)
            oddities += pairs[i].second < pairs[i - 1].second;
        return sumOf(sums, pairs) - oddities * same;
    };
    return worth(moved) > worth(changed) ? moved : changed;
}

std::vector<Row> findPipes(const RowsPatch &patch)
{
    const QJsonArray places = patchedRowsWithPlaces(patch);
    std::vector<Row> old = pipesOf(patch.preset["rows"].toArray());
    std::vector<Row> rows = pipesOf(patch.rows);
    const auto match = [](PlacedPipe &pipe, PlacedPipe &known) {
        known.before = pipe.before = known.cell;
        pipe.isUnchanged = known.json == pipe.json;
    };
    const auto matchFirst = [&](PlacedPipe &pipe, const auto &isSame) {
        auto all = old | std::views::join;
        const auto known = std::ranges::find_if(all, isSame);
        if (known != all.end())
            match(pipe, *known);
    };
    for (PlacedPipe &pipe : rows | std::views::join) {
        const QJsonValue place = places[pipe.cell.row]["pipes"][pipe.cell.column][placeKey];
        const Cell source = apiParseAddress(place).value_or(Cell());
        matchFirst(pipe, [&](const PlacedPipe &other) {
            return other.cell == source && isSameKind(pipe, other);
        });
    }

    // A client may send whole rows for the sake of one pipe.
    const Pairs pairs = pairRows(rows, old);
    const auto matchInRows = [&](Likeness least) {
        for (const auto &[row, oldRow] : pairs) {
            const Likenesses all = compareAll(rows[row], old[oldRow], likenessOfPipes);
            for (const auto &[i, j] : align(all)) {
                if (all[i][j] >= least)
                    match(rows[row][i], old[oldRow][j]);
            }
        }
    };
    matchInRows(otherValues);
    // Only what has not come from another row can be a pipe that got other mappings.
    for (PlacedPipe &pipe : rows | std::views::join)
        matchFirst(pipe, [&pipe](const PlacedPipe &other) {
            return likenessOfPipes(pipe, other) == same;
        });
    matchInRows(sameKind);
    return rows;
}

// How many pipes were changed, moved, added or removed to make this row of the old one
std::ptrdiff_t countChanges(const Row &row, int oldRow, int oldSize)
{
    Likenesses unchanged(row.size(), std::vector<Likeness>(oldSize));
    for (std::size_t i = 0; i < row.size(); ++i) {
        if (row[i].isUnchanged && row[i].before.row == oldRow)
            unchanged[i][row[i].before.column] = 1;
    }
    return std::max<std::ptrdiff_t>(row.size(), oldSize) - std::ssize(align(unchanged));
}

// The numbers of the patched pipes in the document. Of a pipeline and its copies, that with the
// fewest changes goes on as the one that was there. A single pipe rather does so in its own row.
PipeNumbers numbersInDocument(const std::vector<Row> &rows, const RowsPatch &patch,
                              const MidiPipelineTableModel &patched,
                              const MidiPipelineTableModel &document)
{
    // Not those of the document, which may differ while a control changes the port of an Input
    const QJsonArray old = patch.preset["rows"].toArray();
    constexpr std::ptrdiff_t last = std::numeric_limits<std::ptrdiff_t>::max();
    using Claim = std::tuple<std::ptrdiff_t, int, bool>; // changes of its row, row, is it changed
    std::vector<std::pair<Claim, const PlacedPipe *>> pipes;
    for (const Row &row : rows) {
        const int oldRow = row.empty() ? -1 : row[0].before.row;
        const auto changes = countChanges(row, oldRow, old.at(oldRow)["pipes"].toArray().size());
        for (const PlacedPipe &pipe : row)
            pipes.emplace_back(
                Claim(pipe.before.row == oldRow ? changes : last, pipe.cell.row, !pipe.isUnchanged),
                &pipe);
    }
    std::ranges::stable_sort(pipes, {}, &decltype(pipes)::value_type::first);
    PipeNumbers numbers{};
    for (const auto &[changes, pipe] : pipes) {
        const pipe_id_t number = document.getPipeIdAt(pipe->before);
        if (std::ranges::count(numbers, number) == 0)
            numbers[patched.getPipeIdAt(pipe->cell)] = number;
    }
    return numbers;
}

// Pipelines that get the same events go on to play them in the same order.
void keepOrder(MidiPipes &patched, const MidiPipes &document, const PipeNumbers &numbers)
{
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        std::vector<pipe_id_t> order;
        for (const pipe_id_t id : document.portList(list)) {
            const auto number = std::ranges::find(numbers, id);
            if (number != numbers.end())
                order.push_back(static_cast<pipe_id_t>(number - numbers.begin()));
        }
        PipeGraph(patched).sortList(list, order);
    }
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
    const std::vector<Row> rows = findPipes(patch);
    const PipeNumbers numbers = numbersInDocument(rows, patch, table, document.table());
    for (const PlacedPipe &pipe : rows | std::views::join) {
        const pipe_id_t id = table.getPipeIdAt(pipe.cell);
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
    keepOrder(pipes, document.getPipes(), numbers);
    keepNumbers(pipes, document.content().store, numbers);
    return patched;
}
