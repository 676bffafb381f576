#pragma once

#include <QStyledItemDelegate>

// Writes the notices of the device's monitor across all columns but that of the time.
class EventMonitorItemDelegate final : public QStyledItemDelegate
{
    Q_OBJECT

public:
    using QStyledItemDelegate::QStyledItemDelegate;

    static int cellWidth(const QString &text, const QWidget &view); // that shows it whole

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
};
