#include "base/lazy_icon.h"

#include <QIconEngine>

namespace {

class LazyIconEngine final : public QIconEngine
{
public:
    explicit LazyIconEngine(const std::function<QIcon()> &make) : m_make(make) {}

    QIconEngine *clone() const override { return new LazyIconEngine(m_make); }

    void paint(QPainter *painter, const QRect &area, QIcon::Mode mode, QIcon::State state) override
    {
        icon().paint(painter, area, Qt::AlignCenter, mode, state);
    }

    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        return icon().pixmap(size, mode, state);
    }

private:
    const QIcon &icon()
    {
        if (m_icon.isNull())
            m_icon = m_make();
        return m_icon;
    }

    const std::function<QIcon()> m_make;
    QIcon m_icon;
};

} // namespace

QIcon lazyIcon(const std::function<QIcon()> &make) { return QIcon(new LazyIconEngine(make)); }
