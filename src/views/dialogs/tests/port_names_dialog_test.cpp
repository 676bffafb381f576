/*
 * Works the dialog in which all 32 ports are named, and checks the document, the undo stack and
 * the recorded usage afterwards. A test prepares the names in a Preset, queues the user's actions
 * with answerAndClose and then calls editPortNames, which returns when the dialog is closed. Text
 * fields and buttons are found by object name, and conflicts are recognised by the background
 * colour of a field.
 */
#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"
#include "testing/modal_dialog.h"
#include "testing/recorded_usage.h"
#include "views/dialogs/port_name_commands.h"
#include "views/dialogs/port_name_rules.h"

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>

class PortNamesDialogTest : public QObject
{
    Q_OBJECT

private slots:
    void namesPorts();
    void changesNothingUnlessAsked_data();
    void changesNothingUnlessAsked();
    void marksConflicts();
    void copiesDefaultNames();
    void escapeEndsCopyingFirst();
    void beginsWithThePort();
};

namespace {

const QColor pink(255, 174, 201);

struct Preset {
    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};

    // Names are set as a whole set, so the present ones are read first to keep those of the other
    // ports. False keeps this setup off the undo stack, whose steps the tests count.
    void name(PortNameSet set, int port, const char *name)
    {
        PortNames names = document.getPortNames(set);
        names[port] = name;
        document.setPortNames(set, names, false);
    }
    QString name(PortNameSet set, int port) const
    {
        return document.getPortName(set, directionOf(port), portOf(port));
    }
};

QLineEdit &box(QWidget &dialog, const char *name) { return *dialog.findChild<QLineEdit *>(name); }

QColor background(const QLineEdit &box) { return box.palette().color(QPalette::Base); }

QString status(const QWidget &dialog) { return dialog.findChild<QLabel *>("lblStatus")->text(); }

void press(QWidget &dialog, const char *button)
{
    QTest::mouseClick(dialog.findChild<QPushButton *>(button), Qt::LeftButton);
}

} // namespace

void PortNamesDialogTest::namesPorts()
{
    Preset preset;
    preset.name(PresetNames, 31, "PAD");
    answerAndClose([](QWidget &dialog) {
        QSet<QString> spokenNames;
        for (const QLineEdit *const box : dialog.findChildren<QLineEdit *>())
            spokenNames << box->accessibleName();
        // Equal names would collapse in the set, so 32 means that a screen reader can tell all the
        // fields apart.
        QCOMPARE(spokenNames.size(), 32);
        QTest::keyClicks(&box(dialog, "txtMidiInA"), " lead ");
        box(dialog, "txtVirtualOutH").clear();
        press(dialog, "btnOK");
    });
    // The recording has to begin before the dialog is run, or its entry would be missed.
    const RecordedUsage usage;
    editPortNames(preset.document, nullptr);
    // LEAD is the only name left, so shortest, longest and average length are all 4. Among the
    // physical and the virtual ports alike, one has changed and 15 have not.
    QCOMPARE(usage.json("port_name_edit"),
             R"({"pavg":4,"pmax":4,"pmin":4,"ppc":1,"ppi":0,"ppo":15,)"
             R"("pvc":1,"pvi":0,"pvo":15,"r":1,"s":0})");
    // The name was typed as lead with spaces around it, and is stored in capitals and trimmed.
    QCOMPARE(preset.name(PresetNames, 0), QString("LEAD"));
    QCOMPARE(preset.name(PresetNames, 31), QString());
    // Naming one port and clearing another is a single step, so one undo is enough to bring PAD
    // back.
    QCOMPARE(preset.undo.count(), 1);
    preset.undo.undo();
    QCOMPARE(preset.name(PresetNames, 31), QString("PAD"));
}

void PortNamesDialogTest::changesNothingUnlessAsked_data()
{
    QTest::addColumn<QString>("typed");
    QTest::addColumn<QByteArray>("button");
    // OK without a change must not add an empty undo step, and Cancel must drop what was typed.
    QTest::newRow("nothing typed") << "" << QByteArray("btnOK");
    QTest::newRow("cancelled") << "BASS" << QByteArray("btnCancel");
}

void PortNamesDialogTest::changesNothingUnlessAsked()
{
    QFETCH(QString, typed);
    QFETCH(QByteArray, button);
    Preset preset;
    preset.name(PresetNames, 0, "LEAD");
    answerAndClose([&](QWidget &dialog) {
        QTest::keyClicks(&box(dialog, "txtMidiInA"), typed);
        press(dialog, button);
    });
    editPortNames(preset.document, nullptr);
    QCOMPARE(preset.name(PresetNames, 0), QString("LEAD"));
    QCOMPARE(preset.undo.count(), 0);
}

void PortNamesDialogTest::marksConflicts()
{
    Preset preset;
    // Port 5 is USB B. Its default name takes part in conflicts as long as the port has no name of
    // its own, so typing in USB A alone marks both fields.
    preset.name(DeviceNames, 5, "KEYS"); // in grey
    answerAndClose([](QWidget &dialog) {
        // The normal colour depends on the style and is therefore read before anything is marked.
        const QColor usual = background(box(dialog, "txtUsbInA"));
        QTest::keyClicks(&box(dialog, "txtUsbInA"), "keys");
        QTest::keyClicks(&box(dialog, "txtMidiInA"), "keys");
        QCOMPARE(background(box(dialog, "txtUsbInA")), pink);
        QCOMPARE(background(box(dialog, "txtUsbInB")), pink);
        QCOMPARE(background(box(dialog, "txtMidiInA")), usual);
        QVERIFY(status(dialog).endsWith("Names highlighted in red indicate name conflicts."));

        // One letter less turns KEYS into KEY, which ends the conflict for the other field too.
        QTest::keyClick(&box(dialog, "txtUsbInA"), Qt::Key_Backspace);
        QCOMPARE(background(box(dialog, "txtUsbInB")), usual);
    });
    editPortNames(preset.document, nullptr);
}

void PortNamesDialogTest::copiesDefaultNames()
{
    Preset preset;
    preset.name(DeviceNames, 0, "SYNTH");
    answerAndClose([](QWidget &dialog) {
        QLineEdit &midiA = box(dialog, "txtMidiInA");
        QCOMPARE(midiA.text(), QString());
        QCOMPARE(midiA.placeholderText(), QString("SYNTH"));
        // Ctrl is pressed but not released, which keeps the dialog in copying mode for the click
        // that follows.
        QTest::keyPress(&midiA, Qt::Key_Control);
        QVERIFY(status(dialog).startsWith("Click on text boxes"));
        QTest::mouseClick(&midiA, Qt::LeftButton, Qt::ControlModifier);
        QCOMPARE(midiA.text(), QString("SYNTH"));
        QCOMPARE(midiA.toolTip(), QString("Name in Device Defaults: SYNTH"));
        // The selection may be made only after the click has been handled, so the test waits for
        // it.
        QTRY_COMPARE(midiA.selectedText(), QString("SYNTH"));
        press(dialog, "btnOK");
    });
    editPortNames(preset.document, nullptr);
    QCOMPARE(preset.name(PresetNames, 0), QString("SYNTH"));
}

void PortNamesDialogTest::escapeEndsCopyingFirst()
{
    Preset preset;
    answerAndClose([](QWidget &dialog) {
        // Without a release the dialog cannot know that copying is over. The first Escape
        // therefore ends only that mode and brings back the usual hint, and the second closes the
        // dialog.
        QTest::keyPress(&box(dialog, "txtMidiInA"), Qt::Key_Control); // released elsewhere
        QTest::keyClick(&box(dialog, "txtMidiInA"), Qt::Key_Escape);
        QVERIFY(dialog.isVisible());
        QVERIFY(status(dialog).startsWith("Greyed out text"));
        QTest::keyClick(&box(dialog, "txtMidiInA"), Qt::Key_Escape);
        QVERIFY(!dialog.isVisible());
    });
    editPortNames(preset.document, nullptr);
}

void PortNamesDialogTest::beginsWithThePort()
{
    Preset preset;
    preset.name(PresetNames, 26, "PAD");
    answerAndClose([](QWidget &dialog) {
        // Port 26 is the third virtual output, 24 + 2, hence C. Its text is selected so that
        // typing replaces it.
        QCOMPARE(dialog.focusWidget()->objectName(), QString("txtVirtualOutC"));
        QCOMPARE(box(dialog, "txtVirtualOutC").selectedText(), QString("PAD"));
    });
    editPortNames(preset.document, nullptr, 26);
}

QTEST_MAIN(PortNamesDialogTest)
#include "port_names_dialog_test.moc"
