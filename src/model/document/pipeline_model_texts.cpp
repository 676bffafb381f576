/*
 * Edits the texts of a preset document: its comment rows, its port names and its description. The
 * undoable edits check their input first and then push a command between beginUndoStep and
 * endUndoStep, so a refused or idle edit leaves no step. The methods that take no such step change
 * the state directly and tell the views. Comments go to the device only while the model is synced.
 */
#include "model/document/pipeline_model.h"

#include "model/document/undo_commands.h"

namespace {

// Asks getCommentByteLimit for the limit of a comment that has no row yet, where setComment passes
// the row that it edits.
constexpr int noRow = -1;

} // namespace

bool PipelineModel::addComment(const QModelIndex &index, const QString &text, bool after)
{
    // The limit counts UTF-8 bytes, not characters: "é" takes two of them.
    if (text.isEmpty() || text.toUtf8().size() > m_table.getCommentByteLimit(noRow))
        return false;
    // Without a valid index the comment goes to the end. `after` counts only on a comment row:
    // with it, a comment at row 3 gets the new one at row 4, while any other row 3 gets it at row
    // 3.
    int row = index.isValid() ? index.row() : m_table.getRowCount();
    if (after && m_table.getRowType(row) == MidiPipelineTableModel::CommentRow)
        ++row;
    beginUndoStep();
    m_undoStack.push(
        new ChangeCommentCommand(*this, m_table.withComment(row, text), row, RowChange::Inserted));
    endUndoStep();
    return true;
}

void PipelineModel::removeComment(const QModelIndex &index)
{
    const int row = index.row();
    if (m_table.getRowType(row) != MidiPipelineTableModel::CommentRow)
        return;
    beginUndoStep();
    m_undoStack.push(
        new ChangeCommentCommand(*this, m_table.withoutComment(row), row, RowChange::Removed));
    endUndoStep();
}

bool PipelineModel::setComment(const QModelIndex &index, const QString &text)
{
    const int row = index.row();
    // An unchanged text is refused here, so that it makes no undo step.
    if (m_table.getRowType(row) != MidiPipelineTableModel::CommentRow ||
        text == m_table.getComment(row) || text.toUtf8().size() > m_table.getCommentByteLimit(row))
        return false;
    // Clearing the text deletes the row. This comes before beginUndoStep because removeComment
    // opens a step of its own.
    if (text.isEmpty()) {
        removeComment(index);
        return true;
    }
    beginUndoStep();
    m_undoStack.push(new ChangeCommentCommand(*this, m_table.withCommentText(row, text), row,
                                              RowChange::TextOnly));
    endUndoStep();
    return true;
}

void PipelineModel::deleteAllAnnotations()
{
    if (!isEditAllowed(RemoveEdit) || m_table.getAnnotations().isEmpty())
        return;
    beginUndoStep();
    // From the last row up, as each removal shifts the rows below it. removeComment passes over
    // rows of other types, and its steps lie inside the one opened here.
    for (int row = m_table.getRowCount() - 1; row >= 0; --row)
        removeComment(index(row, 0));
    endUndoStep();
}

Result<> PipelineModel::canAddComments() const
{
    // What the device can do matters only while it is synced; a document on its own is limited by
    // its space alone.
    if (m_sync->isSynced() && !m_sync->hasCapability(ISync::Comments))
        return failed("The current device does not support annotations.");
    if (m_table.getCommentByteLimit(noRow) <= 0)
        return failed(commentsExceedCapacity);
    return {};
}

void PipelineModel::replaceComments(const Annotations &comments, int row, RowChange change)
{
    // Qt wants the rows to change between the begin and end calls, so the table is set inside
    // them. A new text keeps the row count, and dataChanged is enough.
    switch (change) {
    case RowChange::Inserted:
        beginInsertRows({}, row, row);
        m_table.setAnnotations(comments);
        endInsertRows();
        break;
    case RowChange::Removed:
        beginRemoveRows({}, row, row);
        m_table.setAnnotations(comments);
        endRemoveRows();
        break;
    case RowChange::TextOnly:
        m_table.setAnnotations(comments);
        emit dataChanged(index(row, 0), index(row, m_table.getColumnSpan()));
        break;
    }
    sendCommentsToDevice();
}

void PipelineModel::setAnnotations(const Annotations &comments)
{
    emit layoutAboutToBeChanged();
    m_table.setAnnotations(comments);
    emit layoutChanged();
    sendCommentsToDevice();
}

// A device that is out of step plays another preset, and must keep the comments of that one.
void PipelineModel::sendCommentsToDevice()
{
    if (isSynced())
        m_sync->setAnnotations(m_table.getAnnotations());
}

// Only the direct way reports a failed save. The undoable one returns true as soon as the command
// is pushed.
bool PipelineModel::setPortNames(PortNameSet set, const PortNames &names, bool undoable)
{
    if (!undoable)
        return applyPortNames(set, names);
    beginUndoStep();
    m_undoStack.push(new SetPortNamesCommand(*this, set, names));
    endUndoStep();
    return true;
}

// The device can hold other names than the document did, so the new names are compared with both.
bool PipelineModel::applyPortNames(PortNameSet set, const PortNames &names)
{
    const PortNames before = m_portNames[set];
    PortNames onDevice;
    for (int i = 0; i < namedPortCount; ++i)
        onDevice[i] = set == PresetNames ? m_sync->portName(directionOf(i), portOf(i))
                                         : m_sync->devicePortName(directionOf(i), portOf(i));
    if (names == before && names == onDevice)
        return true;
    const bool wasSynced = isSynced(); // A failed request ends the link.
    // The request comes before the document changes, so a refusal leaves the old names in place. A
    // failure counts only if there was a link before; without one the document takes the names
    // alone.
    if (set == DeviceNames && names != onDevice && !m_sync->saveDevicePortNames(names) && wasSynced)
        return false;

    m_portNames[set] = names;
    // Preset names are sent port by port, and only where they differ from the document or the
    // device. The cells of every named port are refreshed.
    for (int i = 0; i < namedPortCount; ++i) {
        if (set == PresetNames && isSynced() && (names[i] != before[i] || names[i] != onDevice[i]))
            m_sync->setPortName(directionOf(i), portOf(i), names[i]);
        refreshPortCells(directionOf(i), portOf(i));
    }
    return true;
}

void PipelineModel::refreshPortCells(PortDir direction, int port)
{
    const int kind = direction == PortDir::Input ? kind::input : kind::output;
    for (int row = 0; row < m_table.getRowCount(); ++row) {
        const std::optional<int> column = m_table.findPipeOfType(row, kind);
        if (!column)
            continue;
        const QModelIndex cell = index(row, *column);
        if (pipe_get_port(getPipeById(getPipeIdAt(cell))) == port)
            emit dataChanged(cell, cell, {PortPipeRole, Qt::DecorationRole});
    }
}

void PipelineModel::setDescription(const QString &text, bool undoable)
{
    if (text == m_description)
        return;
    if (!undoable) {
        replaceDescription(text);
        return;
    }
    beginUndoStep();
    m_undoStack.push(new SetDescriptionCommand(*this, text));
    endUndoStep();
}

void PipelineModel::replaceDescription(const QString &text)
{
    // Compared here too, so that descriptionChanged means a real change whichever way the text
    // comes in.
    if (text == m_description)
        return;
    m_description = text;
    emit descriptionChanged();
}
