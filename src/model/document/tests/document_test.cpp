/*
 * Checks what edits of a PipelineModel do to a preset: placing, moving, removing and dragging
 * pipes, handling comments, port names and mappings, and taking reports or damaged data. A test
 * builds an EditedPreset, edits its document and compares the text of rows() or seen() with what
 * it expects. Many then step the undo stack back and compare with text taken before the edit.
 * Positions are cells, row first, and rows shift as the preset changes, so tests ask at() for a
 * fresh index after an edit.
 */
#include "model/document/tests/edited_preset.h"
#include "testing/failure.h"

#include <QMimeData>
#include <QSignalSpy>

#include <random>

// Cell serves as a QTest column and is read by QFETCH, which needs a type that QVariant knows. The
// macro has to stand at namespace scope, before the first use.
Q_DECLARE_METATYPE(Cell)

class DocumentTest : public QObject
{
    Q_OBJECT

private slots:
    void placesPipes_data();
    void placesPipes();
    void removesItems();
    void movesPipes_data();
    void movesPipes();
    void keepsTheMappingsOfItsNewForm_data();
    void keepsTheMappingsOfItsNewForm();
    void commentsStayWhereTheyWerePut();
    void refusesCommentsThatDoNotFit();
    void insertsCommentsThatFit();
    void refusesBrokenRouting();
    void keepsTheSamePipeBroken_data();
    void keepsTheSamePipeBroken();
    void insertsPresets();
    void dragsBetweenDocuments();
    void takesNoCommentThatTheDeviceCannotHold();
    void survivesDamagedDrags();
    void reportsOfTheDevice();
    void survivesDamagedMappings();
};

void DocumentTest::placesPipes_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("row");
    QTest::addColumn<int>("column");
    QTest::addColumn<QStringList>("rows");
    const QString pipeline = "Input, Transpose, Output";
    // columns: kind, row, column, the rows afterwards (row 1 is a comment, row 2 the end)
    QTest::newRow("into a pipeline")
        << "Delay" << 0 << 1 << QStringList{"Input, Delay, Transpose, Output", "# note"};
    // Where a place is refused, the rows stay as they were, so these cases expect the starting
    // text.
    QTest::newRow("in front of the input") << "Delay" << 0 << 0 << QStringList{pipeline, "# note"};
    QTest::newRow("behind the output") << "Delay" << 0 << 3 << QStringList{pipeline, "# note"};
    QTest::newRow("second output") << "Output" << 0 << 3 << QStringList{pipeline, "# note"};
    QTest::newRow("on a comment") << "Delay" << 1 << 0 << QStringList{pipeline, "# note"};
    QTest::newRow("below all") << "Delay" << 2 << 0 << QStringList{pipeline, "# note"};
    // An Input cannot stand inside a pipeline. It starts a row of its own at the row it was
    // pointed at and pushes that row down: the pipeline in this case, the comment in the next.
    QTest::newRow("input inside") << "Input" << 0 << 2 << QStringList{"Input", pipeline, "# note"};
    QTest::newRow("input at a comment")
        << "Input" << 1 << 0 << QStringList{pipeline, "Input", "# note"};
    // A Clock fits both ways. At column 2 it goes between Transpose and Output, at column 0 it
    // starts a row of its own above.
    QTest::newRow("clock inside") << "Clock" << 0 << 2
                                  << QStringList{"Input, Transpose, Clock, Output", "# note"};
    QTest::newRow("clock at the start")
        << "Clock" << 0 << 0 << QStringList{"Clock", pipeline, "# note"};
    // The end row has no column 4. A CC LFO can start a row, so it is accepted there all the same,
    // while the Delay below all was refused.
    QTest::newRow("LFO below all")
        << "CC LFO" << 2 << 4 << QStringList{pipeline, "# note", "CC LFO"};
}

void DocumentTest::placesPipes()
{
    QFETCH(QString, kind);
    QFETCH(int, row);
    QFETCH(int, column);
    QFETCH(QStringList, rows);
    EditedPreset preset;
    preset.addRow({"Input", "Transpose", "Output"});
    preset.document.addComment({}, "note", false);
    const QStringList before = preset.rows();
    // addRow and addComment have made steps of their own, which must not be undone together with
    // the edit under test.
    const int steps = preset.undo.index();

    preset.document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, preset.at(row, column), false);
    QCOMPARE(preset.rows(), rows);
    QVERIFY(preset.isSound());
    // setIndex rather than undo(): where the place was refused and no step was made, undo() would
    // take back the comment instead.
    preset.undo.setIndex(steps);
    QCOMPARE(preset.rows(), before);
}

void DocumentTest::removesItems()
{
    EditedPreset preset;
    preset.addRow({"Input", "Transpose", "Chance", "Output"});
    preset.addRow({"Input", "Delay"});
    preset.document.addComment({}, "note", false);
    const QStringList before = preset.rows();
    QSignalSpy selected(&preset.document, &PipelineModel::pipeSelectionChanged);
    // The cells come unsorted and from three rows: both pipes of row 1, the comment in row 2, and
    // two pipes from the middle of row 0. Each removal shifts what follows, so all of them have to
    // be understood as places in the rows at the time of the call.
    preset.document.removeItems(
        {preset.at(1, 0), preset.at(1, 1), preset.at(2, 0), preset.at(0, 1), preset.at(0, 2)});
    QCOMPARE(preset.rows(), QStringList{"Input, Output"});

    // One undo brings back all five items, so the removal is a single step.
    preset.undo.undo();
    QCOMPARE(preset.rows(), before);
    // The last selection signalled is the last item of the list, back at row 0, column 2.
    QCOMPARE(selected.last().first().toModelIndex(), preset.at(0, 2));
}

void DocumentTest::movesPipes_data()
{
    QTest::addColumn<Cell>("from");
    QTest::addColumn<Cell>("to");
    QTest::addColumn<QStringList>("rows");
    const QString first = "Input, Transpose, Delay, Output", second = "Input, Sustain";
    // The target column counts the row as it is before the move, and the pipe goes in front of
    // what stands there. From column 1 to 3, Transpose goes in front of Output and ends up in
    // column 2.
    QTest::newRow("to the right") << Cell{0, 1} << Cell{0, 3}
                                  << QStringList{"Input, Delay, Transpose, Output", second};
    // In front of its own right neighbour is where the pipe stands already, so nothing changes.
    QTest::newRow("onto itself") << Cell{0, 1} << Cell{0, 2} << QStringList{first, second};
    QTest::newRow("behind the output") << Cell{0, 1} << Cell{0, 4} << QStringList{first, second};
    QTest::newRow("to another row")
        << Cell{0, 2} << Cell{1, 1}
        << QStringList{"Input, Transpose, Output", "Input, Delay, Sustain"};
    // Column 2 of the second row is past Sustain, so the Output can end the row there. In the next
    // case column 1 would leave Sustain behind the Output, and the move is refused.
    QTest::newRow("the output to its end")
        << Cell{0, 3} << Cell{1, 2}
        << QStringList{"Input, Transpose, Delay", "Input, Sustain, Output"};
    QTest::newRow("the output into the middle")
        << Cell{0, 3} << Cell{1, 1} << QStringList{first, second};
    QTest::newRow("the last pipe further to the right")
        << Cell{1, 1} << Cell{1, 5} << QStringList{first, second};
    QTest::newRow("below all") << Cell{0, 1} << Cell{2, 0} << QStringList{first, second};
    // Column 0 stands for the whole pipeline: dragging the Input takes the pipes behind it along.
    QTest::newRow("a whole pipeline") << Cell{0, 0} << Cell{2, 0} << QStringList{second, first};
}

void DocumentTest::movesPipes()
{
    QFETCH(Cell, from);
    QFETCH(Cell, to);
    QFETCH(QStringList, rows);
    EditedPreset preset;
    preset.addRow({"Input", "Transpose", "Delay", "Output"});
    preset.addRow({"Input", "Sustain"});
    const QStringList before = preset.rows();
    const int steps = preset.undo.index();
    // A persistent index follows its item when the model moves it, so it tells where the pipe has
    // gone. A plain QModelIndex would keep the old row and column.
    const QPersistentModelIndex moved = preset.document.index(from);
    const QString name = getPipeDisplayName(preset.document.table().getPipeAt(from));

    // mimeData returns an object that the caller owns.
    const std::unique_ptr<QMimeData> drag(preset.document.mimeData({moved}));
    // The answer during the drag has to agree with what movePipe then does: a drop that would
    // change nothing is refused beforehand.
    QCOMPARE(preset.document.canDropMimeData(drag.get(), Qt::MoveAction, -1, -1,
                                             preset.document.index(to)),
             rows != before);
    preset.document.movePipe(preset.document.index(from), preset.document.index(to));
    QCOMPARE(preset.rows(), rows);
    QVERIFY(preset.isSound());
    QCOMPARE(getPipeDisplayName(preset.document.table().getPipeAt({moved.row(), moved.column()})),
             name);
    preset.undo.setIndex(steps);
    QCOMPARE(preset.rows(), before);
}

void DocumentTest::keepsTheMappingsOfItsNewForm_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<bool>("copies");
    QTest::addColumn<int>("ofBothForms");
    QTest::addColumn<int>("ofTheModifier");
    // The CC pipe's lower controller does not apply at its resolution.
    for (const bool copies : {false, true}) {
        // Both kinds get one parameter that both forms have and one that only the modifier has: 5
        // and 10 for the CC LFO, 2 and 4 for the CC.
        QTest::addRow("LFO %s", copies ? "copied" : "moved") << "CC LFO" << copies << 5 << 10;
        QTest::addRow("CC %s", copies ? "copied" : "moved") << "CC" << copies << 2 << 4;
    }
}

void DocumentTest::keepsTheMappingsOfItsNewForm()
{
    QFETCH(QString, kind);
    QFETCH(bool, copies);
    QFETCH(int, ofBothForms);
    QFETCH(int, ofTheModifier);
    EditedPreset preset;
    // qPrintable points into a temporary that lives to the end of the whole expression, so the
    // pointer holds while addRow runs.
    preset.addRow({"Input", qPrintable(kind), "Output"});
    PipelineModel &document = preset.document;
    // Control slot and parameter get the same number here: for the CC LFO, slot 5 turns parameter
    // 5 and slot 10 turns parameter 10.
    for (const int param : {ofBothForms, ofTheModifier})
        document.mapParameter(document.getPipeIdAt(preset.at(0, 1)), param, mappingOf(param));
    const QStringList before = seen(document);

    const std::unique_ptr<QMimeData> pipe(document.mimeData({preset.at(0, 1)}));
    // Dropped below the only row, the pipe starts a row of its own and so takes its other form.
    // The mapping of the parameter that this form lacks has to go, whether the pipe was moved or
    // copied.
    QVERIFY(
        document.drop(*pipe, copies ? Qt::CopyAction : Qt::MoveAction, {1, 0}, Qt::ShiftModifier));
    QCOMPARE(preset.row(1), kind);
    const auto mappings =
        document.getMappings().mappingsOfPipe(document.getPipeIdAt(preset.at(1, 0)));
    QCOMPARE(mappings.size(), 1u);
    QCOMPARE(mappings[0].mapping.parameter, ofBothForms);
    // A single undo also returns the mapping that a move has dropped; seen would show it missing.
    preset.undo.undo();
    QCOMPARE(seen(document), before);
}

void DocumentTest::commentsStayWhereTheyWerePut()
{
    EditedPreset preset;
    PipelineModel &document = preset.document;
    preset.addRow({"Input"});
    preset.addRow({"Clock"});
    // Each comment goes above row 0, so the one added last stands on top. That is why the texts
    // run from c to a.
    for (const char *const text : {"c", "b", "a"})
        QVERIFY(document.addComment(preset.at(0, 0), text, false));
    QCOMPARE(preset.rows(), (QStringList{"# a", "# b", "# c", "Input", "Clock"}));
    // Without b, row 2 is the Input, and d lands between c and the Input. The two undos below take
    // back d and then return b to its place between a and c.
    document.removeComment(preset.at(1, 0));
    QVERIFY(document.addComment(preset.at(2, 0), "d", false));
    QCOMPARE(preset.rows(), (QStringList{"# a", "# c", "# d", "Input", "Clock"}));
    preset.undo.undo();
    preset.undo.undo();
    QCOMPARE(preset.rows(), (QStringList{"# a", "# b", "# c", "Input", "Clock"}));

    // The last argument chooses the side: true puts the comment behind the given row, false in
    // front of it. An invalid index, as in the next line, means the end of the preset.
    QVERIFY(document.addComment(preset.at(1, 0), "after b", true));
    QVERIFY(document.addComment({}, "end", false));
    // Rows 4 and 5 are the Input and the Clock. When they change places, the comments stay where
    // they are, even the one right above the Input.
    document.movePipe(preset.at(4, 0), preset.at(5, 0));
    QCOMPARE(preset.rows(),
             (QStringList{"# a", "# b", "# after b", "# c", "Clock", "Input", "# end"}));
    document.deleteAllAnnotations();
    QCOMPARE(preset.rows(), (QStringList{"Clock", "Input"}));
    // The first two steps are the two addRow calls with one pipe each, so index 2 is the preset
    // before its first comment.
    preset.undo.setIndex(2);
    QCOMPARE(preset.rows(), (QStringList{"Input", "Clock"}));
}

void DocumentTest::refusesCommentsThatDoNotFit()
{
    EditedPreset preset;
    PipelineModel &document = preset.document;
    QVERIFY(!document.addComment({}, QString(1021, 'x'), false));
    // After 1010 characters a second comment has room for just 7: 8 are refused, and 7 bring the
    // free bytes to 0. The same limit holds when setData replaces a text. Seven characters for
    // seven still fit a full budget, as the old text gives its bytes back.
    QVERIFY(document.addComment({}, QString(1010, 'x'), false));
    QVERIFY(!document.addComment({}, "12345678", false));
    QVERIFY(document.addComment({}, "1234567", false));
    QVERIFY(!document.setData(preset.at(1, 0), "12345678"));
    QVERIFY(document.setData(preset.at(1, 0), "7654321"));
    QVERIFY(!document.canAddComments());
    QCOMPARE(document.getAnnotationBytesFree(), 0);

    PresetContent crowded; // takes few bytes
    // Keys 0 to 254 make 255 comments. One more is then refused for their number, not for their
    // bytes.
    for (quint16 key = 0; key < 255; ++key)
        crowded.comments.insert(key, "");
    document.load(crowded);
    QVERIFY(!document.addComment({}, "x", false));
    // A comment without text is still a comment, so the file has to keep all 255.
    QCOMPARE(savedAndOpened(document).comments, crowded.comments);
}

void DocumentTest::insertsCommentsThatFit()
{
    EditedPreset source, target;
    source.addRow({"Input"});
    source.addRow({"Clock"});
    source.document.addComment(source.at(0, 0), "too long", false);
    source.document.addComment(source.at(2, 0), "short", false);
    source.document.addComment({}, "too long as well", false);
    // As in the test above, this leaves room for a comment of 7 characters. Of the three in the
    // source just the one with 5 fits; the shortest of the others has 8.
    target.document.addComment({}, QString(1010, 'x'), false);

    // The result counts what was left out, here two comments. One that does not fit is skipped and
    // the rest still tried, so the short one gets in after a longer one has failed.
    QCOMPARE(target.document.insertPreset(source.document, target.at(0, 0)).value().comments, 2);
    QCOMPARE(target.rows().mid(0, 3), (QStringList{"Input", "# short", "Clock"}));
    // The three inserted rows and the target's own comment.
    QCOMPARE(target.rows().size(), 4);
}

void DocumentTest::refusesBrokenRouting()
{
    EditedPreset preset;
    PipelineModel &document = preset.document;
    preset.addRow({"Input", "Output"});
    const pipe_id_t input = document.getPipeIdAt(preset.at(0, 0));
    const pipe_id_t output = document.getPipeIdAt(preset.at(0, 1));
    constexpr int virtualA = 8;
    // Input and Output get the same virtual port, so the pipeline would feed itself.
    QVERIFY(document.setPipeParameter(input, document.getPipeById(input), 1, virtualA));
    const int steps = preset.undo.index();
    // With MustStaySound the edit fails with a message and leaves no step on the undo stack.
    // Without it, the same edit below goes through and the pipe is marked as broken.
    QCOMPARE(failure(document.setPipeParameter(output, document.getPipeById(output), 1, virtualA,
                                               EditCheck::MustStaySound)),
             QString("Requested parameter update would create a broken pipe state."));
    QCOMPARE(preset.undo.index(), steps);
    QVERIFY(document.setPipeParameter(output, document.getPipeById(output), 1, virtualA));
    QVERIFY(document.getPipeById(output).isBroken());
}

void DocumentTest::keepsTheSamePipeBroken_data()
{
    QTest::addColumn<Cell>("last"); // the pipe that closes the loop
    QTest::newRow("upper input") << Cell{0, 0};
    QTest::newRow("upper output") << Cell{0, 1};
    QTest::newRow("lower input") << Cell{1, 0};
}

void DocumentTest::keepsTheSamePipeBroken()
{
    QFETCH(Cell, last);
    constexpr ParamIndex port = 1;
    EditedPreset preset;
    PipelineModel &document = preset.document;
    preset.addRow({"Input", "Output"});
    preset.addRow({"Input", "Output"});
    // Virtual A leads to B, and B to A.
    const auto route = [&](Cell cell) {
        // The comparison adds 0 where row and column are equal and 1 where they differ. So the
        // upper row reads from A and writes to B, and the lower row reads from B and writes to A.
        preset.set(cell, port, firstVirtualPort + (cell.row != cell.column));
    };
    for (const Cell cell : {
             Cell{0, 0},
             Cell{0, 1},
             Cell{1, 0},
             Cell{1, 1}
    }) {
        if (cell != last)
            route(cell);
    }
    // Three routes make no loop yet. The fourth closes it, and the pipe that received it is the
    // one marked as broken.
    route(last);
    const std::vector<Cell> broken{last};
    QCOMPARE(document.brokenCells(), broken);

    // Taking out either Input opens the loop, and the undo closes it again. The mark has to return
    // to the same pipe, not go to the one that came back last.
    for (const int row : {0, 1}) {
        document.removePipe(preset.at(row, 0));
        preset.undo.undo();
        QCOMPARE(document.brokenCells(), broken);
    }
    // Any of the four pipes could be blamed for this loop, so a reopened file has to name the same
    // one.
    QCOMPARE(EditedPreset(savedAndOpened(document)).document.brokenCells(), broken);
    // 1 - last.row is the other row. Without its Input there is no loop, and after saving and
    // opening no pipe is marked.
    document.removePipe(preset.at(1 - last.row, 0));
    QVERIFY(EditedPreset(savedAndOpened(document)).document.brokenCells().empty());
}

void DocumentTest::insertsPresets()
{
    EditedPreset source, target;
    source.addRow({"Input", "Transpose", "Output"});
    // Control slot 3 turns parameter 1 of the Transpose.
    source.document.mapParameter(source.document.getPipeIdAt(source.at(0, 1)), 3, mappingOf(1));
    source.document.addComment(source.at(0, 0), "above", false);
    source.document.addComment({}, "below", false);
    PortNames names;
    names.of(PortDir::Input, 2) = "KEYS";
    source.document.setPortNames(PresetNames, names, false);

    target.addRow({"Clock"});
    target.document.addComment(target.at(0, 0), "first", false);
    // Cleared, so that the target names its Output 1 alone and can have the name of Input 2 only
    // from the source.
    names = {};
    names.of(PortDir::Output, 1) = "LEAD";
    target.document.setPortNames(PresetNames, names, false);
    const QStringList before = seen(target.document);
    const int steps = target.undo.index();

    // A result of 0 means that no mapping was left out. The inserted rows go above the row pointed
    // at, with their comments around them.
    QCOMPARE(target.document.insertPreset(source.document, target.at(0, 0)).value().mappings, 0);
    QCOMPARE(target.rows(),
             (QStringList{"# above", "Input, Transpose, Output", "# below", "# first", "Clock"}));
    QCOMPARE(target.document.getMappings().countMappings(), 1);
    QCOMPARE(target.document.getPortName(PresetNames, PortDir::Input, 2), QString("KEYS"));
    QCOMPARE(target.document.getPortName(PresetNames, PortDir::Output, 1), QString("LEAD"));
    // Pipes, comments, mapping and names arrive as one step, so one undo has to remove them all.
    // seen shows each of these.
    QCOMPARE(target.undo.index(), steps + 1);
    target.undo.undo();
    QCOMPARE(seen(target.document), before);
}

void DocumentTest::dragsBetweenDocuments()
{
    EditedPreset source, target;
    source.addRow({"Input", "Transpose", "Output"});
    source.document.mapParameter(source.document.getPipeIdAt(source.at(0, 1)), 3, mappingOf(1));
    target.addRow({"Input", "Output"});
    const std::unique_ptr<QMimeData> pipeline(source.document.mimeData({source.at(0, 0)}));
    const std::unique_ptr<QMimeData> pipe(source.document.mimeData({source.at(0, 1)}));

    const int capacity = target.document.pipeCapacity(), mappings = 512;
    // Two free slots are too few for moving in the pipeline with its three pipes, while the same
    // drag is accepted as a copy. Once the capacity is back, the move is accepted too.
    target.document.setCapacities(target.document.getPipes().usedCount() + 2, mappings);
    QVERIFY(!target.document.canDropMimeData(pipeline.get(), Qt::MoveAction, 1, 0, {}));
    QVERIFY(target.document.canDropMimeData(pipeline.get(), Qt::CopyAction, 1, 0, {}));
    target.document.setCapacities(capacity, mappings);
    QVERIFY(target.document.canDropMimeData(pipeline.get(), Qt::MoveAction, 1, 0, {}));
    QVERIFY(target.document.dropMimeData(pipeline.get(), Qt::MoveAction, 1, 0, {}));
    QCOMPARE(target.rows(), (QStringList{"Input, Output", "Input, Transpose, Output"}));
    // In front of the Input there is no place for a Transpose, so column 0 is refused and column 1
    // accepted.
    QVERIFY(!target.document.canDropMimeData(pipe.get(), Qt::CopyAction, -1, -1, target.at(0, 0)));
    QVERIFY(target.document.canDropMimeData(pipe.get(), Qt::CopyAction, -1, -1, target.at(0, 1)));
    QVERIFY(target.document.dropMimeData(pipe.get(), Qt::CopyAction, -1, -1, target.at(0, 1)));
    QCOMPARE(target.row(0), QString("Input, Transpose, Output"));
    // Both drops held the mapped Transpose, yet neither has brought its mapping into this
    // document.
    QCOMPARE(target.document.getMappings().countMappings(), 0);

    const std::size_t version = source.document.getVersion();
    // A drop in another document only adds the pipe there; the source removes its own afterwards,
    // here. The second call repeats the same drag and version, and must not take the Output that
    // now stands in the column.
    source.document.completeDragMove(*pipe, version, {});
    QCOMPARE(source.row(0), QString("Input, Output"));
    source.document.completeDragMove(*pipe, version, {}); // The user has removed it meanwhile.
    QCOMPARE(source.row(0), QString("Input, Output"));
    source.undo.undo();
    // Within its own document the drag is a plain move. A Transpose cannot start a row, so
    // dropping it below the pipeline changes nothing.
    source.document.dropMimeData(pipe.get(), Qt::MoveAction, -1, -1, source.at(1, 0));
    QCOMPARE(source.rows(), QStringList("Input, Transpose, Output"));

    // There is an output already.
    source.addRow({"Clock", "Delay", "Output"});
    const std::unique_ptr<QMimeData> clock(source.document.mimeData({source.at(1, 0)}));
    // The Clock brings along the Delay behind it, and both go in front of the Transpose in column
    // 1.
    QVERIFY(target.document.dropMimeData(clock.get(), Qt::CopyAction, -1, -1, target.at(0, 1)));
    QCOMPARE(target.row(0), QString("Input, Clock, Delay, Transpose, Output"));
}

void DocumentTest::takesNoCommentThatTheDeviceCannotHold()
{
    EditedPreset source, target;
    source.document.addComment({}, "note", false);
    const std::unique_ptr<QMimeData> comment(source.document.mimeData({source.at(0, 0)}));
    for (const bool isRecent : {true, false}) {
        target.sync.isRecent = isRecent;
        // An old device refuses the drop of a comment outright, while inserting a preset goes
        // through and reports the one comment it left out.
        QCOMPARE(target.document.canDropMimeData(comment.get(), Qt::CopyAction, 0, 0, {}),
                 isRecent);
        QCOMPARE(target.document.insertPreset(source.document, {})->comments, isRecent ? 0 : 1);
    }
}

void DocumentTest::survivesDamagedDrags()
{
    EditedPreset source, target;
    source.addRow({"Input", "Transpose", "CC LFO"});
    source.document.mapParameter(source.document.getPipeIdAt(source.at(0, 1)), 3, mappingOf(1));
    const std::unique_ptr<QMimeData> whole(source.document.mimeData({source.at(0, 0)}));
    // A fixed seed gives the same numbers in each run, so a failing round can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
        QMimeData damaged;
        const QStringList formats = whole->formats();
        for (const QString &format : formats) {
            QByteArray bytes = whole->data(format);
            for (int n = 0; n < 3; ++n)
                bytes[static_cast<int>(random() % bytes.size())] = static_cast<char>(random());
            // The modulus is size + 1, so the length runs from 0 to the full size: 10 bytes can be
            // cut to any length from 0 to 10.
            damaged.setData(format, bytes.left(static_cast<int>(random() % (bytes.size() + 1))));
        }
        // Either answer will do for damaged data. What counts is that both calls return and that
        // the pipes still pass the check.
        target.document.canDropMimeData(&damaged, Qt::CopyAction, 0, 0, {});
        target.document.dropMimeData(&damaged, Qt::CopyAction, 0, 0, {});
        QVERIFY(target.isSound());
        // Takes back whatever was dropped, so each round starts with the empty target.
        target.undo.setIndex(0);
    }
}

void DocumentTest::reportsOfTheDevice()
{
    EditedPreset preset;
    preset.addRow({"Input", "Transpose"});
    PipelineModel &document = preset.document;
    const pipe_id_t id = document.getPipeIdAt(preset.at(0, 1));
    pipe_t pipe = document.getPipeById(id);
    pipe[0] = 7;
    const int steps = preset.undo.index();
    QSignalSpy changed(&document, &PipelineModel::dataChanged);
    // A report from the device changes the document and tells the views once, but it is no edit by
    // the user and makes no undo step.
    document.onPipeChanged(id, pipe);
    QCOMPARE(changed.size(), 1);
    QCOMPARE(document.getPipeById(id), pipe);
    QCOMPARE(preset.undo.index(), steps);
    document.onPipeChanged(0, pipe);
    QVERIFY(preset.isSound());
    // The document caps the capacity at 256 pipes, however many it is told.
    document.setCapacities(65535, 512);
    QCOMPARE(document.pipeCapacity(), 256);
}

// A device can hold lists that run together: then they seem to have more mappings than fit.
void DocumentTest::survivesDamagedMappings()
{
    EditedPreset whole;
    whole.addRow({"Input"});
    const pipe_id_t input = whole.document.getPipeIdAt(whole.at(0, 0));
    // Five mappings in the list of control slot 0, for parameters 0 to 4 of the Input.
    for (const int param : {0, 1, 2, 3, 4})
        whole.document.mapParameter(input, 0, mappingOf(param));
    PresetContent damaged = whole.document.content();
    // Each other slot now starts at the head of slot 0's list. The same five mappings are found
    // again under each slot, and a count slot by slot goes past the capacity.
    for (int slot = 1; slot < MidiMappings::slotCount; ++slot)
        damaged.store.setListHead(slot, damaged.store.getListHead(0));
    // Taken before loading, to show later that the edits have left the mappings alone.
    const auto mappings = damaged.store.mappingsOfPipe(input);

    EditedPreset preset(damaged);
    // A negative free count must not stop edits that bring no new mapping: a new pipe and a new
    // description still go through.
    QVERIFY(preset.document.getMappings().freeCount() < 0);
    QVERIFY(preset.add("Transpose", 0, 1).isValid());
    PresetContent described = preset.document.content();
    described.description = "new";
    preset.document.changePreset(described);
    QCOMPARE(preset.document.getDescription(), "new");
    QVERIFY(preset.document.getMappings().mappingsOfPipe(input) == mappings);
}

// Provides main for the test class. The moc file is included below because a class with Q_OBJECT
// is defined in a source file, not in a header.
QTEST_MAIN(DocumentTest)
#include "document_test.moc"
