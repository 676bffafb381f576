/*
 * Paints each result as three lines of text with a row of push buttons at the right, and turns
 * left clicks on those buttons into onChoose calls. The buttons are no widgets: painting and hit
 * testing both compute their rectangles with buttonRect(), so what is drawn is also what reacts.
 * editorEvent() remembers a press as an index and a button number; paint() reads them for the
 * sunken look, and the release compares itself with them.
 */
#include "views/browser/binding_delegate.h"

#include "base/highlight_colors.h"
#include "views/browser/parameter_picker_model.h"

#include <QListView>
#include <QMouseEvent>
#include <QPainter>

#include <algorithm>

namespace {

constexpr int buttonGap = 6;

// One width for all buttons, whatever their label, so that a position follows from the button's
// number alone.
int buttonWidth(const QStyleOptionViewItem &option)
{
    return std::max(option.fontMetrics.horizontalAdvance("NRPN") + 20, 60);
}

// Counts back from the right edge. With row.right() = 499, a width of 60 and two buttons, button 0
// starts at 499 - 2 * 66 - 8 = 359 and button 1 at 425.
QRect buttonRect(const QStyleOptionViewItem &option, int button, int buttons)
{
    const QRect &row = option.rect;
    const int width = buttonWidth(option), height = std::max(option.fontMetrics.height() + 10, 28);
    return {row.right() - (buttons - button) * (width + buttonGap) - 8,
            row.center().y() - height / 2, width, height};
}

// -1: none
int buttonAt(const QPoint &position, const QStyleOptionViewItem &option, int buttons)
{
    for (int button = 0; button < buttons; ++button) {
        if (buttonRect(option, button, buttons).contains(position))
            return button;
    }
    return -1;
}

QFont smallFont(QFont font)
{
    constexpr double scale = 0.85;
    // A font has a size in pixels or in points and reports -1 for the other, so it is scaled in
    // its own unit. 12 pixels become 10; 9 would become 7.65 and are held at 8.
    if (font.pixelSize() > 0)
        font.setPixelSize(std::max(qRound(font.pixelSize() * scale), 8));
    else
        font.setPointSizeF(font.pointSizeF() * scale);
    return font;
}

void drawText(QPainter &painter, const QRect &rect, int alignment, const QFont &font,
              const QColor &color, const QString &text)
{
    // The font comes first, because painter.fontMetrics() below measures with the current one.
    painter.setFont(font);
    painter.setPen(color);
    painter.drawText(rect, alignment | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(text, Qt::ElideRight, rect.width()));
}

} // namespace

BindingDelegate::BindingDelegate(const ParameterPickerModel &model, QListView &results)
    : QStyledItemDelegate(&results), m_model(model), m_results(results)
{}

QSize BindingDelegate::sizeHint(const QStyleOptionViewItem &option, const QModelIndex &) const
{
    // paint() insets the text by 8 at top and bottom, which leaves 8 of the 24 as space between
    // the three lines.
    return {360, 3 * option.fontMetrics.height() + 24};
}

void BindingDelegate::paint(QPainter *painter, const QStyleOptionViewItem &item,
                            const QModelIndex &index) const
{
    const PickerRow &row = m_model.rowAt(index.row());
    const QStringList protocols = bindingProtocols(row);
    const QPoint mouse = m_results.viewport()->mapFromGlobal(QCursor::pos());
    QStyleOptionViewItem option = item;
    initStyleOption(&option, index);
    // Replaces the hover flag of the view before the colors are derived, so that row and buttons
    // follow the same cursor position.
    option.state.setFlag(QStyle::State_MouseOver, option.rect.contains(mouse));
    const HighlightColors colors = highlightColors(option);

    painter->save();
    painter->fillRect(option.rect, colors.background);
    QFont bold = option.font;
    bold.setBold(true);
    QStringList source = {row.manufacturerName, row.productName, row.section};
    // Without empty names the joined line has no stray separators.
    source.removeAll({});
    const QRect lines = option.rect.adjusted(10, 8, -10, -8);
    const int buttonsWidth = protocols.size() * (buttonWidth(option) + buttonGap);
    // Two buttons of width 60 take 2 * 66 + 10 = 142 from the first two lines; the protocol line
    // keeps the full width.
    const QRect besideButtons = lines.adjusted(0, 0, -buttonsWidth - 10, 0);
    drawText(*painter, besideButtons, Qt::AlignTop, bold, colors.text, row.parameterName);
    drawText(*painter, besideButtons, Qt::AlignVCenter, option.font, colors.secondaryText,
             row.standard ? tr("Standard RPN") : source.join(" / "));
    drawText(*painter, lines, Qt::AlignBottom, smallFont(option.font), colors.secondaryText,
             row.protocolLabel);
    painter->restore();

    for (int i = 0; i < protocols.size(); ++i) {
        QStyleOptionButton button;
        button.rect = buttonRect(option, i, protocols.size());
        button.text = protocols[i];
        button.palette = option.palette;
        button.fontMetrics = option.fontMetrics;
        const bool isHovered = button.rect.contains(mouse);
        // A pressed button rises again while the cursor is elsewhere, although the press is still
        // remembered.
        const bool isPressed = isHovered && m_pressedIndex == index && m_pressedButton == i;
        button.state = QStyle::State_Enabled;
        button.state |= isPressed ? QStyle::State_Sunken : QStyle::State_Raised;
        button.state.setFlag(QStyle::State_MouseOver, isHovered);
        m_results.style()->drawControl(QStyle::CE_PushButton, &button, painter, &m_results);
    }
}

bool BindingDelegate::editorEvent(QEvent *event, QAbstractItemModel *,
                                  const QStyleOptionViewItem &option, const QModelIndex &index)
{
    if (event->type() == QEvent::MouseMove) // from one button to the next
        m_results.update(index);
    const bool isPress = event->type() == QEvent::MouseButtonPress;
    if (!isPress && event->type() != QEvent::MouseButtonRelease)
        return false;
    const auto *const mouse = static_cast<QMouseEvent *>(event);
    if (mouse->button() != Qt::LeftButton)
        return false;

    const PickerRow &row = m_model.rowAt(index.row());
    const QStringList protocols = bindingProtocols(row);
    const int button = buttonAt(mouse->pos(), option, protocols.size());
    // Compares with the remembered press, so it must come before the two assignments below
    // overwrite that.
    const bool isClick =
        !isPress && button >= 0 && m_pressedIndex == index && m_pressedButton == button;
    // A release, or a press beside the buttons, forgets the press: no row equals the invalid
    // index.
    m_pressedIndex = isPress && button >= 0 ? index : QModelIndex();
    m_pressedButton = button;
    m_results.update(index);
    // onChoose is called without a check, so it must be set before the view receives clicks.
    if (isClick)
        onChoose(row, protocols[button]);
    return button >= 0;
}
