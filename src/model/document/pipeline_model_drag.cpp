/*
 * Turns cells of the preset into drag data, and drops of such data into edits. mimeData stamps the
 * data with the token of this document and the first cell as source; canDropMimeData and drop read
 * the stamp back to tell a move within the document from pipes or comments that come from
 * elsewhere. Only a move of the document's own data shifts what is there; other pipes and comments
 * are added as copies. A document whose pipes went to another program removes them afterwards
 * through completeDragMove, which needs the version as it was at the drop.
 */
#include "model/document/pipeline_model.h"

#include "model/document/pipe_drag.h"

#include <QCoreApplication>

namespace {

// An item model's drop is onto the parent, or at a place between its children.
Cell dropCell(int row, int column, const QModelIndex &parent)
{
    return {row == -1 ? parent.row() : row, column == -1 ? parent.column() : column};
}

} // namespace

// With the process id in it, because a document of another editor can have the same address.
quint64 PipelineModel::ownerToken() const
{
    // Documents of one program share the process id but not the address, so their tokens differ
    // too.
    return reinterpret_cast<quintptr>(this) ^
           static_cast<quint64>(QCoreApplication::applicationPid());
}

Qt::DropActions PipelineModel::supportedDragActions() const
{
    Qt::DropActions actions;
    actions.setFlag(Qt::MoveAction, isEditAllowed(MoveEdit));
    // Adding also needs a free slot, so a full document still offers moves but no copies.
    actions.setFlag(Qt::CopyAction, isEditAllowed(AddEdit));
    return actions;
}

Qt::DropActions PipelineModel::supportedDropActions() const { return supportedDragActions(); }

QStringList PipelineModel::mimeTypes() const
{
    return {drag::pipesFormat, drag::commentFormat, drag::sharedPresetFormat};
}

QMimeData *PipelineModel::mimeData(const QModelIndexList &indexes) const
{
    if (!isEditAllowed(MoveEdit) || indexes.isEmpty())
        return nullptr;
    auto data = std::make_unique<QMimeData>();
    drag::writeOwner(*data, ownerToken());
    const QModelIndex &first = indexes.first();
    if (m_table.getRowType(first.row()) == MidiPipelineTableModel::CommentRow) {
        drag::write(*data, CommentDrag{first.row(), m_table.getComment(first.row())});
        return data.release();
    }

    // The first pipe of a pipeline takes the whole row along.
    std::vector<Cell> cells;
    // With four pipes in row 1, dragging cell (1, 0) alone takes (1, 0) to (1, 3). With several
    // cells selected, just those are taken.
    if (indexes.size() == 1 && first.column() == 0) {
        for (int column = 0; column < m_table.getColumnCount(first.row()); ++column)
            cells.push_back({first.row(), column});
    } else {
        for (const QModelIndex &index : indexes)
            cells.push_back({index.row(), index.column()});
    }
    PipeDrag pipes;
    for (const Cell cell : cells) {
        // Id 0 means that no pipe stands there, as in the extra row at the end. One such cell
        // calls off the whole drag.
        if (m_table.getPipeIdAt(cell) == 0)
            return nullptr;
        pipes.pipes.push_back(m_table.storedPipe(cell));
    }
    if (cells.empty())
        return nullptr;
    pipes.source = cells.front();
    drag::write(*data, pipes);
    return data.release();
}

bool PipelineModel::canDropMimeData(const QMimeData *data, Qt::DropAction action, int row,
                                    int column, const QModelIndex &parent) const
{
    const bool copies = action == Qt::CopyAction;
    if (!data || !isEditAllowed(MoveEdit) || (copies && !isEditAllowed(AddEdit)))
        return false;
    if (drag::isSharedPreset(*data))
        return true;
    const bool isOwn = drag::isFrom(*data, ownerToken());
    if (const std::optional<CommentDrag> comment = drag::readComment(*data)) {
        if (isOwn && !copies)
            return isEditAllowed(CommentEdit, index(comment->sourceRow, 0));
        // The limit counts bytes, not characters: "é" takes two.
        return isEditAllowed(CommentEdit) &&
               comment->text.toUtf8().size() <= m_table.getCommentByteLimit(-1);
    }
    const std::optional<PipeDrag> pipes = drag::readPipes(*data);
    if (!pipes)
        return false;
    // What another program moves here leaves it, so all of it must find room.
    const int room = isEditKindAllowed(AddEdit) ? freePipeSlots() : 0;
    // Three pipes moved here from another program are refused when two slots are free. As a copy
    // they pass, and copyPipes takes those that fit.
    if (!isOwn && !copies && static_cast<int>(pipes->pipes.size()) > room)
        return false;
    return canDropPipes(*pipes, isOwn ? pipes->source : Cell{}, copies,
                        dropCell(row, column, parent));
}

// `source` is invalid for pipes from elsewhere. A drop that would leave all as it is gets refused.
bool PipelineModel::canDropPipes(const PipeDrag &drag, Cell source, bool copies, Cell target) const
{
    if (!target.isValid())
        return false;
    // The first pipe alone decides, so the list must not be empty. copyPipes skips later ones that
    // find no place.
    const pipe_t &pipe = drag.pipes.front().record;
    const int lastRow = m_table.getRowCount() - 1;
    if (startsPipeline(pipe, target)) {
        // With three rows, moving row 2 to the end row 3 would take it out and append it as row 2
        // again, so that is refused. A copy to there is a real change.
        const bool isWholeRow = source.column == 0;
        const bool staysLast =
            isWholeRow && !copies && source.row == lastRow && target.row > lastRow;
        return source.row != target.row && !staysLast;
    }
    // A move is placed as if its source cell were already vacated. For a copy this cell is
    // invalid, so the comparison with the place below can't refuse it.
    const Cell leaving = copies ? Cell{} : source;
    const Cell place = placeInPipeline(pipe, target, leaving);
    return place.isValid() && place != leaving &&
           (pipe.kind() != kind::output ||
            m_table.findLoopFreePort(pipe_get_port(pipe), target.row).has_value());
}

bool PipelineModel::dropMimeData(const QMimeData *data, Qt::DropAction action, int row, int column,
                                 const QModelIndex &parent)
{
    // No modifiers arrive this way, so copied pipes come without their mappings, and the losses
    // shrink to a plain yes.
    return data && drop(*data, action, dropCell(row, column, parent), {});
}

std::optional<EditLosses> PipelineModel::drop(const QMimeData &data, Qt::DropAction action,
                                              Cell target, Qt::KeyboardModifiers modifiers)
{
    if (drag::isSharedPreset(data)) {
        emit presetgardenPresetDropped(index(target.row, 0), &data);
        return EditLosses();
    }
    // A move from another document counts as a copy on this side; removing the originals is up to
    // the program they came from.
    const bool moves = action == Qt::MoveAction && drag::isFrom(data, ownerToken());
    if (const std::optional<CommentDrag> comment = drag::readComment(data)) {
        const QModelIndex place = index(target.row, 0);
        if (moves)
            movePipe(index(comment->sourceRow, 0), place);
        else if (!addComment(place, comment->text, true))
            return {};
        return EditLosses();
    }
    const std::optional<PipeDrag> pipes = drag::readPipes(data);
    if (!pipes || !target.isValid())
        return {};
    if (!moves || !pipes->source.isValid())
        return copyPipes(*pipes, target, modifiers.testFlag(Qt::ShiftModifier));
    // Read before the move, because afterwards the source cell may hold another pipe or none.
    const pipe_id_t id = m_table.getPipeIdAt(pipes->source);
    const pipe_t pipe = m_store.pipe(id);
    movePipe(index(pipes->source), index(target));
    emit pipeTouched(index(target), pipe, id);
    return EditLosses();
}

std::optional<EditLosses> PipelineModel::copyPipes(const PipeDrag &drag, Cell target,
                                                   bool withMappings)
{
    EditLosses losses;
    QModelIndex first, next = index(target);
    beginUndoStep(next);
    for (StoredPipe pipe : drag.pipes) {
        if (!withMappings)
            pipe.mappings.clear();
        const QModelIndex added = placePipe(std::move(pipe), next, true, losses);
        // A pipe without a place leaves `next` as it was, so the following one is tried at the
        // same cell.
        if (!added.isValid())
            continue;
        if (!first.isValid())
            first = added;
        // Counted from where the pipe really went, which keeps the dragged order: after (2, 1)
        // comes (2, 2).
        next = index(added.row(), added.column() + 1);
    }
    // Comes before the early return, so that the step is closed even when no pipe was placed.
    endUndoStep(first);
    if (!first.isValid())
        return {};
    emit pipeTouched(first, drag.pipes.front().record, getPipeIdAt(first));
    return losses;
}

void PipelineModel::completeDragMove(const QMimeData &data, std::size_t versionAtDrop,
                                     Qt::KeyboardModifiers modifiers)
{
    // Ctrl or Alt asks for a copy; Shift alone does not keep the pipes here.
    if (m_version != versionAtDrop || !isEditAllowed(MoveEdit | AddEdit) ||
        modifiers & (Qt::ControlModifier | Qt::AltModifier))
        return;
    const std::optional<PipeDrag> pipes = drag::readPipes(data);
    if (pipes && pipes->source.isValid())
        removePipe(index(pipes->source));
}
