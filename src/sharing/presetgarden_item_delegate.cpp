// How items are measured and painted.

#include "sharing/presetgarden_item_delegate.h"

#include "base/highlight_colors.h"
#include "base/zoom.h"
#include "sharing/presetgarden_model.h"

#include <QListView>
#include <QPainter>

namespace {

using Model = PresetgardenModel;

constexpr int extraRowFlags = Qt::AlignCenter | int(Qt::TextWordWrap);
constexpr int layoutLifetime = 5000; // ms, for a width that is no longer used

// The display role holds the spinner's character on the busy row and the result code on the error
// row, where it replaces %1.
QString extraRowText(const QModelIndex &index)
{
    const QString text = index.data().toString();
    if (Model::rowType(index) == Model::TYPE_BUSY_INDICATOR)
        return text;
    return PresetgardenItemDelegate::tr(
               "Error loading Presetgarden. (code %1). Please double-check "
               "whether the network is up. Click to retry.")
        .arg(text);
}

void paintThumbnail(QPainter &painter, const QPixmap &thumbnail, const QRectF &rect, double radius)
{
    if (thumbnail.isNull())
        return;
    // A brush, because a clip has rough corners.
    const double scale = rect.width() * thumbnail.devicePixelRatio() / thumbnail.width();
    // The scale follows from the widths alone: 400 pixels at a ratio of 2 are 200 units, so a rect
    // of 100 units gets 100 * 2 / 400 = 0.5. A rect too tall for the picture's shape would show it
    // repeated, as a texture brush tiles.
    QBrush brush(thumbnail);
    brush.setTransform(QTransform::fromScale(scale, scale));
    painter.save();
    painter.setRenderHints(QPainter::SmoothPixmapTransform | QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(brush);
    // A texture starts at the painter's origin, so the origin moves to the corner of the rect.
    painter.translate(rect.topLeft());
    painter.drawRoundedRect(QRectF({}, rect.size()), radius, radius);
    painter.restore();
}

void paintText(QPainter &painter, const ItemLayout::Text &text, const QColor &color)
{
    painter.setPen(color);
    painter.drawText(text.rect, Qt::TextWordWrap, text.text);
}

} // namespace

PresetgardenItemDelegate::PresetgardenItemDelegate(QListView &view, PresetgardenModel &model)
    : QStyledItemDelegate(&view), m_view(view), m_model(model)
{
    // The hover needs moves that come without a pressed button.
    view.setMouseTracking(true);
    view.viewport()->installEventFilter(this);
    using Self = PresetgardenItemDelegate;
    // Layouts are kept by row number. After a reset or a layout change a number may stand for
    // another preset, so all of them go; changed data costs only its own rows.
    connect(&model, &Model::dataChanged, this, &Self::invalidateData);
    connect(&model, &Model::layoutChanged, this, &Self::invalidateLayout);
    connect(&model, &Model::modelReset, this, &Self::invalidateLayout);
}

const ItemLayout &PresetgardenItemDelegate::layoutItem(const QModelIndex &index, int width) const
{
    // Old widths are dropped only when a new one turns up, as during a resize. That comes before
    // operator[] adds an entry whose timer has not been started yet.
    if (!m_layouts.contains(width))
        evictStaleLayouts();
    LayoutsOfWidth &layouts = m_layouts[width];
    layouts.sinceUse.start();
    const int row = index.row();
    // A stored layout is left alone; otherwise an empty one is added and filled below. References
    // into a std::map stay good while other entries are added.
    const auto [entry, isNew] = layouts.byRow.try_emplace(row);
    if (isNew) {
        // Last means last of all pages, not of the rows loaded so far: with a total of 45 it is
        // row 44, as 44 + 1 = 45.
        const bool isLast = uint(row) + 1 == index.data(Model::ROLE_TOTAL_ITEMS).toUInt();
        entry->second = makeItemLayout(index.data(Model::ROLE_PATCH).value<presetgarden::Patch>(),
                                       index.data(Model::ROLE_DESCRIPTION).toString(),
                                       {width, zoomedScale(&m_view), row == 0, isLast}, m_fonts);
    }
    return entry->second;
}

void PresetgardenItemDelegate::evictStaleLayouts() const
{
    std::erase_if(m_layouts, [](const auto &width) {
        return width.second.sinceUse.hasExpired(layoutLifetime);
    });
}

void PresetgardenItemDelegate::invalidateData(const QModelIndex &topLeft,
                                              const QModelIndex &bottomRight)
{
    for (auto &[width, layouts] : m_layouts) {
        std::map<int, ItemLayout> &rows = layouts.byRow;
        // Both ends are included: for rows 3 to 5 this erases from the first stored row not below
        // 3 up to the first above 5.
        rows.erase(rows.lower_bound(topLeft.row()), rows.upper_bound(bottomRight.row()));
    }
}

// The viewport's width counts: the option's is another while the view lays its rows out.
QSize PresetgardenItemDelegate::sizeHint(const QStyleOptionViewItem &,
                                         const QModelIndex &index) const
{
    const int width = m_view.viewport()->width();
    if (Model::rowType(index) == Model::TYPE_ITEM)
        return layoutItem(index, width).sizeHint;
    const QRect text =
        QFontMetrics(m_fonts.text).boundingRect(0, 0, width, 0, extraRowFlags, extraRowText(index));
    return {text.width(), text.height() + text.height() / 2};
}

void PresetgardenItemDelegate::paint(QPainter *painter, const QStyleOptionViewItem &viewOption,
                                     const QModelIndex &index) const
{
    // The view's own idea of the hovered row lags behind when the list scrolls.
    QStyleOptionViewItem option = viewOption;
    option.state.setFlag(QStyle::State_MouseOver, m_mouse && option.rect.contains(*m_mouse));
    // Painting a row moves the origin and changes pen and font, which must not carry over to the
    // next row.
    painter->save();
    if (Model::rowType(index) == Model::TYPE_ITEM)
        paintItem(*painter, option, index);
    else
        paintExtraRow(*painter, option, index);
    painter->restore();
}

void PresetgardenItemDelegate::paintItem(QPainter &painter, const QStyleOptionViewItem &option,
                                         const QModelIndex &index) const
{
    const ItemLayout &item = layoutItem(index, m_view.viewport()->width());
    const HighlightColors colors = highlightColors(option);
    painter.fillRect(option.rect, colors.background);
    // From here on coordinates count from the item's corner, as in its layout. The background
    // above still needs those of the viewport.
    painter.translate(option.rect.topLeft());
    paintThumbnail(painter, index.data(Model::ROLE_THUMBNAIL).value<QPixmap>(), item.imageRect,
                   6 * zoomedScale(&m_view));

    painter.setFont(m_fonts.title);
    paintText(painter, item.title, colors.text);
    painter.setFont(m_fonts.text);
    for (const TagChip &chip : item.chips) {
        // Chips in different rows can have equal rects, so the row is compared as well.
        const bool isHovered = m_hovered == std::pair(index, chip.rect);
        painter.setPen(isHovered ? colors.text : colors.secondaryText);
        painter.drawText(chip.rect, Qt::TextDontClip, chip.text);
    }
    paintText(painter, item.description, colors.text);
    paintText(painter, item.stats, colors.secondaryText);
}

void PresetgardenItemDelegate::paintExtraRow(QPainter &painter, const QStyleOptionViewItem &option,
                                             const QModelIndex &index) const
{
    const QStyle &style = *m_view.style();
    // The panel shows the hover state that paint() has set, so the row that takes a click responds
    // to the mouse.
    if (Model::rowType(index) == Model::TYPE_QUERYING_ERROR)
        style.drawPrimitive(QStyle::PE_PanelItemViewItem, &option, &painter, &m_view);
    painter.setFont(m_fonts.text);
    style.drawItemText(&painter, option.rect, extraRowFlags, option.palette,
                       option.state & QStyle::State_Enabled, extraRowText(index), QPalette::Text);
}
