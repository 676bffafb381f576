#include "views/grid/pipe_icon.h"

#include "base/document_font.h"
#include "base/elided_text.h"
#include "base/zoom.h"
#include "model/pipes/port_names.h"
#include "views/grid/pipe_groups.h"
#include "views/grid/pipe_summary.h"

#include <QFontMetrics>
#include <QGuiApplication>
#include <QPainter>
#include <QPixmapCache>
#include <QRegularExpression>
#include <QSvgRenderer>

#include <algorithm>
#include <functional>

static void registerResources() { Q_INIT_RESOURCE(pipe_pictures); }

namespace {

constexpr QSize cardSize{64, 80};
constexpr QRect labelArea{3, 26, 58, 53};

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

// Small letters are as wide as hinting makes them, so texts are measured large.
constexpr int enlarged = 16;

QFont labelFont(int size)
{
    QFont font(documentFontFamily);
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setPixelSize(size);
    return font;
}

// The largest size up to `size` at which no word has to be broken.
int fittingSize(const QString &text, int size)
{
    constexpr int smallest = 8;
    const QStringList words = text.split(QRegularExpression("\\s"));
    const auto fits = [&words, &size](const QString &word) {
        return QFontMetrics(labelFont(size * enlarged)).horizontalAdvance(word) <=
               labelArea.width() * enlarged;
    };
    while (size > smallest && !std::ranges::all_of(words, fits))
        --size;
    return size;
}

// Paints the lines that fit below `top`, and returns where they end.
double paintText(QPainter &painter, const QString &text, int fontSize, double top)
{
    const int size = fittingSize(text, fontSize);
    const QFont font = labelFont(size * enlarged);
    const QFontMetrics metrics(font);
    const double lineHeight = double(metrics.lineSpacing()) / enlarged;
    const int lineCount = static_cast<int>((labelArea.bottom() - top) / lineHeight);
    QTextOption wrapping;
    wrapping.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    const QStringList lines =
        elidedMultilineText(text, font, wrapping, metrics, labelArea.width() * enlarged,
                            lineCount * metrics.lineSpacing())
            .split('\n');

    painter.setFont(labelFont(size));
    QRectF place(0, top, cardSize.width(), lineHeight);
    for (const QString &line : lines) {
        painter.drawText(place, Qt::AlignCenter | Qt::TextDontClip, line);
        place.translate(0, lineHeight);
    }
    return place.top();
}

void paintLabel(QPainter &painter, const QString &label)
{
    constexpr int nameSize = 10, summarySize = 9;
    constexpr QColor nameInk(28, 32, 36), summaryInk(28, 32, 36, 200);
    painter.setPen(nameInk);
    const double end = paintText(painter, label.section('\n', 0, 0), nameSize, labelArea.top());
    painter.setPen(summaryInk);
    paintText(painter, label.section('\n', 1), summarySize, end);
}

// A picture is painted once for each size.
QPixmap cachedPicture(const QString &name, const QSize &size, double devicePixelRatio,
                      const std::function<void(QPainter &)> &paint)
{
    const QString key =
        QString("%1 %2 %3")
            .arg(QString::number(size.width()), QString::number(devicePixelRatio), name);
    QPixmap picture;
    if (QPixmapCache::find(key, &picture))
        return picture;
    picture = QPixmap(size * devicePixelRatio);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    paint(painter);
    painter.end();
    picture.setDevicePixelRatio(devicePixelRatio);
    QPixmapCache::insert(key, picture);
    return picture;
}

} // namespace

QSize pipePictureSize() { return (QSizeF(cardSize) * zoomedDpi()).toSize(); }

QPixmap pipePicture(const pipe_t &pipe, const QString &label, double devicePixelRatio)
{
    const QString file = pictureFile(pipe);
    if (file.isEmpty())
        return {};
    return cachedPicture(file + ' ' + label, pipePictureSize(), devicePixelRatio,
                         [&](QPainter &painter) {
                             QSvgRenderer(file).render(&painter);
                             painter.setWindow({{}, cardSize});
                             paintLabel(painter, label);
                         });
}

QIcon pipeIcon(const pipe_t &pipe, const IPipeContext &context)
{
    return pipePicture(pipe, pipeLabel(pipe, context), qApp->devicePixelRatio());
}

QSize pipeGroupIconSize() { return (QSizeF(32, 24) * zoomedDpi()).toSize(); }

QIcon pipeGroupIcon(const pipe_t &pipe)
{
    constexpr QRect signArea{12, 0, 40, 30};
    const QString file = pictureFile(pipe);
    const QPixmap picture =
        cachedPicture(file, pipeGroupIconSize(), qApp->devicePixelRatio(), [&](QPainter &painter) {
            QSvgRenderer svg(file);
            svg.render(&painter, "card", painter.window());
            painter.setWindow(signArea);
            svg.render(&painter, "sign", svg.boundsOnElement("sign"));
        });
    QIcon icon(picture);
    icon.addPixmap(picture, QIcon::Selected); // styles would tint it
    return icon;
}
