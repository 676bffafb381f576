#include "app/main_window.h"

#include "app/choice_menu.h"
#include "base/editor_window.h"
#include "base/settings.h"
#include "base/zoom.h"
#include "model/pipes/value_texts.h"
#include "sharing/shared_presets.h"
#include "views/grid/pipeline_view.h"
#include "views/grid/pipes_list.h"
#include "views/monitor/event_monitor.h"
#include "views/properties/properties_pane.h"

#include <QActionGroup>
#include <QLayout>
#include <QScreen>
#include <QStyle>
#include <QTimer>

namespace {

const Setting<QByteArray> windowGeometry{"geometry"}, paneLayout{"state"};
constexpr Setting<int> zoom{"zoom", 100};
constexpr Setting<int> noteStyle{"note_style", NoteValue::MiddleC4};
constexpr Setting<bool> tooltips{"tooltips", true};
constexpr Setting<bool> isFirstRun{"first_run", true};
constexpr Setting<int> nameWidth{"properties/name_width"}; // 0: as the names need it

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

void MainWindow::restoreSettings()
{
    restoreLayout();
    m_properties->setNameWidth(nameWidth.value());
    m_monitor->loadSettings();
    m_sharedPresets->browser().loadSettings();
    setZoom(zoom.value());
    setNoteValueDisplay(noteStyle.value());
    setTooltipsShown(tooltips.value());
    if (isFirstRun.value())
        openHelp();
    isFirstRun.set(false);
}

void MainWindow::restoreLayout()
{
    if (!restoreGeometry(windowGeometry.value()))
        resize(firstSize(*this));
    if (!restorePanes(*this))
        arrangePanes();
    // A floating pane that comes up before the window ends behind it.
    for (QDockWidget *const dock : findChildren<QDockWidget *>()) {
        if (dock->isFloating() && !dock->isHidden()) {
            dock->hide();
            QTimer::singleShot(0, dock, &QWidget::show);
        }
    }
}

// The monitor's columns need most room on the right; the grid keeps what the panes leave.
void MainWindow::arrangePanes()
{
    const int line = fontMetrics().height();
    const int right = std::min(m_monitor->sizeHint().width(), width() * 45 / 100);
    tabifyDockWidget(pane("pipesWidget"), pane("presetgardenWidget"));
    pane("pipesWidget")->raise();
    tabifyDockWidget(pane("eventMonitorWidget"), pane("helpWidget"));
    resizeDocks({pane("pipesWidget"), pane("propertiesWidget")}, {1, right}, Qt::Horizontal);
    resizeDocks({pane("descriptionWidget")}, {6 * line}, Qt::Vertical);
    resizeDocks({pane("propertiesWidget"), pane("helpWidget")}, {height() / 2, height() * 3 / 8},
                Qt::Vertical);
}

void MainWindow::saveSettings() const
{
    windowGeometry.set(saveGeometry());
    paneLayout.set(saveState());
    m_monitor->saveSettings();
    m_sharedPresets->browser().saveSettings();
    nameWidth.set(m_properties->chosenNameWidth());
}

void MainWindow::setZoom(int percent)
{
    const int level = setEditorZoom(percent);
    zoom.set(level);
    m_zoomChoices->check(level);
    onDpiChanged();
}

void MainWindow::setNoteValueDisplay(int style)
{
    ::setNoteValueDisplay(style);
    noteStyle.set(style);
    m_noteChoices->check(style);
    m_properties->model().refreshTexts();
    m_monitor->refreshData();
    m_grid->viewport()->update();
}

void MainWindow::setTooltipsShown(bool shown)
{
    setShowTooltips(shown);
    tooltips.set(shown);
    m_commands.action("actionShowTooltips").setChecked(shown);
}

void MainWindow::onDpiChanged()
{
    m_grid->onDpiChanged();
    m_monitor->onDpiChanged();
    m_sharedPresets->browser().onDpiChanged();
    m_palette->onDpiChanged();

    // The palette grows and shrinks by as much as its entries do.
    const int needed = m_palette->sizeHintForColumn(0) + 2 * m_palette->frameWidth() +
                       style()->pixelMetric(QStyle::PM_ScrollBarExtent);
    const int width = pane("pipesWidget")->width() + needed - m_palette->minimumWidth();
    m_palette->setMinimumWidth(needed);
    if (m_palette->isVisible())
        resizeDocks({pane("pipesWidget")}, {width}, Qt::Horizontal);
}
