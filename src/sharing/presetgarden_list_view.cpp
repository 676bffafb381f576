#include "sharing/presetgarden_list_view.h"

#include "sharing/presetgarden_model.h"

#include <QResizeEvent>

namespace {

bool isExtraRow(const QModelIndex &index)
{
    return PresetgardenModel::rowType(index) != PresetgardenModel::TYPE_ITEM;
}

} // namespace

PresetgardenListView::PresetgardenListView(QWidget *parent) : QListView(parent)
{
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setVerticalScrollMode(ScrollPerPixel);
    setHorizontalScrollMode(ScrollPerPixel);
    setEditTriggers(NoEditTriggers);
    setSelectionRectVisible(true);
}

void PresetgardenListView::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    if (!isExtraRow(current))
        return QListView::currentChanged(current, previous);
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
