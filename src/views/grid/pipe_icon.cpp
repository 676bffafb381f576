/*
 * Paints pipes as cards with a label and as small tiles with the sign alone, both through
 * paintCard. Single pictures go through cachedPicture, which keeps the pixmap; lists are painted
 * as images on a worker thread and become pixmaps only when an icon is needed. Whoever reaches
 * paintCard must have a pipe whose group is known.
 */
#include "views/grid/pipe_icon.h"

#include "base/document_font.h"
#include "base/elided_text.h"
#include "base/lazy_icon.h"
#include "base/zoom.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_summary.h"
#include "model/pipes/port_names.h"
#include "views/grid/pipe_groups.h"

#include <QFontMetrics>
#include <QGuiApplication>
#include <QPainter>
#include <QPixmapCache>
#include <QRegularExpression>
#include <QSvgRenderer>

#include <algorithm>
#include <functional>
#include <future>

// Stands outside the namespace below because Q_INIT_RESOURCE cannot be used inside one.
static void registerResources() { Q_INIT_RESOURCE(pipe_pictures); }

namespace {

constexpr QSize cardSize{64, 80}, tileSize{40, 30};
constexpr QRect labelArea{3, 26, 58, 53};

// The element of signs.svg: "note-remap". Ports have one for each kind of port: "input-usb".
QString signName(const pipe_t &pipe)
{
    // Indexed by the value of portKind(), so the order here must follow that enum.
    constexpr const char *portKinds[] = {"-midi", "-usb", "-virtual"};
    const QString name = getPipeDisplayName(pipe).toLower().replace(' ', '-');
    return pipe_has_port(pipe) ? name + portKinds[static_cast<int>(portKind(pipe_get_port(pipe)))]
                               : name;
}

// Each thread has its own: drawing changes a renderer.
QSvgRenderer &signSheet()
{
    registerResources();
    thread_local QSvgRenderer sheet(QStringLiteral(":/zentrix_editor/Resources/pipes/signs.svg"));
    return sheet;
}

// Fills the painter, whose unit is a pixel at 100 % from now on. The sign stands at the top.
void paintCard(QPainter &painter, const pipe_t &pipe, const QSize &size, double cornerRadius)
{
    constexpr QColor outputColor(242, 178, 133); // the one kind that differs from its group
    // Stretches the card over the whole image: at a zoom of 150 % and a device ratio of 2, the
    // image has 192 x 240 pixels for a card of 64 x 80, so one unit covers 3 pixels.
    painter.setWindow({{}, size});
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(pipe.kind() == kind::output ? outputColor : findPipeGroup(pipe)->color);
    painter.drawRoundedRect(painter.window(), cornerRadius, cornerRadius);

    const QString sign = signName(pipe);
    // Centres the sign, which otherwise keeps its place from the sheet: 12 to the right on a card
    // of 64, 0 on a tile of 40.
    const double left = (size.width() - tileSize.width()) / 2.0;
    signSheet().render(&painter, sign, signSheet().boundsOnElement(sign).translated(left, 0));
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
    // Takes `size` by reference, so each pass of the loop below measures the smaller font. Both
    // sides are enlarged: a word may be up to 58 * 16 = 928 wide.
    const auto fits = [&words, &size](const QString &word) {
        return QFontMetrics(labelFont(size * enlarged)).horizontalAdvance(word) <=
               labelArea.width() * enlarged;
    };
    // Stops at 8 even if a word is still too wide; paintText then lets it break anywhere.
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
    // Only whole lines count: from a top of 26 there are 52 pixels, enough for 4 lines of 12.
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
    // The name may wrap, so the summary starts where it really ended and gets only the room that
    // is left.
    const double end = paintText(painter, label.section('\n', 0, 0), nameSize, labelArea.top());
    painter.setPen(summaryInk);
    paintText(painter, label.section('\n', 1), summarySize, end);
}

void paintTile(QPainter &painter, const pipe_t &pipe) { paintCard(painter, pipe, tileSize, 4); }

// Gives an image rather than a pixmap, as signImages runs this on another thread, where pixmaps
// should not be used.
QImage paintedImage(const QSize &size, double devicePixelRatio,
                    const std::function<void(QPainter &)> &paint)
{
    QImage image(size * devicePixelRatio, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    QPainter painter(&image);
    paint(painter);
    painter.end();
    image.setDevicePixelRatio(devicePixelRatio);
    return image;
}

QList<QImage> signImages(const QList<pipe_t> &pipes, const QSize &size, double devicePixelRatio)
{
    QList<QImage> images;
    for (const pipe_t &pipe : pipes)
        images += paintedImage(size, devicePixelRatio,
                               [&](QPainter &painter) { paintTile(painter, pipe); });
    return images;
}

// Styles would tint the picture of a selected entry.
QIcon untintedIcon(const QPixmap &picture)
{
    QIcon icon(picture);
    icon.addPixmap(picture, QIcon::Selected);
    return icon;
}

// A picture is painted once for each size.
QPixmap cachedPicture(const QString &name, const QSize &size, double devicePixelRatio,
                      const std::function<void(QPainter &)> &paint)
{
    // The width is enough, as the height follows from it. A card's name has a space and the label
    // after the sign, which keeps it apart from a tile's even when the label is empty. One arg()
    // call fills in all three, so a % in the label stays as it is.
    const QString key =
        QString("%1 %2 %3")
            .arg(QString::number(size.width()), QString::number(devicePixelRatio), name);
    QPixmap picture;
    if (QPixmapCache::find(key, &picture))
        return picture;
    picture = QPixmap::fromImage(paintedImage(size, devicePixelRatio, paint));
    QPixmapCache::insert(key, picture);
    return picture;
}

} // namespace

QSize pipePictureSize() { return (QSizeF(cardSize) * zoomedScale()).toSize(); }

QPixmap pipePicture(const pipe_t &pipe, const QString &label, double devicePixelRatio)
{
    if (!findPipeGroup(pipe))
        return {};
    return cachedPicture(signName(pipe) + ' ' + label, pipePictureSize(), devicePixelRatio,
                         [&](QPainter &painter) {
                             // The radius is also that of the frames in pipe_delegate.cpp, which
                             // have to follow the same corners.
                             paintCard(painter, pipe, cardSize, 7);
                             paintLabel(painter, label);
                         });
}

QIcon pipeIcon(const pipe_t &pipe, const IPipeContext &context)
{
    // The application's ratio is the highest of all screens, so the picture has enough pixels for
    // each of them.
    return pipePicture(pipe, pipeLabel(pipe, context), qApp->devicePixelRatio());
}

QPixmap pipeSign(const pipe_t &pipe, double scale, double devicePixelRatio)
{
    if (!findPipeGroup(pipe))
        return {};
    return cachedPicture(signName(pipe), pipeSignSize(scale), devicePixelRatio,
                         [&](QPainter &painter) { paintTile(painter, pipe); });
}

QSize pipeSignSize(double scale) { return tileSize * scale; }

QList<QIcon> pipeSignIcons(const QList<pipe_t> &pipes, double scale, double devicePixelRatio)
{
    // Shared, because each icon keeps a copy and calls get() on its own. The pipes are copied for
    // the thread, so the caller's list may go at once.
    const std::shared_future<QList<QImage>> images =
        std::async(std::launch::async, signImages, pipes, pipeSignSize(scale), devicePixelRatio);
    QList<QIcon> icons;
    // Icon i takes image i, so signImages must keep the order of the pipes. The pixmap is made
    // inside the function, not on the worker thread.
    for (int i = 0; i < pipes.size(); ++i)
        icons +=
            lazyIcon([images, i] { return untintedIcon(QPixmap::fromImage(images.get()[i])); });
    return icons;
}
