/*
 * Checks that undo and redo restore a preset exactly, even where slots and mapping numbers have
 * changed in between or a control has turned a parameter. The tests take a text of the document
 * with seen() or heard(), edit, step through the undo stack and compare the texts. Live changes
 * through modifyPipeLive make no step of their own, so the steps around them have to leave them
 * alone. The last test does the same with long series of random edits.
 */
#include "engine/kind_params.h"
#include "model/document/tests/edited_preset.h"
#include "testing/random_edits.h"

#include <QAbstractItemModelTester>

namespace {

// Also the order in which pipes get events, which files do not keep.
QStringList heard(const PipelineModel &document)
{
    QStringList all = seen(document);
    for (const std::vector<Cell> &list : document.portLists()) {
        // Each list gets an entry of its own before its cells are added, so an empty list shows
        // too and the cells of two lists cannot run together.
        all += "";
        for (const Cell cell : list)
            all.last() += QString("%1/%2 ").arg(cell.row).arg(cell.column);
    }
    return all;
}

// Describes an RPN parameter in the form that selectParameter takes. Applied to a CC pipe, it
// turns the pipe into a CC RPN.
QJsonObject rpnBinding()
{
    return {
        {"type",               "RPN"},
        {"msb",                3    },
        {"lsb",                4    },
        {"update_on",          "any"},
        {"product_id",         7    },
        {"zentrix_resolution", 2    },
        {"zentrix_min",        0    },
        {"zentrix_max",        100  }
    };
}

} // namespace

class UndoTest : public QObject
{
    Q_OBJECT

private slots:
    void restoresDependentParameters_data();
    void restoresDependentParameters();
    void restoresHiddenBits();
    void findsItsMapping();
    void findsItsPipe();
    void keepsWhatControlsTurn();
    void keepsWhatControlsTurnAlsoAfterRedo();
    void findsThePipesOfAPatch();
    void takesBackAnyEdits_data();
    void takesBackAnyEdits();
};

void UndoTest::restoresDependentParameters_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("param");
    QTest::addColumn<int>("value");
    // In these cases setting the one parameter also changes others of the pipe, so undo has to
    // restore more than the value that was set.
    QTest::newRow("a scale preset over a table of its own") << "Scale Remap" << 20 << 3;
    QTest::newRow("sync resets the times of a delay") << "Delay" << 7 << 1;
    QTest::newRow("note ends of a repeater") << "Note Repeater" << 3 << 0;
    QTest::newRow("resolution resets the bounds") << "CC NRPN" << 16 << 0;
    QTest::newRow("sync of a chance") << "Chance" << 5 << 0;
    QTest::newRow("sync of an LFO") << "CC LFO" << 12 << 1;
}

void UndoTest::restoresDependentParameters()
{
    QFETCH(QString, kind);
    QFETCH(int, param);
    QFETCH(int, value);
    EditedPreset preset;
    preset.addRow({"Input"});
    // The returned index is used from here on, since a kind that starts a row of its own may not
    // land in the cell asked for.
    const QModelIndex cell =
        preset.document.addNewPipe({*pipeFromTypeName(kind), {}, {}}, preset.at(0, 1), false);
    QVERIFY(cell.isValid());
    // Away from every default
    const pipe_id_t id = preset.document.getPipeIdAt(cell);
    // Odd parameters become 1 and even ones 0. The one under test is left out, so that its own
    // edit comes last. The results are not checked, so a kind may refuse some of the values.
    for (ParamIndex other = 1; other <= 12; ++other) {
        if (other != param)
            preset.document.setPipeParameter(id, preset.document.getPipeById(id), other, other % 2);
    }
    const QStringList before = seen(preset.document);
    const pipe_t record = preset.document.getPipeById(id);

    // The pane previews the value before the final edit.
    preset.document.modifyPipeLive(id, ParamUpdate(param, value).changes);
    // record is from before the preview. The edit is measured against it, so undo goes back past
    // the preview to the state in before.
    preset.document.setPipeParameter(id, record, param, static_cast<std::uint32_t>(value));
    const QStringList after = seen(preset.document);
    preset.undo.undo();
    QCOMPARE(seen(preset.document), before);
    preset.undo.redo();
    QCOMPARE(seen(preset.document), after);
}

void UndoTest::restoresHiddenBits()
{
    constexpr ParamIndex source = 1, id = 4;
    constexpr std::uint32_t controlChange = 1, channelPressure = 3;
    EditedPreset preset;
    preset.addRow({"Input", "Limiter"});
    preset.set({0, 1}, source, controlChange);
    preset.set({0, 1}, id, 74);
    preset.set({0, 1}, source, channelPressure);
    // The id was set to 74 for a control change, and the source has since become channel pressure.
    // The whole record is compared, as bits that the present source does not use need not show in
    // the parameters.
    const pipe_t before = preset.document.table().getPipeAt({0, 1});
    preset.set({0, 1}, id, 3);
    preset.undo.undo();
    QCOMPARE(preset.document.table().getPipeAt({0, 1}), before);
}

// A mapping that comes back has another number, and its pipe another slot.
void UndoTest::findsItsMapping()
{
    EditedPreset preset;
    preset.addRow({"Input", "Transpose", "Velocity Amp"});
    PipelineModel &document = preset.document;
    const auto pipeAt = [&](int column) { return document.getPipeIdAt(preset.at(0, column)); };
    document.mapParameter(pipeAt(1), 7, mappingOf(0));
    const QStringList one = seen(document);
    document.mapParameter(pipeAt(1), 7, mappingOf(1)); // The control obeys this one last.
    document.mapParameter(pipeAt(2), 9, mappingOf(1));
    const QStringList all = seen(document);
    // The second call hits the Velocity Amp, which has moved into column 1. The undos return it
    // first and the Transpose second, so the two can end up in each other's slots.
    document.removePipe(preset.at(0, 1));
    document.removePipe(preset.at(0, 1));
    preset.undo.undo();
    preset.undo.undo();
    QCOMPARE(seen(document), all);
    // Despite its name this is the last mapping of the Transpose, the one of slot 7 to parameter
    // 1.
    const MidiMappings::param_info_t first =
        document.getMappings().mappingsOfPipe(pipeAt(1)).back();
    document.unmapParameter(7, first.id);
    preset.undo.undo();
    QCOMPARE(seen(document), all);
    MidiMappings::param_info_t changed = first;
    changed.mapping.high = 100;
    // first was read before the mapping was removed and brought back, so its number may be
    // outdated. The mapping has to be found all the same.
    document.changeMapping(first, changed);
    QCOMPARE(document.getMappings().mappingsOfPipe(pipeAt(1)).back().mapping.high, 100);
    preset.undo.undo();
    QCOMPARE(seen(document), all);
    // These two undos take back the mapping of slot 9 and the second one of slot 7, which leaves
    // the state in one.
    preset.undo.undo();
    preset.undo.undo();
    QCOMPARE(seen(document), one);
    // Clearing is a single step, however many mappings there are.
    document.clearAllMappings();
    QCOMPARE(document.getMappings().countMappings(), 0);
    preset.undo.undo();
    QCOMPARE(seen(document), one);
}

// The pipe has another slot by then, and so have its neighbours.
void UndoTest::findsItsPipe()
{
    EditedPreset preset;
    preset.addRow({"Input", "CC", "Transpose", "Output"});
    PipelineModel &document = preset.document;
    const QStringList before = seen(document);
    // The pipe changes its kind in place. This step is the one that must find its pipe again after
    // both removals are undone.
    QVERIFY(document.selectParameter(document.getPipeIdAt(preset.at(0, 1)), rpnBinding()));
    QCOMPARE(preset.row(0), QString("Input, CC RPN, Transpose, Output"));
    document.removePipe(preset.at(0, 1));
    document.removePipe(preset.at(0, 1));
    // Two undos for the removals and one for the change of kind.
    for (int i = 0; i < 3; ++i)
        preset.undo.undo();
    QCOMPARE(seen(document), before);
}

// A control turns one parameter after another one was edited, and that one after its undo.
void UndoTest::keepsWhatControlsTurnAlsoAfterRedo()
{
    // Undoing the feedback edit leaves the repetitions at 9. The control then turns feedback to 8,
    // redo sets it to 7, and the last undo has to return to 8, the value that redo found, not to
    // the one before the first edit.
    constexpr ParamIndex repetitions = delay_param::repetitions, feedback = delay_param::feedback;
    EditedPreset preset;
    preset.addRow({"Input", "Delay"});
    preset.set({0, 1}, feedback, 7);
    const pipe_id_t id = preset.document.getPipeIdAt(preset.at(0, 1));
    preset.document.modifyPipeLive(id, ParamUpdate(repetitions, 9).changes);
    preset.undo.undo();
    preset.document.modifyPipeLive(id, ParamUpdate(feedback, 8).changes);
    preset.undo.redo();
    preset.undo.undo();
    QCOMPARE(pipe_get_param(preset.document.getPipeById(id), repetitions), 9u);
    QCOMPARE(pipe_get_param(preset.document.getPipeById(id), feedback), 8u);
}

// A mapped control turns the channel before undo, and again before redo.
void UndoTest::keepsWhatControlsTurn()
{
    EditedPreset preset;
    preset.addRow({"Input", "CC"});
    const pipe_id_t id = preset.document.getPipeIdAt(preset.at(0, 1));
    const auto turnChannel = [&](std::uint32_t channel) {
        preset.document.modifyPipeLive(id, ParamUpdate(cc_param::channel, channel).changes);
    };
    const auto channel = [&] {
        return pipe_get_param(preset.document.getPipeById(id), cc_param::channel);
    };
    // This step changes the kind of the pipe and keeps its channel. Undo and redo may therefore
    // switch the kind back and forth, but must carry over the channel as it is then: 15 at the
    // undo, 7 at the redo.
    QVERIFY(preset.document.selectParameter(id, rpnBinding()));
    turnChannel(15);
    preset.undo.undo();
    QCOMPARE(preset.row(0), QString("Input, CC"));
    QCOMPARE(channel(), 15u);
    turnChannel(7);
    preset.undo.redo();
    QCOMPARE(preset.row(0), QString("Input, CC RPN"));
    QCOMPARE(channel(), 7u);
}

// The two that were removed return with each other's numbers.
void UndoTest::findsThePipesOfAPatch()
{
    EditedPreset preset;
    PipelineModel &document = preset.document;
    preset.addRow({"Input", "Transpose", "Transpose"});
    constexpr ParamIndex semitones = 1;
    // Makes the two Transposes differ, so a patch undone on the wrong one would show in the text.
    preset.set({0, 1}, semitones, 5);
    const QStringList before = seen(document);
    PresetContent patched = document.content();
    patched.description = "new";
    document.changePreset(patched);
    const int steps = preset.undo.index();
    document.removePipe(preset.at(0, 1));
    document.removePipe(preset.at(0, 1));
    // One below the index after the patch: this undoes both removals and then the patch itself.
    // The patch has to find its pipes although their numbers may be swapped by then.
    preset.undo.setIndex(steps - 1);
    QCOMPARE(seen(document), before);
}

void UndoTest::takesBackAnyEdits_data()
{
    QTest::addColumn<int>("seed");
    for (int seed = 1; seed <= 20; ++seed)
        QTest::addRow("series %d", seed) << seed;
}

void UndoTest::takesBackAnyEdits()
{
    QFETCH(int, seed);
    EditedPreset preset;
    PipelineModel &document = preset.document;
    // It looks at every cell after every change, which takes its time.
    std::optional<QAbstractItemModelTester> tester;
    if (seed <= 2)
        tester.emplace(&document, QAbstractItemModelTester::FailureReportingMode::QtTest);
    RandomEdits edits(document, seed);
    // Pairs an undo index with the text of the document at that index, starting with the empty
    // preset at 0.
    std::vector<std::pair<int, QStringList>> states{
        {0, heard(document)}
    };
    for (int edit = 0; edit < 150; ++edit) {
        edits.makeOne();
        QVERIFY2(preset.isSound(), qPrintable(QString::number(edit)));
        // The device has to hold the same comments as the document after each edit, and below
        // after each undo and redo.
        QCOMPARE(preset.sync.comments, document.getAnnotations());
        // An edit that was refused leaves the index where it was and adds no state.
        if (preset.undo.index() != states.back().first)
            states.emplace_back(preset.undo.index(), heard(document));
    }
    // Guards against a series in which hardly any edit took effect and the loops below would prove
    // little.
    QVERIFY(states.size() > 30);
    // Backwards through all states first, then forwards again, so that each recorded state is
    // reached by undo and by redo.
    for (int i = static_cast<int>(states.size()) - 1; i >= 0; --i) {
        preset.undo.setIndex(states[i].first);
        QCOMPARE(heard(document), states[i].second);
        QCOMPARE(preset.sync.comments, document.getAnnotations());
    }
    for (const auto &[index, state] : states) {
        preset.undo.setIndex(index);
        QCOMPARE(heard(document), state);
    }

    // The loop above has ended at the last state. seen is used here instead of heard because a
    // file does not keep the order of events.
    QCOMPARE(seen(EditedPreset(savedAndOpened(document)).document), seen(document));
}

QTEST_MAIN(UndoTest)
#include "undo_test.moc"
