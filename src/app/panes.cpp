#include "app/panes.h"

#include "base/settings.h"

#include <QAbstractItemView>
#include <QScreen>
#include <QStyle>
#include <QTimer>
#include <QVBoxLayout>

namespace {

const Setting<QByteArray> windowGeometry{"geometry"}, paneLayout{"state"};
constexpr Setting<int> widthBehindTab{"width_behind_tab"};

// At each row of tabs but the first, Qt would lay the half-restored window out and lose the sizes.
bool restorePanes(QMainWindow &window)
{
    window.layout()->setEnabled(false);
    const bool isRestored = window.restoreState(paneLayout.value());
    window.layout()->setEnabled(true);
    return isRestored;
}

// Measured in lines of text. A small screen keeps room for the window's frame.
QSize firstSize(const QWidget &window)
{
    constexpr QSize wanted{88, 54}, frame{2, 3};
    const int line = window.fontMetrics().height();
    return (wanted * line).boundedTo(window.screen()->availableSize() - frame * line);
}

} // namespace

Panes::Panes(QMainWindow &window) : m_window(window)
{
    window.setCorner(Qt::BottomLeftCorner, Qt::LeftDockWidgetArea);
    window.setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
}

// To Qt, the content of a pane behind another tab is still visible, and Tab leads to it; only the
// dock tells better. The content is hidden inside a frame, because a dock whose own widget is
// hidden loses its size.
void Panes::add(Qt::DockWidgetArea area, const char *name, const QString &title, QWidget *content)
{
    auto *const dock = new QDockWidget(title, &m_window);
    dock->setObjectName(name);
    auto *const frame = new QWidget(dock);
    auto *const layout = new QVBoxLayout(frame);
    layout->setContentsMargins({});
    layout->addWidget(content);
    dock->setWidget(frame);
    m_window.addDockWidget(area, dock);
    QObject::connect(dock, &QDockWidget::visibilityChanged, content, [this, content](bool visible) {
        if (m_window.isMinimized())
            return;
        content->setVisible(visible);
        if (!visible) // The help would go on to its next link instead.
            content->clearFocus();
    });
}

void Panes::keepWidth(const char *name)
{
    QDockWidget &dock = *pane(name);
    const auto restore = [this, &dock] {
        if (const int width = std::exchange(m_keptWidth, 0))
            m_window.resizeDocks({&dock}, {width}, Qt::Horizontal);
    };
    QObject::connect(&dock, &QDockWidget::visibilityChanged, &dock, [=, this, &dock](bool visible) {
        if (visible)
            QTimer::singleShot(0, &dock, restore); // Qt is in the middle of the layout
        else if (m_keptWidth == 0)
            m_keptWidth = dock.width();
    });
}

void Panes::restoreLayout(int rightWidth)
{
    m_keptWidth = widthBehindTab.value();
    if (!m_window.restoreGeometry(windowGeometry.value()))
        m_window.resize(firstSize(m_window));
    if (!restorePanes(m_window))
        arrange(rightWidth);
    // A floating pane that comes up before the window ends behind it.
    for (QDockWidget *const dock : m_window.findChildren<QDockWidget *>()) {
        if (dock->isFloating() && !dock->isHidden()) {
            dock->hide();
            QTimer::singleShot(0, dock, &QWidget::show);
        }
    }
}

// The grid keeps what the panes leave.
void Panes::arrange(int rightWidth)
{
    const int line = m_window.fontMetrics().height();
    const int right = std::min(rightWidth, m_window.width() * 45 / 100);
    m_window.tabifyDockWidget(pane("pipesWidget"), pane("presetgardenWidget"));
    pane("pipesWidget")->raise();
    m_window.tabifyDockWidget(pane("eventMonitorWidget"), pane("helpWidget"));
    m_window.resizeDocks({pane("pipesWidget"), pane("propertiesWidget")}, {1, right},
                         Qt::Horizontal);
    m_window.resizeDocks({pane("descriptionWidget")}, {6 * line}, Qt::Vertical);
    m_window.resizeDocks({pane("propertiesWidget"), pane("helpWidget")},
                         {m_window.height() / 2, m_window.height() * 3 / 8}, Qt::Vertical);
}

void Panes::saveLayout() const
{
    windowGeometry.set(m_window.saveGeometry());
    paneLayout.set(m_window.saveState());
    widthBehindTab.set(m_keptWidth);
}

// The pane grows and shrinks by as much as the entries do.
void Panes::fitPalette(QAbstractItemView &palette)
{
    const int needed = palette.sizeHintForColumn(0) + 2 * palette.frameWidth() +
                       palette.style()->pixelMetric(QStyle::PM_ScrollBarExtent);
    const int width = pane("pipesWidget")->width() + needed - palette.minimumWidth();
    palette.setMinimumWidth(needed);
    if (palette.isVisible())
        m_window.resizeDocks({pane("pipesWidget")}, {width}, Qt::Horizontal);
}
