/*
 * Checks how the rows that show one pipe follow edits, undo, the device and the end of the
 * document. A ShownPipe holds a whole setup: an undo stack, a document with an Input and the pipe
 * under test, and the model over them. Value edits are played as a delegate would do them, with
 * previews that change the stored record without an undo step and a finish that first hands over
 * the record from before them. Mappings go through startMapping and then applyLearnedMapping.
 * Where rows may be rebuilt later, the checks wait with QTRY macros, which keep the event loop
 * running.
 */
#include "views/properties/pipe_model.h"

#include "base/editor_window.h"
#include "engine/midi_event.h"
#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"

#include <QAbstractItemModelTester>
#include <QSignalSpy>
#include <QTest>

using namespace property;

namespace {

// A device that knows a value for each live parameter.
struct LiveDevice final : ILiveDeviceInfo {
    int microtuningCount() const override { return 0; }
    const Microtuning *microtuning(int) const override { return nullptr; }
    // Adding the parameter number makes the answer tell which parameter was asked for: with value
    // 100, parameter 9 reads 109.
    std::uint32_t liveValue(pipe_id_t, ParamIndex param) const override { return value + param; }

    std::uint32_t value = 0;
};

// Calls MIDI C "%2", which texts must not take for a place to fill.
struct OddNames final : BasePipeNameProvider {
    QString portName(int *origin, PortDir direction, port_t port, int mode) const override
    {
        // The base is asked first, so every port but 2 keeps its usual name and origin.
        const QString name = BasePipeNameProvider::portName(origin, direction, port, mode);
        if (port != 2)
            return name;
        // The origin is an optional result, written only when the caller passes a place for it.
        if (origin)
            *origin = Preset;
        // Text put together by chained QString::arg calls would replace this with the next
        // argument.
        return "%2";
    }
};

// A preset with one pipe behind an Input, and the model that shows it.
struct ShownPipe {
    explicit ShownPipe(pipe_t record)
    {
        // The Input lands in row 0, column 0, so the pipe under test goes behind it in column 1.
        document->addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
        const QModelIndex cell =
            document->addNewPipe({record, {}, {}}, document->index(0, 1), false);
        id = document->getPipeIdAt(cell);
        // Whatever building the preset left on the stack goes, so undo.count() starts at 0 and
        // setIndex(0) leads back to this preset.
        undo.clear();
        model.setPipe(id, document.get(), &device);
    }
    explicit ShownPipe(const char *kind) : ShownPipe(*pipeFromTypeName(kind)) {}

    pipe_t stored() const { return document->getPipeById(id); }
    std::uint32_t stored(ParamIndex param) const { return pipe_get_param(stored(), param); }
    // Gives an invalid index when no row shows the parameter, because the sibling of an invalid
    // index is invalid too. Tests use this to ask whether a row exists.
    QModelIndex cell(ParamIndex param, Column column = ValueColumn) const
    {
        const QModelIndex row = model.indexOfParam(param);
        return row.siblingAtColumn(column);
    }
    // Mappings are child rows below the name cell of their parameter. Each becomes "name: value",
    // such as "USB A Ch1 Scale: CC 7 [0 ↔ 127]", in the order of the rows.
    QStringList mappings(ParamIndex param) const
    {
        QStringList texts;
        const QModelIndex row = cell(param, NameColumn);
        for (int i = 0; i < model.rowCount(row); ++i)
            texts += model.index(i, NameColumn, row).data().toString() + ": " +
                     model.index(i, ValueColumn, row).data().toString();
        return texts;
    }
    // What a delegate does from the moment an editor opens.
    void preview(ParamIndex param, const QVariant &value)
    {
        model.setData(cell(param), value, PreviewEditRole);
    }
    // Ends an edit. The record from before the previews goes in first, since the stored one
    // already holds the last preview and could not tell the model where the edit began. The result
    // is that of the final setData.
    bool finish(ParamIndex param, const pipe_t &before, const QVariant &value,
                int role = Qt::EditRole)
    {
        model.setData(cell(param), QVariant::fromValue(before), PipeRecordRole);
        return model.setData(cell(param), value, role);
    }
    // Starts from the value the cell holds now and changes the number alone, so whatever else
    // belongs to the IntegerValue stays as the model made it.
    QVariant edited(ParamIndex param, int value) const
    {
        auto integer = cell(param).data(Qt::EditRole).value<IntegerValue>();
        integer.value = value;
        return QVariant::fromValue(integer);
    }

    // The order of the members matters: the document is built on sync and undo, and the model on
    // names. Destruction runs backwards, so the model goes before the document it shows.
    DummySync sync;
    QUndoStack undo;
    std::unique_ptr<PipelineModel> document = std::make_unique<PipelineModel>(undo, sync);
    LiveDevice device;
    OddNames names;
    PipeModel model{names};
    // Watches the model from before setPipe() on, and fails the running test when a change breaks
    // the rules for item models.
    QAbstractItemModelTester tester{&model, QAbstractItemModelTester::FailureReportingMode::QtTest};
    pipe_id_t id = 0;
};

// Builds a USB MIDI event: cable and the high half of the status share the first byte. message(2,
// 0x99, 60) gives 0x29, 0x99, 60 and the fixed last byte 100.
midi_event_t message(int cable, int status, int data1)
{
    return {
        {static_cast<std::uint8_t>(cable << 4 | status >> 4), static_cast<std::uint8_t>(status),
         static_cast<std::uint8_t>(data1), 100}
    };
}

} // namespace

class PipeModelTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void previewsEndInOneUndoStep();
    void noEditLeavesNoTrace_data();
    void noEditLeavesNoTrace();
    void cancelledEditKeepsHiddenBits();
    void firstValueTypedAgainEndsThePreview();
    void refusedEditTakesItsPreviewsBack();
    void rowsWaitForTheOpenEditor();
    void followsUndoAndDevice();
    void mapsControls();
    void sameMappingIsThereOnce();
    void inactiveParameterKeepsItsMappings();
    void describesEveryKind_data();
    void describesEveryKind();
    void liveValuesComeFromTheDevice();
    void documentMayDieFirst();
};

void PipeModelTest::previewsEndInOneUndoStep()
{
    ShownPipe pipe("Transpose");
    const pipe_t before = pipe.stored();
    // Each preview reaches the stored record and the shown text at once, yet the undo stack stays
    // empty until the edit is finished.
    for (const int semitones : {1, 2, 3}) {
        pipe.preview(1, pipe.edited(1, semitones));
        QCOMPARE(pipe.stored(1), std::uint32_t(semitones));
        QCOMPARE(pipe.cell(1).data().toString(), QString("+%1").arg(semitones));
    }
    QCOMPARE(pipe.undo.count(), 0);
    QVERIFY(pipe.finish(1, before, pipe.edited(1, 3)));
    QCOMPARE(pipe.undo.count(), 1);
    // One undo has to lead back past all three previews, to +0 and not to +2.
    pipe.undo.undo();
    QCOMPARE(pipe.stored(), before);
    QCOMPARE(pipe.cell(1).data().toString(), QString("+0"));
}

void PipeModelTest::cancelledEditKeepsHiddenBits()
{
    constexpr ParamIndex source = 1, id = 4, anyId = 5;
    constexpr std::uint32_t controlChange = 1, channelPressure = 3;
    pipe_t limiter = *pipeFromTypeName("Limiter");
    pipe_set_param(limiter, anyId, false);
    pipe_set_param(limiter, source, controlChange);
    pipe_set_param(limiter, id, 74);
    // The source changes last, so the id field is filled with 74 under control change and then
    // shown under channel pressure.
    pipe_set_param(limiter, source, channelPressure);
    ShownPipe pipe(limiter);
    const pipe_t before = pipe.stored();
    const QVariant shown = pipe.cell(id).data(Qt::EditRole);
    pipe.preview(id, QVariant::fromValue(IntegerValue(3, 1, 16)));
    // Reverting must bring back the whole record. Writing the shown value again would not do, as
    // it need not carry all the bits of the field.
    pipe.finish(id, before, shown, RevertEditRole);
    QCOMPARE(pipe.stored(), before);
}

void PipeModelTest::noEditLeavesNoTrace_data()
{
    QTest::addColumn<int>("role");
    // The plus turns the enumerator into an int, because a data row must match the type of its
    // column exactly.
    QTest::newRow("cancelled") << +RevertEditRole;
    QTest::newRow("back where it began") << +Qt::EditRole;
}

// 1 of 255 reads as 0 %, which would be stored as 0.
void PipeModelTest::noEditLeavesNoTrace()
{
    QFETCH(int, role);
    constexpr ParamIndex dryWet = 5;
    pipe_t delay = *pipeFromTypeName("Delay");
    pipe_set_param(delay, dryWet, 1);
    ShownPipe pipe(delay);
    const pipe_t before = pipe.stored();
    const QVariant shown = pipe.cell(dryWet).data(Qt::EditRole);
    pipe.preview(dryWet, pipe.edited(dryWet, 50));
    // Previewing the shown 0 % stores 0 in place of 1. The check below makes sure that the record
    // does differ before the edit ends.
    pipe.preview(dryWet, shown);
    QVERIFY(pipe.stored() != before);
    // Both ways to end must restore the 1 from the record handed over, and neither may leave an
    // undo step.
    pipe.finish(dryWet, before, shown, role);
    QCOMPARE(pipe.stored(), before);
    QCOMPARE(pipe.undo.count(), 0);
}

// A number that is typed, not stepped, can come without a preview of its own.
void PipeModelTest::firstValueTypedAgainEndsThePreview()
{
    constexpr ParamIndex maximum = 3;
    ShownPipe pipe("Limiter");
    const pipe_t before = pipe.stored();
    const QVariant shown = pipe.cell(maximum).data(Qt::EditRole);
    pipe.preview(maximum, pipe.edited(maximum, 50));
    QVERIFY(pipe.stored() != before);
    // The stored record still holds the preview of 50 here, so the model has to compare the value
    // with the start of the edit to see that nothing changed.
    pipe.finish(maximum, before, shown);
    QCOMPARE(pipe.stored(), before);
    QCOMPARE(pipe.undo.count(), 0);
}

void PipeModelTest::refusedEditTakesItsPreviewsBack()
{
    ShownPipe pipe("Transpose");
    const pipe_t before = pipe.stored();
    pipe.preview(1, pipe.edited(1, 5));
    // Edits are forbidden only after the preview has gone in, so the refusal has something to take
    // back.
    pipe.document->setAllowedEdits(0);
    QVERIFY(!pipe.finish(1, before, pipe.edited(1, 5)));
    QCOMPARE(pipe.stored(), before);
    QCOMPARE(pipe.cell(1).data().toString(), QString("+0"));
    QCOMPARE(pipe.undo.count(), 0);
}

void PipeModelTest::rowsWaitForTheOpenEditor()
{
    constexpr ParamIndex resolution = 16, fine = 2;
    constexpr std::uint32_t fourteenBits = 2;
    ShownPipe pipe("CC");
    QVERIFY(!pipe.cell(fine).isValid());
    auto editor = std::make_unique<QObject>();
    // The model takes a plain QObject for the editor and notices when it is destroyed, so
    // editor.reset() below is what ends the wait.
    pipe.model.setOpenEditor(editor.get());
    QSignalSpy resets(&pipe.model, &QAbstractItemModel::modelReset);
    QSignalSpy shown(&pipe.model, &PipeModel::pipeShown);

    pipe.document->setPipeParameter(pipe.id, pipe.stored(), resolution, fourteenBits);
    // Gives a pending rebuild its chance to run, so that a count of 0 means the rows are held back
    // and not just late.
    QCoreApplication::processEvents();
    QCOMPARE(resets.size(), 0);
    editor.reset();
    QTRY_COMPARE(resets.size(), 1);
    QVERIFY(pipe.cell(fine).isValid());
    // The rebuild announces the pipe once, with false, and the focus belongs to the parameter that
    // caused it.
    QCOMPARE(shown, (QList<QVariantList>{{false}}));
    QCOMPARE(pipe.model.focusParam(), resolution);
}

void PipeModelTest::followsUndoAndDevice()
{
    ShownPipe pipe("Transpose");
    pipe_t record = pipe.stored();
    pipe_set_param(record, 1, 12);
    // A record that arrives this way shows in the rows at once, without a pass through the event
    // loop.
    pipe.document->onPipeChanged(pipe.id, record);
    QCOMPARE(pipe.cell(1).data().toString(), QString("+12"));

    // Another pipe takes the place of the one that is shown.
    pipe.document->removePipe(pipe.document->index(0, 1));
    // The new pipe gets the same id as the removed one, so the model cannot rely on the id to see
    // that it now shows another kind of pipe.
    pipe.document->addNewPipe({*pipeFromTypeName("Velocity Amp"), {}, {}},
                              pipe.document->index(0, 1), false);
    QCOMPARE(pipe.document->getPipeIdAt(pipe.document->index(0, 1)), pipe.id);
    QTRY_COMPARE(pipe.cell(1, NameColumn).data().toString(), QString("Amplification"));
    // Undoes both the adding and the removal, which brings the Transpose pipe back under that id.
    pipe.undo.setIndex(0);
    QTRY_COMPARE(pipe.cell(1, NameColumn).data().toString(), QString("Semitones"));
}

void PipeModelTest::mapsControls()
{
    ShownPipe pipe("Transpose");
    PipeModel &model = pipe.model;
    QVector<int> operations;
    connect(&model, &PipeModel::mappingStarted,
            [&](pipe_id_t, const QModelIndex &, MappingOp operation) { operations << operation; });
    QSignalSpy finished(&model, &PipeModel::mappingFinished);
    // Without a device in step the cell does not offer mapping; the status change alone turns that
    // on.
    QVERIFY(!pipe.cell(1, MapColumn).data(MappingAvailableRole).toBool());
    model.onSyncStatusChanged(DeviceStatus::InStep);
    QVERIFY(pipe.cell(1, MapColumn).data(MappingAvailableRole).toBool());

    model.startMapping(pipe.cell(1, MapColumn), LearnMapping);
    QCOMPARE(pipe.cell(1, MapColumn).data(MappingOpRole).toInt(), int(LearnMapping));
    // Status 0x99 is a Note On on channel 10, and note 60 reads as C4. Cable 2 is the port that
    // OddNames calls "%2", so the expected text proves that the name comes through untouched.
    const MidiMappings::param_info_t learned = learnedMapping(message(2, 0x99, 60));
    model.applyLearnedMapping(learned);
    const QString note = "MIDI %2 Ch10 Scale: Note On C4 [0 ↔ 127]";
    QCOMPARE(pipe.mappings(1), QStringList{note});
    QCOMPARE(finished.size(), 1);
    QCOMPARE(pipe.cell(1, MapColumn).data(MappingOpRole).toInt(), int(NoMappingOp));

    // By hand: in the order of their numbers, below the parameter.
    model.startMapping(pipe.cell(1, MapColumn), AddMapping);
    model.applyLearnedMapping(learnedMapping(message(4, 0xB0, 7)));
    const QString volume = "USB A Ch1 Scale: CC 7 [0 ↔ 127]";
    QCOMPARE(pipe.mappings(1), (QStringList{volume, note}));

    // An edit that moves the mapping to another place, then one that makes both alike.
    const auto rowOf = [&](int row) {
        return model.index(row, MapColumn, pipe.cell(1, NameColumn));
    };
    model.startMapping(rowOf(0), EditMapping);
    auto entered = rowOf(0).data(MappingInfoRole).value<MidiMappings::param_info_t>();
    // With 60 as C4, slot 62 is D4. The changed mapping now sorts behind the other note and moves
    // from row 0 to row 1, which is why the next edit starts at row 1.
    entered.slot = 62;
    entered.mapping.flags = ParamMapping::NoteOnAndOff;
    model.applyLearnedMapping(entered);
    QCOMPARE(pipe.mappings(1), (QStringList{note, "USB A Ch1 Scale: Note On & Off D4 [0 ↔ 127]"}));
    model.startMapping(rowOf(1), EditMapping);
    // Entering the mapping that row 0 already has leaves one row, not two alike.
    model.applyLearnedMapping(learned);
    QCOMPARE(pipe.mappings(1), QStringList{note});

    model.unmapRow(rowOf(0));
    QCOMPARE(pipe.mappings(1), QStringList());
    QCOMPARE(operations,
             (QVector<int>{LearnMapping, AddMapping, EditMapping, EditMapping, RemoveMapping}));
    // Learning, adding, two edits and removing make one undo step each, even where an edit merged
    // two mappings.
    QCOMPARE(pipe.undo.count(), 5);
    // Index 2 is the state after learning and adding, before the first edit.
    pipe.undo.setIndex(2);
    QCOMPARE(pipe.mappings(1), (QStringList{volume, note}));
}

void PipeModelTest::sameMappingIsThereOnce()
{
    ShownPipe pipe("Transpose");
    // The same controller is learned twice. No device status is set here, so startMapping works
    // without one.
    for (int i = 0; i < 2; ++i) {
        pipe.model.startMapping(pipe.cell(1, MapColumn), LearnMapping);
        pipe.model.applyLearnedMapping(learnedMapping(message(0, 0xB0, 1)));
    }
    QCOMPARE(pipe.mappings(1).size(), 1);
    // Nothing is mapped when the user has cancelled.
    pipe.model.startMapping(pipe.cell(1, MapColumn), LearnMapping);
    // Ends the mapping that was started, so the message applied next has no parameter to go to.
    pipe.model.stopMapping();
    pipe.model.applyLearnedMapping(learnedMapping(message(0, 0xB0, 2)));
    QCOMPARE(pipe.mappings(1).size(), 1);

    pipe.document->setCapacities(MidiPipes::maxSlots, 2); // There is room for this one alone.
    pipe.model.startMapping(pipe.cell(1, MapColumn), AddMapping);
    // Controller 2 would need a second place, so the model has to report the refusal to its
    // caller.
    QVERIFY(!pipe.model.applyLearnedMapping(learnedMapping(message(0, 0xB0, 2))));
}

void PipeModelTest::inactiveParameterKeepsItsMappings()
{
    constexpr ParamIndex coarse = 1, resolution = 16;
    ShownPipe pipe("CC");
    pipe.model.startMapping(pipe.cell(coarse, MapColumn), AddMapping);
    pipe.model.applyLearnedMapping(learnedMapping(message(0, 0xB0, 7)));
    // At this resolution the coarse parameter is out of use. Its row stays because it carries a
    // mapping, while the row of parameter 2 appears once the rows are rebuilt.
    pipe.document->setPipeParameter(pipe.id, pipe.stored(), resolution, 1);
    QTRY_VERIFY(pipe.cell(2).isValid());

    const QModelIndex value = pipe.cell(coarse);
    QVERIFY(!(value.flags() & Qt::ItemIsEnabled));
    QVERIFY(value.data(Qt::FontRole).value<QFont>().italic());
    // The explanation of an inactive row has to come even with tooltips turned off. The switch is
    // not part of the model, so it is turned on again for the tests that follow.
    setShowTooltips(false);
    QCOMPARE(value.data(Qt::ToolTipRole).toString(),
             QString("Inactive at this resolution. MIDI mappings are retained. Remove all mappings "
                     "to hide this parameter."));
    setShowTooltips(true);
    // A disabled row must also refuse an edit that reaches setData directly, past the flags.
    QVERIFY(!pipe.finish(coarse, pipe.stored(), pipe.edited(coarse, 3)));

    // With its last mapping gone, nothing keeps the inactive row any more.
    pipe.model.unmapRow(pipe.model.index(0, MapColumn, pipe.cell(coarse, NameColumn)));
    QTRY_VERIFY(!pipe.cell(coarse).isValid());
}

void PipeModelTest::describesEveryKind_data()
{
    QTest::addColumn<pipe_t>("record");
    // One data row for each kind in the table, so a new kind is tested as soon as it is listed
    // there.
    for (const PipeKind &kind : pipeKinds())
        QTest::addRow("%d %s", kind.kind, kind.name) << kind.makeDefault();
}

// Each cell answers every role, and what can be clicked or edited has a value to start from.
void PipeModelTest::describesEveryKind()
{
    QFETCH(pipe_t, record);
    const ShownPipe pipe(record);
    QVERIFY(pipe.model.rowCount() > 1);
    for (int row = 0; row < pipe.model.rowCount(); ++row) {
        const QModelIndex name = pipe.model.index(row, NameColumn);
        const QModelIndex value = pipe.model.index(row, ValueColumn);
        QVERIFY(!name.data().toString().isEmpty());
        QVERIFY2(value.data().isValid(), qPrintable(name.data().toString()));
        // A combo value is meant for the editor; for display the model has to give something a
        // delegate can paint.
        QVERIFY(value.data().userType() != qMetaTypeId<ComboValue>());
        const QVariant spoken = value.data(Qt::AccessibleTextRole); // if it is not what is shown
        QVERIFY2(!(spoken.isValid() ? spoken : value.data()).toString().isEmpty(),
                 qPrintable(name.data().toString()));
        // Runs over plain numbers, so roles that a cell has no answer for are asked as well. The
        // results are dropped, as asking itself must do no harm.
        for (int role = Qt::DisplayRole; role <= RevertEditRole; ++role) {
            for (int column = NameColumn; column <= MapColumn; ++column)
                pipe.model.index(row, column).data(role);
        }
        // A check state would make the base delegate paint a box.
        QVERIFY(!name.data(Qt::CheckStateRole).isValid());
    }
}

void PipeModelTest::liveValuesComeFromTheDevice()
{
    constexpr ParamIndex firstValue = 9;
    ShownPipe pipe("CC Table");
    // The device starts with value 0, so parameter 9 reads 0 + 9.
    QCOMPARE(pipe.cell(firstValue).data().toString(), QString("9"));
    pipe.device.value = 100;
    // The record is the same as before. Reporting it again makes the model ask the device anew,
    // which gives 100 + 9.
    pipe.document->onPipeChanged(pipe.id, pipe.stored());
    QTRY_COMPARE(pipe.cell(firstValue).data().toString(), QString("109"));
    QVERIFY(!(pipe.cell(firstValue).flags() & Qt::ItemIsEnabled));
    QCOMPARE(pipe.cell(firstValue).data(Qt::ToolTipRole).toString(),
             QString("This parameter can be set only when connected to Zentrix."));
}

void PipeModelTest::documentMayDieFirst()
{
    constexpr ParamIndex sentValue = 17; // wants a device, and can have names
    ShownPipe pipe("CC");
    pipe.model.onSyncStatusChanged(DeviceStatus::InStep);
    // A mapping is left open on purpose, to see that the end of the document also ends it.
    pipe.model.startMapping(pipe.cell(sentValue, MapColumn), LearnMapping);
    QSignalSpy finished(&pipe.model, &PipeModel::mappingFinished);
    // Views look at the rows once more before they go.
    connect(&pipe.model, &PipeModel::modelAboutToBeReset, this, [&pipe] {
        const QModelIndex value = pipe.cell(sentValue), map = pipe.cell(sentValue, MapColumn);
        QVERIFY(!(value.flags() & Qt::ItemIsEnabled) && value.data().isValid());
        QVERIFY(!map.data(MappingAvailableRole).toBool());
    });
    // Clears the commands while the document they act on is still there.
    pipe.undo.clear();
    pipe.document.reset();
    QCOMPARE(pipe.model.rowCount(), 0);
    QCOMPARE(pipe.model.pipeIndex(), pipe_id_t(0));
    // The open mapping was finished exactly once, so whoever waits for it is told.
    QCOMPARE(finished.size(), 1);
    // Late calls must do nothing when no pipe is shown; the column headers still answer, since
    // they do not depend on one.
    pipe.model.applyLearnedMapping(learnedMapping(message(0, 0xB0, 1)));
    pipe.model.runAction("Reverse");
    QCoreApplication::processEvents();
    QCOMPARE(pipe.model.headerData(MapColumn, Qt::Horizontal, Qt::DisplayRole).toString(),
             QString("Map"));
}

QTEST_MAIN(PipeModelTest)
#include "pipe_model_test.moc"
