#pragma once

#include "sharing/item_layout.h"

#include <QElapsedTimer>
#include <QStyledItemDelegate>

#include <map>

class PresetgardenModel;
class QListView;
class QMouseEvent;

// Shows each shared preset as an item of the list, and knows what the mouse does there: it points
// at words, presses them, drags the preset away, or presses the error row to try again.
class PresetgardenItemDelegate final : public QStyledItemDelegate
{
    Q_OBJECT

public:
    // The view shows the model, and becomes the parent.
    PresetgardenItemDelegate(QListView &view, PresetgardenModel &model);

    // Laid out once for each width; good until the next call into the delegate or the model.
    const ItemLayout &layoutItem(const QModelIndex &index, int width) const;

    void paint(QPainter *painter, const QStyleOptionViewItem &option,
               const QModelIndex &index) const override;
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override;

public slots:
    void invalidateLayout() { m_layouts.clear(); }
    void invalidateData(const QModelIndex &topLeft, const QModelIndex &bottomRight);

signals:
    void tagClicked(const presetgarden::TaxonomyInline &tag, TagType type);

protected:
    bool eventFilter(QObject *viewport, QEvent *event) override;

private:
    struct LayoutsOfWidth {
        QElapsedTimer sinceUse;
        std::map<int, ItemLayout> byRow;
    };

    void evictStaleLayouts() const;
    void paintItem(QPainter &painter, const QStyleOptionViewItem &option,
                   const QModelIndex &index) const;
    void paintExtraRow(QPainter &painter, const QStyleOptionViewItem &option,
                       const QModelIndex &index) const;

    const TagChip *chipAt(const QPoint &position) const;
    // These tell whether they have used up the event.
    bool onPress(const QMouseEvent &event);
    bool onMove(const QMouseEvent &event);
    void hover(const std::optional<QPoint> &position);
    void startDrag(const QPersistentModelIndex &index);

    QListView &m_view;
    PresetgardenModel &m_model;
    const ItemFonts m_fonts;
    mutable std::map<int, LayoutsOfWidth> m_layouts;

    // Positions are those of the viewport.
    std::optional<QPoint> m_mouse;
    std::pair<QModelIndex, QRectF> m_hovered; // the row and the chip under the mouse
    QPoint m_pressPosition;
    QPersistentModelIndex m_pressed;
};
