/*
 * Builds the menu of a cell from what the document allows at that moment, and carries out the
 * entry that the user picks. The two halves meet in the action numbers: getPipeMenuEntries hands
 * them out, and triggerPipeMenuEntry takes one back and passes the work to the document, the
 * inserter or a dialog. The version that the menu was made for is checked before an action starts;
 * duplicatePipeline and askChangePortOfAll check it again after their dialogs.
 */
#include "views/grid/pipe_menu.h"

#include "base/message_boxes.h"
#include "core/utf8.h"
#include "model/document/synced_pipe_name_provider.h"
#include "views/grid/comment_edit.h"
#include "views/grid/port_selection.h"

namespace {

// The eight numbers from InsertFirstStoredPreset on belong to the stored presets: 7 to 14 for
// slots 0 to 7, which puts AddComment at 15. A new action must not land between them.
enum Action {
    Remove,
    Duplicate,
    DuplicateWithMappings,
    Bypass,
    InsertFile,
    ChangePort,
    InsertCurrentPreset,
    InsertFirstStoredPreset,
    AddComment = InsertFirstStoredPreset + 8
};
constexpr int storedPresets = AddComment - InsertFirstStoredPreset;

PortDir directionOf(const pipe_t &pipe)
{
    return pipe.kind() == kind::input ? PortDir::Input : PortDir::Output;
}

} // namespace

void PipeMenu::addPipeEntries(std::vector<PipeMenuEntry> &entries, const pipe_t &pipe) const
{
    // Entries that add pipes appear when that kind of edit is allowed at all, and this decides
    // whether they are enabled.
    const bool hasRoom = m_document.isEditAllowed(PipelineModel::AddEdit);
    if (m_document.isEditKindAllowed(PipelineModel::RemoveEdit))
        entries.push_back(
            {pipe_is_generator(pipe) ? tr("&Remove Whole Pipeline") : tr("&Remove"), Remove});
    if (m_document.isEditKindAllowed(PipelineModel::AddEdit)) {
        entries.push_back({tr("&Duplicate Whole Pipeline"), Duplicate, hasRoom});
        entries.push_back(
            {tr("Duplicate Whole Pipeline (with &Mappings)"), DuplicateWithMappings, hasRoom});
    }
    // The tick shows the state from when the menu was made, while the action toggles what it
    // finds; the version check keeps the two in step.
    if (m_document.isEditKindAllowed(PipelineModel::ParameterEdit))
        entries.push_back(
            {tr("&Bypass"), Bypass, true,
             pipe_is_bypassed(pipe) ? PipeMenuEntry::CheckableOn : PipeMenuEntry::CheckableOff});
}

std::vector<PipeMenuEntry> PipeMenu::getPipeMenuEntries(Cell cell) const
{
    if (!cell.isValid())
        return {};
    const MidiPipelineTableModel &table = m_document.table();
    const MidiPipelineTableModel::RowKind kind = table.getRowType(cell.row);
    if (kind == MidiPipelineTableModel::CommentRow) {
        if (!m_document.isEditKindAllowed(PipelineModel::RemoveEdit))
            return {};
        return {
            {tr("&Remove"), Remove}
        };
    }
    const bool hasRoom = m_document.isEditAllowed(PipelineModel::AddEdit);
    const bool canComment =
        m_document.isEditAllowed(PipelineModel::CommentEdit, m_document.index(cell.row, 0));
    // The limit for -1 is also the one that requestAddComment applies to the new text; the label
    // tells when nothing is left of it.
    std::vector<PipeMenuEntry> entries{
        {table.getCommentByteLimit(-1) > 0 ? tr("Add Comment...")
                                           : tr("Add Comment... (Length exceeed)"),
         AddComment, canComment}
    };
    const pipe_t pipe = table.getPipeAt(cell);
    if (kind == MidiPipelineTableModel::PipelineRow)
        addPipeEntries(entries, pipe);
    if (m_document.isEditAllowed(PipelineModel::ParameterEdit) && pipe_has_port(pipe)) {
        const QString name = portDisplayName(SyncedPipeNameProvider(m_document),
                                             pipe_get_port(pipe), directionOf(pipe))
                                 .replace('&', "&&"); // alone it would mark a key
        entries.push_back(
            {tr("&Change %1 of all %2 pipes")
                 .arg(pipe.kind() == kind::input ? tr("Source") : tr("Destination"), name),
             ChangePort});
    }
    if (m_document.isEditKindAllowed(PipelineModel::AddEdit)) {
        // Comment rows have returned above, so what is not a pipeline here is the last row, which
        // has no pipeline to insert before.
        const QString verb =
            kind == MidiPipelineTableModel::PipelineRow ? tr("Insert") : tr("Append");
        entries.push_back({tr("%1 from &File...").arg(verb), InsertFile, hasRoom});
        if (m_document.isSynced())
            entries.push_back(presetMenu(verb, hasRoom));
    }
    return entries;
}

PipeMenuEntry PipeMenu::presetMenu(const QString &verb, bool hasRoom) const
{
    const ISync &device = m_document.getSync();
    PipeMenuEntry menu{tr("%1 from &Preset...").arg(verb)};
    menu.children.push_back({tr("&Current Preset (%1)").arg(device.currentPreset() + 1),
                             InsertCurrentPreset, !m_document.isEmpty()});
    menu.children.push_back({{}, -1, true, PipeMenuEntry::Separator});
    // The sub-menu is of use if at least one of its entries is: the open preset has content, or
    // some slot is stored.
    bool canInsert = !m_document.isEmpty();
    for (int slot = 0; slot < storedPresets; ++slot) {
        // One bit for each slot, the lowest for slot 0: a mask of 5 enables slots 0 and 2, shown
        // as presets 1 and 3.
        const bool isStored = device.storedPresetMask() >> slot & 1;
        canInsert |= isStored;
        menu.children.push_back(
            {(isStored && slot == device.currentPreset() ? tr("Preset &%1 (stored)")
                                                         : tr("Preset &%1"))
                 .arg(slot + 1),
             InsertFirstStoredPreset + slot, isStored});
    }
    menu.enabled = canInsert && hasRoom;
    return menu;
}

void PipeMenu::triggerPipeMenuEntry(Cell cell, int action) const
{
    if (!cell.isValid() || !isUpToDate())
        return;
    const QModelIndex index = m_document.index(cell);
    // Presets go above the row, whatever becomes of the pipe meanwhile.
    const QModelIndex row = m_document.index(cell.row, 0);
    switch (action) {
    case Remove:
        if (m_document.table().getRowType(cell.row) == MidiPipelineTableModel::CommentRow)
            m_document.removeComment(index);
        else
            m_document.removePipe(index);
        break;
    case Duplicate:
    case DuplicateWithMappings:
        duplicatePipeline(cell.row, action == DuplicateWithMappings);
        break;
    case Bypass:
        m_document.toggleBypass(index);
        break;
    case InsertFile:
        m_inserter.insertPresetFromFile(row);
        break;
    case ChangePort:
        askChangePortOfAll(index);
        break;
    case InsertCurrentPreset:
        // Takes the content from the open document, while the stored presets below are fetched by
        // their slot.
        m_inserter.insertContent(tr("Current Preset"), row, m_document.content());
        break;
    case AddComment:
        requestAddComment(m_document, cell.row, m_parent);
        break;
    default:
        // Action 9 gives 9 - 7 = slot 2, the entry named Preset 3. Other numbers, such as the -1
        // of separators, do nothing.
        if (action >= InsertFirstStoredPreset && action < AddComment)
            m_inserter.insertStoredPreset(row, action - InsertFirstStoredPreset);
    }
}

void PipeMenu::duplicatePipeline(int row, bool withMappings) const
{
    const int pipes = m_document.table().getColumnCount(row), room = m_document.freePipeSlots();
    const QString question = tr("The pipeline has %1 pipes, but there is room for %2 only. "
                                "Duplicate the pipes that fit?")
                                 .arg(pipes)
                                 .arg(room);
    // A pipeline of 6 pipes with room for 4 brings up the question; one of 4 goes ahead without
    // it.
    const bool isAgreed =
        pipes <= room || askYesOrNo(m_parent, tr("Not Enough Space"), question, QMessageBox::Yes);
    // The preset may have changed while the question was open, and the row could then hold another
    // pipeline.
    if (isAgreed && isUpToDate())
        warnOfLostMappings(m_document.duplicatePipeline(row, withMappings).mappings, m_parent);
}

void PipeMenu::askChangePortOfAll(const QModelIndex &index) const
{
    const pipe_id_t id = m_document.getPipeIdAt(index);
    const pipe_t pipe = m_document.getPipeById(id);
    if (!pipe_has_port(pipe))
        return;
    const PipeGraph &graph = m_document.table().graph();
    const SyncedPipeNameProvider names(m_document);
    PortChoice choice{};
    choice.current = pipe_get_port(pipe);
    choice.isFree = pipe.kind() == kind::input ? graph.loopsForOutput(id) : graph.loopsForChain(id);
    for (port_t port = 0; port < choice.labels.size(); ++port)
        choice.labels[port] = portDisplayName(names, port, directionOf(pipe));
    // Tests whether there is a choice at all, not its number, so port 0 counts as one. Without a
    // choice the version is not checked, and no warning appears.
    if (const std::optional<int> port = choosePort(choice, m_parent); port && isUpToDate())
        m_document.changePortOfAll(choice.current, *port, index);
}

bool PipeMenu::isUpToDate() const
{
    // m_version is never renewed: once the versions differ, a new menu has to be made.
    if (m_document.getVersion() == m_version)
        return true;
    showWarning(m_parent, tr("Warning!"),
                tr("The preset changed meanwhile. Please open the menu again."));
    return false;
}

void requestAddComment(PipelineModel &document, int row, QWidget *parent)
{
    // Persistent, so that it follows its row when others are added or removed above while the
    // dialog is open. A plain row number could point elsewhere by then.
    const QPersistentModelIndex place = document.index(row, 0);
    if (!document.isEditAllowed(PipelineModel::CommentEdit, place))
        return;
    const QString typed = askForComment(document.table().getCommentByteLimit(-1), parent);
    // An AI client may have used the room meanwhile.
    const int limit = document.table().getCommentByteLimit(-1);
    const QString kept = truncateUtf8(typed, limit);
    // Comes before the warning, which opens a box of its own, so the text is handed over without
    // waiting for the user.
    document.addComment(place, kept, true);
    if (kept != typed)
        showWarning(parent, PipeMenu::tr("Warning!"), commentCutNotice(limit));
}

void warnOfLostMappings(int count, QWidget *parent)
{
    // Callers pass the count as it comes. 1 reads "1 mapping", 3 reads "3 mappings".
    if (count > 0)
        showWarning(parent, PipeMenu::tr("Warning!"),
                    PipeMenu::tr("Out of mappings memory! %1 mapping%2 couldn't be set.")
                        .arg(count)
                        .arg(count == 1 ? "" : "s"));
}
