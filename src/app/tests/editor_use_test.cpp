/*
 * Uses a real main window by key presses, menu commands and prepared dialog answers, then checks
 * the document and how the grid is drawn. One test adds a pipe of each kind and measures whether
 * its property rows fit their columns. The other runs its helpers in a fixed order on m_window and
 * takes a picture of the grid, the reference for undo and redo and for a second window that opens
 * the saved file. Keys go to the focused widget, so the window must be active and the focus set
 * before they are pressed.
 */
#include "app/look.h"
#include "app/main_window.h"
#include "base/settings.h"
#include "model/pipes/kind_table.h"
#include "testing/modal_dialog.h"
#include "views/grid/pipeline_view.h"
#include "views/grid/pipes_list.h"
#include "views/properties/properties_pane.h"

#include <QLineEdit>
#include <QScreen>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QTest>
#include <QTextBrowser>
#include <QTreeView>

// Works with the whole window as its user does, with keys and with commands from the menus.
class EditorUseTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase();
    void readsEveryPipeAtTheFirstStart();
    void buildsAPreset();

private:
    void addAllPipes();
    void changeAllParameters();
    void changeParameter(const QModelIndex &value);
    void mapAParameter();
    void nameAPort();
    void addAComment();
    QImage gridPicture(MainWindow &window) const;

    template <typename Widget> Widget &part(const char *name) const
    {
        return *m_window->findChild<Widget *>(name);
    }
    // QTest hands a key straight to the widget it is given, so an open popup has to be named here;
    // the focus widget of the window would get the key otherwise. The events are processed at once
    // because callers look at focus and values right after.
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) const
    {
        const QWidget *const list = QApplication::activePopupWidget();
        QTest::keyClick(list ? list->focusWidget() : QApplication::focusWidget(), key, modifiers);
        QApplication::processEvents();
    }

    std::unique_ptr<MainWindow> m_window;
    QSet<QString> m_changedTypes; // of parameters
};

void EditorUseTest::initTestCase()
{
    registerEditorValueTypes();
    installLook(*qApp);
}

void EditorUseTest::readsEveryPipeAtTheFirstStart()
{
    createSettings()->clear();
    MainWindow window;
    window.show();
    QVERIFY(window.screen()->availableGeometry().contains(QRect({}, window.frameSize())));
    // The screen of a test is smaller than any desktop's, and has kept the panes narrow.
    window.resize(1366, 700);
    window.resizeDocks({window.findChild<QDockWidget *>("propertiesWidget")},
                       {window.findChild<QWidget *>("eventMonitor")->sizeHint().width()},
                       Qt::Horizontal);
    QApplication::processEvents();

    auto &help = *window.findChild<QTextBrowser *>("helpBrowser");
    help.setSource(QUrl("pipes.html"));
    auto &view = *window.findChild<QTreeView *>("propertiesView");
    // The size hint is what the text of a cell asks for, the visual rectangle what its column
    // grants: a hint of 120 pixels in a cell of 100 means cut text.
    const auto isWhole = [&view](const QModelIndex &cell) {
        return view.sizeHintForIndex(cell).width() <= view.visualRect(cell).width();
    };
    for (const PipeKind &kind : pipeKinds()) {
        QVERIFY2(help.toHtml().contains(QString("\"pipe:%1\"").arg(kind.name)), kind.name);
        PipelineModel &document = window.document();
        const QModelIndex cell =
            document.addNewPipe({kind.makeDefault(), {}, {}}, document.index(0, 1), true);
        document.mapParameter(document.getPipeIdAt(cell), 74, {});
        QApplication::processEvents();
        // indexBelow() passes over the children of collapsed rows, so without this they would go
        // unmeasured.
        view.expandAll();
        QModelIndex name = view.model()->index(0, property::NameColumn);
        QVERIFY2(view.model()->hasChildren(name), kind.name);
        for (; name.isValid(); name = view.indexBelow(name)) {
            QVERIFY2(isWhole(name) && isWhole(name.siblingAtColumn(property::ValueColumn)),
                     qPrintable(kind.name + (": " + name.data().toString())));
        }
    }
}

void EditorUseTest::buildsAPreset()
{
    m_window = std::make_unique<MainWindow>();
    m_window->resize(1600, 1000);
    m_window->show();
    QVERIFY(QTest::qWaitForWindowActive(m_window.get()));

    addAllPipes();
    changeAllParameters();
    mapAParameter();
    nameAPort();
    addAComment();
    const QImage built = gridPicture(*m_window);

    QUndoStack &undoStack = m_window->document().getUndoStack();
    m_window->activateWindow();
    QVERIFY(QTest::qWaitForWindowActive(m_window.get()));
    part<PipelineView>("pipelineView").setFocus();
    // Each press has to undo a step by the window's own shortcut, since only that moves the stack
    // and ends the loop.
    while (undoStack.canUndo())
        press(Qt::Key_Z, Qt::ControlModifier);
    QVERIFY(m_window->document().isEmpty());
    while (undoStack.canRedo())
        press(Qt::Key_Y, Qt::ControlModifier);
    QCOMPARE(gridPicture(*m_window), built);

    const QTemporaryDir folder;
    const QString file = folder.filePath("all.zxp");
    // Prepared before the key is pressed, because the dialog holds up press() until it is closed.
    answerDialog([&file](QWidget &dialog) {
        dialog.findChild<QLineEdit *>("fileNameEdit")->setText(file);
        QTest::keyClick(&dialog, Qt::Key_Return);
    });
    press(Qt::Key_S, Qt::ControlModifier);
    QVERIFY(m_window->close());

    MainWindow another;
    another.resize(1600, 1000);
    another.show();
    QVERIFY(another.openPreset(file));
    QCOMPARE(gridPicture(another), built);
}

// Each entry of the palette joins the pipeline that the first one begins.
void EditorUseTest::addAllPipes()
{
    auto &palette = part<PipesList>("pipesList");
    palette.setFocus();
    press(Qt::Key_Home);
    int added = 0;
    // Down on the last entry leaves the current row as it is, which ends the loop. With three
    // entries the rows 0, 1 and 2 are added, the third Down stays at 2, and added is 3.
    for (int row = -1; row != palette.currentRow(); ++added) {
        row = palette.currentRow();
        press(Qt::Key_Return);
        press(Qt::Key_Down);
    }
    QCOMPARE(m_window->document().table().getRowCount(), 1);
    QCOMPARE(m_window->document().table().getColumnCount(0), added);
}

void EditorUseTest::changeAllParameters()
{
    auto &grid = part<PipelineView>("pipelineView");
    auto &properties = part<QTreeView>("propertiesView");
    grid.setFocus();
    press(Qt::Key_Home);
    for (int column = 0; column < m_window->document().table().getColumnCount(0); ++column) {
        properties.setFocus();
        press(Qt::Key_Home);
        // Ends like the loop in addAllPipes(), when Down no longer moves. This needs
        // changeParameter() to give the focus back to the view, or Down would land in an editor.
        for (int row = -1; row != properties.currentIndex().row(); press(Qt::Key_Down)) {
            row = properties.currentIndex().row();
            changeParameter(properties.currentIndex().siblingAtColumn(property::ValueColumn));
        }
        grid.setFocus();
        press(Qt::Key_Right);
    }
    // A single parameter may well keep its value, but each of these types must have changed at
    // least once on the way.
    for (const char *const type :
         {"boolean", "choice", "integer", "note", "optional-note", "port", "range-list", "real"})
        QVERIFY2(m_changedTypes.contains(type), type);
}

void EditorUseTest::changeParameter(const QModelIndex &value)
{
    const QString type = editValueTypeName(value.data(Qt::EditRole));
    if (type == "button" || value.data(property::SelectButtonRole).toBool())
        return; // they open dialogs
    const QPersistentModelIndex cell = value;
    const QVariant before = value.data();
    const int steps = m_window->document().getUndoStack().index();
    const QWidget *const view = QApplication::focusWidget();
    press(Qt::Key_Return);
    if (QApplication::focusWidget() != view) {
        if (type == "range-list")
            QTest::keyClicks(QApplication::focusWidget(), "3-5");
        press(Qt::Key_Down);
        // A value at its lower end does not move on Down, so Up is tried. An open popup is left
        // alone, since its choice reaches the cell only with Return.
        if (cell.data() == before && !QApplication::activePopupWidget())
            press(Qt::Key_Up);
        // One Return may close only the popup and the next one the editor, so this goes on until
        // the view has the focus again.
        while (QApplication::activePopupWidget() || QApplication::focusWidget() != view)
            press(Qt::Key_Return);
    }
    // A type counts only if the edit has put a step on the undo stack; closing an editor is not
    // enough.
    if (m_window->document().getUndoStack().index() > steps)
        m_changedTypes += type;
}

// By the second button of the map column.
void EditorUseTest::mapAParameter()
{
    answerDialog([](QWidget &dialog) {
        QTest::keyClicks(dialog.findChild<QSpinBox *>("id"), "74");
        QTest::keyClick(&dialog, Qt::Key_Return);
    });
    part<PipelineView>("pipelineView").setFocus();
    press(Qt::Key_Home);
    part<QTreeView>("propertiesView").setFocus();
    press(Qt::Key_Home);
    press(Qt::Key_Right);
    press(Qt::Key_Right);
    press(Qt::Key_Return);
    QCOMPARE(m_window->document().getMappings().countMappings(), 1);
}

void EditorUseTest::nameAPort()
{
    answerDialog([](QWidget &dialog) {
        QTest::keyClicks(dialog.focusWidget(), "lead");
        QTest::keyClick(&dialog, Qt::Key_Return);
    });
    m_window->findChild<QAction *>("actionEditPortNames")->trigger();
    // Typed in small letters, the name comes out in capitals.
    QCOMPARE(m_window->document().getPortName(PresetNames, PortDir::Input, 0), QString("LEAD"));
}

void EditorUseTest::addAComment()
{
    answerDialog([](QWidget &dialog) {
        QTest::keyClicks(dialog.findChild<QLineEdit *>(), "Everything at once");
        QTest::keyClick(&dialog, Qt::Key_Return);
    });
    m_window->findChild<QAction *>("actionAddComment")->trigger();
    QCOMPARE(m_window->document().getAnnotations().size(), 1);
}

// The selection and the current cell would be drawn too and could differ between the pictures, so
// they are cleared first. This changes the state of the given window.
QImage EditorUseTest::gridPicture(MainWindow &window) const
{
    auto &grid = *window.findChild<PipelineView *>();
    grid.clearSelection();
    grid.setCurrentIndex({});
    return grid.viewport()->grab().toImage();
}

QTEST_MAIN(EditorUseTest)
#include "editor_use_test.moc"
