/*
 * Keeps the list usable around the row that can follow the presets. That row is refused as current
 * or selected, yet still scrolled into view. When a search fails with no presets to show, the base
 * class has nothing laid out, so indexAt() and paintEvent() both treat the whole viewport as the
 * error row, and a click anywhere on it reaches that row.
 */
#include "sharing/presetgarden_list_view.h"

#include "sharing/presetgarden_model.h"

#include <QPainter>
#include <QResizeEvent>

namespace {

// An invalid index counts as no extra row, since its empty type converts to TYPE_ITEM; the base
// class then handles it.
bool isExtraRow(const QModelIndex &index)
{
    return PresetgardenModel::rowType(index) != PresetgardenModel::TYPE_ITEM;
}

// The base class lays out no row while there are no presets. A search that has failed would look
// like one that finds nothing, so its error row then fills the view.
QModelIndex failureWithoutPresets(const QAbstractItemModel *model)
{
    if (!model || model->columnCount() > 0)
        return {};
    // The model hands out this index even while it reports no columns.
    const QModelIndex row = model->index(0, 0);
    const bool isFailure =
        PresetgardenModel::rowType(row) == PresetgardenModel::TYPE_QUERYING_ERROR &&
        row.data().toInt() < 0;
    return isFailure ? row : QModelIndex();
}

} // namespace

PresetgardenListView::PresetgardenListView(QWidget *parent) : QListView(parent)
{
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    // A bar that came and went would change the viewport's width, and with it the height of the
    // items.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    setHorizontalScrollMode(ScrollPerPixel);
    setEditTriggers(NoEditTriggers);
    setSelectionRectVisible(true);
}

QModelIndex PresetgardenListView::indexAt(const QPoint &position) const
{
    const QModelIndex failure = failureWithoutPresets(model());
    return failure.isValid() ? failure : QListView::indexAt(position);
}

void PresetgardenListView::paintEvent(QPaintEvent *event)
{
    QListView::paintEvent(event);
    const QModelIndex failure = failureWithoutPresets(model());
    if (!failure.isValid())
        return;
    QStyleOptionViewItem option = viewOptions();
    option.rect = viewport()->rect();
    QPainter painter(viewport());
    itemDelegate()->paint(&painter, option, failure);
}

void PresetgardenListView::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    if (!isExtraRow(current))
        return QListView::currentChanged(current, previous);
    // This calls currentChanged() again with the roles swapped, which goes to the base class if
    // the previous index was a preset or invalid.
    selectionModel()->setCurrentIndex(previous, QItemSelectionModel::NoUpdate);
    scrollToBottom();
}

QItemSelectionModel::SelectionFlags
PresetgardenListView::selectionCommand(const QModelIndex &index, const QEvent *event) const
{
    return isExtraRow(index) ? QItemSelectionModel::NoUpdate
                             : QListView::selectionCommand(index, event);
}

// The height of an item depends on its width.
void PresetgardenListView::resizeEvent(QResizeEvent *event)
{
    QListView::resizeEvent(event);
    if (event->size().width() != event->oldSize().width())
        scheduleDelayedItemsLayout();
}
