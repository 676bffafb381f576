#include "sharing/presentation.h"

#include <QBuffer>
#include <QCoreApplication>
#include <QDateTime>
#include <QImageReader>
#include <QPainter>
#include <QSet>
#include <QTextDocumentFragment>
#include <QVariant>
#include <QtEndian>

#include <algorithm>
#include <functional>

namespace {

// What is left of a tag, given without its "<": a tag that breaks the line, or nothing.
QString lineBreakOf(const QString &tag)
{
    static const QSet<QString> blocks{"p",  "div", "h1",    "h2",         "h3",     "h4",
                                      "h5", "h6",  "ul",    "ol",         "li",     "dl",
                                      "dt", "dd",  "hr",    "blockquote", "tr",     "th",
                                      "td", "pre", "table", "section",    "article"};
    const bool isEnd = tag.startsWith('/');
    const auto nameEnd =
        std::find_if_not(tag.begin() + isEnd, tag.end(), std::mem_fn(&QChar::isLetterOrNumber));
    const QString name = QString(tag.begin() + isEnd, nameEnd - tag.begin() - isEnd).toLower();
    if (name == "br")
        return "<br>";
    return !blocks.contains(name) ? "" : isEnd ? "</p>" : "<p>";
}

// No tag reaches Qt as it was written: Qt would read any local file that a text names as its style
// sheet, and can take minutes for a table. Regular expressions would not do: they find nothing in a
// text that has half a character.
QString withLineBreaksAlone(const QString &html)
{
    QStringList pieces = html.split('<');
    QString text = pieces.takeFirst();
    for (const QString &piece : std::as_const(pieces)) {
        const int end = piece.indexOf('>');
        if (end >= 0)
            text += lineBreakOf(piece.left(end)) + piece.mid(end + 1);
    }
    return text;
}

// The GUI thread measures every word of an item: without limits the service could stall it.
constexpr int mostTags = 20, longestName = 200, longestExcerpt = 1000;

void shorten(QVector<presetgarden::TaxonomyInline> &tags)
{
    tags = tags.mid(0, mostTags);
    for (presetgarden::TaxonomyInline &tag : tags)
        tag.name.truncate(longestName);
}

// Without its sign, which says that the rows of a BMP run down. Qt tells the size of a GIF's first
// frame, and reads its whole screen.
qint64 pixelCount(const QImageReader &reader, const QByteArray &bytes)
{
    const QSize size = reader.size();
    const qint64 pixels = std::abs(qint64(size.width()) * size.height());
    if (reader.format() != "gif" || bytes.size() < 10)
        return pixels;
    const auto *const screen = bytes.constData() + 6;
    return std::max<qint64>(pixels, qint64(qFromLittleEndian<quint16>(screen)) *
                                        qFromLittleEndian<quint16>(screen + 2));
}

// A few bytes can unpack to gigabytes. Qt unpacks all texts of a PNG when it is asked for the size,
// and paints the whole picture anew for each scan of a JPEG, whose library walks over all comments
// and profiles to add another one.
bool isSafeToRead(const QImageReader &reader, const QByteArray &bytes)
{
    // No SVG: it can name local files, and take any time to draw.
    const QByteArrayList formats{"png", "jpeg", "gif", "webp", "bmp"};
    constexpr int mostTexts = 10, mostScans = 100, mostNotes = 10'000;
    constexpr qint64 mostPixels = 32 << 20;
    const auto jpegNotes = [&bytes] {
        return bytes.count("\xFF\xFE") + bytes.count("\xFF\xE1") + bytes.count("\xFF\xE2");
    };
    const QByteArray format = reader.format();
    return formats.contains(format) && bytes.count("zTXt") + bytes.count("iTXt") <= mostTexts &&
           (format != "jpeg" ||
            (bytes.count("\xFF\xDA") <= mostScans && jpegNotes() <= mostNotes)) &&
           pixelCount(reader, bytes) <= mostPixels;
}

// A picture brings texts and a colour profile, which can take far more memory than its pixels.
QImage pixelsAlone(const QImage &image)
{
    if (image.isNull())
        return {};
    QImage pixels(image.size(), QImage::Format_ARGB32_Premultiplied);
    pixels.fill(Qt::transparent);
    QPainter(&pixels).drawImage(0, 0, image);
    return pixels;
}

struct Unit {
    qint64 seconds;
    const char *text;
};

constexpr qint64 minute = 60, hour = 60 * minute, day = 24 * hour;
constexpr Unit units[] = {
    {365 * day, "%1 year%2 ago" },
    {30 * day,  "%1 month%2 ago"},
    {7 * day,   "%1 week%2 ago" },
    {day,       "%1 day%2 ago"  },
    {hour,      "%1 hour%2 ago" },
};

// Scripted scenes set the property, so that they always show the same.
qint64 now()
{
    const QVariant fixed = QCoreApplication::instance()->property("editorUiFixtureNow");
    return (fixed.isValid() ? fixed.toDateTime() : QDateTime::currentDateTime()).toSecsSinceEpoch();
}

QString relativeTimeText(std::uint32_t seconds)
{
    const qint64 age = now() - seconds;
    for (const Unit &unit : units) {
        const qint64 count = age / unit.seconds;
        if (count > 0)
            return QString(unit.text).arg(count).arg(count == 1 ? "" : "s");
    }
    return age < minute ? QStringLiteral("Moments ago") : QStringLiteral("A few minutes ago");
}

} // namespace

QString htmlToPlainText(const QString &html)
{
    constexpr int longestHtml = 20'000;
    return QTextDocumentFragment::fromHtml(withLineBreaksAlone(html.left(longestHtml)))
        .toPlainText();
}

void makePlain(presetgarden::Patch &patch)
{
    patch.title = htmlToPlainText(patch.title).simplified().left(longestName); // one line
    patch.excerpt = htmlToPlainText(patch.excerpt).left(longestExcerpt);
    patch.author.name.truncate(longestName);
    shorten(patch.categories);
    shorten(patch.tags);
}

QImage decodeArtwork(QByteArray bytes)
{
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    const QImage image = isSafeToRead(reader, bytes) ? reader.read() : QImage();
    if (image.size().boundedTo(largestArtwork) == image.size())
        return pixelsAlone(image);
    return pixelsAlone(image.scaled(largestArtwork, Qt::KeepAspectRatio, Qt::SmoothTransformation));
}

QImage makeThumbnail(const QImage &image)
{
    constexpr int pixels = 160;
    if (image.isNull())
        return {};
    // Cut first: a long, thin picture would grow out of all bounds.
    const int side = std::min(image.width(), image.height());
    QImage thumbnail =
        image.copy((image.width() - side) / 2, (image.height() - side) / 2, side, side)
            .scaled(pixels, pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    thumbnail.setDevicePixelRatio(2);
    return thumbnail;
}

QString modifiedText(const presetgarden::Patch &patch)
{
    return std::in_range<std::uint32_t>(patch.updated_at)
               ? relativeTimeText(patch.updated_at)
               : QCoreApplication::translate("PresetgardenBrowser", "unknown");
}
