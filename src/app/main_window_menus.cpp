/*
 * Builds the menus and the tool bar of the main window. Most commands are rows of a table: a name,
 * a text, shortcuts and what to do, which m_commands turns into actions that can be found by name.
 * The tool bar looks its actions up there instead of making its own, so createMenus() has to run
 * before createToolBar(). It also has to run before the settings are restored, because they check
 * entries in the zoom and note menus made here.
 */
#include "app/main_window.h"

#include "app/choice_menu.h"
#include "app/svg_icon.h"
#include "base/zoom.h"
#include "model/pipes/edit_values.h"
#include "views/grid/pipeline_view.h"

#include <QDesktopServices>
#include <QDockWidget>
#include <QToolBar>

namespace {

void openMakerPage(const QString &path) { QDesktopServices::openUrl(makerPageUrl(path)); }

// The percentage serves as both text and value: 150 reads "150 %" and reaches choose as 150. The
// caller keeps the result to step through the levels or check one.
ChoiceMenu *addZoomLevels(QMenu &menu, const std::function<void(int)> &choose)
{
    auto *const levels = new ChoiceMenu(menu, choose);
    for (const int percent : zoomLevels) {
        QAction &level = levels->add(QString("%1 %").arg(percent), percent);
        // Ctrl+0 exists only as long as zoomLevels contains 100.
        if (percent == 100)
            level.setShortcut(QKeySequence("Ctrl+0"));
    }
    return levels;
}

// The styles differ in the octave given to note 60. With C4 for 60, note 72 is C5 and note 48 is
// C3. The & marks the key that picks an entry in the open menu, so N, 5, 4 and 3 must stay
// different.
ChoiceMenu *addNoteStyles(QMenu &menu, const std::function<void(int)> &choose)
{
    auto *const styles = new ChoiceMenu(menu, choose);
    styles->add(MainWindow::tr("&Note Number"), NoteValue::Numbers);
    styles->add(MainWindow::tr("Middle C (60) - C&5"), NoteValue::MiddleC5);
    styles->add(MainWindow::tr("Middle C (60) - C&4"), NoteValue::MiddleC4);
    styles->add(MainWindow::tr("Middle C (60) - C&3"), NoteValue::MiddleC3);
    return styles;
}

// Qt counts an entry of a menu as part of the menu bar, too, which has the focus while the menus
// are used by keys. The shortcut is only for the grid.
class GridShortcut final : public QObject
{
public:
    // The action owns this object, so the caller needs no pointer to it. The grid is kept by
    // reference and has to be there for as long as shortcuts can arrive.
    GridShortcut(QAction &action, QWidget &grid) : QObject(&action), m_grid(grid)
    {
        // With this context, the key works only while a widget that holds the action has the
        // focus. That is why the grid gets the action in addition to the menu.
        action.setShortcutContext(Qt::WidgetShortcut);
        grid.addAction(&action);
        action.installEventFilter(this);
    }

    // Returning true swallows the event before the action is triggered. If Del is pressed while
    // the menu bar has the focus, the grid has none, so nothing is removed. A click on the entry
    // sends no shortcut event and still works.
    bool eventFilter(QObject *, QEvent *event) override
    {
        return event->type() == QEvent::Shortcut && !m_grid.hasFocus();
    }

private:
    const QWidget &m_grid;
};

} // namespace

// clang-format off
void MainWindow::createMenus()
{
    m_commands.add(m_commands.addMenu("menu_File", tr("&File")), {
        {"actionNew",    tr("&New"),        "Ctrl+N",       [this] { newDocument(); }},
        {"actionOpen",   tr("&Open..."),    "Ctrl+O",       [this] { openDocument(); }},
        {"actionAppend", tr("A&ppend..."),  "",             [this] { appendDocument(); }},
        {},
        {"actionSave",   tr("&Save"),       "Ctrl+S",       [this] { saveDocument(); }},
        {"actionSaveAs", tr("Save &As..."), "Ctrl+Shift+S", [this] { saveDocumentAs(); }},
        {},
        {"actionExit",   tr("E&xit"),       "Ctrl+Q",       [this] { close(); }},
    });
    // The second function of a row, where there is one, tells whether the command can be used at
    // the moment, such as Undo only with something to undo.
    m_commands.add(m_commands.addMenu("menu_Edit", tr("&Edit")), {
        {"actionUndo", tr("&Undo"), "Ctrl+Z",
         [this] { m_bench.undo(); }, [this] { return m_bench.undoStack().canUndo(); }},
        {"actionRedo", tr("&Redo"), "Ctrl+Shift+Z; Ctrl+Y",
         [this] { m_bench.redo(); }, [this] { return m_bench.undoStack().canRedo(); }},
        {},
        {"actionRemove", tr("Re&move"), "Del",
         [this] { m_grid->removeSelection(); }, [this] { return m_grid->canRemoveSelection(); }},
        {"actionAddComment", tr("Add &Comment..."), "",
         [this] { m_grid->addComment(); },
         [this] { return m_document.isEditAllowed(PipelineModel::CommentEdit); }},
        {},
        {"actionClearAllMappings", tr("Clear &All Mappings"), "",
         [this] { m_document.clearAllMappings(); },
         [this] { return !m_document.getMappings().isEmpty(); }},
        {"actionDeleteAllComments", tr("&Delete All Comments"), "",
         [this] { m_document.deleteAllAnnotations(); },
         [this] { return !m_document.getAnnotations().isEmpty(); }},
        {},
        {"actionEditPortNames", tr("Edit &Port Names..."), "", [this] { renamePorts(0); }},
        {"actionPresetImportPortNames", tr("Import &Port Names..."), "",
         [this] { importPortNames(PresetNames); }},
    });
    QMenu &view = m_commands.addMenu("menu_View", tr("&View")), &zoom = *view.addMenu(tr("&Zoom"));
    // These functions read m_zoomChoices only when they are used. It is set further down, after
    // the rows, so that both entries stand above the levels.
    m_commands.add(zoom, {
        {"actionZoomIn",  tr("Zoom &In"),  "Ctrl++; Ctrl+=", [this] { m_zoomChoices->step(+1); }},
        {"actionZoomOut", tr("Zoom &Out"), "Ctrl+-",         [this] { m_zoomChoices->step(-1); }},
        {},
    });
    m_zoomChoices = addZoomLevels(zoom, [this](int percent) { setZoom(percent); });
    m_noteChoices = addNoteStyles(*view.addMenu(tr("&Notes")),
                                  [this](int style) { setNoteValueDisplay(style); });
    m_commands.addSwitch(view, "actionShowTooltips", tr("Show &Tooltips"),
                         [this](bool shown) { setTooltipsShown(shown); });
    view.addSeparator();
    // Only panes that exist by now get an entry, so they must be added to the window before the
    // menus are made. The action belongs to the dock, which keeps its check mark up to date.
    for (const QDockWidget *const pane : findChildren<QDockWidget *>())
        view.addAction(pane->toggleViewAction());
    createDeviceMenu();
    m_commands.add(m_commands.addMenu("menu_Help", tr("&Help")), {
        {"actionHelp",          tr("&Help"),          "F1", [this] { openHelp(); }},
        {},
        {"actionDocumentation", tr("&Documentation"), "",
         [] { openMakerPage("/zentrix/docs/"); }},
        {"actionFeedback",      tr("Send &Feedback"), "",
         [] { openMakerPage("/zentrix/feedback/"); }},
    });
    m_aiTools.addCommands(m_commands);

    // Elsewhere, Delete has other work to do.
    new GridShortcut(m_commands.action("actionRemove"), *m_grid);
}
// clang-format on

void MainWindow::createToolBar()
{
    QToolBar *const bar = addToolBar(tr("Tools"));
    // Qt finds a tool bar by this name when it restores the window's state. Under another name,
    // the saved position would no longer apply.
    bar->setObjectName("mainToolBar");
    const auto addTools = [this, bar](std::initializer_list<const char *> names) {
        for (const char *const name : names) {
            // The name of a command is also the name of its icon, so a further tool needs an icon
            // called like its action.
            m_commands.action(name).setIcon(svgIcon(name));
            bar->addAction(&m_commands.action(name));
        }
    };
    addTools({"actionNew", "actionOpen", "actionSave"});
    bar->addSeparator();
    addTools({"actionUndo", "actionRedo"});
    bar->addSeparator();
    // No row in createMenus() adds this action or actionConfigureAiTools. Both must be in
    // m_commands all the same before the tool bar is made.
    addTools({"actionConnect"});
    bar->addSeparator();
    addTools({"actionConfigureAiTools"});
}
