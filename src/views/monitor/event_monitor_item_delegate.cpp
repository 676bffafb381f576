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

    const QStyle &style = *view->style();
    const bool isSelected = option.state & QStyle::State_Selected;
    QStyleOptionViewItem sentence = option;
    sentence.text = notice;
    sentence.features |= QStyleOptionViewItem::HasDisplay;
    sentence.rect = view->visualRect(index.siblingAtColumn(EventModel::Type));
    sentence.rect.setRight(view->viewport()->width() - 1);
    const int margin = style.pixelMetric(QStyle::PM_FocusFrameHMargin, &option, view) + 1;
    const QRect rect = style.subElementRect(QStyle::SE_ItemViewItemText, &sentence, view)
                           .adjusted(margin, 0, -margin, 0);

    painter->save();
    painter->setClipRect(option.rect);
    style.drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, view);
    style.drawItemText(painter, rect, Qt::AlignLeft | Qt::AlignVCenter, option.palette,
                       option.state & QStyle::State_Enabled,
                       option.fontMetrics.elidedText(notice, Qt::ElideRight, rect.width()),
                       isSelected ? QPalette::HighlightedText : QPalette::Text);
    painter->restore();
}
