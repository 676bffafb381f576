/*
 * Works on presets as a whole: merges the pipelines of another document, replaces the content in
 * one undo step, or loads it without one. load and replacePreset both end in exchange, which swaps
 * store, port names and comments and then moves the persistent indexes to where their pipes and
 * comments now stand. To find them it rebuilds the former table from the content that is being
 * replaced. changePreset prepares both contents for a ReplacePresetCommand and first carries over
 * values turned in the meantime.
 */
#include "model/document/pipeline_model.h"

#include "model/document/midi_control_block.h"
#include "model/document/preset_exchange.h"
#include "model/document/undo_commands.h"

#include <ranges>

namespace {

void addPortNames(PipelineModel &document, const PipelineModel &source)
{
    for (const PortNameSet set : {PresetNames, DeviceNames}) {
        const PortNames present = document.getPortNames(set);
        // The present names go in first, and the document is set only if the merge has changed
        // something.
        const PortNames names = mergedNames(present, source.getPortNames(set));
        if (names != present)
            document.setPortNames(set, names, set == PresetNames);
    }
}

// Lists the mappings slot by slot in the order of each chain. Two stores with the same mappings in
// a different order therefore give different lists.
std::vector<MidiMappings::param_info_t> allMappings(const MidiMappings &store)
{
    std::vector<MidiMappings::param_info_t> mappings;
    for (std::uint8_t slot = 0; slot < MidiMappings::slotCount; ++slot) {
        // The entry is created first with its id and slot, and getEntry then fills in its mapping.
        for (const std::uint16_t id : store.chain(slot))
            store.getEntry(id, mappings.emplace_back(ParamMapping(), id, slot).mapping);
    }
    return mappings;
}

bool haveSameRecords(const HeapPipes &store, const HeapPipes &other)
{
    const auto isSameHead = [&](int list) {
        return store.getPortHead(list) == other.getPortHead(list);
    };
    // Equal pipes are not enough: the heads of the port lists and the order of the mappings have
    // to match as well.
    return std::ranges::equal(store.data(), other.data()) &&
           std::ranges::all_of(std::views::iota(0, MidiPipes::listCount), isSameHead) &&
           allMappings(store) == allMappings(other);
}

// The row that the comment has in another preset; -1 if it has gone. Comments can be equal: then as
// many of them stand above it as before.
int findComment(const MidiPipelineTableModel &table, const MidiPipelineTableModel &former, int row)
{
    // If "A" stood in rows 0 and 2 and row 2 is wanted, `above` is 1. With "A" now in rows 1 and
    // 4, row 1 uses up the count and row 4 is returned. The count goes down only on a matching
    // text.
    const QString text = former.getComment(row);
    int above = 0;
    for (int other = 0; other < row; ++other)
        above += former.getComment(other) == text;
    for (int other = 0; other < table.getRowCount(); ++other) {
        if (table.getComment(other) == text && above-- == 0)
            return other;
    }
    return -1;
}

} // namespace

// Fails before any change if the policy forbids it or the pipes don't fit. Comments and mappings
// that find no room don't stop it; they are counted in the result.
Result<EditLosses> PipelineModel::insertPreset(const PipelineModel &source,
                                               const QModelIndex &target)
{
    if (!isEditKindAllowed(AddEdit))
        return failed(tr("Inserting pipelines is not allowed by policy."));
    const MidiPipelineTableModel &from = source.m_table;
    if (freePipeSlots() < source.m_store.usedCount() - 1)
        return failed(tr("The pipelines couldn't be inserted as the number of pipes in a preset "
                         "can't go beyond 255."));

    EditLosses losses;
    const MidiControlBlock block(*m_sync); // once, not for each pipe
    m_undoStack.beginMacro({});
    // The row that the next comment or pipeline goes to. It advances only when something was
    // placed, so a comment that is left out leaves no gap.
    int row = target.isValid() ? target.row() : m_table.getRowCount();
    for (int sourceRow = 0; sourceRow < from.getRowCount(); ++sourceRow) {
        if (from.getRowType(sourceRow) == MidiPipelineTableModel::CommentRow) {
            if (canAddComments() && addComment(index(row, 0), from.getComment(sourceRow), false))
                ++row;
            else
                ++losses.comments;
            continue;
        }
        // The pipe in column 0 opens a new row, and the others join it in order. The ports stay as
        // they are in the source.
        for (int column = 0; column < from.getColumnCount(sourceRow); ++column)
            placePipe(from.storedPipe({sourceRow, column}), index(row, column), false, losses);
        ++row;
    }
    addPortNames(*this, source);
    m_undoStack.endMacro();
    return losses;
}

// Replaces the whole preset in one undo step; `part` is a further command that belongs to the same
// step. If nothing differs, no step is made and `part` is discarded too.
void PipelineModel::changePreset(const PresetContent &preset, Numbers numbers,
                                 std::unique_ptr<QUndoCommand> part)
{
    if (preset.description == m_description &&
        preset.portNames[PresetNames] == m_portNames[PresetNames] &&
        preset.comments == getAnnotations() && haveSameRecords(preset.store, m_store))
        return;
    PresetContent after = preset;
    // Copied before the block is made, so keepTurnedValues can compare it with the store as it is
    // afterwards.
    const MidiPipes before(m_store); // which `preset` was made from
    const MidiControlBlock block(*m_sync);
    keepTurnedValues(after.store, before, m_store);
    // Read after the block for the same reason: undo should return to the values that are present
    // at this point.
    PresetContent present = content();
    // The numbers of a device stay: then undo brings the present pipes back with them.
    if (numbers == Numbers::OfDevice)
        keepNumbers(present.store, after.store, samePlaces(present.store, after.store));
    beginUndoStep();
    m_undoStack.push(new ReplacePresetCommand(*this, present, after));
    // Ownership passes to the undo stack.
    if (part)
        m_undoStack.push(part.release());
    endUndoStep();
}

void PipelineModel::endNotes()
{
    beginUpdate();
    // The graph is given the first pipe of each row, all within one update of the store.
    for (int row = 0; row < m_table.getRowCount(); ++row)
        PipeGraph(m_store).endNotes(m_table.getPipeIdAt({row, 0}));
    m_store.endUpdate();
}

PresetContent PipelineModel::content() const
{
    // A copy, so later edits don't reach into it.
    PresetContent preset(m_store);
    preset.description = m_description;
    preset.portNames = {getPortNames(PresetNames), getPortNames(DeviceNames)};
    preset.comments = m_table.getAnnotations();
    return preset;
}

// No undo command is pushed; the present content serves only to move the indexes.
void PipelineModel::load(const PresetContent &preset) { exchange(content(), preset); }

// `present` is a copy of its own because the former table is attached to its store and has to
// outlive the swap. The order is fixed by the model's layout protocol: announce the change, swap
// the content, move the persistent indexes, then report it as done.
void PipelineModel::exchange(PresetContent present, const PresetContent &preset)
{
    emit layoutAboutToBeChanged();
    MidiPipelineTableModel former;
    former.attach(present.store, present.store);
    former.setAnnotations(present.comments);
    beginUpdate();
    exchangePreset(m_store, preset.store);
    m_portNames = preset.portNames;
    m_table.setAnnotations(preset.comments);
    m_store.endUpdate();
    // Needs the new rows, so it comes after the update has ended, but before views hear of the new
    // layout.
    movePersistentIndexes(former);
    emit layoutChanged();
    sendCommentsToDevice();
    replaceDescription(preset.description);
}

void PipelineModel::replacePreset(const PresetContent &present, const PresetContent &preset)
{
    emit presetAboutToBeReplaced();
    PresetContent adopted = preset;
    // exchange overwrites both sets of names. With the present ones put in, the device names
    // survive, and the preset's names are left to applyPortNames.
    adopted.portNames = m_portNames;
    exchange(present, adopted);
    applyPortNames(PresetNames, preset.portNames[PresetNames]);
}

// Persistent indexes follow the pipes and comments that stay, and a free place the pipe before it.
// The place of a new row stays below all, but in an empty preset the first row takes it.
void PipelineModel::movePersistentIndexes(const MidiPipelineTableModel &former)
{
    const QModelIndexList before = persistentIndexList();
    QModelIndexList after;
    for (const QModelIndex &old : before) {
        Cell cell{old.row(), old.column()};
        if (former.getRowType(cell.row) == MidiPipelineTableModel::CommentRow) {
            // A comment that has gone gives row -1, which makes the index invalid.
            cell.row = findComment(m_table, former, cell.row);
        } else if (former.getRowType(cell.row) == MidiPipelineTableModel::PipelineRow) {
            // In a former row of three, the free place at column 3 follows the pipe at column 2.
            // If that pipe now stands at {5, 4}, the free place becomes {5, 5}.
            const int column = std::min(cell.column, former.getColumnCount(cell.row) - 1);
            const Cell pipe = m_table.findPipe(former.getPipeIdAt({cell.row, column}));
            cell = {pipe.row, pipe.column + cell.column - column};
        } else if (former.getRowCount() > 0) {
            cell.row = m_table.getRowCount();
        }
        after << index(cell);
    }
    // The two lists are matched by position, so each old index needs exactly one new one, even an
    // invalid one.
    changePersistentIndexList(before, after);
}
