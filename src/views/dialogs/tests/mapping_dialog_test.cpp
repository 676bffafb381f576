/*
 * Plays the user in the mapping dialog and checks which mapping the document holds afterwards. A
 * test builds a ShownPipe, hands answerAndClose a function that works the controls, and only then
 * calls run, which blocks while the modal dialog is open. Checks inside that function look at the
 * controls, those after run at the stored mapping and at whether mapping mode has ended.
 */
#include "views/dialogs/mapping_dialog.h"

#include "model/dummy_sync.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/port_names.h"
#include "testing/modal_dialog.h"
#include "views/properties/pipe_model.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTest>
#include <QToolButton>

using namespace property;

class MappingDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void addsAMapping();
    void editsAMapping();
    void staysOpenUntilAllTextsAreValues();
    void cancelEndsMappingMode();
    void showsNotesAsNotes();
};

namespace {

// A Transpose pipe and the rows of its properties.
struct ShownPipe {
    ShownPipe()
    {
        registerEditorValueTypes();
        document.addNewPipe({*pipeFromTypeName("Input"), {}, {}}, {}, false);
        const QModelIndex cell = document.addNewPipe({*pipeFromTypeName("Transpose"), {}, {}},
                                                     document.index(0, 1), false);
        model.setPipe(document.getPipeIdAt(cell), &document);
    }
    QModelIndex semitones() const { return model.indexOfParam(1); }
    std::vector<MidiMappings::param_info_t> mappings() const
    {
        return document.getMappings().mappingsOfPipe(model.pipeIndex());
    }
    // The dialog is not told the row, so startMapping has to come first and leave it in the model.
    // The values in latest outlive a run and are handed to the next one.
    void run(const QModelIndex &row, MappingOp operation)
    {
        model.startMapping(row, operation);
        runMappingDialog(model, operation, latest, nullptr);
    }

    // The order matters: document is built from undo and sync, and model works on names and
    // document, so each must exist before its user and be destroyed after it.
    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};
    BasePipeNameProvider names;
    PipeModel model{names};
    MidiMappings::param_info_t latest{};
};

// Name and type must both fit, as the result is dereferenced unchecked. A base class such as
// QAbstractSpinBox finds its subclasses too.
template <typename Widget> Widget &field(QWidget &dialog, const char *name)
{
    return *dialog.findChild<Widget *>(name);
}

void accept(QWidget &dialog)
{
    field<QDialogButtonBox>(dialog, "buttonBox").button(QDialogButtonBox::Ok)->click();
}

} // namespace

void MappingDialogTest::addsAMapping()
{
    ShownPipe pipe;
    answerAndClose([](QWidget &dialog) {
        QCOMPARE(field<QComboBox>(dialog, "port").currentText(), QString("MIDI A"));
        QCOMPARE(field<QSpinBox>(dialog, "high").value(), 127);
        field<QComboBox>(dialog, "port").setCurrentIndex(5);
        field<QSpinBox>(dialog, "channel").setValue(10);
        // Keys are inserted at the cursor, so the old text is selected first for 74 to replace it.
        field<QAbstractSpinBox>(dialog, "id").selectAll();
        QTest::keyClicks(&field<QAbstractSpinBox>(dialog, "id"), "74");
        field<QSpinBox>(dialog, "low").setValue(20);
        field<QComboBox>(dialog, "mode").setCurrentText("Clip");
        field<QCheckBox>(dialog, "skip").setChecked(true);
        accept(dialog);
    });
    pipe.run(pipe.semitones(), AddMapping);

    QCOMPARE(pipe.mappings().size(), std::size_t(1));
    // The binding copies the element, because the vector that mappings() returns is gone after
    // this statement.
    const auto [mapping, id, slot] = pipe.mappings().front();
    QCOMPARE(slot, 74);
    // Port index 5 fills the upper four bits, and channel 10, counted from 1, becomes 9 in the
    // lower four.
    QCOMPARE(mapping.portAndChannel, 0x59);
    QCOMPARE(mapping.low, 20);
    QCOMPARE(mapping.high, 127);
    QCOMPARE(mapping.flags,
             ParamMapping::packFlags(ParamMapping::ControlChange, ParamMapping::Clip, true));
    QVERIFY(!pipe.model.mappingIndex().isValid());

    // The next one starts from it.
    answerAndClose([](QWidget &dialog) {
        QCOMPARE(field<QSpinBox>(dialog, "channel").value(), 10);
        QCOMPARE(field<QAbstractSpinBox>(dialog, "id").text(), QString("74"));
    });
    pipe.run(pipe.semitones(), AddMapping);
}

void MappingDialogTest::editsAMapping()
{
    ShownPipe pipe;
    ParamMapping before;
    before.parameter = 1;
    before.portAndChannel = 0x9F;
    before.low = 100; // downwards
    before.high = 7;
    before.flags = ParamMapping::packFlags(ParamMapping::NoSource, ParamMapping::Slice, true);
    pipe.document.mapParameter(pipe.model.pipeIndex(), 60, before);
    const auto present = pipe.mappings().front();
    answerAndClose([](QWidget &dialog) {
        QCOMPARE(field<QComboBox>(dialog, "type").currentText(), QString());
        field<QSpinBox>(dialog, "channel").setValue(1);
        accept(dialog);
    });
    // The mapping's row may appear only after events are processed, and the edit below needs its
    // index.
    QTRY_COMPARE(pipe.model.rowCount(pipe.semitones()), 1);
    pipe.run(pipe.model.index(0, 0, pipe.semitones()), EditMapping);

    QCOMPARE(pipe.mappings().size(), std::size_t(1));
    auto expected = present;
    // Channel 16 was 0xF in the lower bits and channel 1 is 0, so 0x9F becomes 0x90. Nothing else
    // may change, not even the range that runs from 100 down to 7.
    expected.mapping.portAndChannel = 0x90;
    QCOMPARE(pipe.mappings().front().slot, expected.slot);
    QVERIFY(pipe.mappings().front().mapping.isSameMapping(expected.mapping));
}

void MappingDialogTest::staysOpenUntilAllTextsAreValues()
{
    ShownPipe pipe;
    answerAndClose([](QWidget &dialog) {
        const auto enter = [&dialog](const char *name, const char *text) {
            auto &box = field<QAbstractSpinBox>(dialog, name);
            box.selectAll();
            QTest::keyClicks(&box, text);
            QTest::keyClick(&box, Qt::Key_Return);
            return box.text();
        };
        // The text must stay 500, neither clamped nor shortened, and Return must not accept the
        // dialog with it. With 50 the same key closes the dialog.
        QCOMPARE(enter("high", "500"), QString("500"));
        QVERIFY(dialog.isVisible());
        enter("high", "50");
        QVERIFY(!dialog.isVisible());
    });
    pipe.run(pipe.semitones(), AddMapping);
    QCOMPARE(pipe.mappings().front().mapping.high, 50);
}

void MappingDialogTest::cancelEndsMappingMode()
{
    ShownPipe pipe;
    // Doing nothing leaves it to answerAndClose to close the dialog, which counts as a cancel.
    answerAndClose([](QWidget &) {});
    pipe.run(pipe.semitones(), AddMapping);
    QVERIFY(pipe.mappings().empty());
    QVERIFY(!pipe.model.mappingIndex().isValid());
}

void MappingDialogTest::showsNotesAsNotes()
{
    ShownPipe pipe;
    pipe.latest.slot = 60;
    answerAndClose([](QWidget &dialog) {
        auto &id = field<QAbstractSpinBox>(dialog, "id");
        const auto &chooseController = field<QToolButton>(dialog, "chooseCC");
        QCOMPARE(id.text(), QString("60"));
        QVERIFY(chooseController.isVisible());
        // The list index is the enum value, so the entries must keep the order of the enum. Slot
        // 60 reads C4 as a note and 60 again as a controller: only the display changes.
        field<QComboBox>(dialog, "type").setCurrentIndex(ParamMapping::NoteOn);
        QCOMPARE(id.text(), QString("C4"));
        QVERIFY(!chooseController.isVisible());
        field<QComboBox>(dialog, "type").setCurrentIndex(ParamMapping::ControlChange);
        QCOMPARE(id.text(), QString("60"));
    });
    pipe.run(pipe.semitones(), AddMapping);
}

QTEST_MAIN(MappingDialogTest)
#include "mapping_dialog_test.moc"
