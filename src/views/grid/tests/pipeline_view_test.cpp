/*
 * Tests the grid by using it as a person would: clicks, keys, drags, menus and dialogs on a
 * visible view. ShownPreset ties a document, its undo stack and a view together and gives the rows
 * back as text, so most checks compare lists such as "Input > Output" before and after an action.
 * A large part is about what stays selected or open for typing when the document is changed from
 * elsewhere. Modal dialogs block the test, so their answers are set up before the action that
 * opens them.
 */
#include "views/grid/pipeline_view.h"

#include "base/finish_editing.h"
#include "base/zoom.h"
#include "model/document/pipe_drag.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "testing/modal_dialog.h"
#include "testing/preset_rows.h"
#include "views/grid/comment_edit.h"
#include "views/grid/pipes_list.h"
#include "views/grid/port_selection.h"

#include <QAccessible>
#include <QComboBox>
#include <QDrag>
#include <QDropEvent>
#include <QLineEdit>
#include <QMenu>
#include <QPaintEvent>
#include <QPainter>
#include <QPushButton>
#include <QShortcut>
#include <QSignalSpy>
#include <QTest>
#include <QToolTip>

namespace {

// A preset on the screen
struct ShownPreset {
    // The fixed size matters, as some tests drop or click at fixed points, such as (10, 590) for
    // the space below the rows.
    explicit ShownPreset(const QStringList &rows = {})
    {
        addRows(document, rows);
        view.setDocument(&document, &noPresets);
        view.resize(800, 600);
        view.show();
    }

    // Gives the rows in the notation that the constructor takes, so a test can compare them with
    // what it put in. Comments are marked with "# ".
    QStringList rows() const
    {
        QStringList rows;
        const MidiPipelineTableModel &table = document.table();
        for (int row = 0; row < table.getRowCount(); ++row) {
            QStringList kinds;
            for (int column = 0; column < table.getColumnCount(row); ++column)
                kinds << getPipeDisplayName(table.getPipeAt({row, column}));
            const QString comment = table.getComment(row);
            rows << (comment.isEmpty() ? kinds.join(" > ") : "# " + comment);
        }
        return rows;
    }

    // In coordinates of the viewport, which is also where click() sends the mouse. The cell should
    // be in view for this to hit it.
    QPoint place(int row, int column) const
    {
        return view.visualRect(document.index(row, column)).center();
    }
    void click(int row, int column, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mouseClick(view.viewport(), Qt::LeftButton, modifiers, place(row, column));
    }
    // Goes to the grid itself. While a comment is open, keys for its text must be sent to the
    // widget with the focus instead.
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(&view, key, modifiers);
    }

    // The order of these members counts. The document is made after the undo stack and the device
    // that it is given, and the view, declared last, is destroyed before the document it shows.
    NoPresets noPresets;
    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};
    PipelineView view;
};

using Edit = std::function<void(PipelineModel &)>;

} // namespace

// Lets the test data hold functions: addColumn() and QFETCH work only with types known to the
// meta-type system.
Q_DECLARE_METATYPE(Edit)
Q_DECLARE_METATYPE(std::function<void()>)

class PipelineViewTest : public QObject
{
    Q_OBJECT

private slots:
    void removesWhatIsSelected_data();
    void removesWhatIsSelected();
    void movesByKeys();
    void leavesNothingBehindAtADocument();
    void followsTheDocument();
    void followsIntoAReplacedPreset_data();
    void followsIntoAReplacedPreset();
    void followsIntoThePresetOfADevice();
    void staysWhereOnlyValuesChange();
    void showsWhatStaysSelected();
    void showsWhatIsMapped();
    void buildsAPipelineFromThePalette();
    void saysWhyAPipeIsRefused();
    void selectsTheCurrentPipe();
    void acceptsDrops_data();
    void acceptsDrops();
    void saysThatACommentHasNoRoom();
    void leavesFilesToTheWindow();
    void keepsWhatNobodyTakes();
    void dragsTheSelectedPipeWithCtrl();
    void editsComments();
    void cutsANewCommentThatNoLongerFits();
    void keepsACommentOpenThroughPatches();
    void undoesInThePresetUnlessSomethingWasTyped();
    void removesAnEmptiedComment_data();
    void removesAnEmptiedComment();
    void losesTheKeysForALostComment();
    void runsTheMenuOfACell();
    void offersOnlyFreePorts();
    void namesCellsForScreenReaders();
    void writesCommentsInTheirOrder();
    void framesWithinTheCell();
};

void PipelineViewTest::removesWhatIsSelected_data()
{
    QTest::addColumn<QStringList>("rows");
    QTest::addColumn<QPoint>("first"); // column, row
    QTest::addColumn<QPoint>("last");
    QTest::addColumn<QStringList>("left");
    const QString pipeline = "Input > Transpose > Chance > Output";
    // Columns 1 and 2 are Transpose and Chance. Input and Output close up.
    QTest::newRow("inner cells") << QStringList{pipeline} << QPoint(1, 0) << QPoint(2, 0)
                                 << QStringList{"Input > Output"};
    // The range is a rectangle, not a run of text: columns 1 to 3 go from both pipelines, which
    // leaves the Input of each. The comment between them goes too, though its cell is in column 0.
    QTest::newRow("across a comment")
        << QStringList{pipeline, "# between", pipeline} << QPoint(3, 0) << QPoint(1, 2)
        << QStringList{"Input", "Input"};
    // A comment as the start of the range adds no columns of its own. From the pipeline just
    // column 2 goes, which is Chance, and not everything from column 0 on.
    QTest::newRow("from a comment") << QStringList{"# first", pipeline} << QPoint(0, 0)
                                    << QPoint(2, 1) << QStringList{"Input > Transpose > Output"};
    // Only the first two cells are selected, but with its head the whole pipeline goes, Chance and
    // Output included.
    QTest::newRow("a whole pipeline")
        << QStringList{pipeline, "Clock"} << QPoint(0, 0) << QPoint(1, 0) << QStringList{"Clock"};
}

void PipelineViewTest::removesWhatIsSelected()
{
    QFETCH(QStringList, rows);
    QFETCH(QPoint, first);
    QFETCH(QPoint, last);
    ShownPreset preset(rows);
    preset.click(first.y(), first.x());
    preset.click(last.y(), last.x(), Qt::ShiftModifier);
    preset.press(Qt::Key_Delete);
    QTEST(preset.rows(), "left");
    // A single step must bring everything back, however many rows the removal touched.
    preset.undo.undo();
    QCOMPARE(preset.rows(), rows);
}

void PipelineViewTest::movesByKeys()
{
    ShownPreset preset({"Input > Transpose > Output", "# comment", "Clock"});
    preset.click(0, 1);
    // The three pipes fill columns 0 to 2. Two steps from column 1 reach column 3, and the other
    // three must change nothing.
    for (int i = 0; i < 5; ++i)
        preset.press(Qt::Key_Right);
    QCOMPARE(preset.view.currentIndex(), preset.document.index(0, 3)); // one free cell
    // The free cell can be current but holds nothing to remove.
    QVERIFY(!preset.view.canRemoveSelection());
    preset.press(Qt::Key_Down);
    preset.press(Qt::Key_Down);
    QCOMPARE(preset.view.currentIndex().row(), 2);
    // The row of Clock ends with the free cell in column 1, so column 3 of the first row cannot be
    // kept on the way down.
    QVERIFY(preset.view.currentIndex().column() <= 1);
}

// Each selection model that stayed would have to follow all later edits.
void PipelineViewTest::leavesNothingBehindAtADocument()
{
    ShownPreset preset({"Input"});
    preset.view.setDocument(nullptr);
    preset.view.setDocument(&preset.document);
    // Setting a model on a Qt view makes a new selection model and does not delete the old one.
    // Two changes have been made here, so the count shows whether the view cleans up.
    QCOMPARE(preset.view.findChildren<QItemSelectionModel *>().size(), 1);
}

void PipelineViewTest::followsTheDocument()
{
    ShownPreset preset({"Input > Transpose > Chance"});
    QSignalSpy selected(&preset.view, &PipelineView::selectedPipeChanged);
    // Takes the last signal and looks up the kind of the cell it names. At least one signal must
    // have come since the last call, as the list cannot be empty here.
    const auto shownKind = [&] {
        const QModelIndex cell = selected.takeLast().first().toModelIndex();
        return getPipeDisplayName(preset.document.getPipeById(preset.document.getPipeIdAt(cell)));
    };
    preset.click(0, 1);
    QCOMPARE(shownKind(), "Transpose");
    preset.press(Qt::Key_Delete);
    QCOMPARE(shownKind(), "Chance"); // moved up
    preset.undo.undo();
    // Undo puts Transpose back in front of Chance. The selection must return to the pipe that was
    // removed and not stay with the one that took its place.
    QCOMPARE(shownKind(), "Transpose");
    QCOMPARE(preset.view.currentSourceIndex(), preset.document.index(0, 1));
    QVERIFY(preset.view.canRemoveSelection());

    // The last pipe of a row leaves its place to the next one.
    preset.click(0, 2);
    preset.press(Qt::Key_Delete);
    // After Chance has gone, column 2 is the free cell of the row. Staying there lets the user go
    // on at the same place.
    QCOMPARE(preset.view.currentIndex(), preset.document.index(0, 2));

    // Drops the signals of the steps above, so that the next check sees only those of the load.
    selected.clear();
    PresetContent other = preset.document.content();
    preset.document.load(other);
    // The same content is loaded again, so there is no other pipe to tell about. Without a
    // document, however, an invalid index has to be sent, or listeners would keep a cell of the
    // old one.
    QVERIFY(selected.isEmpty());
    preset.view.setDocument(nullptr);
    QVERIFY(!selected.takeLast().first().toModelIndex().isValid());
}

void PipelineViewTest::followsIntoAReplacedPreset_data()
{
    QTest::addColumn<QPoint>("selected"); // column, row
    QTest::addColumn<Edit>("edit");
    QTest::addColumn<QStringList>("left"); // after Delete
    const QString same = "Input > Transpose > Chance", other = "Clock";
    // Each of these has a twin: row 1 equals row 0, and row 3 equals row 2. A view that looked for
    // equal content could land on the wrong one.
    const QPoint comment(0, 1), pipe(1, 3), freePlace(3, 3);
    // The edits run later, in the test itself, when this function has returned. They must
    // therefore hold copies of the kind and the cell.
    const auto add = [](const char *kind, Cell cell) -> Edit {
        return [=](PipelineModel &document) {
            document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, document.index(cell), false);
        };
    };
    const auto remove = [](Cell cell) -> Edit {
        return [=](PipelineModel &document) { document.removePipe(document.index(cell)); };
    };
    // Moves Transpose in front of the free cell, and so behind Chance. Delete must follow it
    // there, which leaves Input and Chance.
    const Edit swap = [](PipelineModel &document) {
        document.movePipe(document.index(3, 1), document.index(3, 3));
    };
    const auto newRow = [](const char *name, const QPoint &selected, const Edit &edit,
                           const QStringList &left) {
        QTest::newRow(name) << selected << edit << left;
    };
    // The new row pushes the selected Transpose from row 3 to row 4. If the selection stayed at
    // row 3, the other pipeline would lose its pipe.
    newRow("row above", pipe, add("Clock", {0, 0}), {other, "# A", "# A", same, "Input > Chance"});
    newRow("row above gone", pipe, remove({2, 0}), {"# A", "# A", "Input > Chance"});
    newRow("pipe before it", pipe, add("Filter", {3, 1}),
           {"# A", "# A", same, "Input > Filter > Chance"});
    // The selected pipe itself is gone. Chance has moved up to its place and is selected instead,
    // so Delete leaves the Input alone.
    newRow("pipe gone", pipe, remove({3, 1}), {"# A", "# A", same, "Input"});
    newRow("swapped with its neighbour", pipe, swap, {"# A", "# A", same, "Input > Chance"});
    newRow("row above comment", comment, add("Clock", {1, 0}), {"# A", other, same, same});
    // The new Clock comes to the very place that was current. Nothing was selected there before,
    // so Delete must not take it.
    newRow("place below all", {0, 4}, add("Clock", {4, 0}), {"# A", "# A", same, same, other});
    newRow("free place", freePlace, add("Clock", {0, 0}), {other, "# A", "# A", same, same});
}

void PipelineViewTest::followsIntoAReplacedPreset()
{
    QFETCH(QPoint, selected);
    QFETCH(Edit, edit);
    const QString same = "Input > Transpose > Chance";
    ShownPreset preset({"# A", "# A", same, same}), other;
    // The second document is loaded from the first instead of being built from the same rows, so
    // it differs by the one edit alone.
    other.document.load(preset.document.content());
    edit(other.document);
    preset.click(selected.y(), selected.x());
    preset.document.changePreset(other.document.content());
    // The selection has to survive the change, its undo and its redo. Delete then shows in the
    // rows which pipe it ended at.
    preset.undo.undo();
    preset.undo.redo();
    preset.press(Qt::Key_Delete);
    QTEST(preset.rows(), "left");
}

// Which has numbers of its own.
void PipelineViewTest::followsIntoThePresetOfADevice()
{
    ShownPreset preset({"Input > Chance"}), device({"Clock", "Input > Chance"});
    // The device's preset has Clock as its first row from the start, while here it is added last.
    // Numbers given in the order of creation would thus lead to another pipe.
    addRows(preset.document, {"Clock"});
    preset.click(1, 1);
    preset.document.changePreset(device.document.content(), PipelineModel::Numbers::OfDevice);
    QCOMPARE(preset.view.currentIndex(), preset.document.index(1, 1));
}

// Each row gets the values that the next one had.
void PipelineViewTest::staysWhereOnlyValuesChange()
{
    ShownPreset preset({"Input > Transpose", "Input > Transpose"});
    constexpr ParamIndex semitones = 1;
    const auto patch = [&preset](int first, int second) {
        PresetContent patched = preset.document.content();
        // The pipes are numbered in the order they were added: 1 and 2 in the first row, 3 and 4
        // in the second. So 2 and 4 are the two Transposes.
        patched.store.setParam(2, semitones, first);
        patched.store.setParam(4, semitones, second);
        preset.document.changePreset(patched);
    };
    patch(0, 12);
    preset.click(0, 1);
    // The first row now has 12, which the second one had before. A view that went by the values
    // would take the second row for the selected one's old neighbour and follow the wrong pipe.
    patch(12, 24);
    QCOMPARE(preset.view.currentIndex(), preset.document.index(0, 1));
}

void PipelineViewTest::showsWhatStaysSelected()
{
    ShownPreset preset({"Input > Transpose", "Input > Delay > Chance"});
    ShownPreset patched;
    patched.document.load(preset.document.content());
    // Takes the Delay away, which is the current one of the two selected pipes.
    patched.document.removePipe(patched.document.index(1, 1));
    preset.click(0, 1);
    preset.click(1, 1, Qt::ControlModifier);
    preset.document.changePreset(patched.document.content());
    // Transpose is still selected and so becomes current. Chance, which moved to the place of the
    // Delay, was not selected by the user.
    QCOMPARE(preset.view.currentIndex(), preset.document.index(0, 1));
}

void PipelineViewTest::showsWhatIsMapped()
{
    struct PaintedRegion final : QObject {
        bool eventFilter(QObject *, QEvent *event) override
        {
            // Paint events arrive in pieces, so their areas are added up. Returning false lets the
            // view paint as usual.
            if (event->type() == QEvent::Paint)
                region += static_cast<QPaintEvent *>(event)->region();
            return false;
        }
        QRegion region;
    };
    ShownPreset preset({"Input > Transpose"});
    // Pipe 2 is the Transpose in cell (0, 1), whose repainting is checked below.
    preset.document.mapParameter(2, 74, {.parameter = 1});
    QVERIFY(QTest::qWaitForWindowExposed(&preset.view));
    // Lets the painting of the newly shown window finish. It would otherwise count as a reaction
    // to the change of the mappings.
    QCoreApplication::processEvents();
    PaintedRegion painted;
    preset.view.viewport()->installEventFilter(&painted);
    preset.document.clearAllMappings();
    QTRY_VERIFY(painted.region.contains(preset.place(0, 1)));
    // Cleared, so that the undo has to cause a painting of its own.
    painted.region = {};
    preset.undo.undo();
    QTRY_VERIFY(painted.region.contains(preset.place(0, 1)));
}

void PipelineViewTest::buildsAPipelineFromThePalette()
{
    ShownPreset preset;
    PipesList palette;
    connect(&palette, &PipesList::pipeChosen, &preset.view, &PipelineView::addPipe);
    for (const char *const kind : {"Input", "Transpose", "Output", "Chance", "Clock", "Input"}) {
        // The names are typed without a pause. Unless Enter ended the search, the letters of the
        // next name would be added to those of the last one and find nothing.
        QTest::keyClicks(&palette, kind);
        QTest::keyClick(&palette, Qt::Key_Return);
    }
    // What follows the output takes the last place before it.
    QCOMPARE(preset.rows(), QStringList({"Input > Transpose > Chance > Clock > Output", "Input"}));

    // Starts at the far end, so that Home has a way to go. Row 0 is a heading, and the first entry
    // that can be current is the Input.
    palette.setCurrentRow(palette.count() - 1);
    QTest::keyClick(&palette, Qt::Key_Home);
    QCOMPARE(palette.currentItem()->text(), "Input");
}

void PipelineViewTest::saysWhyAPipeIsRefused()
{
    ShownPreset preset;
    QSignalSpy refused(&preset.view, &PipelineView::adviceChanged);
    // Gives the last advice and removes it from the list. No signal at all reads as an empty text,
    // which here means that the pipe was taken.
    const auto add = [&](const char *kind) {
        preset.view.addPipe(*pipeFromTypeName(kind));
        return refused.isEmpty() ? QString() : refused.takeLast().first().toString();
    };
    QCOMPARE(add("Transpose"), "A pipeline starts with an Input. This pipe goes after it.");
    QCOMPARE(add("Input"), "");
    QCOMPARE(add("Output"), "");
    // The pipeline has its Output by now and has no place for a second one.
    QCOMPARE(add("Output"), "Select a pipeline with room for this pipe.");
    preset.click(1, 0); // below the pipeline, which has its Input already
    QCOMPARE(add("Transpose"), "Select a pipeline with room for this pipe.");
}

void PipelineViewTest::selectsTheCurrentPipe()
{
    ShownPreset preset({"Input > Transpose", "Clock"});
    // Holds without a click: a pipe is already selected when the document is shown.
    QVERIFY(preset.view.canRemoveSelection());

    preset.view.clearSelection();
    // Coming in by Tab has to select the current pipe again, as the keys would otherwise have
    // nothing to work on.
    QFocusEvent tab(QEvent::FocusIn, Qt::TabFocusReason);
    QApplication::sendEvent(&preset.view, &tab);
    QVERIFY(preset.view.canRemoveSelection());

    preset.click(0, 1);
    // A click on the empty space must not clear the selection, so Delete still takes the Transpose
    // that was clicked before.
    QTest::mouseClick(preset.view.viewport(), Qt::LeftButton, {}, {400, 500}); // below all rows
    preset.press(Qt::Key_Delete);
    QCOMPARE(preset.rows(), QStringList({"Input", "Clock"}));
}

void PipelineViewTest::acceptsDrops_data()
{
    // The places are pixels in a view of 800 by 600: x = 790 is to the right of the cells, y = 590
    // below the rows.
    QTest::addColumn<QString>("kind");
    QTest::addColumn<QPoint>("place");
    QTest::addColumn<QStringList>("rows");
    const QString pipeline = "Input > Output";
    QTest::newRow("into a row") << "Chance" << QPoint(100, 20)
                                << QStringList{"Input > Chance > Output"};
    QTest::newRow("beside the cells")
        << "Input" << QPoint(790, 20) << QStringList{"Input", pipeline};
    QTest::newRow("below the cells")
        << "Input" << QPoint(10, 590) << QStringList{pipeline, "Input"};
    // A Chance cannot begin a pipeline, so the place that suits an Input is refused here.
    QTest::newRow("refused") << "Chance" << QPoint(10, 590) << QStringList{pipeline};
}

void PipelineViewTest::acceptsDrops()
{
    QFETCH(QString, kind);
    QFETCH(QPoint, place);
    ShownPreset preset({"Input > Output"});
    QMimeData data;
    drag::write(data, PipeDrag{{}, {{*pipeFromTypeName(kind), {}, {}}}});
    QWidget *const grid = preset.view.viewport();
    QDragEnterEvent enter(place, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(grid, &enter);
    QSignalSpy advice(&preset.view, &PipelineView::adviceChanged);
    // Passes over the space below the rows first. A Chance is refused there with an advice, which
    // must be gone again once a fitting place is reached.
    QDragMoveEvent cross({10, 590}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(grid, &cross);
    QDragMoveEvent move(place, Qt::CopyAction | Qt::MoveAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(grid, &move);
    QCOMPARE(move.dropAction(), Qt::MoveAction); // as the other program would have it
    QFETCH(QStringList, rows);
    // The expected rows tell whether the drop should be taken: they differ from the present ones
    // unless it is refused.
    QCOMPARE(move.isAccepted(), rows != preset.rows());
    // If no signal came, value() is asked for index -1 and gives an empty list, which reads as no
    // advice.
    QCOMPARE(advice.value(advice.size() - 1).value(0).toString().isEmpty(), move.isAccepted());
    if (move.isAccepted()) {
        QDropEvent drop(place, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(grid, &drop);
    }
    QCOMPARE(preset.rows(), rows);
}

void PipelineViewTest::saysThatACommentHasNoRoom()
{
    const QString comment(600, 'x');
    ShownPreset preset({"# " + comment});
    QSignalSpy advice(&preset.view, &PipelineView::adviceChanged);
    QMimeData data;
    // Dragging a copy asks for the bytes of the comment a second time. The 600 that the row
    // already holds leave too little room for that.
    drag::write(data, CommentDrag{0, comment});
    QDragEnterEvent enter({10, 10}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(preset.view.viewport(), &enter);
    QDragMoveEvent move({10, 10}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(preset.view.viewport(), &move);
    QVERIFY(!move.isAccepted());
    QCOMPARE(advice.value(0).value(0).toString(), QString("There is no room for this comment."));
}

void PipelineViewTest::leavesFilesToTheWindow()
{
    ShownPreset preset;
    QMimeData data;
    data.setUrls({QUrl("file:///song.zxp")});
    QDragEnterEvent enter({10, 10}, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(preset.view.viewport(), &enter);
    // An event that the grid ignores goes on to the widgets around it, which can then open the
    // file.
    QVERIFY(!enter.isAccepted());
}

// Without a window system nobody takes a drag, as when it is cancelled.
void PipelineViewTest::keepsWhatNobodyTakes()
{
    const QStringList rows{"# comment", "Input > Transpose"};
    ShownPreset preset(rows);
    for (const QPoint cell : {preset.place(0, 0), preset.place(1, 1)}) {
        QTest::mousePress(preset.view.viewport(), Qt::LeftButton, {}, cell);
        // Moves in steps of 20 pixels, up to 80, which is well beyond the distance at which Qt
        // begins a drag. Both a comment and a pipe are tried.
        for (int distance = 0; distance < 100; distance += 20)
            QTest::mouseMove(preset.view.viewport(), cell + QPoint(distance, 0));
        QTest::mouseRelease(preset.view.viewport(), Qt::LeftButton, {}, cell);
    }
    QCOMPARE(preset.rows(), rows);
}

void PipelineViewTest::dragsTheSelectedPipeWithCtrl()
{
    ShownPreset preset({"Input > Transpose"});
    preset.view.clearSelection();
    // Each click with Ctrl turns the selection of the pipe over. The last one leaves it selected
    // for the drag below.
    for (const bool isSelected : {true, false, true}) {
        preset.click(0, 1, Qt::ControlModifier);
        QCOMPARE(preset.view.canRemoveSelection(), isSelected);
    }
    const QPoint cell = preset.place(0, 1);
    QTest::mousePress(preset.view.viewport(), Qt::LeftButton, Qt::ControlModifier, cell);
    // The first step is too short to begin a drag, the later ones are long enough.
    for (const int distance : {2, 20, 30}) {
        // The event is built by hand, as QTest::mouseMove() takes no modifiers and Ctrl must be
        // held during the move.
        QMouseEvent move(QEvent::MouseMove, cell + QPoint(0, distance), Qt::NoButton,
                         Qt::LeftButton, Qt::ControlModifier);
        QApplication::sendEvent(preset.view.viewport(), &move);
    }
    // The QDrag is found below the view in the object tree, which shows that pressing with Ctrl
    // began a drag instead of just changing the selection.
    QVERIFY(preset.view.findChild<QDrag *>());
    QTest::mouseRelease(preset.view.viewport(), Qt::LeftButton, {}, cell);
}

void PipelineViewTest::editsComments()
{
    ShownPreset preset({"Input"});
    // Set up before addComment(), which does not return until the dialog is closed.
    answerDialog([](QWidget &dialog) {
        QCOMPARE(dialog.objectName(), "commentDialog");
        auto *const ok = dialog.findChild<QPushButton *>();
        QTest::keyClicks(dialog.findChild<QLineEdit *>(), " ");
        // A text of blanks alone cannot be accepted.
        QVERIFY(!ok->isEnabled());
        // The insertion is refused as a whole and leaves the text as it was, a single blank. The
        // result below is therefore a blank and "Lead", which makes two blanks after the "#".
        dialog.findChild<QLineEdit *>()->insert(QString("x").repeated(10'000));
        QVERIFY(QToolTip::text().startsWith("This is too long"));
        QTest::keyClicks(dialog.findChild<QLineEdit *>(), "Lead");
        QTest::keyClick(&dialog, Qt::Key_Return);
    });
    preset.click(0, 0);
    preset.view.addComment();
    QCOMPARE(preset.rows(), QStringList({"#  Lead", "Input"}));

    preset.click(0, 0);
    preset.press(Qt::Key_F2);
    auto *editor = preset.view.viewport()->findChild<QLineEdit *>();
    // The editor opens with its text selected, so typing replaces the old comment.
    QTest::keyClicks(editor, "Bass");
    QTest::keyClick(editor, Qt::Key_Return);
    QTRY_COMPARE(preset.rows(), QStringList({"# Bass", "Input"}));
}

void PipelineViewTest::cutsANewCommentThatNoLongerFits()
{
    ShownPreset preset({"Input"});
    QString message;
    answerDialog([&preset, &message](QWidget &dialog) {
        QTest::keyClicks(dialog.findChild<QLineEdit *>(), "Lead");
        const int room = preset.document.table().getCommentByteLimit(-1);
        // Runs while the dialog is open with "Lead" in it. Of the room, the new comment uses all
        // but 5 bytes, and 3 more go with it. This leaves 2, enough for "Le".
        preset.document.addComment({}, QString("x").repeated(room - 5), true); // 3 go with it
        // The message comes up inside the next key press, so its answer must be ready before that.
        answerAndClose(
            [&message](QWidget &box) { message = static_cast<QMessageBox &>(box).text(); });
        QTest::keyClick(&dialog, Qt::Key_Return);
    });
    preset.click(0, 0);
    preset.view.addComment();
    QCOMPARE(preset.rows().first(), "# Le");
    QCOMPARE(message, "The comment was cut off after 2 bytes.");
}

// The next key is for the text: in the grid, Backspace would remove a row.
void PipelineViewTest::keepsACommentOpenThroughPatches()
{
    ShownPreset preset({"# Lead", "Input > Transpose"});
    const ShownPreset patched({"Clock", "Input > Delay", "# Lead 2"});
    QVERIFY(QTest::qWaitForWindowActive(&preset.view));
    preset.click(0, 0);
    preset.press(Qt::Key_F2);
    // Sends the keys one after another, and looks up the widget with the focus anew for each, as
    // the patches in between could have moved it.
    const auto type = [](auto... keys) {
        (QTest::keyClick(QApplication::focusWidget(), keys), ...);
    };
    // Leaves the cursor between the blank and the "2". The Backspace further down shows whether it
    // is still there.
    type(Qt::Key_End, ' ', '2', Qt::Key_Left);

    // Writes the typed text into the document while the editor stays open.
    takeOverTyping();
    QCOMPARE(preset.rows(), QStringList({"# Lead 2", "Input > Transpose"}));
    // The comment goes from row 0 to row 2, and the open editor must move along with it.
    preset.document.changePreset(patched.document.content());
    preset.document.addNewPipe({*pipeFromTypeName("Chance"), {}, {}}, preset.document.index(0, 1),
                               false); // which the document selects
    QWidget otherWindow;
    // Takes the focus to another window and back. Losing it in this way must not close the editor.
    for (QWidget *const window : {&otherWindow, static_cast<QWidget *>(&preset.view)}) {
        window->show();
        window->activateWindow();
        QVERIFY(QTest::qWaitForWindowActive(window));
    }
    type(Qt::Key_Backspace);
    takeOverTyping();
    // The Backspace removed the blank before the "2", so the text, the cursor and the focus came
    // through all the changes.
    QCOMPARE(preset.rows(), QStringList({"Clock > Chance", "Input > Delay", "# Lead2"}));

    type(Qt::Key_Escape);
    QTRY_VERIFY(preset.view.hasFocus());
    // Escape returns to the text from before the editing, though later versions had already been
    // written to the document.
    QCOMPARE(preset.rows().last(), QString("# Lead"));

    // Another comment takes the room.
    preset.view.edit(preset.document.index(2, 0));
    // Total less free bytes is what is in use, so nothing is left for the two letters typed next.
    preset.document.setAnnotationCapacity(preset.document.getAnnotationCapacity() -
                                          preset.document.getAnnotationBytesFree());
    QSignalSpy notices(&preset.view, &PipelineView::adviceChanged);
    type(Qt::Key_End, 'e', 'r', Qt::Key_Return);
    // One advice tells about it. A second one would mean that the same refusal was reported twice.
    QTRY_COMPARE(notices.size(), 1);
}

void PipelineViewTest::undoesInThePresetUnlessSomethingWasTyped()
{
    ShownPreset preset({"# Lead"});
    QVERIFY(QTest::qWaitForWindowActive(&preset.view));
    const QShortcut undo(QKeySequence("Ctrl+Z"), &preset.view, [&] { preset.undo.undo(); });
    const QShortcut redo(QKeySequence("Ctrl+Shift+Z"), &preset.view, [&] { preset.undo.redo(); });
    // Makes a step in the undo stack of the preset that has nothing to do with the comment, so its
    // effect can be told from that of the text field.
    preset.document.setDescription("Strings");
    preset.click(0, 0);
    preset.press(Qt::Key_F2);
    // Unlike the helper of the same name in the test above, this passes its arguments to one key
    // press, as a key and its modifiers.
    const auto type = [](auto... keys) { QTest::keyClick(QApplication::focusWidget(), keys...); };
    type(Qt::Key_Z, Qt::ControlModifier);
    // Nothing has been typed yet, so Ctrl+Z goes past the open editor to the preset and takes back
    // the description.
    QCOMPARE(preset.document.getDescription(), QString());
    type(Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
    QCOMPARE(preset.document.getDescription(), QString("Strings"));
    type('x');
    type(Qt::Key_Z, Qt::ControlModifier);
    // After the "x", the same keys belong to the text field and leave the preset alone.
    QCOMPARE(preset.document.getDescription(), QString("Strings"));
}

// Without a text, a comment goes, and the keys are for the grid again. But somebody who empties it
// may only be about to type another.
void PipelineViewTest::removesAnEmptiedComment_data()
{
    QTest::addColumn<std::function<void()>>("end");
    // The widget with the focus is looked up when the function runs, not here, where no view
    // exists yet.
    const auto type = [](Qt::Key key) {
        return std::function([key] { QTest::keyClick(QApplication::focusWidget(), key); });
    };
    QTest::newRow("entered") << type(Qt::Key_Return);
    QTest::newRow("left") << type(Qt::Key_Tab);
    QTest::newRow("at a command") << std::function(finishEditing);
}

void PipelineViewTest::removesAnEmptiedComment()
{
    QFETCH(std::function<void()>, end);
    ShownPreset preset({"# Lead", "# Bass"});
    QVERIFY(QTest::qWaitForWindowActive(&preset.view));
    preset.click(1, 0);
    preset.press(Qt::Key_F2);
    // The whole text is selected when the editor opens, so one Backspace empties it.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Backspace);
    takeOverTyping();
    // Taking over the typing leaves the old text in the document as long as the field is empty and
    // still open.
    QCOMPARE(preset.rows(), QStringList({"# Lead", "# Bass"}));
    end();
    QTRY_COMPARE(preset.rows(), QStringList({"# Lead"}));
    // With the editor gone, the focus must be back at the grid, or the next keys would be lost.
    QVERIFY(preset.view.hasFocus());
}

// The editor goes with its comment.
void PipelineViewTest::losesTheKeysForALostComment()
{
    // The same rows but for the comment that is being edited, so the patch removes it under the
    // open editor.
    const ShownPreset patched({"# Lead", "Input"});
    ShownPreset preset({"# Lead", "# Bass", "Input"});
    QVERIFY(QTest::qWaitForWindowActive(&preset.view));
    preset.click(1, 0);
    preset.press(Qt::Key_F2);
    preset.document.changePreset(patched.document.content());
    QTRY_VERIFY(!preset.view.viewport()->findChild<CommentEdit *>());
    // These keys were meant for the text. They must not remove the row that has taken the place of
    // the comment.
    for (const Qt::Key key : {Qt::Key_Backspace, Qt::Key_Return, Qt::Key_Delete})
        QTest::keyClick(QApplication::focusWidget(), key);
    QCOMPARE(preset.rows(), QStringList({"# Lead", "Input"}));
    const QShortcut undo(QKeySequence("Ctrl+Z"), &preset.view);
    const QSignalSpy undone(&undo, &QShortcut::activated);
    // A shortcut of the window has to work at once, so whatever has the focus now must not keep
    // Ctrl+Z to itself.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Z, Qt::ControlModifier);
    QCOMPARE(undone.size(), 1);

    preset.click(0, 0);
    preset.press(Qt::Key_F2);
    // A click on another comment ends this state, and editing works as before.
    QVERIFY(preset.view.viewport()->findChild<CommentEdit *>());
}

void PipelineViewTest::runsTheMenuOfACell()
{
    ShownPreset preset({"Input > Transpose"});
    const QPoint place = preset.place(0, 1);
    // The menu blocks like a dialog and is answered in the same way. The cast to a reference
    // throws if something other than a menu has opened.
    answerDialog([](QWidget &widget) {
        auto &menu = dynamic_cast<QMenu &>(widget);
        for (QAction *const action : menu.actions()) {
            // The texts of actions keep the ampersand of their shortcut, so it belongs to the
            // comparison.
            if (action->text() == "&Bypass")
                menu.setActiveAction(action);
        }
        QTest::keyClick(&menu, Qt::Key_Return);
    });
    QContextMenuEvent click(QContextMenuEvent::Mouse, place);
    QApplication::sendEvent(preset.view.viewport(), &click);
    // The click with the right button also makes its cell the current one, so the user sees what
    // the menu is about.
    QCOMPARE(preset.view.currentIndex(), preset.document.index(0, 1));
    QCOMPARE(preset.view.currentIndex().data(PipelineModel::PipeStateRole).toUInt(),
             uint(PipelineModel::Bypassed));
}

void PipelineViewTest::offersOnlyFreePorts()
{
    PortChoice choice{};
    choice.current = 2;
    choice.isFree.fill(true);
    // Port 3 lies directly below the current port 2. One press of Down must pass over it and reach
    // port 4.
    choice.isFree[3] = false;
    for (const char *const button : {"okButton", "cancelButton"}) {
        answerDialog([button](QWidget &dialog) {
            QTest::keyClick(dialog.findChild<QComboBox *>("selection"), Qt::Key_Down);
            dialog.findChild<QPushButton *>(button)->click();
        });
        const std::optional<int> port = choosePort(choice, nullptr);
        // Cancel gives no port although the row was changed, shown as -1 here. The QByteArray
        // makes this a comparison of the texts and not of two pointers.
        QCOMPARE(port.value_or(-1), button == QByteArray("okButton") ? 4 : -1);
    }
}

void PipelineViewTest::namesCellsForScreenReaders()
{
    ShownPreset preset({"Input > Transpose", "# Lead"});
    // Asks in the way a screen reader does, through the table interface of the view, where cells
    // are found by row and column.
    QAccessibleTableInterface &grid =
        *QAccessible::queryAccessibleInterface(&preset.view)->tableInterface();
    const auto name = [&grid](int row, int column) {
        return grid.cellAt(row, column)->text(QAccessible::Name);
    };
    QCOMPARE(name(0, 0), "Input MIDI A");
    QCOMPARE(name(0, 1), "Transpose +0");
    // The name of a comment is its bare text, without the "# " that these tests put in front.
    QCOMPARE(name(1, 0), "Lead");
    preset.document.toggleBypass(preset.document.index(0, 1));
    // The state is read when the name is asked for, so the change of the bypass shows at once.
    QCOMPARE(name(0, 1), "Transpose +0, bypassed");
}

void PipelineViewTest::writesCommentsInTheirOrder()
{
    ShownPreset preset({"# comment"});
    const auto picture = [&preset](const QString &comment) {
        preset.document.setComment(preset.document.index(0, 0), comment);
        return preset.view.viewport()->grab().toImage();
    };
    // Begins with Arabic letters and so runs from right to left, with a Latin word inside that
    // keeps its own direction.
    const QString comment = QString::fromUtf8("صوت Lead عالي");
    const QChar fromRightToLeft(0x202b); // for the text that follows
    // The mark states the direction that the text has anyway. If the grid painted it from left to
    // right, the words would change places with the mark, and the pictures would differ.
    QVERIFY(picture(comment) == picture(fromRightToLeft + comment));
}

// Only the cell is painted anew when the frame goes.
void PipelineViewTest::framesWithinTheCell()
{
    ShownPreset preset({"Input > Transpose > Output", "# comment", "Input"});
    // Each zoom is tried, as rounded sizes could let the frame reach over the edge by a pixel at
    // some of them.
    for (const int zoom : zoomLevels) {
        setEditorZoom(zoom);
        preset.view.onDpiChanged();
        // As column and row: a pipe, the comment, and the free place below the last row.
        for (const QPoint place : {QPoint(1, 0), QPoint(0, 1), QPoint(0, 3)}) {
            const QModelIndex cell = preset.document.index(place.y(), place.x());
            // Gives the picture of the grid with the cell itself painted over, so that just the
            // pixels outside it are compared.
            const auto around = [&] {
                QImage picture = preset.view.viewport()->grab().toImage();
                QPainter(&picture).fillRect(preset.view.visualRect(cell), Qt::white);
                return picture;
            };
            // Takes away both the selection and the current cell of the round before, so the first
            // picture has no frame at all.
            preset.view.selectionModel()->clear();
            const QImage before = around();
            preset.view.selectionModel()->setCurrentIndex(cell, QItemSelectionModel::Select);
            QVERIFY2(around() == before, qPrintable(QString("%1 %").arg(zoom)));
        }
    }
    // The zoom is not part of the view but shared, so it is put back for whatever runs next.
    setEditorZoom(100);
}

QTEST_MAIN(PipelineViewTest)
#include "pipeline_view_test.moc"
