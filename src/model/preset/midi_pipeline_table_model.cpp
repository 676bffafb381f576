/*
 * Presents the stored pipes and the comments as one grid of rows, and edits them by cell. Pipeline
 * rows are built from the generators in the port lists, comment rows from the comment map, and a
 * common range of keys sorts both. Edits change the stores, then either rebuild the rows or
 * correct a column count. Pipes are looked up by way of the rows, so a change of ports, orders or
 * comments has to reach the rows before the next lookup. `attach` must come first, and both stores
 * must outlive the use of the model.
 */
#include "model/preset/midi_pipeline_table_model.h"

#include "engine/kind_params.h"
#include "model/pipes/param_update.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr int keysPerPipeline = 256;
constexpr int keyPastEnd = 0x10000;
constexpr int virtualPorts = portCount - firstVirtualPort;

} // namespace

void MidiPipelineTableModel::attach(MidiPipes &pipes, MidiMappings &mappings)
{
    m_pipes = &pipes;
    m_mappings = &mappings;
    m_graph.attach(pipes);
    rebuildRows();
}

void MidiPipelineTableModel::clear()
{
    m_rows.clear();
    m_comments.clear();
    m_mappings->clear();
    m_pipes->clear();
}

void MidiPipelineTableModel::rebuildRows()
{
    m_rows.clear();
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        for (const pipe_id_t id : m_pipes->portList(list)) {
            if (!pipe_is_generator(m_pipes->pipe(id)))
                continue;
            // Pipelines of order 0 and 1 get the keys 255 and 511; comments between them have keys
            // from 256 to 510.
            const int key = pipelineKey(generator_get_order(m_pipes->pipe(id)));
            const int columns = static_cast<int>(std::ranges::distance(m_pipes->chain(id)));
            m_rows.push_back({PipelineRow, columns, list, id, key});
        }
    }
    for (auto comment = m_comments.begin(); comment != m_comments.end(); ++comment)
        m_rows.push_back({CommentRow, 1, -1, 0, comment.key()});
    // Stable, so that a comment with the same key as a pipeline stays below it: the pipelines were
    // added first.
    std::ranges::stable_sort(m_rows, {}, &Row::key);
}

int MidiPipelineTableModel::getColumnSpan() const
{
    constexpr int roomToAdd = 32;
    int columns = 0;
    for (const Row &row : m_rows) {
        if (row.kind == PipelineRow)
            columns = std::max(columns, row.columnCount);
    }
    return columns + roomToAdd;
}

MidiPipelineTableModel::RowKind MidiPipelineTableModel::getRowType(int row) const
{
    return row >= 0 && row < getRowCount() ? m_rows[row].kind : NoRow;
}

int MidiPipelineTableModel::getColumnCount(int row) const
{
    return getRowType(row) == NoRow ? 0 : m_rows[row].columnCount;
}

bool MidiPipelineTableModel::hasPipelineRow() const
{
    return std::ranges::count(m_rows, PipelineRow, &Row::kind) > 0;
}

// Walks the chain from the first pipe of the row. 0 means that the cell holds no pipe, and column
// -1 is a valid question with that answer.
pipe_id_t MidiPipelineTableModel::getPipeIdAt(Cell cell) const
{
    if (getRowType(cell.row) != PipelineRow || cell.column < 0 ||
        cell.column >= m_rows[cell.row].columnCount)
        return 0;
    int column = 0;
    for (const pipe_id_t id : m_pipes->chain(m_rows[cell.row].firstPipe)) {
        if (column++ == cell.column)
            return id;
    }
    return 0;
}

pipe_t MidiPipelineTableModel::getPipeAt(Cell cell) const
{
    return m_pipes->pipe(getPipeIdAt(cell));
}

Cell MidiPipelineTableModel::findPipe(pipe_id_t id) const
{
    for (int row = 0; id != 0 && row < getRowCount(); ++row) {
        if (m_rows[row].kind != PipelineRow)
            continue;
        int column = 0;
        for (const pipe_id_t other : m_pipes->chain(m_rows[row].firstPipe)) {
            if (other == id)
                return {row, column};
            ++column;
        }
    }
    return {};
}

std::optional<int> MidiPipelineTableModel::findPipeOfType(int row, int kind) const
{
    if (getRowType(row) != PipelineRow)
        return {};
    int column = 0;
    for (const pipe_id_t id : m_pipes->chain(m_rows[row].firstPipe)) {
        if (m_pipes->pipe(id).kind() == kind)
            return column;
        ++column;
    }
    return {};
}

bool MidiPipelineTableModel::isPortUsed(int port) const
{
    return std::ranges::any_of(m_rows, [this, port](const Row &row) {
        if (row.kind != PipelineRow)
            return false;
        // The index is worked out from the address of the row, so the lambda must take its rows by
        // reference.
        const int index = static_cast<int>(&row - m_rows.data());
        const pipe_t last = getPipeAt({index, row.columnCount - 1});
        return row.port == port || (last.kind() == kind::output && pipe_get_port(last) == port);
    });
}

std::optional<port_t> MidiPipelineTableModel::findLoopFreePort(int port, int row) const
{
    if (port < firstVirtualPort)
        return static_cast<port_t>(port);
    if (getRowType(row) != PipelineRow)
        return {};
    const PipeGraph::FreePorts isFree = m_graph.loopsForChain(m_rows[row].firstPipe);
    // Tries the port and the six that follow it, going round. The eighth is left to the user.
    for (int i = 0; i < virtualPorts - 1; ++i) {
        // With eight virtual ports from 8 on, port 15 gives 8 + 15 % 8 = 15 first and then 8 + 16
        // % 8 = 8. This works because the first virtual port is a multiple of their number.
        const int candidate = firstVirtualPort + (port + i) % virtualPorts;
        if (isFree[candidate])
            return static_cast<port_t>(candidate);
    }
    return {};
}

void MidiPipelineTableModel::setParams(
    pipe_id_t id, const std::vector<std::pair<ParamIndex, std::uint32_t>> &changes)
{
    m_graph.setParams(id, changes);
    if (pipe_has_port(m_pipes->pipe(id))) // an input is in the list of its new port now
        rebuildRows();
}

void MidiPipelineTableModel::storeRecord(pipe_id_t id, const pipe_t &record)
{
    m_graph.updateRouting(id, record);
    rebuildRows();
}

// Leaves the rows to its callers. A predecessor of 0 starts a new pipeline; a result of 0 means
// that no pipe was inserted, and then no mapping is added either.
pipe_id_t MidiPipelineTableModel::insertAfter(pipe_id_t predecessor, const StoredPipe &pipe)
{
    const pipe_id_t id = m_graph.insertPipe(predecessor, pipe.record);
    if (id == 0)
        return 0;
    // The list of a stored pipe begins with its last mapping.
    for (const MidiMappings::param_info_t &mapping : pipe.mappings | std::views::reverse)
        m_mappings->insertMapping(id, mapping.slot, mapping.mapping);
    return id;
}

pipe_id_t MidiPipelineTableModel::insertPipeline(int row, const StoredPipe &first)
{
    const pipe_id_t id = insertAfter(0, first);
    // findPipe searches the rows, so the new pipeline must be among them before it can be moved.
    rebuildRows();
    // The graph puts the new pipeline below the other pipelines, which need not be the last row:
    // comments can follow.
    if (id != 0)
        moveRow(findPipe(id).row, std::min(row, getRowCount() - 1));
    return id;
}

pipe_id_t MidiPipelineTableModel::insertPipeAt(Cell cell, const StoredPipe &pipe)
{
    // Column 0 has no predecessor and is refused; the first pipe of a pipeline comes in through
    // insertPipeline.
    const pipe_id_t predecessor = getPipeIdAt({cell.row, cell.column - 1});
    if (predecessor == 0)
        return 0;
    // Comes before the insertion, since notes begun without the new pipe would otherwise be ended
    // through it.
    if (pipe_changes_notes(pipe.record))
        m_graph.endNotes(m_rows[cell.row].firstPipe);
    const pipe_id_t id = insertAfter(predecessor, pipe);
    if (id != 0)
        ++m_rows[cell.row].columnCount;
    return id;
}

StoredPipe MidiPipelineTableModel::removePipeAt(Cell cell)
{
    const pipe_id_t id = getPipeIdAt(cell);
    if (id == 0)
        return {};
    // Copied before the changes begin: it is the result, and its list of mappings can be walked
    // while the stored ones are removed.
    const StoredPipe removed = storedPipe(cell);
    for (const MidiMappings::param_info_t &mapping : removed.mappings)
        m_mappings->removeMapping(mapping.slot, mapping.id);
    // Ends the notes that have passed the pipe.
    m_graph.setParams(id, ParamUpdate(bypassParam, true).changes);

    if (cell.column > 0) {
        m_graph.removePipe(id);
        --m_rows[cell.row].columnCount;
        return removed;
    }
    // The pipeline becomes the last before it goes, so that the orders of the others have no gap.
    Order rest = order();
    rest.erase(rest.begin() + cell.row);
    // The rows still contain the pipeline that is leaving, so of three pipelines it gets order 2.
    const auto pipelines = std::ranges::count(m_rows, PipelineRow, &Row::kind);
    m_pipes->setGeneratorOrder(id, static_cast<std::uint8_t>(pipelines - 1));
    m_graph.removePipe(id);
    m_comments = numbered(rest);
    rebuildRows();
    return removed;
}

// `to` is the place in the finished order. The result tells whether the comments changed, not
// whether the row moved: with no comments it is false even for a pipeline that did move.
bool MidiPipelineTableModel::moveRow(int from, int to)
{
    if (from == to || from < 0 || to < 0 || from >= getRowCount() || to >= getRowCount())
        return false;
    const Row moved = m_rows[from];
    Order rows = order();
    const std::optional<QString> text = rows[from];
    rows.erase(rows.begin() + from);
    rows.insert(rows.begin() + to, text);

    const Annotations before = m_comments;
    m_comments = numbered(rows);
    if (moved.kind == PipelineRow) {
        // Entries without a text are pipelines, so their number above the new place is the new
        // order.
        const auto above = std::count(rows.begin(), rows.begin() + to, std::nullopt);
        m_pipes->setGeneratorOrder(moved.firstPipe, static_cast<std::uint8_t>(above));
    }
    rebuildRows();
    return m_comments != before;
}

void MidiPipelineTableModel::setAnnotations(const Annotations &comments)
{
    m_comments = comments;
    rebuildRows();
}

QString MidiPipelineTableModel::getComment(int row) const
{
    return getRowType(row) == CommentRow ? m_comments.value(static_cast<quint16>(m_rows[row].key))
                                         : QString();
}

// The new comment takes a free key between those of its neighbours. Only when there is none do all
// comments get new keys.
Annotations MidiPipelineTableModel::withComment(int row, const QString &text) const
{
    // `row` must lie between 0 and the row count. Where a neighbour is absent, -1 or 0x10000 takes
    // its place, just outside the range of keys. The result is a copy, and the grid stays as it is
    // until setAnnotations receives it.
    const int above = row > 0 ? m_rows[row - 1].key : -1;
    const int below = row < getRowCount() ? m_rows[row].key : keyPastEnd;
    // Rounds down to a multiple of 256: with a pipeline at 511 below, the block starts at 256.
    const int blockStart = (below - 1) & ~(keysPerPipeline - 1);
    // In front of a comment the key just before it is tried. Between a pipeline at 255 and a
    // comment at 256 that is 255, which is taken, so the comments are renumbered below.
    const int key = getRowType(row) == CommentRow ? below - 1 : std::max(above + 1, blockStart);
    if (key > above && key < below) {
        Annotations comments = m_comments;
        comments.insert(static_cast<quint16>(key), text);
        return comments;
    }
    Order rows = order();
    rows.insert(rows.begin() + row, text);
    return numbered(rows);
}

Annotations MidiPipelineTableModel::withoutComment(int row) const
{
    Annotations comments = m_comments;
    if (getRowType(row) == CommentRow)
        comments.remove(static_cast<quint16>(m_rows[row].key));
    return comments;
}

Annotations MidiPipelineTableModel::withCommentText(int row, const QString &text) const
{
    Annotations comments = m_comments;
    if (getRowType(row) == CommentRow)
        comments[static_cast<quint16>(m_rows[row].key)] = text;
    return comments;
}

int MidiPipelineTableModel::getCommentByteLimit(int row) const
{
    // The text of this row is already counted in m_comments, so its own bytes are added back.
    return annotationTextCapacity(m_comments, m_annotationCapacity) +
           getComment(row).toUtf8().size();
}

MidiPipelineTableModel::Order MidiPipelineTableModel::order() const
{
    Order rows;
    for (const Row &row : m_rows) {
        // A comment with an empty text still makes an entry that has a value, which keeps it apart
        // from a pipeline.
        if (row.kind == CommentRow)
            rows.emplace_back(m_comments.value(static_cast<quint16>(row.key)));
        else
            rows.emplace_back();
    }
    return rows;
}

Annotations MidiPipelineTableModel::numbered(const Order &order)
{
    Annotations comments;
    int key = 0;
    // For a comment, a pipeline and two more comments the keys are 0, 256 and 257: the pipeline
    // lifts the next key from 1 to 256, just behind its own 255.
    for (const std::optional<QString> &text : order) {
        if (text)
            comments.insert(static_cast<quint16>(key++), *text);
        else
            key = (key / keysPerPipeline + 1) * keysPerPipeline;
    }
    return comments;
}
