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
}

QImage decodeArtwork(QByteArray bytes)
{
    constexpr qint64 mostPixels = 32 << 20; // a few bytes can announce gigabytes
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    const QSize size = reader.size();
    return qint64(size.width()) * size.height() > mostPixels ? QImage() : reader.read();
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
