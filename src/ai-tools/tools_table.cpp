/*
 * Shows a row for each AI client and opens the client's web page when its name is clicked.
 * populate() renews the texts and buttons from the entries, and a button reports its click through
 * actionClicked() instead of changing anything itself. ToolLinkItemDelegate both prepares the
 * drawing of the names and computes the area they cover, which linkAt() uses for the mouse cursor
 * and for clicks. Calls of setButtonsEnabled() with false and then true belong together: the first
 * remembers the row with the focus, the second gives it back.
 */
#include "ai-tools/tools_table.h"

#include "base/plain_tool_tip.h"
#include "base/zoom.h"

#include <QDesktopServices>
#include <QHeaderView>
#include <QMouseEvent>
#include <QPushButton>
#include <QStyledItemDelegate>

namespace {

constexpr int websiteRole = Qt::UserRole + 1;

// The row is the ToolStatus.
constexpr const char *statusTexts[] = {
    QT_TRANSLATE_NOOP("ToolsTable", "Not detected"),
    QT_TRANSLATE_NOOP("ToolsTable", "Unlinked"),
    QT_TRANSLATE_NOOP("ToolsTable", "Outdated"),
    QT_TRANSLATE_NOOP("ToolsTable", "Linked"),
};

class NoFocusItemDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        option->state &= ~QStyle::State_HasFocus;
    }
};

// A name, indented, in the colour of links while the mouse is over its cell.
class ToolLinkItemDelegate : public NoFocusItemDelegate
{
public:
    explicit ToolLinkItemDelegate(QWidget *table) : NoFocusItemDelegate(table), m_table(*table) {}

    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        // initStyleOption() takes the margin from the left of the cell, so the hint has to add it
        // or a fitting name would be cut short.
        return NoFocusItemDelegate::sizeHint(option, index) + QSize(margin(), 0);
    }

    // The letters of the name and a pixel around them.
    QRect linkRect(QStyleOptionViewItem option, const QModelIndex &index) const
    {
        // Applies the same indentation and font as the drawing, so the area matches what is on the
        // screen. The option is a copy, and the caller's stays as it was.
        initStyleOption(&option, index);
        const QStyle &style = *m_table.style();
        // The style insets the text of an item by this much when it paints it.
        const int padding = style.pixelMetric(QStyle::PM_FocusFrameHMargin, &option, &m_table) + 1;
        const QRect area = style.subElementRect(QStyle::SE_ItemViewItemText, &option, &m_table)
                               .adjusted(padding, 0, -padding, 0);
        const QFontMetrics font(option.font);
        const QString text = font.elidedText(option.text, option.textElideMode, area.width());
        QSize size = font.tightBoundingRect(text).size();
        // With no outline to measure, the width of the text and the height of the font serve
        // instead.
        if (size.isEmpty())
            size = {font.horizontalAdvance(text), font.height()};
        // In a right-to-left layout alignedRect() mirrors the alignment, so the area follows the
        // name to the other side.
        return QStyle::alignedRect(option.direction, Qt::AlignLeft | Qt::AlignVCenter, size, area)
            .adjusted(-1, -1, 1, 1);
    }

protected:
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        // The base call fills the option from the index, so the changes to rectangle and colour
        // have to follow it.
        NoFocusItemDelegate::initStyleOption(option, index);
        option->rect.adjust(margin(), 0, 0, 0);
        if (option->state & QStyle::State_Enabled && option->state & QStyle::State_MouseOver)
            option->palette.setColor(QPalette::Text, option->palette.color(QPalette::Link));
    }

private:
    // Four pixels at scale 1, six at 1.5.
    int margin() const { return qRound(4 * screenScale(&m_table)); }

    const QWidget &m_table;
};

} // namespace

ToolsTable::ToolsTable(QWidget *parent) : QTableWidget(0, ColumnCount, parent)
{
    setHorizontalHeaderLabels({tr("Tool"), tr("Status"), tr("Action")});
    horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
    // Has to follow the call for all sections, which would otherwise set this column to Stretch
    // too.
    horizontalHeader()->setSectionResizeMode(ActionColumn, QHeaderView::Fixed);
    verticalHeader()->hide();
    // Rows are of one height, with a button or without.
    verticalHeader()->setMinimumSectionSize(2 * fontMetrics().height());
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setEditTriggers(NoEditTriggers);
    setSelectionMode(NoSelection);
    setTabKeyNavigation(false);
    setShowGrid(false);
    // Without tracking, move events arrive only while a mouse button is held, and the cursor would
    // not change over a name.
    setMouseTracking(true);
    setItemDelegate(new NoFocusItemDelegate(this));
    // Takes precedence over the delegate of the whole table. linkAt() casts this column's delegate
    // to ToolLinkItemDelegate, so the two must change together.
    setItemDelegateForColumn(ToolColumn, new ToolLinkItemDelegate(this));
}

void ToolsTable::populate(const QVector<ConfiguratorToolEntry> &tools)
{
    setRowCount(tools.size());
    QWidget *lastTabStop = this;
    for (int row = 0; row < tools.size(); ++row) {
        setTexts(row, tools[row]);
        // A tool that is no longer detected would otherwise keep the button of an earlier call.
        removeCellWidget(row, ActionColumn);
        if (tools[row].status == ToolStatus::NotDetected)
            continue;
        QWidget *const button = addButton(row, tools[row]);
        // Chains the table to the first button and each button to the next, skipping rows without
        // one. With buttons in rows 0 and 2 the order is table, row 0, row 2.
        setTabOrder(std::exchange(lastTabStop, button), button);
    }
    resizeRowsToContents();
    resizeColumnToContents(ActionColumn);
}

void ToolsTable::setTexts(int row, const ConfiguratorToolEntry &tool)
{
    auto *const name = new QTableWidgetItem(tool.name);
    QFont underlined;
    underlined.setUnderline(true);
    name->setFont(underlined);
    name->setToolTip(plainToolTip(tool.website));
    name->setData(websiteRole, tool.website);
    setItem(row, ToolColumn, name);

    auto *const status = new QTableWidgetItem(tr(statusTexts[int(tool.status)]));
    // The list of paths, one to a line, wins over the single path.
    const QString paths =
        tool.configPaths.isEmpty() ? tool.configPath : tool.configPaths.join('\n');
    if (tool.isLinked())
        status->setToolTip(plainToolTip(paths));
    setItem(row, StatusColumn, status);
}

QWidget *ToolsTable::addButton(int row, const ConfiguratorToolEntry &tool)
{
    auto *const button = new QPushButton(tool.isLinked() ? tr("Unlink") : tr("Link"));
    // Captures a copy of the entry, since the reference need not outlive populate().
    connect(button, &QPushButton::clicked, this, [this, tool] { emit actionClicked(tool); });
    setCellWidget(row, ActionColumn, button);
    return button;
}

void ToolsTable::setButtonsEnabled(bool enabled)
{
    // Runs only when disabling. The row is remembered rather than the button, because populate()
    // may replace the button before the focus returns.
    for (int row = 0; row < rowCount() && !enabled; ++row) {
        QWidget *const button = cellWidget(row, ActionColumn);
        if (button && button->hasFocus()) {
            m_rowWithFocus = row;
            setFocus(); // Else it would go on to a button of the dialog.
        }
    }
    for (QPushButton *const button : findChildren<QPushButton *>())
        button->setEnabled(enabled);
    if (!enabled)
        return;
    // The row is used once and reset; for -1 cellWidget() gives null. If the focus has left the
    // table in the meantime, it stays where the user put it. The buttons are enabled above, as a
    // disabled one could not take it.
    QWidget *const button = cellWidget(std::exchange(m_rowWithFocus, -1), ActionColumn);
    if (button && hasFocus())
        button->setFocus();
}

QString ToolsTable::linkAt(const QPoint &position) const
{
    const QModelIndex index = indexAt(position);
    // Covers positions below the last row too: an invalid index has column -1.
    if (index.column() != ToolColumn)
        return {};
    QStyleOptionViewItem option = viewOptions();
    option.rect = visualRect(index);
    const QRect link =
        static_cast<const ToolLinkItemDelegate *>(itemDelegate(index))->linkRect(option, index);
    return link.contains(position) ? index.data(websiteRole).toString() : QString();
}

bool ToolsTable::viewportEvent(QEvent *event)
{
    if (event->type() == QEvent::MouseMove) {
        const bool onLink = !linkAt(static_cast<QMouseEvent *>(event)->pos()).isEmpty();
        viewport()->setCursor(onLink ? Qt::PointingHandCursor : Qt::ArrowCursor);
    } else if (event->type() == QEvent::Leave) {
        viewport()->unsetCursor();
    }
    return QTableWidget::viewportEvent(event);
}

void ToolsTable::mouseReleaseEvent(QMouseEvent *event)
{
    QTableWidget::mouseReleaseEvent(event);
    const QString link = linkAt(event->pos());
    if (event->button() == Qt::LeftButton && !link.isEmpty())
        QDesktopServices::openUrl(QUrl(link));
}
