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
#include <QHeaderView>
#include <QLayout>
#include <QTreeView>

namespace {

const Setting<QByteArray> windowGeometry{"geometry"}, paneLayout{"state"};
constexpr Setting<int> zoom{"zoom", 100};
constexpr Setting<int> noteStyle{"note_style", NoteValue::MiddleC4};
constexpr Setting<bool> tooltips{"tooltips", true};
constexpr Setting<bool> isFirstRun{"first_run", true};
constexpr Setting<int> nameWidth{"properties/name_width"}; // 0: as it comes

// At each row of tabs but the first, Qt would lay the half-restored window out and lose the sizes.
bool restorePanes(QMainWindow &window)
{
    window.layout()->setEnabled(false);
    const bool isRestored = window.restoreState(paneLayout.value());
    window.layout()->setEnabled(true);
    return isRestored;
}

} // namespace

void MainWindow::restoreSettings()
{
    if (!restoreGeometry(windowGeometry.value()))
        resize(1280, 800);
    if (!restorePanes(*this)) {
        tabifyDockWidget(pane("pipesWidget"), pane("presetgardenWidget"));
        pane("pipesWidget")->raise();
        tabifyDockWidget(pane("eventMonitorWidget"), pane("helpWidget"));
        resizeDocks({pane("pipesWidget"), pane("propertiesWidget")}, {1, 420}, Qt::Horizontal);
        resizeDocks({pane("descriptionWidget")}, {110}, Qt::Vertical);
        resizeDocks({pane("propertiesWidget"), pane("helpWidget")}, {450, 250}, Qt::Vertical);
    }
    if (const int width = nameWidth.value())
        m_properties->view().header()->resizeSection(property::NameColumn, width);
    m_monitor->loadSettings();
    m_sharedPresets->browser().loadSettings();
    setZoom(zoom.value());
    setNoteValueDisplay(noteStyle.value());
    setTooltipsShown(tooltips.value());
    if (isFirstRun.value())
        openHelp();
    isFirstRun.set(false);
}

void MainWindow::saveSettings() const
{
    windowGeometry.set(saveGeometry());
    paneLayout.set(saveState());
    m_monitor->saveSettings();
    m_sharedPresets->browser().saveSettings();
    nameWidth.set(m_properties->view().header()->sectionSize(property::NameColumn));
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
    m_palette->setMinimumWidth(m_palette->sizeHintForColumn(0) + 2 * m_palette->frameWidth() +
                               style()->pixelMetric(QStyle::PM_ScrollBarExtent));
}
