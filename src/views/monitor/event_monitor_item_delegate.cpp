/*
 * Paints the cells of the monitor so that figures line up in columns, and lets a notice run across
 * several cells. paint chooses for each cell: a part of the notice, text in pieces of fixed
 * widths, or the base class's drawing where the pieces do not fit. cellWidth and paintTabular
 * split and measure a text with the same helpers, so a width that cellWidth gives holds what is
 * painted.
 */
#include "views/monitor/event_monitor_item_delegate.h"

#include "views/monitor/event_model.h"

#include <QAbstractItemView>
#include <QPainter>
#include <QtMath>

namespace {

// The font has narrow blanks, and figures of several widths. A table needs them wide and alike.
bool isTabular(QChar character) { return character.isDigit() || character == ' '; }

// Each figure and blank alone, and the words between them whole.
QStringList piecesOf(const QString &text)
{
    // "CC 7 12" gives six pieces: CC, blank, 7, blank, 1, 2. A piece is never empty, so its first
    // character tells its kind.
    QStringList pieces;
    for (const QChar character : text) {
        if (pieces.isEmpty() || isTabular(character) || isTabular(pieces.last().front()))
            pieces << QString();
        pieces.last() += character;
    }
    return pieces;
}

double pieceWidth(const QString &piece, const QFontMetricsF &font)
{
    constexpr double blank = 0.8;
    if (!isTabular(piece.front()))
        return font.horizontalAdvance(piece);
    // If 0 is 10 pixels wide, the blanks and figures of "CC 7 12" take 2 * 8 + 3 * 10 = 46.
    return font.horizontalAdvance('0') * (piece == " " ? blank : 1);
}

int textMargin(const QWidget &view)
{
    return view.style()->pixelMetric(QStyle::PM_FocusFrameHMargin, nullptr, &view) + 1;
}

void paintTabular(QPainter &painter, const QStyleOptionViewItem &option, const QString &text)
{
    const bool isSelected = option.state & QStyle::State_Selected;
    const QFontMetricsF font(option.font);
    painter.save();
    // paint hands on the option without a text, so the style draws just the background and the
    // selection; the pieces are put on top.
    option.widget->style()->drawControl(QStyle::CE_ItemViewItem, &option, &painter, option.widget);
    painter.setFont(option.font);
    painter.setPen(option.palette.color(isSelected ? QPalette::HighlightedText : QPalette::Text));
    QRectF place = option.rect.translated(textMargin(*option.widget), 0);
    const QStringList pieces = piecesOf(text);
    for (const QString &piece : pieces) {
        place.setWidth(pieceWidth(piece, font));
        painter.drawText(place, Qt::AlignCenter | Qt::TextDontClip, piece);
        // In a QRectF, right is left plus width, so the next piece begins exactly where this one
        // ends.
        place.moveLeft(place.right());
    }
    painter.restore();
}

// Each cell paints its part of the sentence.
void paintNotice(QPainter &painter, const QStyleOptionViewItem &option, const QModelIndex &index,
                 const QAbstractItemView &view)
{
    const QString notice = index.data(EventModel::NoticeRole).toString();
    const QStyle &style = *view.style();
    const bool isSelected = option.state & QStyle::State_Selected;
    QStyleOptionViewItem sentence = option;
    sentence.text = notice;
    sentence.features |= QStyleOptionViewItem::HasDisplay;
    // Laid out alike for each cell, from the left of Type to the edge of the viewport. The clip
    // below leaves the part over the cell itself, so the parts join into one sentence.
    sentence.rect = view.visualRect(index.siblingAtColumn(EventModel::Type));
    sentence.rect.setRight(view.viewport()->width() - 1);
    const int margin = textMargin(view);
    const QRect rect = style.subElementRect(QStyle::SE_ItemViewItemText, &sentence, &view)
                           .adjusted(margin, 0, -margin, 0);

    painter.save();
    painter.setClipRect(option.rect);
    style.drawPrimitive(QStyle::PE_PanelItemViewItem, &option, &painter, &view);
    style.drawItemText(&painter, rect, Qt::AlignLeft | Qt::AlignVCenter, option.palette,
                       option.state & QStyle::State_Enabled,
                       option.fontMetrics.elidedText(notice, Qt::ElideRight, rect.width()),
                       isSelected ? QPalette::HighlightedText : QPalette::Text);
    painter.restore();
}

} // namespace

int EventMonitorItemDelegate::cellWidth(const QString &text, const QWidget &view)
{
    const QFontMetricsF font(view.font());
    double width = 2 * textMargin(view);
    const QStringList pieces = piecesOf(text);
    for (const QString &piece : pieces)
        width += pieceWidth(piece, font);
    // Rounded up, as paint compares with whole pixels: 52.3 needs 53.
    return qCeil(width);
}

void EventMonitorItemDelegate::paint(QPainter *painter, const QStyleOptionViewItem &option,
                                     const QModelIndex &index) const
{
    const bool isNotice = !index.data(EventModel::NoticeRole).toString().isEmpty();
    const QString text = index.data().toString();
    const auto *const view = qobject_cast<const QAbstractItemView *>(option.widget);
    if (view && isNotice && index.column() != EventModel::Timestamp)
        paintNotice(*painter, option, index, *view);
    else if (view && cellWidth(text, *view) <= option.rect.width())
        paintTabular(*painter, option, text);
    else
        QStyledItemDelegate::paint(painter, option, index); // narrower, and elided if need be
}
