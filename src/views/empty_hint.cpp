/*
 * Paints a hint into an item view without subclassing it, by filtering the events of its viewport.
 */
#include "views/empty_hint.h"

#include <QAbstractItemView>
#include <QEvent>
#include <QPainter>

namespace {

class EmptyHint final : public QObject
{
public:
    // The view is the parent and deletes the filter, so the reference to it stays valid.
    EmptyHint(QAbstractItemView &view, const QString &text)
        : QObject(&view), m_view(view), m_text(text)
    {}

    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Paint && m_view.model()->rowCount() == 0)
            paint(*m_view.viewport());
        // The event goes on to the view, which then paints as usual on top of the hint.
        return false;
    }

private:
    void paint(QWidget &viewport) const
    {
        const int margin = viewport.fontMetrics().height();
        QPainter painter(&viewport);
        painter.setPen(m_view.palette().color(QPalette::PlaceholderText));
        painter.drawText(viewport.rect().adjusted(margin, 0, -margin, 0),
                         Qt::AlignCenter | Qt::TextWordWrap, m_text);
    }

    QAbstractItemView &m_view;
    const QString m_text;
};

} // namespace

// Call this once per view: a second call adds another filter, and both texts would be painted.
void showWhileEmpty(QAbstractItemView &view, const QString &hint)
{
    view.viewport()->installEventFilter(new EmptyHint(view, hint));
}
