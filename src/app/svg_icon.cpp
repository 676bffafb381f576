/*
 * Draws icons from SVG resources at the moment they are painted, so they follow the current
 * palette and stay sharp at any size. svgIcon() wraps an engine in a QIcon, which owns it;
 * pixmap() goes through paint().
 */
#include "app/svg_icon.h"

#include <QFile>
#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QPalette>
#include <QSvgRenderer>

namespace {

class SvgIconEngine final : public QIconEngine
{
public:
    explicit SvgIconEngine(const char *name) : m_name(name) {}

    QIconEngine *clone() const override { return new SvgIconEngine(m_name); }

    void paint(QPainter *painter, const QRect &area, QIcon::Mode mode, QIcon::State) override
    {
        const auto group = mode == QIcon::Disabled ? QPalette::Disabled : QPalette::Active;
        const QColor color = QGuiApplication::palette().color(group, QPalette::ButtonText);
        QFile file(QString(":/icons/%1.svg").arg(m_name));
        if (file.open(QIODevice::ReadOnly))
            QSvgRenderer(file.readAll().replace("#000000", color.name().toLatin1()))
                .render(painter, area);
    }

    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        QPixmap pixmap(size);
        // A new pixmap has undefined content, which would show wherever the drawing leaves gaps.
        pixmap.fill(Qt::transparent);
        QPainter painter(&pixmap);
        paint(&painter, QRect({}, size), mode, state);
        return pixmap;
    }

private:
    // Only the pointer is kept, also by clones: the name must outlive the icon, as a literal does.
    const char *const m_name;
};

} // namespace

QIcon svgIcon(const char *name)
{
    Q_INIT_RESOURCE(editor_icons);
    return QIcon(new SvgIconEngine(name));
}
