/*
 * Adds, replaces and removes the mappings between controls and pipe parameters. The editing
 * methods check the policy and push MapCommand or UnmapCommand, while insertMapping and
 * removeMapping do the actual writing to the store. These two find the pipe by its cell and a
 * mapping by slot and content, so they don't depend on an id staying the same across undo and
 * redo. Position in a slot matters too, and is passed on as the mapping that follows.
 */
#include "model/document/pipeline_model.h"

#include "model/document/undo_commands.h"

#include <algorithm>

namespace {

// The same control does the same, to whatever pipe.
bool hasSameEffect(const ParamMapping &a, const ParamMapping &b)
{
    // The pipe is left out on purpose, so a mapping can be compared before its pipe has been
    // filled in.
    return a.portAndChannel == b.portAndChannel && a.low == b.low && a.high == b.high &&
           a.flags == b.flags && a.parameter == b.parameter;
}

const MidiMappings::param_info_t *
findMapping(const std::vector<MidiMappings::param_info_t> &mappings, int slot,
            const ParamMapping &wanted)
{
    const auto found = std::ranges::find_if(mappings, [&](const MidiMappings::param_info_t &m) {
        return m.slot == slot && hasSameEffect(m.mapping, wanted);
    });
    return found == mappings.end() ? nullptr : &*found;
}

} // namespace

// Returns the id of the new mapping, or 0 when nothing was added: the edit is forbidden, the pipe
// is gone, the store is full, or the pipe already has this mapping in the slot.
std::uint16_t PipelineModel::mapParameter(pipe_id_t pipe, int slot, ParamMapping mapping)
{
    const Cell cell = m_table.findPipe(pipe);
    if (!isEditAllowed(ParameterEdit) || !cell.isValid())
        return 0;
    if (m_store.isFull() || findMapping(m_store.mappingsOfPipe(pipe), slot, mapping))
        return 0;
    // Whatever pipe the caller had set is overwritten.
    mapping.pipe = pipe;
    beginUndoStep(index(cell));
    m_undoStack.push(new MapCommand(*this, cell, slot, mapping));
    endUndoStep(index(cell));
    emit latestMapping(slot, mapping);

    // Pushing the command carries it out, so the id is looked up in the store afterwards by slot
    // and content.
    const std::vector<MidiMappings::param_info_t> mappings = m_store.mappingsOfPipe(pipe);
    const MidiMappings::param_info_t *const added = findMapping(mappings, slot, mapping);
    return added ? added->id : 0;
}

void PipelineModel::unmapParameter(int slot, std::uint16_t id)
{
    // The store supplies the pipe and the values for the id; the slot is taken from the caller.
    ParamMapping mapping;
    if (!isEditAllowed(ParameterEdit) || !m_store.getEntry(id, mapping))
        return;
    const Cell cell = m_table.findPipe(mapping.pipe);
    if (!cell.isValid())
        return;
    beginUndoStep(index(cell));
    m_undoStack.push(new UnmapCommand(*this, cell, slot, mapping));
    endUndoStep(index(cell));
}

// Replaces a mapping by removing the old one and adding the new one in a single undo step. The
// result is Nothing when the old one is gone or both do the same, and AlreadyThere when the
// removal alone was enough.
PipelineModel::MappingChange PipelineModel::changeMapping(const MidiMappings::param_info_t &before,
                                                          const MidiMappings::param_info_t &after)
{
    ParamMapping present;
    if (!isEditAllowed(ParameterEdit) || !m_store.getEntry(before.id, present))
        return MappingChange::Nothing;
    const Cell cell = m_table.findPipe(present.pipe);
    if (!cell.isValid() ||
        (before.slot == after.slot && hasSameEffect(before.mapping, after.mapping)))
        return MappingChange::Nothing;

    // If A is changed into B and the pipe already has B in that slot, A is removed and no second B
    // is added.
    const bool isThere =
        findMapping(m_store.mappingsOfPipe(present.pipe), after.slot, after.mapping);
    beginUndoStep(index(cell));
    auto *const removal = new UnmapCommand(*this, cell, before.slot, present);
    m_undoStack.push(removal);
    // next() is read after the push, because it is the removal that finds the follower. The new
    // mapping takes the old position only within the same slot; a follower from another slot would
    // mean nothing there.
    if (!isThere)
        m_undoStack.push(
            new MapCommand(*this, cell, after.slot, after.mapping,
                           after.slot == before.slot ? removal->next() : std::nullopt));
    endUndoStep(index(cell));
    emit latestMapping(after.slot, after.mapping);
    return isThere ? MappingChange::AlreadyThere : MappingChange::Replaced;
}

void PipelineModel::clearAllMappings()
{
    // Only the mappings are asked, so a preset with pipes but no mappings gets no empty undo step.
    if (!isEditAllowed(ParameterEdit) || m_store.MidiMappings::isEmpty())
        return;
    beginUndoStep();
    for (int row = 0; row < m_table.getRowCount(); ++row) {
        for (int column = 0; column < m_table.getColumnCount(row); ++column) {
            const Cell cell{row, column};
            for (const auto &[mapping, id, slot] :
                 m_store.mappingsOfPipe(m_table.getPipeIdAt(cell)))
                m_undoStack.push(new UnmapCommand(*this, cell, slot, mapping));
        }
    }
    endUndoStep();
}

// `next` is the mapping that the new one goes in front of. Without it, or when it is no longer
// there, the store gets id 0 instead.
void PipelineModel::insertMapping(Cell cell, int slot, const ParamMapping &mapping,
                                  const std::optional<ParamMapping> &next)
{
    const pipe_id_t pipe = m_table.getPipeIdAt(cell);
    const std::vector<MidiMappings::param_info_t> mappings = m_store.mappingsOfPipe(pipe);
    const MidiMappings::param_info_t *const behind =
        next ? findMapping(mappings, slot, *next) : nullptr;
    m_store.insertMapping(pipe, slot, mapping, behind ? behind->id : 0);
    emit pipeChanged(index(cell));
}

// Returns the mapping that followed the removed one in its slot, which insertMapping needs to put
// it back in the same position. If nothing matches, nothing is removed and the result is empty.
std::optional<ParamMapping> PipelineModel::removeMapping(Cell cell, int slot,
                                                         const ParamMapping &mapping)
{
    const std::vector<MidiMappings::param_info_t> mappings =
        m_store.mappingsOfPipe(m_table.getPipeIdAt(cell));
    // The pointer leads into the local list, so it stays usable after the store has dropped the
    // mapping.
    const MidiMappings::param_info_t *const found = findMapping(mappings, slot, mapping);
    if (found)
        m_store.removeMapping(slot, found->id);
    emit pipeChanged(index(cell));
    // The last mapping comes first.
    const bool isLast = !found || found == mappings.data() || found[-1].slot != slot;
    // With C, B, A listed for a slot, removing B returns C, the entry just before it in the list.
    // Removing C returns nothing, as does a neighbour that belongs to another slot.
    return isLast ? std::nullopt : std::optional(found[-1].mapping);
}
