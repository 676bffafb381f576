/*
 * Builds the context menu of a cell and carries out the entry that was picked. The two halves meet
 * only in the action number: getPipeMenuEntries puts it into an entry, and triggerPipeMenuEntry
 * turns it back into a call. Stored presets use a range of numbers, one for each slot. The current
 * preset and the stored ones are first written to a memory buffer and then inserted from there as
 * from a file.
 */
#include "model/document/pipeline_model.h"

#include "model/document/document_services.h"
#include "model/files/preset_stream.h"
#include "model/pipes/port_names.h"

#include <QBuffer>

namespace {

// Entries and triggerPipeMenuEntry have to agree on these values. Another action must not go
// between InsertFirstStoredPreset and AddComment, where the numbers belong to preset slots.
enum Action {
    Remove,
    Duplicate,
    DuplicateWithMappings,
    Bypass,
    InsertFile,
    ChangePort,
    InsertCurrentPreset,
    InsertFirstStoredPreset,
    // InsertFirstStoredPreset is 7 and AddComment 15, so 7 to 14 are the numbers of eight stored
    // presets.
    AddComment = InsertFirstStoredPreset + 8
};
constexpr int storedPresets = AddComment - InsertFirstStoredPreset;

PortDir directionOf(const pipe_t &pipe)
{
    // Anything that isn't an input counts as an output, so callers first make sure that the pipe
    // has a port.
    return pipe.kind() == kind::input ? PortDir::Input : PortDir::Output;
}

// What can be done with a pipe and its pipeline.
void addPipeEntries(std::vector<PipeMenuEntry> &entries, const PipelineModel &document,
                    const pipe_t &pipe)
{
    // Two questions are kept apart: a kind of edit that the policy forbids gets no entry, while an
    // edit that is merely impossible at the moment shows a disabled one.
    const bool hasRoom = document.isEditAllowed(PipelineModel::AddEdit);
    // The label follows removePipe, which takes the whole row when the first pipe is removed.
    if (document.isEditKindAllowed(PipelineModel::RemoveEdit))
        entries.push_back({pipe_is_generator(pipe) ? PipelineModel::tr("&Remove Whole Pipeline")
                                                   : PipelineModel::tr("&Remove"),
                           Remove});
    if (document.isEditKindAllowed(PipelineModel::AddEdit)) {
        entries.push_back({PipelineModel::tr("&Duplicate Whole Pipeline"), Duplicate, hasRoom});
        entries.push_back({PipelineModel::tr("Duplicate Whole Pipeline (with &Mappings)"),
                           DuplicateWithMappings, hasRoom});
    }
    if (document.isEditKindAllowed(PipelineModel::ParameterEdit))
        entries.push_back(
            {PipelineModel::tr("&Bypass"), Bypass, true,
             pipe_is_bypassed(pipe) ? PipeMenuEntry::CheckableOn : PipeMenuEntry::CheckableOff});
}

} // namespace

// Entries depend on the kind of row: a comment can only be removed, a pipeline row gets the pipe
// entries, and the remaining ones are offered in the place below the rows as well. A negative row
// or column gives no menu.
std::vector<PipeMenuEntry> PipelineModel::getPipeMenuEntries(int row, int column) const
{
    if (row < 0 || column < 0)
        return {};
    const MidiPipelineTableModel::RowKind kind = m_table.getRowType(row);
    if (kind == MidiPipelineTableModel::CommentRow) {
        if (!isEditKindAllowed(RemoveEdit))
            return {};
        return {
            {tr("&Remove"), Remove}
        };
    }
    const bool hasRoom = isEditAllowed(AddEdit);
    const bool canComment = isEditAllowed(CommentEdit, index(row, 0));
    // When there is no room for another comment, the label gives the reason.
    std::vector<PipeMenuEntry> entries{
        {m_table.getCommentByteLimit(-1) > 0 ? tr("Add Comment...")
                                             : tr("Add Comment... (Length exceeed)"),
         AddComment, canComment}
    };
    const pipe_t pipe = m_table.getPipeAt({row, column});
    if (kind == MidiPipelineTableModel::PipelineRow)
        addPipeEntries(entries, *this, pipe);
    // The label needs the name of the port, so without m_names the entry is left out.
    if (isEditAllowed(ParameterEdit) && pipe_has_port(pipe) && m_names) {
        const QString name = portDisplayName(*m_names, pipe_get_port(pipe), directionOf(pipe));
        entries.push_back(
            {tr("&Change %1 of all %2 pipes")
                 .arg(pipe.kind() == kind::input ? tr("Source") : tr("Destination"), name),
             ChangePort});
    }
    if (isEditKindAllowed(AddEdit)) {
        // Only a pipeline row has something to insert in front of; elsewhere the wording says
        // append.
        const QString verb =
            kind == MidiPipelineTableModel::PipelineRow ? tr("Insert") : tr("Append");
        entries.push_back({tr("%1 from &File...").arg(verb), InsertFile, hasRoom});
        // The submenu reads the preset mask through m_sync, so it appears only while synced.
        if (isSynced())
            entries.push_back(presetMenu(verb, hasRoom));
    }
    return entries;
}

PipeMenuEntry PipelineModel::presetMenu(const QString &verb, bool hasRoom) const
{
    PipeMenuEntry menu{tr("%1 from &Preset...").arg(verb)};
    // Presets count from 0 inside and from 1 in the menu.
    menu.children.push_back({tr("&Current Preset (%1)").arg(m_sync->currentPreset() + 1),
                             InsertCurrentPreset, !isEmpty()});
    // The separator carries -1, which triggerPipeMenuEntry ignores.
    menu.children.push_back({{}, -1, true, PipeMenuEntry::Separator});
    bool canInsert = !isEmpty();
    for (int slot = 0; slot < storedPresets; ++slot) {
        // The shift binds tighter than the &. With a mask of binary 101, slots 0 and 2 are stored,
        // so presets 1 and 3 can be picked and the others are shown disabled.
        const bool isStored = m_sync->storedPresetMask() >> slot & 1;
        canInsert |= isStored;
        menu.children.push_back(
            {(isStored && slot == m_sync->currentPreset() ? tr("Preset &%1 (stored)")
                                                          : tr("Preset &%1"))
                 .arg(slot + 1),
             InsertFirstStoredPreset + slot, isStored});
    }
    // The submenu is enabled if at least one child has something to insert and there is room for
    // it.
    menu.enabled = canInsert && hasRoom;
    return menu;
}

void PipelineModel::triggerPipeMenuEntry(IModelDataProvider &provider, int row, int column,
                                         int action)
{
    if (row < 0 || column < 0)
        return;
    const QModelIndex cell = index(row, column);
    switch (action) {
    case Remove:
        // Comments and pipes share one Remove action, so the row decides which of the two is
        // meant.
        if (m_table.getRowType(row) == MidiPipelineTableModel::CommentRow)
            removeComment(cell);
        else
            removePipe(cell);
        break;
    case Duplicate:
    case DuplicateWithMappings:
        duplicatePipeline(row, action == DuplicateWithMappings);
        break;
    case Bypass:
        toggleBypass(cell);
        break;
    case InsertFile:
        insertPresetFromFile(provider, row);
        break;
    case ChangePort:
        askChangePortOfAll(cell);
        break;
    case InsertCurrentPreset:
        // Taken from the document as it is now, including edits that the device may not have
        // stored.
        insertContent(provider, tr("Current Preset"), row, content());
        break;
    case AddComment:
        requestAddComment(row);
        break;
    default:
        // Action 9 becomes slot 2. Numbers outside the range, such as that of the separator, do
        // nothing.
        if (action >= InsertFirstStoredPreset && action < AddComment)
            insertStoredPreset(provider, row, action - InsertFirstStoredPreset);
    }
}

// Collects a stored preset from the device piece by piece and passes it on. An empty slot or a
// failed download ends it before the document is touched.
void PipelineModel::insertStoredPreset(IModelDataProvider &provider, int row, int slot)
{
    // The mask is asked again here instead of relying on what the menu showed.
    if (!(m_sync->storedPresetMask() >> slot & 1))
        return;
    int error = 0;
    const std::shared_ptr<HeapPipes> pipes = m_sync->download(error, slot);
    if (error != 0 || !pipes)
        return;
    PresetContent preset(*pipes);
    preset.description = m_sync->presetName(slot);
    m_sync->downloadPresetPortNames(preset.portNames[PresetNames], slot);
    // Only the preset's own port names are downloaded for the slot; the device names are those
    // that this document already has.
    preset.portNames[DeviceNames] = getPortNames(DeviceNames);
    preset.comments = m_sync->downloadAnnotations(slot);
    insertContent(provider, tr("Preset %1").arg(slot + 1), row, preset);
}

// Goes through the preset format in memory, so insertPresetFrom can treat the content like an
// opened file. If writing fails, nothing is inserted.
void PipelineModel::insertContent(IModelDataProvider &provider, const QString &title, int row,
                                  const PresetContent &preset)
{
    QBuffer buffer;
    buffer.open(QIODevice::ReadWrite);
    if (!writePreset(buffer, preset))
        return;
    // Writing leaves the buffer at its end, and reading from there would find nothing.
    buffer.seek(0);
    insertPresetFrom(provider, title, row, buffer);
}

// Lets the user choose a port and hands the old and the new one to changePortOfAll. It does
// nothing when the pipe has no port, the names are missing or no chooser is set.
void PipelineModel::askChangePortOfAll(const QModelIndex &index)
{
    const pipe_id_t id = getPipeIdAt(index);
    const pipe_t pipe = getPipeById(id);
    if (!pipe_has_port(pipe) || !m_names || !documentServices().choosePort)
        return;
    DocumentServices::PortChoice choice{};
    choice.current = pipe_get_port(pipe);
    // The graph is asked differently for the two ends of a pipeline: an input is tested against
    // outputs, an output against its chain.
    choice.isFree = pipe.kind() == kind::input ? m_table.graph().loopsForOutput(id)
                                               : m_table.graph().loopsForChain(id);
    for (port_t port = 0; port < choice.labels.size(); ++port)
        choice.labels[port] = portDisplayName(*m_names, port, directionOf(pipe));
    // A cancelled choice has no value and changes nothing.
    if (const std::optional<int> port = documentServices().choosePort(choice))
        changePortOfAll(choice.current, *port, index);
}
