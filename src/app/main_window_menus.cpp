#include "app/main_window.h"

#include "app/svg_icon.h"
#include "base/zoom.h"
#include "views/grid/pipeline_view.h"

#include <QActionGroup>
#include <QDesktopServices>
#include <QDockWidget>
#include <QToolBar>

namespace {

void openMakerPage(const QString &path) { QDesktopServices::openUrl(makerPageUrl(path)); }

// One of several entries that exclude each other.
QAction *addChoice(QMenu &menu, QActionGroup &group, const QString &text, int value)
{
    QAction *const choice = menu.addAction(text);
    choice->setCheckable(true);
    choice->setData(value);
    return group.addAction(choice);
}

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
    m_commands.add(m_commands.addMenu("menu_Edit", tr("&Edit")), {
        {"actionUndo", tr("&Undo"), "Ctrl+Z",
         [this] { m_bench.undoStack().undo(); }, [this] { return m_bench.undoStack().canUndo(); }},
        {"actionRedo", tr("&Redo"), "Ctrl+Shift+Z; Ctrl+Y",
         [this] { m_bench.undoStack().redo(); }, [this] { return m_bench.undoStack().canRedo(); }},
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
    m_commands.add(zoom, {
        {"actionZoomIn",  tr("Zoom &In"),  "Ctrl++; Ctrl+=", [this] { stepZoom(+1); }},
        {"actionZoomOut", tr("Zoom &Out"), "Ctrl+-",         [this] { stepZoom(-1); }},
        {},
    });
    addZoomLevels(zoom);
    addNoteStyles(*view.addMenu(tr("&Notes")));
    addSwitches(view);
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
    m_commands.action("actionRemove").setShortcutContext(Qt::WidgetShortcut);
    m_grid->addAction(&m_commands.action("actionRemove"));
}
// clang-format on

void MainWindow::addZoomLevels(QMenu &menu)
{
    m_zoomChoices = new QActionGroup(this);
    for (const int percent : zoomLevels) {
        QAction *const choice =
            addChoice(menu, *m_zoomChoices, QString("%1 %").arg(percent), percent);
        if (percent == 100)
            choice->setShortcut(QKeySequence("Ctrl+0"));
    }
    connect(m_zoomChoices, &QActionGroup::triggered, this,
            [this](const QAction *choice) { setZoom(choice->data().toInt()); });
}

void MainWindow::addNoteStyles(QMenu &menu)
{
    // The row is the style.
    const QString styles[] = {tr("&Note Number"), tr("Middle C (60) - C&5"),
                              tr("Middle C (60) - C&4"), tr("Middle C (60) - C&3")};
    m_noteChoices = new QActionGroup(this);
    for (const QString &style : styles)
        addChoice(menu, *m_noteChoices, style, m_noteChoices->actions().size());
    connect(m_noteChoices, &QActionGroup::triggered, this,
            [this](const QAction *choice) { setNoteValueDisplay(choice->data().toInt()); });
}

void MainWindow::addSwitches(QMenu &menu)
{
    m_commands.addSwitch(menu, "actionShowTooltips", tr("Show &Tooltips"),
                         [this](bool shown) { setTooltipsShown(shown); });
    menu.addSeparator();
    for (const QDockWidget *const pane : findChildren<QDockWidget *>())
        menu.addAction(pane->toggleViewAction());
}

void MainWindow::stepZoom(int step)
{
    const QList<QAction *> levels = m_zoomChoices->actions();
    const int next = levels.indexOf(m_zoomChoices->checkedAction()) + step;
    if (next >= 0 && next < levels.size())
        levels[next]->trigger();
}

void MainWindow::createToolBar()
{
    QToolBar *const bar = addToolBar(tr("Tools"));
    bar->setObjectName("mainToolBar");
    const auto addTools = [this, bar](std::initializer_list<const char *> names) {
        for (const char *const name : names) {
            m_commands.action(name).setIcon(svgIcon(name));
            bar->addAction(&m_commands.action(name));
        }
    };
    addTools({"actionNew", "actionOpen", "actionSave"});
    bar->addSeparator();
    addTools({"actionUndo", "actionRedo"});
    bar->addSeparator();
    addTools({"actionConnect"});
    bar->addSeparator();
    addTools({"actionConfigureAiTools"});
}
