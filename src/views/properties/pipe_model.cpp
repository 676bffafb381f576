/*
 * Presents the parameters of one pipe as a tree and turns edits of its cells into updates of the
 * document. An edit starts with PipeRecordRole, which keeps the record from before the previews in
 * m_editBase; previews then change the pipe, and a final or reverting edit is worked out against
 * that record and drops it. Each of these updates, like those of runAction(), passes through
 * applyParamUpdate().
 */
#include "views/properties/pipe_model.h"

#include "engine/pipe_kind.h"
#include "model/document/apply_param_update.h"

using namespace property;

namespace {

// A cancelled edit only sets its parameter to the old number. That does not bring back what else a
// preview cleared, such as the upper bits of a controller number while it stands for a channel, or
// the place of an Input among those of its port.
bool canBeTakenBack(const ParamUpdate &preview, const pipe_t &record)
{
    // Plays the preview and its reversal on a copy. If a parameter goes from 3 to 40, the copy is
    // set to 40 and back to 3, and then the whole record must be equal again, not just this
    // parameter.
    pipe_t pipe = record;
    for (const auto &[param, value] : preview.changes) {
        pipe_set_param(pipe, param, value);
        pipe_set_param(pipe, param, pipe_get_param(record, param));
    }
    return pipe == record && record.kind() != kind::input;
}

// The value as its editor shows it, and gives it back when nobody touches it.
QVariant asShown(const QVariant &value)
{
    std::optional<RealValue> real = editedAs<RealValue>(value);
    if (!real)
        return value;
    // With one decimal, 33.333 becomes 33.3, the number that an untouched editor returns.
    real->value = QString::number(real->value, 'f', real->decimals).toDouble();
    return QVariant::fromValue(*real);
}

} // namespace

PipeModel::PipeModel(const IPipeNameProvider &names, QObject *parent)
    : QAbstractItemModel(parent), m_names(names), m_root(std::make_unique<HeaderItem>())
{
    // Starting the timer again before it fires still leads to a single refresh.
    m_refreshTimer.setSingleShot(true);
    connect(&m_refreshTimer, &QTimer::timeout, this, &PipeModel::refresh);
}

PipeModel::~PipeModel() = default;

// Looks at the top rows only, not at their children, and gives an invalid index if the parameter
// has no row.
QModelIndex PipeModel::indexOfParam(ParamIndex param) const
{
    for (int row = 0; row < m_root->childCount(); ++row) {
        if (m_root->child(row)->param()->getParamIndex() == param)
            return index(row, NameColumn);
    }
    return {};
}

// An invalid index stands for the invisible root, which lets index(), parent() and rowCount()
// treat the top level like any other. The pointer is the one that index() and parent() have
// stored.
const IPropertiesItem &PipeModel::item(const QModelIndex &index) const
{
    return index.isValid() ? *static_cast<IPropertiesItem *>(index.internalPointer()) : *m_root;
}

QModelIndex PipeModel::index(int row, int column, const QModelIndex &parent) const
{
    return hasIndex(row, column, parent) ? createIndex(row, column, item(parent).child(row))
                                         : QModelIndex();
}

QModelIndex PipeModel::parent(const QModelIndex &index) const
{
    // Top items have the root as parent, which is never shown as an index, so they report none.
    // Children hang on the name column, in line with rowCount().
    IPropertiesItem *const parent = item(index).parent();
    return parent && parent != m_root.get() ? createIndex(parent->row(), NameColumn, parent)
                                            : QModelIndex();
}

int PipeModel::rowCount(const QModelIndex &parent) const
{
    // The invalid index has column -1 and so counts the top rows.
    return parent.column() > NameColumn ? 0 : item(parent).childCount();
}

int PipeModel::columnCount(const QModelIndex &) const { return MapColumn + 1; }

QVariant PipeModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole)
        return {};
    return m_root->data(m_record, section, role);
}

QString PipeModel::inactiveReasonOf(const QModelIndex &index) const
{
    return inactiveReason(m_record, *item(index).param());
}

Qt::ItemFlags PipeModel::flags(const QModelIndex &index) const
{
    if (!index.isValid())
        return {};
    const IParam &param = *item(index).param();
    const bool isActive = inactiveReason(m_record, param).isEmpty();
    const bool isMapping = item(index).mapping();
    Qt::ItemFlags flags = QAbstractItemModel::flags(index);
    if (index.column() == MapColumn) {
        // A mapping stays editable here even while its parameter is inactive; a new one needs an
        // active, mappable parameter.
        flags.setFlag(Qt::ItemIsEditable, isMapping || (isActive && param.isMappable()));
    } else if (index.column() == ValueColumn && !isActive) {
        flags.setFlag(Qt::ItemIsEnabled, false);
    } else if (isActive && !isMapping) {
        const bool isValue = index.column() == ValueColumn;
        // A live-only value is out of reach unless the document is synced. This disables the value
        // cell alone, not the name.
        const bool isInReach = !param.isLiveOnly() || (m_document && m_document->isSynced());
        flags.setFlag(Qt::ItemIsEnabled, param.isAvailable(m_record) && (!isValue || isInReach));
        flags.setFlag(Qt::ItemIsEditable,
                      isValue && param.getParamIndex() != -1 && param.hasValue(m_record));
    }
    return flags;
}

bool PipeModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    if (!index.isValid())
        return false;
    if (role == PipeRecordRole) {
        // Anything but a record, such as an empty QVariant, clears the base.
        m_editBase =
            value.canConvert<pipe_t>() ? std::optional(value.value<pipe_t>()) : std::nullopt;
        // No cell has changed, so this is false even though the record was kept.
        return false;
    }
    if (item(index).mapping() || !inactiveReasonOf(index).isEmpty())
        return false;
    const IParam &param = *item(index).param();
    switch (role) {
    case PreviewEditRole: {
        ParamUpdate update = param.getParamUpdate(m_record, value);
        update.live = true;
        // Both tests come before the update is applied, so a refused preview leaves the pipe
        // alone, and the value arrives with the final edit.
        return !(param.getFlags() & IParam::NoPreview) && canBeTakenBack(update, m_record) &&
               applyParamUpdate(update, index);
    }
    case RevertEditRole:
    case Qt::EditRole: {
        // Worked out before the reset below, since both functions read m_editBase.
        const ParamUpdate update =
            role == Qt::EditRole ? finalUpdate(param, value) : revertingUpdate(param, value);
        m_editBase.reset();
        return applyParamUpdate(update, index);
    }
    default:
        return false;
    }
}

ParamUpdate PipeModel::finalUpdate(const IParam &param, const QVariant &value) const
{
    const pipe_t before = m_editBase.value_or(m_record);
    // Starts from the record before the previews, so that they do not count as the old state. To
    // see whether anybody touched the value, the update for the old value as shown is compared
    // with this one: if 33.333 is shown as 33.3 and 33.3 comes back, both updates are equal, and
    // the stored number is kept instead of the rounded one.
    ParamUpdate update = param.getParamUpdate(before, value);
    // Shown values are rounded: one that nobody touched can stand for another number than before.
    const QVariant untouched = asShown(param.getEditValue(before));
    // A button has no value, so its release counts, too.
    const bool isAsBefore =
        update.isNoChange() ? !update.action && !param.isLiveOnly()
                            : untouched.isValid() &&
                                  update.changes == param.getParamUpdate(before, untouched).changes;
    if (isAsBefore) // but a preview may have left another value in the record
        return revertingUpdate(param, untouched);
    // What others have changed in the pipe since is no part of the edit.
    update.pipe = m_record;
    // Makes update.pipe the present record with only the edited parameters set back. If a preview
    // took one from 3 to 40 while others changed a second, the pipe has 3 again and keeps the
    // second change.
    for (const auto &[edited, number] : update.changes) {
        const std::uint32_t old = pipe_get_param(before, edited);
        if (old != pipe_get_param(update.pipe, edited))
            pipe_set_param(update.pipe, edited, old);
    }
    return update;
}

// Takes the previews of an edit back. The device alone knows what a live value was before.
ParamUpdate PipeModel::revertingUpdate(const IParam &param, const QVariant &before) const
{
    const ParamIndex index = param.getParamIndex();
    // Takes the raw number, which has not been rounded for display. If the base has 3 and a
    // preview left 40, the update sets 3; if both are equal, it stays empty and nothing is
    // applied.
    const std::uint32_t stored = pipe_get_param(m_editBase.value_or(m_record), index);
    ParamUpdate update;
    if (param.isLiveOnly())
        update = param.getParamUpdate(m_record, before);
    else if (stored != pipe_get_param(m_record, index))
        update = ParamUpdate(index, stored);
    update.live = true;
    return update;
}

bool PipeModel::applyParamUpdate(const ParamUpdate &update, const QModelIndex &index)
{
    m_applyingIndex = index;
    // An update without changes does not get as far as the document. Its action still runs, but
    // does not count: with an action alone, the result is false.
    const bool isApplied = !update.isNoChange() && ::applyParamUpdate(*m_document, m_id, update);
    if (update.action)
        update.action(*this);
    m_applyingIndex = QModelIndex();
    return isApplied;
}

void PipeModel::keepLiveValue(ParamIndex param)
{
    // Signals only a difference that can be known: without sync, the device is not asked.
    if (m_document->isSynced() &&
        m_device->liveValue(m_id, param) != pipe_get_param(m_record, param))
        emit modifiedLive();
}

QStringList PipeModel::actions() const
{
    return m_pipe ? m_pipe->getActions(m_record) : QStringList();
}

void PipeModel::runAction(const QString &label)
{
    if (!m_pipe)
        return;
    ParamUpdate update = m_pipe->getAction(m_record, label);
    // The update is based on the whole present record; no cell takes part, and m_editBase is not
    // used.
    update.pipe = m_record;
    applyParamUpdate(update);
}

// Lets go of a held button whose parameter is live-only, by writing false as a final edit. Other
// pressed cells are left as they are.
void PipeModel::endHolding()
{
    // A copy, because the pressed index is cleared before the cell is written.
    const QModelIndex pressed = m_pressedIndex;
    if (pressed.column() != ValueColumn || !pressed.data(LiveOnlyRole).toBool())
        return;
    setPressedIndex({});
    // If the document has another kind of pipe under this id by now, the cell no longer belongs to
    // it, and the release is not sent.
    if (m_document && m_document->getPipeById(m_id).kind() == m_record.kind())
        setData(pressed, false);
}

void PipeModel::setPressedIndex(const QModelIndex &index)
{
    const QModelIndex before = m_pressedIndex;
    // Changed before the signals, so that both the old and the new cell are painted in their new
    // state.
    m_pressedIndex = index;
    for (const QModelIndex &cell : {before, index}) {
        if (cell.isValid())
            emit dataChanged(cell, cell);
    }
}
