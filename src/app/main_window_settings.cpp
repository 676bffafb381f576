/*
 * Applies the user's settings at the start and keeps them for the next one. Zoom, note style and
 * tooltips are stored by their setters at each change, while the layout, the name width and the
 * settings of the monitor and the preset browser wait for saveSettings(). The menus must exist
 * before restoreSettings(), because the setters check their entries.
 */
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

namespace {

constexpr Setting<int> zoom{"zoom", 100};
constexpr Setting<int> noteStyle{"note_style", NoteValue::MiddleC4};
constexpr Setting<bool> tooltips{"tooltips", true};
constexpr Setting<bool> isFirstRun{"first_run", true};
constexpr Setting<int> nameWidth{"properties/name_width"}; // 0: as the names need it

} // namespace

void MainWindow::restoreSettings()
{
    m_panes.restoreLayout(m_monitor->sizeHint().width());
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

void MainWindow::saveSettings() const
{
    m_panes.saveLayout();
    m_monitor->saveSettings();
    m_sharedPresets->browser().saveSettings();
    nameWidth.set(m_properties->chosenNameWidth());
}

void MainWindow::setZoom(int percent)
{
    // The level that comes back is what gets stored and checked, as it may differ from the
    // requested percentage.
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
    // The views build their texts from the global style, so they are refreshed only after it has
    // changed.
    m_properties->model().refreshTexts();
    m_monitor->refreshData();
    m_grid->viewport()->update();
}

void MainWindow::setTooltipsShown(bool shown)
{
    setShowTooltips(shown);
    tooltips.set(shown);
    // This matters when settings are restored. After a click, the action already has this state,
    // and setting it again emits no signal.
    m_commands.action("actionShowTooltips").setChecked(shown);
}

void MainWindow::onDpiChanged()
{
    m_grid->onDpiChanged();
    m_monitor->onDpiChanged();
    m_sharedPresets->browser().onDpiChanged();
    m_palette->onDpiChanged();
    // Comes last, since the width is measured from the palette's entries at their new size.
    m_panes.fitPalette(*m_palette);
}
