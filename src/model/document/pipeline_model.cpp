/*
 * Presents a preset as a flat Qt item model of pipes and comments, and carries out edits on it.
 * m_store holds the pipes and mappings, and m_table arranges that same store in rows and cells.
 * Edits address pipes by cell and wrap the table's changes in the signals that Qt requires, moving
 * persistent indexes by hand where a row changes its length. Changes that come from the device are
 * stored without telling the listener. Undo steps may nest, and every beginUndoStep needs a
 * matching endUndoStep.
 */
#include "model/document/pipeline_model.h"

#include "model/document/document_context.h"
#include "model/document/undo_commands.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_summary.h"
#include "model/preset/broken_pipes.h"

namespace {

// For screen readers. The label of an Input or an Output names only its port.
QString spokenLabel(const pipe_t &pipe, const IPipeContext &context)
{
    // The kind is spoken first for pipes with a port, as in a kind name followed by the port's
    // label. simplified() then removes doubled or trailing spaces.
    const QString kind = pipe_has_port(pipe) ? getPipeDisplayName(pipe) + ' ' : QString();
    QString label = (kind + pipeLabel(pipe, context)).simplified();
    if (pipe_is_bypassed(pipe))
        label += ", bypassed";
    if (pipe.isBroken())
        label += ", broken";
    return label;
}

} // namespace

PipelineModel::PipelineModel(QUndoStack &undoStack, ISync &sync, QObject *parent, int pipeSlots,
                             int mappingCapacity)
    : PipelineModel(PresetContent(pipeSlots, mappingCapacity), undoStack, sync, parent)
{}

PipelineModel::PipelineModel(const PresetContent &preset, QUndoStack &undoStack, ISync &sync,
                             QObject *parent)
    : QAbstractItemModel(parent), m_store(preset.store), m_undoStack(undoStack), m_sync(&sync),
      m_description(preset.description), m_portNames(preset.portNames)
{
    qRegisterMetaType<pipe_t>("pipe_t");
    // The store is both the pipes and the mappings, so it is passed twice. The table works on it
    // directly, and what either of them changes is seen by both.
    m_table.attach(m_store, m_store);
    m_table.setAnnotations(preset.comments);
}

QModelIndex PipelineModel::index(int row, int column, const QModelIndex &parent) const
{
    return hasIndex(row, column, parent) ? createIndex(row, column) : QModelIndex();
}

QModelIndex PipelineModel::parent(const QModelIndex &) const { return {}; }

int PipelineModel::rowCount(const QModelIndex &parent) const
{
    // One row more than the table has, and likewise one column more than its span in columnCount,
    // so that there are empty cells past the content. Valid parents have no rows because the model
    // is flat.
    return parent.isValid() ? 0 : m_table.getRowCount() + 1;
}

int PipelineModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : m_table.getColumnSpan() + 1;
}

QVariant PipelineModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const MidiPipelineTableModel::RowKind kind = m_table.getRowType(index.row());
    if (role == ByteLimitRole)
        return static_cast<uint>(m_table.getCommentByteLimit(index.row()));
    if (role == RowKindRole)
        return kind;
    // The answer is the same for the whole row, so only its first cell gives it. Other columns
    // fall through and end with an invalid value.
    if (role == ColumnCountRole && index.column() == 0)
        return m_table.getColumnCount(index.row());

    if (kind == MidiPipelineTableModel::PipelineRow)
        return pipeData({index.row(), index.column()}, role);
    if (kind == MidiPipelineTableModel::CommentRow)
        return commentData(index.row(), role);
    return {};
}

uint PipelineModel::pipeState(pipe_id_t id) const
{
    uint state = 0;
    if (pipe_is_bypassed(m_store.pipe(id)))
        state |= Bypassed;
    if (m_store.pipe(id).isBroken())
        state |= Broken;
    if (m_store.hasMappingsForPipe(id))
        state |= Mapped;
    return state;
}

QVariant PipelineModel::pipeData(Cell cell, int role) const
{
    const pipe_id_t id = m_table.getPipeIdAt(cell);
    const pipe_t pipe = m_store.pipe(id);
    switch (role) {
    case PipeStateRole:
        return pipeState(id);
    case PipeBytesRole:
        return QByteArray(reinterpret_cast<const char *>(pipe.bytes.data()), sizeof(pipe_t));
    case PipeRecordRole:
        return QVariant::fromValue(pipe);
    case PortPipeRole:
        // An invalid value, not false, marks a pipe without a port, so a search for this role can
        // go by validity.
        return pipe_has_port(pipe) ? QVariant(true) : QVariant();
    case PipeIdRole:
        return id;
    case RemovableRole:
        return canRemove(index(cell));
    case Qt::AccessibleTextRole:
        return id ? spokenLabel(pipe, DocumentContext(*this)) : QString();
    default:
        return {};
    }
}

QVariant PipelineModel::commentData(int row, int role) const
{
    switch (role) {
    case Qt::EditRole:
    case Qt::AccessibleTextRole:
        return m_table.getComment(row);
    case RemovableRole:
        return isEditAllowed(RemoveEdit);
    default:
        return {};
    }
}

bool PipelineModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    // Comments are the only thing edited through the item model. Edits of pipes have their own
    // methods.
    if (role != Qt::EditRole ||
        m_table.getRowType(index.row()) != MidiPipelineTableModel::CommentRow)
        return false;
    return setComment(index, value.toString());
}

Qt::ItemFlags PipelineModel::flags(const QModelIndex &index) const
{
    if (!index.isValid())
        return {};
    const Qt::ItemFlags base =
        QAbstractItemModel::flags(index) | Qt::ItemIsDragEnabled | Qt::ItemIsDropEnabled;
    if (m_table.getRowType(index.row()) == MidiPipelineTableModel::CommentRow)
        return base | Qt::ItemIsEditable;
    // An empty cell still takes drops but cannot be selected. canRemove relies on this to tell
    // empty cells from filled ones.
    return getPipeIdAt(index) != 0 ? base : base & ~Qt::ItemIsSelectable;
}

// The kinds are bits and may be combined; every condition that belongs to a given bit must hold.
// Adding needs a free pipe slot. Commenting needs room for at least one byte and, while synced, a
// device that can store comments. An invalid index asks for the limit of row -1.
bool PipelineModel::isEditAllowed(int kinds, const QModelIndex &index) const
{
    if (!isEditKindAllowed(kinds))
        return false;
    if ((kinds & AddEdit) && freePipeSlots() <= 0)
        return false;
    if (!(kinds & CommentEdit))
        return true;
    if (m_sync->isSynced() && !m_sync->hasCapability(ISync::Comments))
        return false;
    return m_table.getCommentByteLimit(index.isValid() ? index.row() : -1) > 0;
}

bool PipelineModel::canRemove(const QModelIndex &index) const
{
    return isEditAllowed(RemoveEdit) && flags(index).testFlag(Qt::ItemIsSelectable);
}

void PipelineModel::setCapacities(int pipeSlots, int mappingRecords)
{
    // The store has a setCapacity for pipes and another for mappings, so each call names the one
    // it means.
    m_store.MidiPipes::setCapacity(pipeSlots);
    m_store.MidiMappings::setCapacity(mappingRecords);
}

pipe_id_t PipelineModel::getPipeIdAt(const QModelIndex &index) const
{
    return m_table.getPipeIdAt({index.row(), index.column()});
}

pipe_t PipelineModel::getPipeById(pipe_id_t id) const
{
    // An unknown id gives an empty pipe of kind 0, which callers can test for instead of checking
    // the id first.
    return m_store.isValidId(id) ? m_store.pipe(id) : pipe_t{};
}

QModelIndex PipelineModel::getIndexOfPipe(pipe_id_t id) const
{
    return index(m_table.findPipe(id));
}

int PipelineModel::getAnnotationBytesFree() const
{
    return annotationsFreeBytes(m_table.getAnnotations(), m_table.getAnnotationCapacity());
}

PortNames PipelineModel::getPortNames(PortNameSet set) const
{
    // Names of a set that is on the device come from the sync object, others from the document's
    // own copy.
    return areOnDevice(set) ? m_sync->getDevicePortNames() : m_portNames[set];
}

QString PipelineModel::getPortName(PortNameSet set, PortDir direction, int port) const
{
    if (port < 0 || port >= portCount)
        return {};
    return areOnDevice(set) ? m_sync->devicePortName(direction, static_cast<port_t>(port))
                            : m_portNames[set].of(direction, port);
}

void PipelineModel::beginUndoStep(const QModelIndex &index)
{
    // The outermost step takes the block before its macro opens, so that what a control has turned
    // by then is in the document before the step starts. Nested steps share that block.
    if (m_undoDepth == 0)
        m_stepBlock.emplace(*m_sync);
    m_undoStack.beginMacro({});
    const Cell cell{index.row(), index.column()};
    // Pushing runs the command at once. The flag marks the outermost step, so it must be worked
    // out before the depth goes up.
    m_undoStack.push(new BeginStepCommand(*this, cell, m_undoDepth == 0));
    ++m_undoDepth;
}

void PipelineModel::endUndoStep(const QModelIndex &index)
{
    // Lowered first, so that the end command gets the same flag as its begin command. With two
    // nested steps the begins see depths 0 and 1, and the ends see 1 and 0.
    --m_undoDepth;
    const Cell cell{index.row(), index.column()};
    m_undoStack.push(new EndStepCommand(*this, cell, m_undoDepth == 0));
    m_undoStack.endMacro();
    // Released after the macro has closed, so the device cannot change the preset in the middle of
    // the step.
    if (m_undoDepth == 0)
        m_stepBlock.reset();
}

void PipelineModel::endUpdate(Cell changed)
{
    // The store finishes its update before any signal goes out, so that listeners read the final
    // state.
    m_store.endUpdate();
    const QModelIndex cell = index(changed);
    if (!cell.isValid())
        return;
    emit pipeChanged(cell);
    emit dataChanged(cell, cell);
}

void PipelineModel::selectCell(Cell cell)
{
    if (cell.isValid())
        emit pipeSelectionChanged(index(cell));
}

void PipelineModel::setVersion(std::size_t version)
{
    m_version = version;
    // Going back to an older version leaves the highest one in place. After versions up to 5,
    // setVersion(3) makes 3 current and keeps 5 as the latest.
    m_latestVersion = std::max(m_latestVersion, version);
    emit versionChanged(version);
}

void PipelineModel::setParameters(Cell cell, const std::vector<ParamUpdate::Change> &changes)
{
    const pipe_id_t id = m_table.getPipeIdAt(cell);
    if (id == 0)
        return;
    // All changes are stored together before the first signal, so a listener does not see the pipe
    // half changed.
    m_table.setParams(id, changes);
    for (const auto &[param, value] : changes)
        emit paramChanged(index(cell), param);
}

// Replaces the whole record in place and emits no signal itself. An empty cell is left alone.
void PipelineModel::replaceRecord(Cell cell, const pipe_t &record)
{
    if (const pipe_id_t id = m_table.getPipeIdAt(cell))
        m_table.storeRecord(id, record);
}

// Broken pipes are given as cells, because a pipe that is taken out and put back may get another
// id.
std::vector<Cell> PipelineModel::brokenCells() const
{
    std::vector<Cell> cells;
    for (const pipe_id_t id : brokenPipes(m_store))
        cells.push_back(m_table.findPipe(id));
    return cells;
}

void PipelineModel::restoreBrokenCells(const std::vector<Cell> &cells)
{
    // The order of the cells does not count. If the same cells are broken already, neither the
    // store nor the views are touched.
    if (std::ranges::is_permutation(cells, brokenCells()))
        return;
    std::vector<pipe_id_t> broken;
    for (const Cell cell : cells) {
        if (const pipe_id_t id = m_table.getPipeIdAt(cell))
            broken.push_back(id);
    }
    breakLoopsAt(m_store, broken);
    // Loops can run through several rows, so the whole grid is refreshed, but for the state role
    // alone.
    emit dataChanged(index(0, 0), index(rowCount() - 1, columnCount() - 1), {PipeStateRole});
}

PipelineModel::PortLists PipelineModel::portLists() const
{
    // Each edit asks for them: one pass over the grid, in place of a search for each pipe.
    std::array<Cell, MidiPipes::maxSlots> cells;
    for (int row = 0; row < m_table.getRowCount(); ++row) {
        int column = 0;
        // Notes the cell of each pipe under its id. A chain of pipes 7 and 3 in row 2 gives
        // cells[7] = {2, 0} and cells[3] = {2, 1}.
        for (const pipe_id_t id : m_store.MidiPipes::chain(m_table.rows()[row].firstPipe))
            cells[id] = {row, column++};
    }
    PortLists lists;
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        for (const pipe_id_t id : m_store.portList(list))
            lists[list].push_back(cells[id]);
    }
    return lists;
}

// The cells are turned back into ids by looking at the grid as it is now. So the pipes must be in
// the same places as when portLists was called, and the order is to be restored after they have
// been put back.
void PipelineModel::restorePortOrder(const PortLists &lists)
{
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        std::vector<pipe_id_t> order;
        for (const Cell cell : lists[list])
            order.push_back(m_table.getPipeIdAt(cell));
        PipeGraph(m_store).sortList(list, order);
    }
}

void PipelineModel::putPipe(Cell cell, const StoredPipe &pipe)
{
    // Without a free slot nothing is inserted and no signal is sent.
    if (freePipeSlots() <= 0)
        return;
    const Annotations comments = m_table.getAnnotations();
    pipe_id_t id = 0;
    // A pipe put into column 0 starts a new row. In any other column it lengthens an existing row
    // and pushes the pipes from there on to the right.
    if (cell.column == 0) {
        beginInsertRows({}, cell.row, cell.row);
        id = m_table.insertPipeline(cell.row, pipe);
        endInsertRows();
    } else {
        emit layoutAboutToBeChanged();
        id = m_table.insertPipeAt(cell, pipe);
        // Must come after the insertion and before layoutChanged, when views read their persistent
        // indexes again.
        shiftPersistentColumns(cell.row, cell.column, +1);
        emit layoutChanged();
    }
    if (m_panelStates && !pipe.panelState.isNull())
        m_panelStates->setState(id, pipe.panelState);
    else if (m_panelStates)
        m_panelStates->removeState(id);
    // A new pipeline can give the comments below it new keys.
    if (m_table.getAnnotations() != comments)
        sendCommentsToDevice();
    emit pipeChanged(index(cell));
}

StoredPipe PipelineModel::takePipe(Cell cell)
{
    const pipe_id_t id = m_table.getPipeIdAt(cell);
    if (id == 0)
        return {};
    const Annotations comments = m_table.getAnnotations();
    QByteArray panelState;
    if (m_panelStates) {
        // Read and cleared while the id still belongs to this pipe. The state travels in the
        // returned StoredPipe, and putPipe gives it back under the new id.
        panelState = m_panelStates->getState(id);
        m_panelStates->removeState(id);
    }

    StoredPipe pipe;
    if (cell.column == 0) {
        beginRemoveRows({}, cell.row, cell.row);
        pipe = m_table.removePipeAt(cell);
        endRemoveRows();
    } else {
        emit layoutAboutToBeChanged();
        pipe = m_table.removePipeAt(cell);
        // With column 2 removed, an index on column 3 moves to column 2, and an index on column 2
        // itself becomes invalid.
        shiftPersistentColumns(cell.row, cell.column + 1, -1, cell.column);
        emit layoutChanged();
    }
    pipe.panelState = panelState;
    if (m_table.getAnnotations() != comments)
        sendCommentsToDevice();
    emit pipeRemoved(index(cell));
    // If another pipe has moved into the cell, it is selected, so the selection stays in place.
    if (m_table.getPipeIdAt(cell) != 0)
        selectCell(cell);
    return pipe;
}

// The target is counted with the pipe already taken out. In a row A B C D, moving column 1 to
// column 3 gives A C D B.
void PipelineModel::movePipeCell(Cell from, Cell to)
{
    emit layoutAboutToBeChanged();
    const StoredPipe pipe = m_table.removePipeAt(from);
    m_table.insertPipeAt(to, pipe);
    movePersistentIndex(from, to);
    emit layoutChanged();
    emit pipeChanged(index(to));
}

void PipelineModel::moveRow(int from, int to)
{
    // Qt wants the row in front of which the moved one lands, counted before the move, while `to`
    // is its final row. Moving row 2 to 5 passes 6, and moving 5 to 2 passes 2. Qt refuses
    // impossible moves, and then the table is left alone.
    if (from == to || !beginMoveRows({}, from, from, {}, to > from ? to + 1 : to))
        return;
    const bool keysChanged = m_table.moveRow(from, to);
    endMoveRows();
    // Sent after the move has ended, and only if the comments' keys have changed, since the device
    // finds comments by them.
    if (keysChanged)
        sendCommentsToDevice();
}

// A pipe comes or goes in one row only, which an item model cannot say with inserted or removed
// columns. So it is a change of layout, and the persistent indexes are moved by hand.
void PipelineModel::shiftPersistentColumns(int row, int from, int delta, int removedColumn)
{
    QModelIndexList before, after;
    const QModelIndexList persistent = persistentIndexList();
    for (const QModelIndex &old : persistent) {
        // Other rows and the columns left of the change keep their indexes. removedColumn is let
        // through because it lies just left of `from` when a pipe is removed.
        if (old.row() != row || (old.column() < from && old.column() != removedColumn))
            continue;
        before.append(old);
        after.append(old.column() == removedColumn ? QModelIndex()
                                                   : createIndex(row, old.column() + delta));
    }
    changePersistentIndexList(before, after);
}

// Persistent indexes follow a moved pipe, and the pipes that close its gap or make room for it.
void PipelineModel::movePersistentIndex(Cell from, Cell to)
{
    QModelIndexList before, after;
    const QModelIndexList persistent = persistentIndexList();
    for (const QModelIndex &old : persistent) {
        Cell cell{old.row(), old.column()};
        if (cell == from) {
            cell = to;
        } else {
            // The gap is closed before room is made, matching the removal and insertion in
            // movePipeCell. Moving column 3 to column 1 in the same row takes column 1 to 2 and
            // column 2 to 3. Column 4 first drops to 3 and then returns to 4.
            if (cell.row == from.row && cell.column > from.column)
                --cell.column;
            if (cell.row == to.row && cell.column >= to.column)
                ++cell.column;
        }
        before.append(old);
        after.append(createIndex(cell.row, cell.column));
    }
    changePersistentIndexList(before, after);
}

// Stored without telling the listener, which would send the device its own change back.
void PipelineModel::onPipeChanged(pipe_id_t id, const pipe_t &pipe)
{
    // An id that the store does not have is ignored.
    if (!m_store.isValidId(id))
        return;
    m_store.setPipe(id, pipe, false);
    const QModelIndex cell = getIndexOfPipe(id);
    // A pipe that has no cell in the grid is still stored, but there is no view to tell.
    if (cell.isValid())
        emit dataChanged(cell, cell);
}

void PipelineModel::onPipelineChanged(port_t port, pipe_id_t id)
{
    // The false keeps the listener from hearing of it, as in onPipeChanged. No model signal is
    // sent from here either.
    m_store.setPortHead(port, id, false);
}
