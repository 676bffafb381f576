/*
 * Applies edits to single pipes and whole pipelines, turning a pipe id or model index into a Cell
 * and working out there what the edit may do. Edits that can be undone check the policy first and
 * then push their commands between beginUndoStep and endUndoStep, so a refused edit leaves no
 * empty step. New and duplicated pipes meet in placePipe, which settles place, form, port and
 * mappings before one command adds the pipe. modifyPipeLive and revertPreview stay outside undo:
 * they write to the table and store directly, and the caller has to hold the former pipe_t.
 */
#include "model/document/pipeline_model.h"

#include "engine/kind_params.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_kind.h"
#include "model/document/midi_control_block.h"
#include "model/document/undo_commands.h"
#include "model/pipes/catalog_binding.h"
#include "model/pipes/pipe_descriptor.h"

#include <algorithm>

namespace {

constexpr char editsForbidden[] = "Changing parameters is not allowed by policy.",
               pipeIsGone[] = "The target pipe is no longer available.";

// Gives a Clock, LFO or CC pipe the form for its place. Mappings stay exactly where the new form
// has their parameter, whether that applies at the moment or not.
void giveForm(StoredPipe &pipe, bool startsPipeline)
{
    // A pipe that already has the right form leaves here with its mappings untouched.
    if (pipe_is_generator(pipe.record) == startsPipeline)
        return;
    // The form has to change before the ids are asked for: the filter below needs the parameters
    // of the new form, and with those of the old one it would keep mappings that have nothing left
    // to control.
    pipe_set_modifier_form(pipe.record, !startsPipeline);
    const QSet<int> mappable = mappableParamIds(pipe.record);
    std::erase_if(pipe.mappings, [&mappable](const MidiMappings::param_info_t &info) {
        return !mappable.contains(info.mapping.parameter);
    });
}

// Fails when the edit would leave the preset or the pipe broken. Tried on a copy.
Result<> checkEdit(const MidiPipes &pipes, pipe_id_t id,
                   const std::vector<ParamUpdate::Change> &changes)
{
    // The changes are applied in their given order, and the live store stays as it is even when
    // the check fails.
    MidiPipes copy(pipes);
    PipeGraph graph(copy);
    for (const auto &[param, value] : changes)
        graph.setParam(id, param, value);
    if (const MidiPipeline::Status status = MidiPipeline::check(copy); status != MidiPipeline::Ok)
        return failed(QString("Requested parameter update would create a broken pipe state (%1).")
                          .arg(pipeline_status_text(status)));
    // A preset that passes as a whole can still hold this pipe in a broken state, so the pipe is
    // asked separately.
    if (copy.pipe(id).isBroken())
        return failed("Requested parameter update would create a broken pipe state.");
    return {};
}

} // namespace

// `before` is the pipe as the caller wants undo to find it, which can differ from the pipe in the
// store when modifyPipeLive has already shown the new values. Each failure returns before the undo
// step begins, so the caller can report it and carry on with an unchanged undo stack.
Result<> PipelineModel::modifyPipe(pipe_id_t id, const pipe_t &before,
                                   const std::vector<ParamUpdate::Change> &changes, EditCheck check)
{
    if (!isEditAllowed(ParameterEdit))
        return failed(editsForbidden);
    const Cell cell = m_table.findPipe(id);
    if (!cell.isValid())
        return failed(pipeIsGone);
    // Read before the control block is made; the store is read again after it, and the two
    // readings together tell what changed in between.
    const pipe_t seen = m_store.pipe(id);
    const MidiControlBlock block(*m_sync);
    if (block.presetChanged())
        return failed("Zentrix preset changed while applying the update.");
    // Runs after the block exists, so the check starts from the values that the store holds by
    // then.
    if (check == EditCheck::MustStaySound) {
        if (const Result<> sound = checkEdit(m_store, id, changes); !sound)
            return sound;
    }
    // What a control has turned a moment ago is no part of the edit.
    pipe_t start = before;
    for (const auto &[param, value] : changesBack(m_store.pipe(id), seen, before, {}))
        pipe_set_param(start, param, value);
    beginUndoStep(index(cell));
    // Undo gets `start` rather than the pipe now in the store, which may be showing a preview.
    m_undoStack.push(new SetPipeParameterCommand(*this, cell, changes, start));
    endUndoStep(index(cell));
    return {};
}

Result<> PipelineModel::setPipeParameter(pipe_id_t id, const pipe_t &before, ParamIndex param,
                                         std::uint32_t value, EditCheck check)
{
    return modifyPipe(id, before, ParamUpdate(param, value).changes, check);
}

// Writes new values without an undo command and without checkEdit. Nothing here remembers the old
// values, so a preview has to end in modifyPipe or revertPreview with the pipe_t taken before it
// began.
Result<> PipelineModel::modifyPipeLive(pipe_id_t id,
                                       const std::vector<ParamUpdate::Change> &changes)
{
    if (!isEditAllowed(ParameterEdit))
        return failed(editsForbidden);
    const QModelIndex cell = getIndexOfPipe(id);
    if (!cell.isValid())
        return failed(pipeIsGone);
    // The update opened here is closed on the store two lines below; a return in between would
    // leave it open.
    beginUpdate();
    m_table.setParams(id, changes);
    m_store.endUpdate();
    emit dataChanged(cell, cell);
    return {};
}

// Takes back what modifyPipeLive has shown, without an undo step. The result is worked out on a
// copy and then carried over: first the port heads, then the slots that differ.
void PipelineModel::revertPreview(pipe_id_t id, const pipe_t &before)
{
    if (getPipeById(id).kind() != before.kind()) // the pipe was removed meanwhile
        return;
    // An input goes back into the list of its port, which changes the links of other inputs too.
    // The graph works that out on a copy of the store, because a copy has no listener to tell the
    // device.
    MidiPipes reverted(m_store);
    PipeGraph(reverted).updateRouting(id, before);
    for (int list = 0; list < MidiPipes::listCount; ++list)
        m_store.setPortHead(list, reverted.getPortHead(list), false);
    // Id 0 means no pipe, so the slots start at 1. The comparison keeps pipes that the revert
    // doesn't touch from being reported as changed.
    for (int other = 1; other < pipeCapacity(); ++other) {
        const auto slot = static_cast<pipe_id_t>(other);
        if (reverted.pipe(slot) != m_store.pipe(slot))
            onPipeChanged(slot, reverted.pipe(slot));
    }
    // The rows are rebuilt last, when heads and slots agree again.
    m_table.rebuildRows();
}

void PipelineModel::toggleBypass(const QModelIndex &index)
{
    // A cell without a pipe gives id 0 and is ignored. The policy is checked further down, in
    // modifyPipe.
    const pipe_id_t id = getPipeIdAt(index);
    if (id != 0)
        setPipeParameter(id, getPipeById(id), bypassParam, !pipe_is_bypassed(getPipeById(id)));
}

// Moves pipes of the same kind as the one at the index from one port to another. With oldPort 2
// and newPort 5 on an output, outputs on port 2 go to 5, while outputs on port 3 and inputs on
// port 2 stay.
void PipelineModel::changePortOfAll(int oldPort, int newPort, const QModelIndex &index)
{
    const pipe_t pipe = m_table.getPipeAt({index.row(), index.column()});
    if (!isEditAllowed(ParameterEdit) || !pipe_has_port(pipe) || newPort == oldPort)
        return;
    // This step encloses the ones that setPipeParameter opens for the single pipes.
    beginUndoStep(index);
    for (int row = 0; row < m_table.getRowCount(); ++row) {
        const std::optional<int> column = m_table.findPipeOfType(row, pipe.kind());
        const pipe_id_t id = column ? m_table.getPipeIdAt({row, *column}) : 0;
        if (id != 0 && pipe_get_port(m_store.pipe(id)) == oldPort)
            setPipeParameter(id, m_store.pipe(id), io_param::port, newPort);
    }
    endUndoStep(index);
}

// Clocks, LFOs and CC pipes join a pipeline only behind its first pipe, and start one anywhere
// else.
bool PipelineModel::startsPipeline(const pipe_t &pipe, Cell cell) const
{
    if (pipe.kind() == kind::input)
        return true;
    // Column 0 of an existing pipeline is not inside it: an LFO dropped on {2, 0} starts a new
    // pipeline there, while on {2, 1} of a pipeline row it joins as a modifier.
    const bool isInsideRow =
        cell.column > 0 && m_table.getRowType(cell.row) == MidiPipelineTableModel::PipelineRow;
    return pipe_has_modifier_mode(pipe) && !isInsideRow;
}

// Where a pipe will stand that joins the pipeline at the target; invalid when it may not. An output
// ends its pipeline, and nothing stands behind it. The gap that the pipe leaves closes.
Cell PipelineModel::placeInPipeline(const pipe_t &pipe, Cell target, Cell leaving) const
{
    // Within its own row the pipe must not count itself. In a row of four, a pipe going from
    // column 1 to 3 leaves three columns, and its target slides to 2 because everything behind the
    // gap moves up by one.
    const bool leavesRow = leaving.row == target.row;
    const int columns = m_table.getColumnCount(target.row) - (leavesRow ? 1 : 0);
    if (leavesRow && leaving.column < target.column)
        --target.column;
    // A target beyond the end means the end of the row. Column 0 is refused next, since it belongs
    // to the pipe that starts the pipeline.
    target.column = std::min(target.column, columns);
    if (m_table.getRowType(target.row) != MidiPipelineTableModel::PipelineRow || target.column < 1)
        return {};

    const std::optional<int> output = m_table.findPipeOfType(target.row, kind::output);
    // An output that is itself being moved doesn't block its own new place.
    const bool hasOutput = output && Cell{target.row, *output} != leaving;
    // In a row of input, filter and output, another filter may go to column 1 or 2 but not to 3,
    // behind the output; a second output is refused everywhere.
    const bool mayStand = pipe.kind() == kind::output ? !hasOutput && target.column == columns
                                                      : !hasOutput || target.column < columns;
    return mayStand ? target : Cell{};
}

QModelIndex PipelineModel::addNewPipe(StoredPipe pipe, const QModelIndex &target,
                                      bool chooseFreePort)
{
    // Mappings that find no room are dropped without being reported on this path.
    EditLosses untold;
    return placePipe(std::move(pipe), target, chooseFreePort, untold);
}

// Returns the place of the new pipe, or an invalid index when the policy or the place forbids it.
// `losses` is added to and never reset, so one object can collect the losses of many calls.
QModelIndex PipelineModel::placePipe(StoredPipe pipe, const QModelIndex &target,
                                     bool chooseFreePort, EditLosses &losses)
{
    if (!isEditAllowed(AddEdit))
        return {};
    // Without a target the pipe goes below the last row.
    Cell cell =
        target.isValid() ? Cell{target.row(), target.column()} : Cell{m_table.getRowCount(), 0};
    const bool isFirst = startsPipeline(pipe.record, cell);
    cell = isFirst ? Cell{cell.row, 0} : placeInPipeline(pipe.record, cell);
    if (!cell.isValid())
        return {};
    // Done before the mappings are counted, so those that the new form has no parameter for aren't
    // reported as losses.
    giveForm(pipe, isFirst);

    // When no loop-free port is found, the output keeps the one it has.
    if (chooseFreePort && pipe.record.kind() == kind::output) {
        const port_t port = pipe_get_port(pipe.record);
        if (const std::optional<port_t> freePort = m_table.findLoopFreePort(port, cell.row))
            pipe_set_param(pipe.record, io_param::port, *freePort);
    }
    // With 5 mappings and room for 3, the first 3 stay and 2 are added to the losses; with no room
    // all 5 are lost. The clamp also keeps a large free count from growing the list.
    const int mappings = static_cast<int>(pipe.mappings.size());
    const int kept = std::clamp(m_store.freeCount(), 0, mappings);
    pipe.mappings.resize(kept);
    losses.mappings += mappings - kept;

    beginUndoStep();
    m_undoStack.push(new AddNewPipeCommand(*this, cell, std::move(pipe)));
    endUndoStep(index(cell));
    return index(cell);
}

void PipelineModel::removePipe(const QModelIndex &target)
{
    if (!isEditAllowed(RemoveEdit) || getPipeIdAt(target) == 0)
        return;
    // A persistent index forgets its place as soon as the pipe is gone.
    const int row = target.row(), first = target.column();
    // The first pipe takes its whole pipeline along: in a row of four, column 0 removes 3, 2, 1,
    // 0, and column 2 removes just itself.
    const int last = first > 0 ? first : m_table.getColumnCount(row) - 1;
    beginUndoStep(target);
    // Going backwards keeps the remaining column numbers right, and undo then restores the first
    // pipe before those that stand behind it.
    for (int column = last; column >= first; --column)
        m_undoStack.push(new RemovePipeCommand(*this, {row, column}));
    endUndoStep();
}

// There are three ways to move. A comment or a first pipe takes its whole row, a pipe that would
// start a pipeline at the target goes to moveToNewPipeline, and the rest go to a place that
// placeInPipeline accepts.
void PipelineModel::movePipe(const QModelIndex &from, const QModelIndex &to)
{
    const Cell source{from.row(), from.column()};
    const int lastRow = m_table.getRowCount() - 1;
    if (!isEditAllowed(MoveEdit) || source.row < 0 || source.row > lastRow)
        return;
    // Without a target the move goes to the last row, in the same column.
    Cell target = to.isValid() ? Cell{to.row(), to.column()} : Cell{lastRow, source.column};

    const bool isWholeRow =
        source.column == 0 || m_table.getRowType(source.row) == MidiPipelineTableModel::CommentRow;
    if (isWholeRow) {
        target.row = std::min(target.row, lastRow);
        if (target.row == source.row)
            return;
        beginUndoStep(from);
        m_undoStack.push(new MoveRowCommand(*this, source.row, target.row));
        endUndoStep(index(target));
        return;
    }
    const pipe_t pipe = m_table.getPipeAt(source);
    if (pipe.kind() == 0)
        return;
    if (startsPipeline(pipe, target)) {
        moveToNewPipeline(source, target.row);
        return;
    }
    // Passing the source lets the gap it leaves be taken into account. A target that comes out
    // equal to the source pushes no command.
    target = placeInPipeline(pipe, target, source);
    if (!target.isValid() || target == source)
        return;
    beginUndoStep(from);
    m_undoStack.push(new MovePipeCommand(*this, source, target));
    endUndoStep(index(target));
}

// movePipe sends only pipes from behind the first column here, so the old row survives the removal
// and `row` still names the same place.
void PipelineModel::moveToNewPipeline(Cell from, int row)
{
    beginUndoStep(index(from));
    // Record and mappings are taken before the removal, which makes room in the preset for the
    // pipe to be added again.
    StoredPipe pipe = m_table.storedPipe(from);
    giveForm(pipe, true);
    m_undoStack.push(new RemovePipeCommand(*this, from));
    m_undoStack.push(new AddNewPipeCommand(*this, {row, 0}, std::move(pipe)));
    endUndoStep(index(row, 0));
}

// Needs a pipe in column 0. The copy grows in the row below, so `row` keeps naming the original:
// column 0 opens the new pipeline and the later columns join it. Each output may get another port
// to avoid a loop.
EditLosses PipelineModel::duplicatePipeline(int row, bool withMappings)
{
    if (!isEditAllowed(AddEdit) || m_table.getPipeIdAt({row, 0}) == 0)
        return {};
    EditLosses losses;
    beginUndoStep();
    for (int column = 0; column < m_table.getColumnCount(row); ++column) {
        StoredPipe copy = m_table.storedPipe({row, column});
        if (!withMappings)
            copy.mappings.clear();
        placePipe(std::move(copy), index(row + 1, column), true, losses);
    }
    emit pipeChanged(index(row + 1, 0));
    endUndoStep();
    return losses;
}

// Replaces the pipe by what the chosen catalog binding makes of it. `expected` is the pipe that
// the choice was based on; if the store holds a different one by now, the edit is refused instead
// of overwriting newer values. A binding that changes nothing succeeds without an undo step.
Result<> PipelineModel::selectParameter(pipe_id_t id, const QJsonObject &binding,
                                        const std::optional<pipe_t> &expected)
{
    if (!isEditAllowed(ParameterEdit))
        return failed(editsForbidden);
    const MidiControlBlock block(*m_sync);
    if (block.presetChanged())
        return failed("Zentrix preset changed while choosing the parameter.");
    const Cell cell = m_table.findPipe(id);
    if (!cell.isValid())
        return failed(pipeIsGone);
    const pipe_t before = m_store.pipe(id);
    if (expected && *expected != before)
        return failed("The pipe changed while choosing the parameter. Please reopen the picker.");
    const std::optional<pipe_t> after = pipeFromCatalogBinding(binding, before);
    if (!after)
        return failed("The selected parameter has an unsupported configuration.");
    if (*after == before)
        return {};

    // Mappings to parameters that the new pipe lacks are removed before the pipe changes. Undo
    // runs the other way round, so the old pipe is back before its mappings return.
    const QSet<int> mappable = availableParamIds(*after);
    beginUndoStep(index(cell));
    for (const MidiMappings::param_info_t &mapping : m_store.mappingsOfPipe(id)) {
        if (!mappable.contains(mapping.mapping.parameter))
            m_undoStack.push(new UnmapCommand(*this, cell, mapping.slot, mapping.mapping));
    }
    m_undoStack.push(new SelectParameterCommand(*this, cell, before, *after));
    endUndoStep(index(cell));
    return {};
}

void PipelineModel::removeItems(const QModelIndexList &indexes)
{
    if (!isEditAllowed(RemoveEdit) || indexes.isEmpty())
        return;
    // Each removal can shift rows and columns, so plain indexes would soon point at the wrong
    // items. A pipe that has already gone along with its pipeline is skipped by removePipe.
    const QList<QPersistentModelIndex> items(indexes.begin(), indexes.end());
    beginUndoStep(indexes.last()); // undo selects what comes back last
    for (const QPersistentModelIndex &item : items) {
        if (m_table.getRowType(item.row()) == MidiPipelineTableModel::CommentRow)
            removeComment(item);
        else
            removePipe(item);
    }
    endUndoStep();
}
