// Which rows there are, and how they follow the document.

#include "engine/kind_params.h"
#include "engine/pipe_kind.h"
#include "model/pipes/numbers.h"
#include "views/properties/pipe_model.h"

#include <algorithm>
#include <map>

using namespace property;

namespace {

// The place of a mapping among those of its parameter. Both numbers together belong to one.
std::pair<int, int> place(const MidiMappings::param_info_t &info) { return {info.slot, info.id}; }

using MappingsByParam = std::map<ParamIndex, std::vector<MidiMappings::param_info_t>>;

MappingsByParam mappingsByParam(const PipelineModel &document, pipe_id_t pipe)
{
    std::vector<MidiMappings::param_info_t> mappings = document.getMappings().mappingsOfPipe(pipe);
    // Sorting before the split leaves each list in order of slot, then id, which syncMappings()
    // relies on. The places (1, 7), (0, 64), (0, 20) become (0, 20), (0, 64), (1, 7).
    std::ranges::sort(mappings, {}, place);
    MappingsByParam result;
    for (const MidiMappings::param_info_t &info : mappings)
        result[info.mapping.parameter].push_back(info);
    return result;
}

// Parameters without effect are shown only for the sake of their mappings.
std::vector<const IParam *> shownParams(const IModelPipe &descriptor, const pipe_t &pipe,
                                        const MappingsByParam &mappings)
{
    // The pointers lead to parameters owned by the descriptor, which therefore has to outlive the
    // list.
    std::vector<const IParam *> shown;
    for (const IParam &param : descriptor.getParams()) {
        if (inactiveReason(pipe, param).isEmpty() || mappings.contains(param.getParamIndex()))
            shown.push_back(&param);
    }
    return shown;
}

// The parameter that decides which others there are, when it has changed; else -1.
ParamIndex focusParamAfterChange(const pipe_t &before, const pipe_t &after)
{
    struct Layout {
        Numbers kinds;
        ParamIndex param;
    };
    // The first entry that matches wins, so when both the type and the degree count of a note
    // table change, the type gets the focus.
    constexpr Layout layouts[] = {
        {kind::noteTable,          note_table_param::type       },
        {kind::noteTable,          note_table_param::degreeCount},
        {{kind::cc, kind::ccNrpn}, cc_param::resolution         },
    };
    // Parameter numbers of different kinds cannot be compared.
    if (before.kind() != after.kind())
        return -1;
    const auto changed = std::ranges::find_if(layouts, [&](const Layout &layout) {
        return layout.kinds.contains(after.kind()) &&
               pipe_get_param(before, layout.param) != pipe_get_param(after, layout.param);
    });
    return changed == std::end(layouts) ? -1 : changed->param;
}

} // namespace

void PipeModel::setPipe(pipe_id_t id, PipelineModel *document, const ILiveDeviceInfo *device)
{
    // Keeps the rule that an id other than 0 comes with a document, which the code below relies on
    // when it tests only m_id.
    if (!document)
        id = 0;
    // Showing the same pipe again keeps its rows, and with them selection and open editors; only
    // another pipe or document forces a reset.
    const bool isSamePipe = id == m_id && document == m_document;
    if (!isSamePipe)
        endHolding(); // The pressed button goes with its pipe.
    m_device = device;
    m_id = id;
    if (document != m_document) {
        // Without this, notices of the former document would still call followDocument() for the
        // new one.
        if (m_document)
            m_document->disconnect(this);
        m_document = document;
        if (document)
            connectDocument();
    }
    if (isSamePipe)
        followDocument();
    else
        rebuildRows(true);
}

void PipeModel::connectDocument()
{
    const auto follow = [this](const QModelIndex &from, const QModelIndex &to) {
        // The notice counts only if the pipe's cell lies in the changed rectangle. For rows 2 to
        // 4, a pipe in row 3 is followed and one in row 5 is not, given that its column fits too.
        const QModelIndex cell = m_document->getIndexOfPipe(m_id);
        if (from.row() <= cell.row() && cell.row() <= to.row() && from.column() <= cell.column() &&
            cell.column() <= to.column())
            followDocument();
    };
    connect(m_document, &PipelineModel::dataChanged, this, follow);
    connect(m_document, &PipelineModel::pipeChanged, this,
            [follow](const QModelIndex &cell) { follow(cell, cell); });
    connect(m_document, &PipelineModel::layoutChanged, this, &PipeModel::followDocument);
    // An edit of other pipes can move the row of this one, which its record tells, or take the room
    // for mappings.
    connect(m_document, &PipelineModel::versionChanged, this, &PipeModel::followDocument);
    // The QPointer is already null at this point, so setPipe() has nothing to disconnect and just
    // empties the rows.
    connect(m_document, &QObject::destroyed, this, [this] { setPipe(0, nullptr, m_device); });
}

// Values and mappings follow at once. Whether there are other parameters now is looked at in the
// next pass of the event loop: one edit can send many notices.
void PipeModel::followDocument()
{
    // A pipe that has left the document keeps its last rows until setPipe() is called.
    if (m_id == 0 || !m_document->getIndexOfPipe(m_id).isValid())
        return;
    const pipe_t record = m_document->getPipeById(m_id);
    // The present rows belong to parameters of the old kind and could not read a record of
    // another. m_record then stays as it was, which is how refresh() notices the new kind.
    if (record.kind() == m_record.kind()) {
        const ParamIndex focus = focusParamAfterChange(m_record, record);
        // Later notices of the same edit find no difference and give -1, which must not wipe out
        // what the first one found.
        if (focus != -1)
            m_focusParam = focus;
        // The record and the mapping rows have to be up to date before the announcement, because
        // views read them in reply.
        m_record = record;
        syncMappings();
        announceRows();
    }
    // Starting a timer that already runs only restarts it, so a burst of notices leads to one look
    // at the rows.
    m_refreshTimer.start();
}

void PipeModel::refresh()
{
    // Checked again, as the pipe may have gone since the timer was started.
    if (m_id == 0 || !m_document->getIndexOfPipe(m_id).isValid())
        return;
    // Another kind cannot wait for an open editor, since none of the rows fit any more. With the
    // same kind a reset would take the editor away in the middle of an edit, so it is put off
    // until setOpenEditor() sees the editor destroyed.
    const bool isAnotherKind = m_document->getPipeById(m_id).kind() != m_record.kind();
    if (isAnotherKind || (!m_openEditor && !hasRightRows())) {
        rebuildRows(false);
    } else {
        readLiveValues();
        announceRows();
    }
}

bool PipeModel::hasRightRows() const
{
    // A fresh descriptor is made from the present record, as m_pipe dates from the last reset.
    // Only parameters are compared; syncMappings() takes care of the rows below them.
    const std::unique_ptr<IModelPipe> descriptor = createModelPipe(m_record, *this);
    const auto params = shownParams(*descriptor, m_record, mappingsByParam(*m_document, m_id));
    // Equal counts also keep params[row] in range in the loop.
    if (static_cast<int>(params.size()) != m_root->childCount())
        return false;
    for (int row = 0; row < m_root->childCount(); ++row) {
        if (m_root->child(row)->param()->getParamIndex() != params[row]->getParamIndex())
            return false;
    }
    return true;
}

void PipeModel::rebuildRows(bool isAnotherPipe)
{
    beginResetModel();
    // The order of the test matters: without a pipe there may be no document to ask. For the same
    // kind, m_focusParam survives the reset, so that whoever hears pipeShown can go to that
    // parameter.
    if (isAnotherPipe || m_document->getPipeById(m_id).kind() != m_record.kind()) {
        m_focusParam = -1;
        m_liveValues.clear();
    }
    m_editBase.reset();
    // The old rows point at parameters of m_pipe, so they are destroyed before it.
    m_root = std::make_unique<HeaderItem>();
    m_pipe.reset();
    m_record = {};
    if (m_id != 0)
        addRows();
    endResetModel();
    // Has to follow endResetModel(), because stopMapping() emits dataChanged, which has no place
    // within a reset.
    if (m_mappingOp != NoMappingOp)
        stopMapping();
    emit pipeShown(isAnotherPipe);
}

// Runs within a reset, so rows are added without beginInsertRows(). The record comes first, since
// the descriptor is made from it and the live values are read for the descriptor's parameters.
void PipeModel::addRows()
{
    m_record = m_document->getPipeById(m_id);
    m_pipe = createModelPipe(m_record, *this);
    readLiveValues();
    MappingsByParam mappings = mappingsByParam(*m_document, m_id);
    for (const IParam *const param : shownParams(*m_pipe, m_record, mappings)) {
        auto row = std::make_unique<ParamItem>(*param);
        for (const MidiMappings::param_info_t &mapping : mappings[param->getParamIndex()])
            row->appendChild(std::make_unique<MappingItem>(mapping, m_names));
        m_root->appendChild(std::move(row));
    }
}

// Between two resets, this alone adds and removes mapping rows.
void PipeModel::syncMappings()
{
    // Not const, since operator[] makes an empty list for a parameter without mappings, and that
    // removes its old rows. Mappings of a parameter that has no row yet are left to
    // hasRightRows().
    MappingsByParam mappings = mappingsByParam(*m_document, m_id);
    for (int row = 0; row < m_root->childCount(); ++row)
        syncMappings(index(row, NameColumn),
                     mappings[m_root->child(row)->param()->getParamIndex()]);
}

void PipeModel::syncMappings(const QModelIndex &paramRow,
                             const std::vector<MidiMappings::param_info_t> &mappings)
{
    IPropertiesItem &parent = *m_root->child(paramRow.row());
    // Goes backwards, so that a removal does not shift the rows still to be looked at.
    for (int row = parent.childCount() - 1; row >= 0; --row) {
        if (std::ranges::find(mappings, place(*parent.child(row)->mapping()), place) !=
            mappings.end())
            continue;
        beginRemoveRows(paramRow, row, row);
        parent.removeChild(row);
        endRemoveRows();
    }
    // What is left is in the same order as the wanted list, so one pass is enough. With rows A, C
    // and wanted A, B, C, A is updated, B is inserted before C, and C then matches at row 2.
    for (int row = 0; row < static_cast<int>(mappings.size()); ++row) {
        IPropertiesItem *const present = parent.child(row);
        if (present && place(*present->mapping()) == place(mappings[row])) {
            static_cast<MappingItem *>(present)->setMapping(mappings[row]);
            continue;
        }
        beginInsertRows(paramRow, row, row);
        parent.insertChild(row, std::make_unique<MappingItem>(mappings[row], m_names));
        endInsertRows();
    }
}

// What only the device knows. Without one, the last values stay.
void PipeModel::readLiveValues()
{
    if (!m_device)
        return;
    for (const IParam &param : m_pipe->getParams()) {
        // Other parameters have their value in the record, and the device is not asked for them.
        if (param.invalidatesLayout())
            m_liveValues[param.getParamIndex()] = m_device->liveValue(m_id, param.getParamIndex());
    }
}

void PipeModel::announceRows(Column from)
{
    // Without rows there is no last index to announce.
    if (const int rows = m_root->childCount())
        emit dataChanged(index(0, from), index(rows - 1, MapColumn));
}

void PipeModel::setOpenEditor(const QObject *editor)
{
    m_openEditor = editor;
    // The editor's end starts the look at the rows that refresh() put off. The connection is
    // unique, so naming the same editor twice does no harm.
    connect(editor, &QObject::destroyed, &m_refreshTimer, qOverload<>(&QTimer::start),
            Qt::UniqueConnection);
}
