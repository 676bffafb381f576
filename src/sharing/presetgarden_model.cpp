// The rows of the list, and its state.

#include "sharing/presetgarden_model.h"

#include "product.h"

#include <QCoreApplication>

using namespace presetgarden;

namespace {

using Model = PresetgardenModel;

constexpr std::chrono::milliseconds spinnerStep(100);

// Scenes that are not listed here are shown as idle.
const QHash<QString, Model::State> sceneStates{
    {"presetgarden-loading", Model::STATE_INITIALIZING  },
    {"presetgarden-loaded",  Model::STATE_IDLING        },
    {"presetgarden-more",    Model::STATE_QUERYING_MORE },
    {"presetgarden-error",   Model::STATE_QUERYING_ERROR},
};

// The type of the row that follows the presets in this state; none where no row follows.
std::optional<Model::Type> extraRowType(Model::State state)
{
    switch (state) {
    case Model::STATE_INITIALIZING:
    case Model::STATE_QUERYING:
    case Model::STATE_QUERYING_MORE:
        return Model::TYPE_BUSY_INDICATOR;
    case Model::STATE_INITIALIZING_ERROR:
    case Model::STATE_QUERYING_ERROR:
        return Model::TYPE_QUERYING_ERROR;
    default:
        return {};
    }
}

QVariant presetData(const Model::Preset &preset, int column, int role)
{
    const Patch &patch = preset.patch;
    switch (role) {
    case Model::ROLE_TITLE:
        return patch.title;
    case Model::ROLE_EXCERPT:
        return patch.excerpt;
    case Model::ROLE_DESCRIPTION:
        return preset.details ? preset.details->content : patch.excerpt;
    case Model::ROLE_IMAGE:
        return preset.image.isNull() ? QVariant() : QVariant(preset.image);
    case Model::ROLE_THUMBNAIL:
        return preset.thumbnail.isNull() ? QVariant() : QVariant(preset.thumbnail);
    case Model::ROLE_TYPE:
        return Model::TYPE_ITEM;
    case Model::ROLE_TAG:
        // The column picks the category: with three of them, columns 0 to 2 give a tag and column
        // 3 an empty value.
        return column < patch.categories.size() ? QVariant::fromValue(patch.categories[column])
                                                : QVariant();
    case Model::ROLE_NUM_TAGS:
        return uint(patch.categories.size());
    case Model::ROLE_AUTHOR:
        return QVariant::fromValue(patch.author);
    case Model::ROLE_PATCH:
        return QVariant::fromValue(patch);
    case Model::ROLE_PATCH_EX:
        return preset.details ? QVariant::fromValue(*preset.details) : QVariant();
    default:
        return {};
    }
}

} // namespace

PresetgardenModel::PresetgardenModel(const QByteArray &origin, QObject *parent)
    : QAbstractItemModel(parent),
      m_isInSnapshotMode(qApp && qApp->property("editorUiTestMode").toBool()),
      m_client(origin, "ZentrixEditor", parseVersion(product::version).value(), product::maker)
{
    m_animation.setInterval(spinnerStep);
    connect(&m_animation, &QTimer::timeout, this, &PresetgardenModel::animate);
}

// Runs while the members are still there, because ending the tasks handles events that may reach
// them.
PresetgardenModel::~PresetgardenModel() { endTasks(); }

// The extra row is exchanged only if its type changes. From STATE_QUERYING to STATE_QUERYING_MORE
// it stays and the spinner turns on; from STATE_QUERYING_MORE to STATE_QUERYING_ERROR, with 20
// presets, busy row 20 is removed and error row 20 inserted. stateChanged is emitted in either
// case.
void PresetgardenModel::setState(State state)
{
    const std::optional<Type> before = extraRowType(m_state), after = extraRowType(state);
    if (before && before != after) {
        m_animation.stop();
        beginRemoveRows({}, presetCount(), presetCount());
        m_state = STATE_NONE; // has no such row, and lets no view fetch more in between
        endRemoveRows();
    }
    if (after && before != after) {
        if (after == TYPE_BUSY_INDICATOR)
            m_animation.start();
        beginInsertRows({}, presetCount(), presetCount());
        // rowCount() follows from m_state, so the state has to change between the begin and the
        // end of the insertion.
        m_state = state;
        endInsertRows();
    }
    m_state = state;
    emit stateChanged(state);
}

void PresetgardenModel::animate()
{
    // The first character is repeated at the end, so the step needs no wrap: '/' at 3 leads to '-'
    // at 4, and find() then sees '-' at 0, which leads on to the backslash.
    constexpr std::string_view turn = R"(-\|/-)";
    m_spinner = turn[turn.find(m_spinner) + 1];
    // Only the row after the presets is named, so the delegate keeps the layouts of the presets at
    // each step.
    emit dataChanged(index(presetCount()), index(presetCount()), {Qt::DisplayRole});
    emit progressIndicatorUpdated(m_spinner);
}

void PresetgardenModel::showSnapshot(std::vector<Preset> presets, int total)
{
    beginResetModel();
    m_presets = std::move(presets);
    m_total = total;
    // Set within the reset, so that views see the presets and the missing extra row as one change.
    // stateChanged is not emitted here.
    m_state = STATE_IDLING;
    endResetModel();
}

bool PresetgardenModel::isScene(const QString &name) { return sceneStates.contains(name); }

void PresetgardenModel::applySceneState(const QString &scene)
{
    // Set before the state, because views may read the code as soon as the error row is inserted.
    m_lastResult = RESULT_REQUEST_FAILED;
    setState(sceneStates.value(scene, STATE_IDLING));
    // setState() may have started the timer. Stopped, and with a fixed character, the scene looks
    // the same each time.
    m_animation.stop();
    m_spinner = '|';
    emit progressIndicatorUpdated(m_spinner);
}

// An invalid index gives TYPE_ITEM, the type with the value 0, so callers that need a real preset
// must test validity too.
PresetgardenModel::Type PresetgardenModel::rowType(const QModelIndex &index)
{
    return Type(index.data(ROLE_TYPE).toInt());
}

bool PresetgardenModel::isPreset(const QModelIndex &index) const
{
    return index.isValid() && index.row() < presetCount();
}

// Columns have no upper limit here: ROLE_TAG uses them to number categories, and the error row
// must have an index even when columnCount() is 0.
QModelIndex PresetgardenModel::index(int row, int column, const QModelIndex &) const
{
    return row >= 0 && row < rowCount() && column >= 0 ? createIndex(row, column) : QModelIndex();
}

int PresetgardenModel::rowCount(const QModelIndex &) const
{
    return presetCount() + (extraRowType(m_state) ? 1 : 0);
}

// Without presets a view lays out nothing, not even the extra row.
int PresetgardenModel::columnCount(const QModelIndex &) const { return m_presets.empty() ? 0 : 1; }

QVariant PresetgardenModel::data(const QModelIndex &index, int role) const
{
    // Answered before the index is tested, so the total can also be asked for with an invalid
    // index.
    if (role == ROLE_TOTAL_ITEMS)
        return uint(m_total);
    if (!index.isValid() || (index.column() != 0 && role != ROLE_TAG))
        return {};
    // Presets come first, so a valid row from presetCount() on is the extra one.
    return isPreset(index) ? presetData(m_presets[index.row()], index.column(), role)
                           : extraRowData(role);
}

QVariant PresetgardenModel::extraRowData(int role) const
{
    const std::optional<Type> type = extraRowType(m_state);
    // The code goes out as text; the list view turns it back into a number and takes a negative
    // one for a failure.
    if (role == Qt::DisplayRole)
        return type == TYPE_BUSY_INDICATOR ? QString(m_spinner) : QString::number(m_lastResult);
    return role == ROLE_TYPE && type ? QVariant(*type) : QVariant();
}

Qt::ItemFlags PresetgardenModel::flags(const QModelIndex &index) const
{
    // Enabled but neither selectable nor draggable.
    if (rowType(index) != TYPE_ITEM)
        return Qt::ItemIsEnabled;
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsDragEnabled;
}
