#include "views/grid/pipeline_view.h"

#include "base/editor_window.h"
#include "base/finish_editing.h"
#include "base/zoom.h"
#include "model/document/pipe_drag.h"
#include "views/grid/pipe_menu.h"

#include <QDrag>
#include <QDropEvent>
#include <QGuiApplication>
#include <QPainter>
#include <QTimer>

#include <utility>

namespace {

constexpr int widestPicture = 300; // of a dragged comment

} // namespace

// The cell under the mouse, or the one beside which it is.
QModelIndex PipelineView::nearestCell(const QPoint &position) const
{
    const int row = rowAt(position.y()), column = columnAt(position.x());
    const Cell cell{row == -1 ? m_document->table().getRowCount() : row,
                    column == -1 ? m_shownColumns - 1 : column};
    return m_document->index(isPipeline(cell.row) ? cell : Cell{cell.row, 0});
}

QPixmap PipelineView::pictureOf(const QModelIndex &cell) const
{
    QStyleOptionViewItem option = viewOptions();
    option.widget = nullptr; // the picture is not the current cell
    option.rect.setSize(visualRect(cell).size());
    if (!isPipeline(cell.row()))
        option.rect.setWidth(std::min(option.rect.width(), widestPicture));
    const double pixelRatio = devicePixelRatioF();
    QPixmap picture(option.rect.size() * pixelRatio);
    picture.setDevicePixelRatio(pixelRatio);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    itemDelegate()->paint(&painter, option, cell);
    return picture;
}

void PipelineView::mousePressEvent(QMouseEvent *event)
{
    m_grip = event->pos() - visualRect(indexAt(event->pos())).topLeft();
    QTableView::mousePressEvent(event);
}

// The base class would clear the dragged cells after a move.
void PipelineView::startDrag(Qt::DropActions actions)
{
    const QModelIndex cell = currentSourceIndex();
    QMimeData *const data = model()->mimeData({cell});
    if (!data)
        return;
    auto *const drag = new QDrag(this);
    drag->setMimeData(data);
    drag->setPixmap(pictureOf(cell));
    drag->setHotSpot({std::min(m_grip.x(), widestPicture), m_grip.y()});
    drag->installEventFilter(this);
    // An AI client may replace the preset meanwhile: the dragged cell then holds something else.
    connect(m_document, &PipelineModel::presetAboutToBeReplaced, drag, [this] {
        m_dragOutcome = Qt::IgnoreAction;
        QDrag::cancel();
    });
    setPipeDragActive(true);
    m_dragOutcome = Qt::IgnoreAction;
    m_dragOutcome = drag->exec(actions, Qt::MoveAction);
    m_versionAtDrop = m_document ? m_document->getVersion() : 0;
    setPipeDragActive(false);
    arrange();
}

// Another program that takes a pipe reads it after the drag has ended, and the drag object goes
// when that is done. Only then is the pipe safe elsewhere.
bool PipelineView::eventFilter(QObject *object, QEvent *event)
{
    const auto *const drag = qobject_cast<QDrag *>(object);
    const bool isTaken = drag && event->type() == QEvent::DeferredDelete && !drag->target() &&
                         m_dragOutcome == Qt::MoveAction;
    if (isTaken && m_document)
        m_document->completeDragMove(*drag->mimeData(), m_versionAtDrop,
                                     QGuiApplication::keyboardModifiers());
    return QTableView::eventFilter(object, event);
}

void PipelineView::dragEnterEvent(QDragEnterEvent *event)
{
    QTableView::dragEnterEvent(event);
    if (!event->isAccepted() || isPipeDragActive())
        return;
    m_isForeignDrag = true;
    setPipeDragActive(true);
}

void PipelineView::dragMoveEvent(QDragMoveEvent *event)
{
    QTableView::dragMoveEvent(event); // scrolls at the edges
    // Qt keeps to the action of the first move, whatever keys are pressed later. From another
    // program, it suggests a copy wherever that leaves the choice to the target.
    const bool isForeignMove = !event->source() && event->possibleActions() & Qt::MoveAction;
    event->setDropAction(isForeignMove ? Qt::MoveAction : event->proposedAction());
    const QModelIndex target = nearestCell(event->pos());
    const bool accepts =
        m_document->canDropMimeData(event->mimeData(), event->dropAction(), -1, -1, target);
    event->setAccepted(accepts);
    showDropBar(accepts ? dropBar(*event, target) : QRect());
    const bool isNewRow = target.row() == m_document->table().getRowCount();
    if (accepts)
        advise({});
    else if (isNewRow && event->source() != this && drag::readPipes(*event->mimeData()))
        advise(adviceOnRefusal(isNewRow));
    else if (drag::readComment(*event->mimeData()))
        advise(tr("There is no room for this comment."));
}

void PipelineView::dragLeaveEvent(QDragLeaveEvent *event)
{
    QTableView::dragLeaveEvent(event);
    endDragOver();
}

void PipelineView::dropEvent(QDropEvent *event)
{
    finishEditing();
    const QModelIndex target = nearestCell(event->pos());
    // The event's own modifiers are stale when the drag comes from another program.
    const std::optional<EditLosses> losses =
        m_document->drop(*event->mimeData(), event->dropAction(), {target.row(), target.column()},
                         QGuiApplication::queryKeyboardModifiers());
    event->setAccepted(losses.has_value());
    // The source of the drag waits until this returns, so the message comes later.
    if (losses)
        QTimer::singleShot(0, this, [this, losses] { warnOfLostMappings(losses->mappings, this); });
    stopAutoScroll();
    setState(NoState);
    endDragOver();
    setFocus();
}

void PipelineView::endDragOver()
{
    showDropBar({});
    if (std::exchange(m_isForeignDrag, false))
        setPipeDragActive(false);
    arrange();
}

// Where the drop will land: between two pipes, or between two rows.
QRect PipelineView::dropBar(const QDropEvent &event, const QModelIndex &target) const
{
    const QMimeData &data = *event.mimeData();
    const int row = target.row(), width = qRound(4 * zoomedScale());
    const QRect place = visualRect(target);
    if (drag::isSharedPreset(data))
        return {0, place.top(), viewport()->width(), width};

    const std::optional<PipeDrag> pipes = drag::readPipes(data);
    const std::optional<CommentDrag> comment = drag::readComment(data);
    const Cell source = comment ? Cell{comment->sourceRow, 0} : pipes->source;
    const bool movesRow = source.column == 0 && event.dropAction() == Qt::MoveAction &&
                          drag::isFrom(data, m_document->ownerToken());
    const MidiPipelineTableModel &table = m_document->table();

    if (!comment && !movesRow &&
        !m_document->startsPipeline(pipes->pipes.front().record, {row, target.column()})) {
        const int column = std::min(target.column(), table.getColumnCount(row));
        return {columnViewportPosition(column), place.top(), width, place.height()};
    }
    // A row that moves down takes the target's place, and a new comment follows the one it meets.
    const bool landsBelow = movesRow ? source.row < row && row < table.getRowCount()
                                     : comment && table.getRowType(row) == table.CommentRow;
    // The last row may be hidden, and then has no rectangle.
    return {0, landsBelow ? place.bottom() + 1 : rowViewportPosition(row), viewport()->width(),
            width};
}

void PipelineView::showDropBar(const QRect &bar)
{
    if (bar == m_dropBar)
        return;
    viewport()->update(std::exchange(m_dropBar, bar));
    viewport()->update(bar);
}

void PipelineView::paintEvent(QPaintEvent *event)
{
    QTableView::paintEvent(event);
    if (!m_dropBar.isEmpty())
        QPainter(viewport()).fillRect(m_dropBar, palette().color(QPalette::Text));
}
