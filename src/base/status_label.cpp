/*
 * Fixes the label's height to what its text needs at the current width, after a new text or width.
 */
#include "base/status_label.h"

#include <QResizeEvent>

StatusLabel::StatusLabel(QWidget *parent, Qt::WindowFlags flags) : QLabel(parent, flags) {}

void StatusLabel::setText(const QString &text)
{
    setMinimumSize(0, 0);
    setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    QLabel::setText(text);
    setFixedHeight(heightForWidth(width()));
    updateGeometry();
}

void StatusLabel::resizeEvent(QResizeEvent *event)
{
    QLabel::resizeEvent(event);
    // setFixedHeight() causes a resize itself; a change of height alone needs no new measuring.
    if (event->size().width() != event->oldSize().width())
        setFixedHeight(heightForWidth(width()));
}
