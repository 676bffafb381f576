#include "views/grid/pipe_icon.h"

#include "base/elided_text.h"
#include "base/zoom.h"
#include "model/pipes/port_names.h"
#include "views/grid/pipe_groups.h"
#include "views/grid/pipe_summary.h"

#include <QFontMetrics>
#include <QGuiApplication>
#include <QPainter>
#include <QPixmapCache>
#include <QSvgRenderer>

static void registerResources() { Q_INIT_RESOURCE(pipe_pictures); }

namespace {

constexpr QSize cardSize{64, 80};
constexpr QRect labelArea{4, 27, 56, 50};

QString portPicture(const pipe_t &pipe)
{
    constexpr const char *kinds[] = {"midi", "usb", "virtual"};
    const QString direction = pipe.kind() == kind::input ? "input-" : "output-";
    return direction + kinds[static_cast<int>(portKind(pipe_get_port(pipe)))];
}

// The SVG of the pipe's group; empty for an unknown kind.
QString pictureFile(const pipe_t &pipe)
{
    const PipeGroup *const group = findPipeGroup(pipe);
    if (!group)
        return {};
    registerResources();
    return QString(":/zentrix_editor/Resources/pipes/%1.svg")
        .arg(group->picture ? group->picture : portPicture(pipe));
}

// Fills the lines of the label from `line` on, and returns the next free one.
int paintText(QPainter &painter, const QString &text, int line)
{
    // Hinting widens small letters, so the lines are measured large.
    constexpr int fontSize = 8, enlarged = 16;
    QFont font("CircularXX TT Book");
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setPixelSize(fontSize * enlarged);
    const QFontMetrics metrics(font);
    const int linesLeft = labelArea.height() * enlarged / metrics.lineSpacing() - line;
    QTextOption wrapping;
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    const QStringList texts =
        elidedMultilineText(text, font, wrapping, metrics, labelArea.width() * enlarged,
                            linesLeft * metrics.lineSpacing())
            .split('\n');

    font.setPixelSize(fontSize);
    painter.setFont(font);
    const double height = double(metrics.lineSpacing()) / enlarged;
    for (const QString &part : texts) {
        const QRectF place(0, labelArea.top() + line++ * height, cardSize.width(), height);
        painter.drawText(place, Qt::AlignCenter | Qt::TextDontClip, part);
    }
    return line;
}

void paintLabel(QPainter &painter, const QString &label)
{
    constexpr QColor nameInk(28, 32, 36), summaryInk(28, 32, 36, 200);
    painter.setPen(nameInk);
    const int end = paintText(painter, label.section('\n', 0, 0), 0);
    painter.setPen(summaryInk);
    paintText(painter, label.section('\n', 1), end);
}

} // namespace

QSize pipePictureSize() { return (QSizeF(cardSize) * zoomedDpi()).toSize(); }

QPixmap pipePicture(const pipe_t &pipe, const QString &label, double devicePixelRatio)
{
    const QString file = pictureFile(pipe);
    if (file.isEmpty())
        return {};
    const QSize size = pipePictureSize() * devicePixelRatio;
    const QString key =
        QString("%1 %2 %3 %4")
            .arg(QString::number(size.width()), QString::number(devicePixelRatio), file, label);
    QPixmap picture;
    if (QPixmapCache::find(key, &picture))
        return picture;
    picture = QPixmap(size);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    QSvgRenderer(file).render(&painter);
    painter.scale(double(size.width()) / cardSize.width(),
                  double(size.height()) / cardSize.height());
    paintLabel(painter, label);
    painter.end();
    picture.setDevicePixelRatio(devicePixelRatio);
    QPixmapCache::insert(key, picture);
    return picture;
}

QIcon pipeIcon(const pipe_t &pipe, const IPipeNameProvider *names)
{
    const BasePipeNameProvider builtInNames;
    const QString label = pipeLabel(pipe, names ? *names : builtInNames);
    return pipePicture(pipe, label, qApp->devicePixelRatio());
}

QSize pipeGroupIconSize() { return (QSizeF(32, 24) * zoomedDpi()).toSize(); }

QIcon pipeGroupIcon(const pipe_t &pipe)
{
    constexpr QRect signArea{12, 0, 40, 30};
    const double pixelRatio = qApp->devicePixelRatio();
    QPixmap picture(pipeGroupIconSize() * pixelRatio);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    QSvgRenderer svg(pictureFile(pipe));
    svg.render(&painter, "card", picture.rect());
    painter.setWindow(signArea);
    svg.render(&painter, "sign", svg.boundsOnElement("sign"));
    painter.end();
    picture.setDevicePixelRatio(pixelRatio);

    QIcon icon(picture);
    icon.addPixmap(picture, QIcon::Selected); // styles would tint it
    return icon;
}
