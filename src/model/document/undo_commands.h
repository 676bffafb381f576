#pragma once

#include "model/document/pipeline_model.h"

#include <QUndoCommand>

// The commands that edits are made of. They remember, and let the document do the work. They name
// pipes by their cells, not by their ids: a pipe that undo brings back can get another id.

// Opens an edit: one more version, one update of the pipe store. Being undone last, it also puts
// back which pipes were broken, and in which order they get events.
class BeginStepCommand : public QUndoCommand
{
public:
    BeginStepCommand(PipelineModel &document, Cell cell, bool selects)
        : m_document(document), m_before(document.getVersion()), m_after(document.nextVersion()),
          m_cell(cell), m_selects(selects), m_broken(document.brokenCells()),
          m_lists(document.portLists())
    {}

    void redo() override
    {
        m_document.setVersion(m_after);
        m_document.beginUpdate();
    }
    void undo() override
    {
        m_document.restoreBrokenCells(m_broken);
        m_document.restorePortOrder(m_lists);
        m_document.endUpdate(m_cell);
        m_document.setVersion(m_before);
        if (m_selects)
            m_document.selectCell(m_cell);
    }

private:
    PipelineModel &m_document;
    const std::size_t m_before, m_after; // versions
    const Cell m_cell;
    const bool m_selects;
    const std::vector<Cell> m_broken;
    const PipelineModel::PortLists m_lists;
};

// Closes the edit that a BeginStepCommand opened. Undo runs backwards, so there the two swap roles.
class EndStepCommand : public QUndoCommand
{
public:
    EndStepCommand(PipelineModel &document, Cell cell, bool selects)
        : m_document(document), m_version(document.getVersion()), m_cell(cell), m_selects(selects)
    {}

    void redo() override
    {
        m_document.endUpdate(m_cell);
        m_document.setVersion(m_version);
        if (m_selects)
            m_document.selectCell(m_cell);
    }
    void undo() override
    {
        m_document.setVersion(m_version);
        m_document.beginUpdate();
    }

private:
    PipelineModel &m_document;
    const std::size_t m_version;
    const Cell m_cell;
    const bool m_selects;
};

// Sets parameters of a pipe. Setting one can reset others ("Sync" resets the times of a Delay), and
// undo brings those back too. Undo does not simply store the old record: a mapped controller may
// have changed other parameters on the device since, and those must stay.
class SetPipeParameterCommand : public QUndoCommand
{
public:
    // `before` is the record that the edit started from: previews may have changed the stored one.
    SetPipeParameterCommand(PipelineModel &document, Cell cell,
                            std::vector<ParamUpdate::Change> changes, const pipe_t &before)
        : m_document(document), m_cell(cell), m_changes(std::move(changes)), m_before(before)
    {}

    void redo() override;
    void undo() override;

private:
    PipelineModel &m_document;
    const Cell m_cell;
    const std::vector<ParamUpdate::Change> m_changes;
    pipe_t m_before;
    std::optional<pipe_t> m_after;
};

// The changes that undo an edit from `before` to `after` on the `present` record. Parameters that
// the edit did not change keep their present values. `edited` are the parameters that the edit
// named.
std::vector<ParamUpdate::Change> changesBack(const pipe_t &before, const pipe_t &after,
                                             const pipe_t &present,
                                             const std::vector<ParamUpdate::Change> &edited);

// Gives a pipe another record, as the parameter browser does. Parameters that are the same in both
// records keep what mapped controllers have made of them since.
class SelectParameterCommand : public QUndoCommand
{
public:
    SelectParameterCommand(PipelineModel &document, Cell cell, const pipe_t &before,
                           const pipe_t &after)
        : m_document(document), m_cell(cell), m_before(before), m_after(after)
    {}

    void redo() override { giveRecord(m_after); }
    void undo() override { giveRecord(m_before); }

private:
    void giveRecord(pipe_t record);

    PipelineModel &m_document;
    const Cell m_cell;
    const pipe_t m_before, m_after;
};

class AddNewPipeCommand : public QUndoCommand
{
public:
    AddNewPipeCommand(PipelineModel &document, Cell cell, StoredPipe pipe)
        : m_document(document), m_cell(cell), m_pipe(std::move(pipe))
    {}

    void redo() override { m_document.putPipe(m_cell, m_pipe); }
    void undo() override { m_pipe = m_document.takePipe(m_cell); }

private:
    PipelineModel &m_document;
    const Cell m_cell;
    StoredPipe m_pipe;
};

class RemovePipeCommand : public QUndoCommand
{
public:
    RemovePipeCommand(PipelineModel &document, Cell cell) : m_document(document), m_cell(cell) {}

    void redo() override { m_pipe = m_document.takePipe(m_cell); }
    void undo() override { m_document.putPipe(m_cell, m_pipe); }

private:
    PipelineModel &m_document;
    const Cell m_cell;
    StoredPipe m_pipe;
};

// Moves a pipe to another place inside pipelines.
class MovePipeCommand : public QUndoCommand
{
public:
    MovePipeCommand(PipelineModel &document, Cell from, Cell to)
        : m_document(document), m_from(from), m_to(to)
    {}

    void redo() override { m_document.movePipeCell(m_from, m_to); }
    void undo() override { m_document.movePipeCell(m_to, m_from); }

private:
    PipelineModel &m_document;
    const Cell m_from, m_to;
};

// Moves a whole pipeline or a comment.
class MoveRowCommand : public QUndoCommand
{
public:
    MoveRowCommand(PipelineModel &document, int from, int to)
        : m_document(document), m_from(from), m_to(to)
    {}

    void redo() override { m_document.moveRow(m_from, m_to); }
    void undo() override { m_document.moveRow(m_to, m_from); }

private:
    PipelineModel &m_document;
    const int m_from, m_to;
};

class MapCommand : public QUndoCommand
{
public:
    // A control obeys its mappings to a pipe in their order. `next` follows this one; none: the
    // new one is the last.
    MapCommand(PipelineModel &document, Cell cell, int slot, const ParamMapping &mapping,
               const std::optional<ParamMapping> &next = {})
        : m_document(document), m_cell(cell), m_slot(slot), m_mapping(mapping), m_next(next)
    {}

    void redo() override { m_document.insertMapping(m_cell, m_slot, m_mapping, m_next); }
    void undo() override { m_next = m_document.removeMapping(m_cell, m_slot, m_mapping); }
    const std::optional<ParamMapping> &next() const { return m_next; }

private:
    PipelineModel &m_document;
    const Cell m_cell;
    const int m_slot;
    const ParamMapping m_mapping;
    std::optional<ParamMapping> m_next;
};

class UnmapCommand : public MapCommand
{
public:
    using MapCommand::MapCommand;

    void redo() override { MapCommand::undo(); }
    void undo() override { MapCommand::redo(); }
};

// Adds, removes or changes a comment. Keys may have been dealt out anew, so both maps are kept.
class ChangeCommentCommand : public QUndoCommand
{
public:
    using RowChange = PipelineModel::RowChange;

    ChangeCommentCommand(PipelineModel &document, const Annotations &after, int row,
                         RowChange change)
        : m_document(document), m_before(document.getAnnotations()), m_after(after), m_row(row),
          m_change(change)
    {}

    void redo() override { m_document.replaceComments(m_after, m_row, m_change); }
    void undo() override { m_document.replaceComments(m_before, m_row, opposite()); }

private:
    RowChange opposite() const
    {
        if (m_change == RowChange::TextOnly)
            return m_change;
        return m_change == RowChange::Inserted ? RowChange::Removed : RowChange::Inserted;
    }

    PipelineModel &m_document;
    const Annotations m_before, m_after;
    const int m_row;
    const RowChange m_change;
};

class SetDescriptionCommand : public QUndoCommand
{
public:
    SetDescriptionCommand(PipelineModel &document, const QString &text)
        : m_document(document), m_before(document.getDescription()), m_after(text)
    {}

    void redo() override { m_document.replaceDescription(m_after); }
    void undo() override { m_document.replaceDescription(m_before); }

private:
    PipelineModel &m_document;
    const QString m_before, m_after;
};

class SetPortNamesCommand : public QUndoCommand
{
public:
    SetPortNamesCommand(PipelineModel &document, PortNameSet set, const PortNames &names)
        : m_document(document), m_set(set), m_before(document.getPortNames(set)), m_after(names)
    {}

    void redo() override { m_document.applyPortNames(m_set, m_after); }
    void undo() override { m_document.applyPortNames(m_set, m_before); }

private:
    PipelineModel &m_document;
    const PortNameSet m_set;
    const PortNames m_before, m_after;
};

// Swaps the whole preset for another, in which a pipe that stays has the same number.
class ReplacePresetCommand : public QUndoCommand
{
public:
    ReplacePresetCommand(PipelineModel &document, const PresetContent &before,
                         const PresetContent &after)
        : m_document(document), m_before(before), m_after(after)
    {}

    void redo() override { replace(m_before, m_after); }
    void undo() override { replace(m_after, m_before); }

private:
    void replace(const PresetContent &present, const PresetContent &wanted);

    PipelineModel &m_document;
    const PresetContent m_before, m_after;
};
