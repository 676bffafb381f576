// What the mouse does on items. The viewport's events are filtered, because the view would pass on
// only those over a row: a quick drag leaves the pressed item, or the list, with its first move.

#include "sharing/presetgarden_item_delegate.h"

#include "base/editor_window.h"
#include "base/zoom.h"
#include "sharing/presetgarden_model.h"

#include <QApplication>
#include <QDrag>
#include <QListView>
#include <QMouseEvent>

using Model = PresetgardenModel;

// The filter runs before the viewport handles an event, and true keeps the event from the view.
// Filters also see the events of a disabled widget, so a view that is switched off during a drag
// has to be tested for.
bool PresetgardenItemDelegate::eventFilter(QObject *, QEvent *event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress:
        return m_view.isEnabled() && onPress(*static_cast<QMouseEvent *>(event));
    case QEvent::MouseMove:
        return m_view.isEnabled() && onMove(*static_cast<QMouseEvent *>(event));
    case QEvent::Wheel: // once the list has moved under the mouse
        // The filter sees the wheel before the view scrolls, so the check is queued; m_mouse is
        // read when it runs.
        QMetaObject::invokeMethod(
            this, [this] { hover(m_mouse); }, Qt::QueuedConnection);
        return false;
    case QEvent::Leave:
    case QEvent::Hide:
        hover({});
        return false;
    default:
        return false;
    }
}

const TagChip *PresetgardenItemDelegate::chipAt(const QPoint &position) const
{
    const QModelIndex index = m_view.indexAt(position);
    // Validity needs its own test: rowType() of an invalid index is TYPE_ITEM, because an empty
    // value converts to 0.
    if (!index.isValid() || Model::rowType(index) != Model::TYPE_ITEM)
        return nullptr;
    const QPoint onItem = position - m_view.visualRect(index).topLeft();
    return layoutItem(index, m_view.viewport()->width()).chipAt(onItem);
}

bool PresetgardenItemDelegate::onPress(const QMouseEvent &event)
{
    const QModelIndex index = m_view.indexAt(event.pos());
    // Cleared first, so that a press on the error row or on a tag cannot start a drag of the
    // preset pressed before.
    m_pressed = QModelIndex();
    if (Model::rowType(index) == Model::TYPE_QUERYING_ERROR) {
        m_model.fetchMore();
        return true;
    }
    if (const TagChip *const chip = chipAt(event.pos())) {
        emit tagClicked(chip->tag, chip->type);
        return true;
    }
    m_pressed = index;
    m_pressPosition = event.pos();
    return false;
}

bool PresetgardenItemDelegate::onMove(const QMouseEvent &event)
{
    hover(event.pos());
    if (!(event.buttons() & Qt::LeftButton))
        return false;
    // One press starts at most one drag, as the exchange empties m_pressed. With a start distance
    // of 10, a move by (7, 4) counts as 11 and is enough.
    if (m_pressed.isValid() &&
        (event.pos() - m_pressPosition).manhattanLength() > QApplication::startDragDistance())
        startDrag(std::exchange(m_pressed, QModelIndex()));
    return true; // also after a press on a tag: the view would select what the mouse passes
}

void PresetgardenItemDelegate::hover(const std::optional<QPoint> &position)
{
    m_mouse = position;
    const QModelIndex row = position ? m_view.indexAt(*position) : QModelIndex();
    const TagChip *const chip = position ? chipAt(*position) : nullptr;
    const std::pair hovered(row, chip ? chip->rect : QRectF());
    if (std::exchange(m_hovered, hovered) == hovered)
        return;
    m_view.setCursor(chip ? Qt::PointingHandCursor : Qt::ArrowCursor);
    m_view.viewport()->update();
}

void PresetgardenItemDelegate::startDrag(const QPersistentModelIndex &index)
{
    QMimeData *const data = m_model.createMimeData(index);
    if (!data)
        return;
    const QRectF image = layoutItem(index, m_view.viewport()->width()).imageRect;
    const QPoint grabbed = m_pressPosition - m_view.visualRect(index).topLeft();
    const int offset = int(10 * zoomedScale(&m_view));
    QPixmap picture = index.data(Model::ROLE_THUMBNAIL).value<QPixmap>();
    // A thumbnail 400 pixels wide over an image 100 units wide gets a ratio of 4, so it is dragged
    // at its size in the list.
    picture.setDevicePixelRatio(picture.width() / image.width());

    auto *const drag = new QDrag(this);
    drag->setMimeData(data);
    drag->setPixmap(picture);
    // The picture stays where it was grabbed: at (60, 40), with the image's corner at (10, 10),
    // the hot spot is (50, 30).
    drag->setHotSpot(image.contains(grabbed) ? grabbed - image.topLeft().toPoint()
                                             : QPoint(offset, offset));
    hover({});
    m_view.clearFocus(); // disabling would pass it on to the next pane
    m_view.setEnabled(false);
    setPipeDragActive(true);
    drag->exec(Qt::CopyAction);
    setPipeDragActive(false);
    m_view.setEnabled(true);
    // The focus returns only if no other widget of the window has taken it meanwhile.
    if (!m_view.window()->focusWidget())
        m_view.setFocus();
}
