/*
 * Computes the geometry of one list item: the thumbnail at the left, and beside it the title, the
 * line of chips, the description and the statistics. makeItemLayout() places them from top to
 * bottom in a TextColumn, whose top moves down with each part, so the order of the calls is the
 * order on the screen. chipAt() then finds the chip under a point in the finished layout.
 */
#include "sharing/item_layout.h"

#include "base/elided_text.h"
#include "sharing/presentation.h"

#include <QCoreApplication>
#include <QFontMetricsF>
#include <QRegularExpression>

using namespace presetgarden;

namespace {

// The column beside the thumbnail, filled from the top.
struct TextColumn {
    ItemLayout::Text add(const QString &text, const QFontMetricsF &metrics)
    {
        const int flags = Qt::AlignLeft | Qt::AlignTop | Qt::TextWordWrap;
        // The height of 0 sets no limit: text aligned to the top runs on below it, and the result
        // tells how high the wrapped text is.
        const QRectF rect = metrics.boundingRect(QRectF(left, top, width, 0), flags, text);
        top = rect.bottom();
        // Keeps the column's full width, not the narrower one measured, so that the text has the
        // same room as when it was wrapped.
        return {text, QRectF(left, rect.top(), width, rect.height())};
    }

    const double left, width;
    double top;
};

struct Texts {
    Q_DECLARE_TR_FUNCTIONS(PresetgardenItemDelegate)
};

QString patchStatsText(const Patch &patch)
{
    return Texts::tr("modified: %1, downloads: %2")
        .arg(modifiedText(patch), QString::number(patch.download_count))
        .replace(": ", ":\u00a0"); // a number stays on the line of its name
}

std::vector<TagChip> chipsOf(const Patch &patch)
{
    const auto plain = [](const QString &word) {
        return TagChip{
            TT_PLAIN_TEXT, {0, {}, word}
        };
    };
    std::vector<TagChip> chips{
        plain(Texts::tr("by")), TagChip{TT_AUTHOR, patch.author},
         plain(Texts::tr(", tags:"))
    };
    for (const TaxonomyInline &category : patch.categories)
        chips.push_back({TT_CATEGORY, category});
    for (const TaxonomyInline &tag : patch.tags)
        chips.push_back({TT_TAG, tag});
    return chips;
}

double gapAfter(TagType type, const QFontMetricsF &metrics)
{
    constexpr double betweenTags = 8;
    if (type == TT_AUTHOR) // a comma follows
        return 0;
    return type == TT_PLAIN_TEXT ? metrics.horizontalAdvance(' ') : betweenTags;
}

// A chip that is wider than the column is cut, and has a line for itself.
void flowChips(std::vector<TagChip> &chips, const QFontMetricsF &metrics, TextColumn &column)
{
    double used = 0; // of the current line
    for (TagChip &chip : chips) {
        QString name = chip.tag.name.simplified().toLower();
        // The first chip of a line never wraps, or a wide one would leave an empty line above it.
        // With 150 of 200 pixels used, a name of 60 goes to the next line.
        if (used > 0 && used + metrics.horizontalAdvance(name) > column.width) {
            column.top += metrics.lineSpacing();
            used = 0;
            if (chip.type == TT_PLAIN_TEXT)
                name.remove(", "); // no line begins with a comma
        }
        // Measured again, since the comma may be gone.
        const double width = metrics.horizontalAdvance(name);
        chip.text = metrics.elidedText(name, Qt::ElideRight, column.width);
        chip.rect = {column.left + used, column.top, std::min(width, column.width),
                     metrics.height()};
        // Adds the uncut width: after a chip wider than the column, this exceeds the column and
        // sends the next chip to a new line.
        used += width + gapAfter(chip.type, metrics);
    }
    // The loop moves down only between lines, so the last one is still to be counted.
    column.top += metrics.lineSpacing();
}

QString twoLinesOf(QString text, const QFont &font, double width)
{
    // Only blanks and CRLF pairs are merged; a line feed by itself stays.
    static const QRegularExpression blanks("(\r\n| )+");
    const QFontMetrics metrics(font);
    return elidedMultilineText(text.replace(blanks, " ").trimmed(), font, {}, metrics, int(width),
                               2 * metrics.lineSpacing());
}

} // namespace

const TagChip *ItemLayout::chipAt(const QPointF &point) const
{
    const auto hit = std::ranges::find_if(chips, [&point](const TagChip &chip) {
        return chip.type != TT_PLAIN_TEXT && chip.rect.contains(point);
    });
    // Points into chips, so it holds only as long as the layout is neither changed nor destroyed.
    return hit == chips.end() ? nullptr : &*hit;
}

ItemFonts::ItemFonts()
{
    // Both sizes derive from the default one, read before it is changed: 10 points give 12 for the
    // text and 15 for the title.
    const double size = text.pointSizeF();
    // As one text with commas, the families would be measured as one font and painted as another.
    text.setFamily("Arial");
    text.setFamilies({"Arial", "Helvetica", "sans-serif"});
    text.setPointSizeF(1.2 * size);
    title = text;
    title.setPointSizeF(1.5 * size);
}

ItemLayout makeItemLayout(const Patch &patch, const QString &description, const ItemPlace &place,
                          const ItemFonts &fonts)
{
    const double margin = 6 * place.scale, image = 80 * place.scale;
    ItemLayout item;
    // At a scale of 1, this is a width of up to 80 + 4 * 6 = 104.
    if (place.width <= image + 4 * margin) {
        item.imageRect = {0, 0, image, image};
        item.sizeHint = item.imageRect.size().toSize();
        return item;
    }
    // Neighbours contribute half a margin each, so the gap between two items equals the margin at
    // either end of the result.
    const double top = place.isFirst ? margin : margin / 2;
    const double bottom = place.isLast ? margin : margin / 2;
    // 6 + 80 + 3 = 89 at a scale of 1, which leaves 211 of a width of 300 for the texts.
    const double left = margin + image + margin / 2;
    item.imageRect = QRect(int(margin), int(top), int(image), int(image));

    const QFontMetricsF metrics(fonts.text);
    TextColumn column{left, place.width - left, top};
    item.title = column.add(patch.title.toUpper(), QFontMetricsF(fonts.title));
    item.chips = chipsOf(patch);
    flowChips(item.chips, metrics, column);
    item.description = column.add(twoLinesOf(description, fonts.text, column.width), metrics);
    column.top += metrics.leading();
    item.stats = column.add(patchStatsText(patch), metrics);
    item.sizeHint = {place.width, int(top + std::max(image, column.top) + bottom)};
    return item;
}
