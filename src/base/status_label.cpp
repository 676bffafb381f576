#include "base/status_label.h"

StatusLabel::StatusLabel(QWidget *parent, Qt::WindowFlags flags) : QLabel(parent, flags) {}

void StatusLabel::setText(const QString &text)
{
    setMinimumSize(0, 0);
    setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    QLabel::setText(text);
    setFixedHeight(heightForWidth(width()));
    updateGeometry();
}
