#include "sharing/presentation.h"

#include "model/time_texts.h"

#include <QBuffer>
#include <QCoreApplication>
#include <QImageReader>
#include <QTextDocument>
#include <QTextDocumentFragment>

namespace {

// Qt's parser would read any local file that a text names as its style sheet.
class NoResources : public QTextDocument
{
protected:
    QVariant loadResource(int, const QUrl &) override { return {}; }
};

// The GUI thread measures every word of a card: without limits the service could stall it.
constexpr int mostTags = 100, longestName = 200;

void shorten(QVector<presetgarden::TaxonomyInline> &tags)
{
    tags = tags.mid(0, mostTags);
    for (presetgarden::TaxonomyInline &tag : tags)
        tag.name.truncate(longestName);
}

bool isSafeToRead(const QImageReader &reader)
{
    // No SVG: it can name local files, and take any time to draw.
    const QByteArrayList formats{"png", "jpeg", "gif", "webp", "bmp"};
    constexpr qint64 mostPixels = 32 << 20; // a few bytes can announce gigabytes
    return formats.contains(reader.format()) &&
           qint64(reader.size().width()) * reader.size().height() <= mostPixels;
}

} // namespace

QString htmlToPlainText(const QString &html)
{
    constexpr int longestHtml = 20'000; // the parser's time grows with the square of the nesting
    const NoResources resources;
    const auto fragment = QTextDocumentFragment::fromHtml(html.left(longestHtml), &resources);
    return fragment.toPlainText().remove(QChar::ObjectReplacementCharacter);
}

void makePlain(presetgarden::Patch &patch)
{
    patch.title = htmlToPlainText(patch.title);
    patch.excerpt = htmlToPlainText(patch.excerpt);
    patch.author.name.truncate(longestName);
    shorten(patch.categories);
    shorten(patch.tags);
}

QImage decodeArtwork(QByteArray bytes)
{
    constexpr int longestSide = 1024; // the list keeps the artwork of all its presets
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    const QImage image = isSafeToRead(reader) ? reader.read() : QImage();
    if (std::max(image.width(), image.height()) <= longestSide)
        return image;
    return image.scaled(longestSide, longestSide, Qt::KeepAspectRatio, Qt::SmoothTransformation);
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
