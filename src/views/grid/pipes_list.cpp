/*
 * Fills a list with a heading and the pipe kinds of each group, and hands a chosen pipe on in two
 * ways: choose() emits it as a signal, startDrag() packs it into a drag. The entries hold only
 * text and flags, from which pipeOf() derives the pipe whenever one is needed. The constructor
 * adds the entries before it calls onDpiChanged(), which walks over them to set their signs.
 */
#include "views/grid/pipes_list.h"

#include "base/editor_window.h"
#include "base/zoom.h"
#include "model/document/pipe_drag.h"
#include "model/pipes/kind_table.h"
#include "views/grid/pipe_groups.h"
#include "views/grid/pipe_icon.h"

#include <QDrag>
#include <QKeyEvent>

PipesList::PipesList(QWidget *parent) : QListWidget(parent)
{
    setDragEnabled(true);
    setVerticalScrollMode(ScrollPerPixel);
    for (const PipeGroup &group : pipeGroups()) {
        addHeading(tr(group.name));
        addItems(group.kinds);
    }
    connect(this, &QListWidget::itemDoubleClicked, this, &PipesList::choose);
    onDpiChanged();
}

void PipesList::addHeading(const QString &text)
{
    auto *const heading = new QListWidgetItem(text, this);
    heading->setFlags(Qt::NoItemFlags);
    heading->setForeground(QColor(125, 125, 125)); // readable on light and dark
    heading->setTextAlignment(Qt::AlignLeft | Qt::AlignBottom);
    heading->setSizeHint({0, fontMetrics().height() * 3 / 2});
}

void PipesList::onDpiChanged()
{
    constexpr double signScale = 0.8;
    const double scale = signScale * zoomedScale();
    // The stored ratio starts at 0, which no screen has, so the first call gets through even if
    // the icon size already fits. Later calls draw the signs anew when the size or the ratio has
    // changed.
    if (iconSize() == pipeSignSize(scale) && m_signPixelRatio == devicePixelRatioF())
        return;
    m_signPixelRatio = devicePixelRatioF();
    setIconSize(pipeSignSize(scale));

    QList<QListWidgetItem *> entries;
    QList<pipe_t> pipes;
    for (int row = 0; row < count(); ++row) {
        if (const std::optional<pipe_t> pipe = pipeOf(item(row))) {
            entries += item(row);
            pipes += *pipe;
        }
    }
    // The signs must come in the order of `pipes`, as the first waiting entry takes the next sign.
    // Headings are in neither list and so do not shift the pairs.
    for (const QIcon &sign : pipeSignIcons(pipes, scale, m_signPixelRatio))
        entries.takeFirst()->setIcon(sign);
}

// The base class would go to the first heading, which cannot be current.
QModelIndex PipesList::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    if (action != MoveHome)
        return QListWidget::moveCursor(action, modifiers);
    // Row 0 is a heading. Scrolling just as far as the new current entry in row 1 could leave that
    // heading out of sight.
    scrollToTop();
    return model()->index(1, 0);
}

void PipesList::keyPressEvent(QKeyEvent *event)
{
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        return QListWidget::keyPressEvent(event);
    QListWidgetItem *const chosen = currentItem();
    keyboardSearch({}); // The next letters begin another name. But this also moves on.
    setCurrentItem(chosen);
    choose(chosen);
}

void PipesList::startDrag(Qt::DropActions)
{
    const std::optional<pipe_t> pipe = pipeOf(currentItem());
    if (!pipe)
        return;
    auto *const data = new QMimeData;
    drag::write(*data, PipeDrag{{}, {{*pipe, {}, {}}}});
    auto *const drag = new QDrag(this);
    drag->setMimeData(data);
    drag->setPixmap(pipePicture(*pipe, currentItem()->text(), devicePixelRatioF()));
    drag->setHotSpot(QRect({}, pipePictureSize()).center());
    // exec() returns when the drag has ended, dropped or not, so the flag is up for just that
    // time.
    setPipeDragActive(true);
    drag->exec(Qt::CopyAction);
    setPipeDragActive(false);
}

void PipesList::choose(const QListWidgetItem *item)
{
    if (const std::optional<pipe_t> pipe = pipeOf(item))
        emit pipeChosen(*pipe);
}

// The entries are called by the kinds; headings stand for none.
std::optional<pipe_t> PipesList::pipeOf(const QListWidgetItem *item)
{
    // Headings have no flags at all, so this test sorts them out before their text is looked up as
    // a kind.
    const bool isKind = item && item->flags().testFlag(Qt::ItemIsSelectable);
    return isKind ? pipeFromTypeName(item->text()) : std::nullopt;
}
