/*
 * Tests the window that shows a preset before it is appended to an open one. Each test builds
 * small presets from rows of pipe names, opens the window on them and drives it with clicks and
 * keys. The window works on a copy, so tests that check the final outcome insert that copy into
 * the open preset themselves, as the window's caller would. Dialogs opened from the window block
 * the click that opens them, so their answers are prepared beforehand.
 */
#include "views/dialogs/insert_preview_window.h"

#include "engine/pipe_kind.h"
#include "model/dummy_sync.h"
#include "testing/modal_dialog.h"
#include "testing/preset_rows.h"
#include "testing/recorded_usage.h"
#include "views/dialogs/port_name_rules.h"
#include "views/grid/pipeline_view.h"
#include "views/properties/properties_pane.h"

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <QTreeView>

class InsertPreviewTest : public QObject
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void enterAppendsACommentedPreset();
    void waitsUntilThePipesFit();
    void tellsWhatWillChange();
    void editsACopy_data();
    void editsACopy();
    void takesDefaultNamesFromAMergeAlone_data();
    void takesDefaultNamesFromAMergeAlone();
    void tellsWhatWasDoneWithTheNames();
};

namespace {

// Indices into PortNames, used for the default names and the preset names alike.
constexpr int midiIn = 0, usbIn = 4;

// A device reduced to one switch: while it is off, it is not synced and storing default names
// fails.
struct Device final : DummySync {
    bool isSynced() const override { return isConnected; }
    bool saveDevicePortNames(const PortNames &) override { return isConnected; }
    bool isConnected = false;
};

struct Preset {
    explicit Preset(const QStringList &rows = {}) { addRows(document, rows); }
    // The used count is one more than the pipes in the rows: a preset with "Input > Transpose"
    // counts 3.
    int pipeCount() const { return document.getPipes().usedCount() - 1; }
    QString name(PortNameSet set, int port) const
    {
        return document.getPortName(set, directionOf(port), portOf(port));
    }
    void setName(PortNameSet set, int port, const QString &name)
    {
        // The document takes a whole set, so the current one is read first to leave the other
        // ports as they are.
        PortNames names = document.getPortNames(set);
        names[port] = name;
        document.setPortNames(set, names, false);
    }

    // The document refers to the device and the undo stack, so both are declared before it.
    Device device;
    QUndoStack undo;
    PipelineModel document{undo, device};
};

// A preset before it is appended to an open one.
struct Preview {
    // The room counts pipes, next to a fixed 200 for mappings. Some tests pass a temporary preset
    // that is gone once the window is built, so the window must hold its own copy of the content.
    Preview(const Preset &preset, const Preset &open, int room = 100)
        : window(preset.document.content(), {true, "Bass", room, 200}, open.document, provider,
                 nullptr)
    {
        window.resize(800, 500);
        window.show();
        // Keys go to the focus widget, which exists only in an active window.
        QVERIFY(QTest::qWaitForWindowActive(&window));
    }
    template <typename Widget> Widget &find(const char *name) const
    {
        // Returns a reference, so the name and type must match a widget in the window.
        return *window.findChild<Widget *>(name);
    }
    void click(const char *button)
    {
        QTest::mouseClick(&find<QPushButton>(button), Qt::LeftButton);
    }
    void select(int row, int column)
    {
        // Item views take mouse events in their viewport, and visualRect() uses the same
        // coordinates.
        auto &grid = find<PipelineView>("previewGrid");
        QTest::mouseClick(grid.viewport(), Qt::LeftButton, {},
                          grid.visualRect(grid.model()->index(row, column)).center());
    }

    NoPresets provider;
    InsertPreviewWindow window;
};

} // namespace

void InsertPreviewTest::enterAppendsACommentedPreset()
{
    Preset commented({"Input > Output"});
    QVERIFY(commented.document.addComment(commented.document.index(0, 0), "Bass", true));
    const Preset open;
    Preview preview(commented, open);
    // Sent to whichever widget has the focus at the start, so the test also covers the initial
    // focus.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    QCOMPARE(preview.window.result(), int(QDialog::Accepted));
}

void InsertPreviewTest::waitsUntilThePipesFit()
{
    const Preset open;
    // The rows hold 3 and 2 pipes, 5 in all, with room for only 3.
    Preview preview(Preset({"Input > Transpose > Output", "Input > Output"}), open, 3);
    const auto &insert = preview.find<QPushButton>("btnInsert");
    const auto &room = preview.find<QLabel>("lblRoom");
    QCOMPARE(room.text(), QString("5 pipes, 0 mappings; room for 3 and 200."));
    QVERIFY(!insert.isEnabled());
    QVERIFY(preview.find<PipelineView>("previewGrid").hasFocus()); // where pipes can go

    // Removing Transpose leaves 4 pipes, still one too many.
    preview.select(0, 1);
    QTest::keyClick(&preview.find<PipelineView>("previewGrid"), Qt::Key_Delete);
    QCOMPARE(room.text(), QString("4 pipes, 0 mappings; room for 3 and 200."));
    QVERIFY(!insert.isEnabled());
    // Removing the Input of the second row leaves 3, which just fits.
    preview.select(1, 0);
    QTest::keyClick(&preview.find<PipelineView>("previewGrid"), Qt::Key_Delete);
    QVERIFY(insert.isEnabled());

    // Undo brings back the fourth pipe and redo removes it again, so the button must follow the
    // history as well as direct edits. The keys go to the window, not the grid.
    QTest::keyClick(&preview.window, Qt::Key_Z, Qt::ControlModifier);
    QVERIFY(!insert.isEnabled());
    QTest::keyClick(&preview.window, Qt::Key_Z, Qt::ControlModifier | Qt::ShiftModifier);
    QVERIFY(insert.isEnabled());
}

void InsertPreviewTest::tellsWhatWillChange()
{
    // The four cases of a port: the same name in both presets, different names, a name in the open
    // preset alone and a name in the new one alone. Only the second replaces a name, hence the
    // count of 1.
    constexpr int same = 0, replaced = 1, kept = 2, added = 3;
    Preset open, preset({"Input"});
    for (const int port : {same, replaced, kept})
        open.setName(PresetNames, port, QString("MINE %1").arg(port));
    preset.setName(PresetNames, same, "MINE 0");
    preset.setName(PresetNames, replaced, "KEYS");
    preset.setName(PresetNames, added, "PADS");

    Preview preview(preset, open);
    const auto &changes = preview.find<QLabel>("lblNameChanges");
    QVERIFY(changes.isVisible());
    QCOMPARE(changes.text(), "1 of your port names will change.");
    QCOMPARE(preview.find<QLabel>("lblRoom").text(), "1 pipe, 0 mappings; room for 100 and 200.");

    // Nothing can be added, so no empty card follows the pipeline.
    const auto &grid = preview.find<PipelineView>("previewGrid");
    // A size of -1 extends the grab to the viewport's edges, so this is everything below the first
    // row.
    const QImage below = grid.viewport()->grab({0, grid.rowHeight(0), -1, -1}).toImage();
    QImage blank = below;
    // Filled with the image's own first pixel, so the two are equal only if the area has a single
    // colour. The null check is needed because two null images would be equal too.
    blank.fill(below.pixel(0, 0));
    QVERIFY(!below.isNull() && below == blank);

    // With the open preset's own names there is nothing left to replace, and the label must
    // disappear without reopening the window.
    preview.window.preset()->setPortNames(PresetNames, open.document.getPortNames(PresetNames),
                                          true);
    QVERIFY(!changes.isVisible());
}

void InsertPreviewTest::editsACopy_data()
{
    QTest::addColumn<QString>("button");
    QTest::addColumn<int>("pipesAfter");
    // The open preset has 2 pipes and the inserted one adds 3. Cancelling leaves the 2.
    QTest::newRow("insert") << "btnInsert" << 5;
    QTest::newRow("cancel") << "btnCancel" << 2;
}

void InsertPreviewTest::editsACopy()
{
    QFETCH(QString, button);
    constexpr ParamIndex semitones = 1;
    Preset open({"Input > Transpose"});
    // Keeps the edited copy alive after the window is destroyed at the end of the block.
    std::shared_ptr<PipelineModel> inserted;
    {
        Preview preview(Preset({"Input > Transpose > Output"}), open);
        preview.select(0, 1);
        QTreeView &properties = preview.window.properties().view();
        const QModelIndex row = preview.window.properties().model().indexOfParam(semitones);
        // Opens the editor in the value cell. The digit typed next is still uncommitted when the
        // button is activated.
        properties.edit(row.siblingAtColumn(property::ValueColumn));
        QTest::keyClicks(QApplication::focusWidget(), "7");
        // Neither the history nor the pipe of the open preset may notice the edit.
        QCOMPARE(open.undo.count(), 0);
        QCOMPARE(pipe_get_param(open.document.table().getPipeAt({0, 1}), semitones), 0u);
        // By its key, which leaves the editor open.
        preview.find<QPushButton>(button.toLatin1()).click();
        QVERIFY(!preview.window.isVisible());
        // Closing the window commits the open editor as one undo step, on Cancel as well.
        QCOMPARE(preview.window.preset()->getUndoStack().count(), 1);
        if (preview.window.result() == QDialog::Accepted)
            inserted = preview.window.preset();
    }
    if (inserted) {
        QVERIFY(open.document.insertPreset(*inserted, {}));
        // The new row comes after the only existing one, so its Transpose is at row 1, column 1
        // and carries the 7.
        QCOMPARE(pipe_get_param(open.document.table().getPipeAt({1, 1}), semitones), 7u);
    }
    QTEST(open.pipeCount(), "pipesAfter");
}

void InsertPreviewTest::takesDefaultNamesFromAMergeAlone_data()
{
    QTest::addColumn<bool>("isConnected");
    QTest::addColumn<QString>("answer"); // of the merge dialog; empty: it is not opened
    QTest::addColumn<QString>("midiDefault");
    QTest::addColumn<QString>("usbName");
    // Inserting alone must not touch the default names, even though both presets name the same
    // port differently.
    QTest::newRow("no merge") << true << ""
                              << "SYNTH"
                              << "";
    QTest::newRow("cancelled") << true << "btnCancel"
                               << "SYNTH"
                               << "";
    QTest::newRow("merged") << true << "btnOk"
                            << "KEYS"
                            << "";
    // The defaults cannot be stored, so "SYNTH" stays. "PAD" is kept as a name in the preset
    // instead.
    QTest::newRow("merged without a device") << false << "btnOk"
                                             << "SYNTH"
                                             << "PAD";
}

void InsertPreviewTest::takesDefaultNamesFromAMergeAlone()
{
    QFETCH(bool, isConnected);
    QFETCH(QString, answer);
    Preset open, preset({"Input"});
    open.device.isConnected = isConnected;
    open.setName(DeviceNames, midiIn, "SYNTH");
    preset.setName(DeviceNames, midiIn, "KEYS");
    preset.setName(DeviceNames, usbIn, "PAD");

    Preview preview(preset, open);
    if (!answer.isEmpty()) {
        answerAndClose([&answer](QWidget &dialog) {
            // Picks the incoming name wherever there is a choice, so that "KEYS" wins over
            // "SYNTH".
            for (QPushButton *const incoming :
                 dialog.findChildren<QPushButton *>("btnPlaceholderIncoming"))
                incoming->click();
            QTest::mouseClick(dialog.findChild<QPushButton *>(answer), Qt::LeftButton);
        });
        preview.click("btnMergePortNames");
    }
    preview.click("btnInsert");
    // The checks read the open preset, so the copy has to be inserted first.
    QVERIFY(open.document.insertPreset(*preview.window.preset(), {}));
    QTEST(open.name(DeviceNames, midiIn), "midiDefault");
    QTEST(open.name(PresetNames, usbIn), "usbName");
}

void InsertPreviewTest::tellsWhatWasDoneWithTheNames()
{
    // Declared before the window, so it is still there when the window is destroyed.
    const RecordedUsage usage;
    const Preset open;
    Preview preview(Preset({"Input"}), open);
    // Answers nothing, so the dialog is just closed.
    const auto cancel = [](QWidget &) {};
    answerAndClose(cancel); // the message that there is nothing to merge
    preview.click("btnMergePortNames");
    answerAndClose([](QWidget &dialog) {
        // Gives the preset its first port name, so the second merge has something to offer.
        dialog.findChild<QLineEdit *>("txtMidiInA")->setText("LEAD");
        dialog.findChild<QPushButton *>("btnOK")->click();
    });
    // Stands in for the properties pane asking to edit port 0, whose box is "txtMidiInA".
    emit preview.window.properties().model().editPortNameRequested(0);
    answerAndClose(cancel);
    // Opens the names a second time and leaves them unchanged, which gives a second edit record.
    preview.click("btnPortNames");
    answerAndClose([](QWidget &dialog) { dialog.findChild<QPushButton *>("btnOk")->click(); });
    preview.click("btnMergePortNames");
    preview.click("btnInsert");

    // Compared as text, so the set of keys, their order and their values all count.
    QCOMPARE(usage.json("insert_preview"), R"({"mat":1,"mst":2,"r":1,"s":0,"snait":1,"snamt":2})");
    QCOMPARE(usage.named("port_name_edit").value(1)["s"], 2);
    // One record for each attempt, in order: the first found nothing to merge, the second was
    // accepted. Should a record be absent, value() gives an empty map and the comparison fails
    // without a crash.
    const QList<QVariantMap> merges = usage.named("merge_names");
    QCOMPARE(merges.value(0)["r"], -2);
    QCOMPARE(merges.value(1)["ppi"], 1);
    QCOMPARE(merges.value(1)["dpo"], 16);
}

QTEST_MAIN(InsertPreviewTest)
#include "insert_preview_test.moc"
