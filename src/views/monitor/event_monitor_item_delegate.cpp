#include "views/monitor/event_monitor_item_delegate.h"

#include "views/monitor/event_model.h"

#include <QAbstractItemView>
#include <QPainter>

// Each cell paints its part of the sentence.
void EventMonitorItemDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                                     const QModelIndex &index) const
{
    const QString notice = index.data(EventModel::NoticeRole).toString();
    const auto *const view = qobject_cast<const QAbstractItemView *>(option.widget);
    if (notice.isEmpty() || index.column() == EventModel::Timestamp || !view) {
        QStyledItemDelegate::paint(painter, option, index);
        return;
    }

    QStyleOptionViewItem sentence = option;
    sentence.text = notice;
    sentence.features |= QStyleOptionViewItem::HasDisplay;
    sentence.rect = view->visualRect(index.siblingAtColumn(EventModel::Type));
    sentence.rect.setRight(view->viewport()->width() - 1);
    painter->save();
    painter->setClipRect(option.rect);
    view->style()->drawControl(QStyle::CE_ItemViewItem, &sentence, painter, view);
    painter->restore();
}
