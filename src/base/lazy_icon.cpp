/*
 * Wraps a function in an icon engine that calls it at the first painting and keeps the icon;
 * pixmap() goes through paint(), too.
 */
#include "base/lazy_icon.h"

#include <QIconEngine>
#include <QPainter>

namespace {

class LazyIconEngine final : public QIconEngine
{
public:
    explicit LazyIconEngine(const std::function<QIcon()> &make) : m_make(make) {}

    // The copy gets the function, not the finished icon, so it makes its own when painted.
    QIconEngine *clone() const override { return new LazyIconEngine(m_make); }

    void paint(QPainter *painter, const QRect &area, QIcon::Mode mode, QIcon::State state) override
    {
        icon().paint(painter, area, Qt::AlignCenter, mode, state);
    }

    // `size` is in the screen's pixels already: the icon's own pixmap() would scale it again.
    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        // A new pixmap has undefined content; without the fill, it would show through transparent
        // parts of the icon.
        QPixmap picture(size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        paint(&painter, picture.rect(), mode, state);
        painter.end();
        return picture;
    }

private:
    const QIcon &icon()
    {
        // If the function returns a null icon, the next painting calls it again.
        if (m_icon.isNull())
            m_icon = m_make();
        return m_icon;
    }

    const std::function<QIcon()> m_make;
    QIcon m_icon;
};

} // namespace

QIcon lazyIcon(const std::function<QIcon()> &make) { return QIcon(new LazyIconEngine(make)); }
