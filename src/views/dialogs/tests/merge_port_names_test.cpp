/*
 * Checks how port names from another preset are merged, both when importing them into an open
 * document and when settling the names of a preset about to be inserted. The tests build small
 * Preset documents from maps of port to name, queue the user's actions with answerAndClose, and
 * then call the command, which blocks until its dialog is closed. Names are read back as the same
 * kind of map, so a whole set is compared at once and an unexpected name fails the test as well as
 * a lost one.
 */
#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"
#include "testing/modal_dialog.h"
#include "views/dialogs/port_name_commands.h"
#include "views/dialogs/port_name_rules.h"

#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QTest>

using Names = QMap<int, QString>; // by port
// Test data columns need registered types. The alias is needed here too, since the comma in
// QMap<int, QString> would split the macro's argument in two.
Q_DECLARE_METATYPE(Names)
Q_DECLARE_METATYPE(PortNameSet)

class MergePortNamesTest : public QObject
{
    Q_OBJECT

private slots:
    void importsNames_data();
    void importsNames();
    void tellsWhenThereIsNothingToChoose_data();
    void tellsWhenThereIsNothingToChoose();
    void cancelKeepsEverything();
    void choosesTypesAndCopies();
    void marksConflicts();
    void arrowsMoveThroughTheRows();
    void mergesIntoAnInsertedPreset();
    void remembersChoices();
};

namespace {

// Ports are numbered through both directions: inputs from 0 and outputs from 16, in each case four
// MIDI, four USB and then eight virtual ports.
constexpr int midiIn = 0, usbIn = 4, virtualIn = 8, midiOut = 16;

PortNames portNames(const Names &named)
{
    PortNames names;
    for (auto name = named.begin(); name != named.end(); ++name)
        names[name.key()] = name.value();
    return names;
}

struct Preset {
    explicit Preset(const Names &own, const Names &defaults = {})
    {
        // With false the setup leaves the undo stack empty, which importsNames relies on when it
        // counts the steps.
        document.setPortNames(PresetNames, portNames(own), false);
        document.setPortNames(DeviceNames, portNames(defaults), false);
    }
    // Ports without a name are left out, so an empty map means that no port in the set has one.
    Names names(PortNameSet set) const
    {
        Names names;
        for (int port = 0; port < namedPortCount; ++port) {
            const QString name = document.getPortName(set, directionOf(port), portOf(port));
            if (!name.isEmpty())
                names[port] = name;
        }
        return names;
    }
    PresetContent content() const { return document.content(); }

    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};
};

// The controls of a listed port
struct Row {
    // The controls of all rows share their object names, so only the position in the search result
    // tells the rows apart. It is the position in listedPorts as well. The references are valid
    // only while the dialog exists.
    Row(const QWidget &dialog, int row)
        : present(*dialog.findChildren<QPushButton *>("btnPlaceholderCurrent").at(row)),
          incoming(*dialog.findChildren<QPushButton *>("btnPlaceholderIncoming").at(row)),
          merged(*dialog.findChildren<QLineEdit *>("edtPlaceholderMerged").at(row))
    {}

    QPushButton &present, &incoming;
    QLineEdit &merged;
};

QStringList listedPorts(const QWidget &dialog)
{
    QStringList ports;
    for (const QLabel *const label : dialog.findChildren<QLabel *>("lblPlaceholderPort"))
        ports += label->text();
    return ports;
}

QString status(const QWidget &dialog) { return dialog.findChild<QLabel *>("lblStatus")->text(); }

void accept(QWidget &dialog)
{
    QTest::mouseClick(dialog.findChild<QPushButton *>("btnOk"), Qt::LeftButton);
}

} // namespace

void MergePortNamesTest::importsNames_data()
{
    QTest::addColumn<PortNameSet>("set");
    QTest::addColumn<Names>("own");
    QTest::addColumn<Names>("defaults");
    QTest::addColumn<Names>("fileOwn");
    QTest::addColumn<Names>("fileDefaults");
    QTest::addColumn<QStringList>("listed");
    QTest::addColumn<Names>("ownAfter");
    QTest::addColumn<Names>("defaultsAfter");
    const Names none;
    using Ports = QStringList;

    // Both ports are listed because they differ, but accepting at once keeps LEAD, as a name that
    // is already there wins. Only the unnamed output takes PAD from the file.
    QTest::newRow("fills gaps only") << PresetNames << Names{{midiIn, "LEAD"}} << none
                                     << Names{{midiIn, "BASS"}, {midiOut, "PAD"}} << none
                                     << Ports{"FROM MIDI A", "TO MIDI A"}
                                     << Names{{midiIn, "LEAD"}, {midiOut, "PAD"}} << none;
    // The file has KEYS only among its default names, yet it is offered and ends up as the
    // preset's own name.
    QTest::newRow("default names of the file")
        << PresetNames << none << none << none << Names{{virtualIn, "KEYS"}}
        << Ports{"FROM VIRTUAL A"} << Names{{virtualIn, "KEYS"}} << none;
    // SYNTH is only a default name of the open preset. Accepting the merge writes it to the
    // preset's own names as well, while the default names keep it.
    QTest::newRow("shown default names become the preset's own")
        << PresetNames << none << Names{{usbIn, "SYNTH"}} << Names{{midiIn, "LEAD"}} << none
        << Ports{"FROM MIDI A", "FROM USB A"} << Names{{midiIn, "LEAD"}, {usbIn, "SYNTH"}}
        << Names{{usbIn, "SYNTH"}};
    // Virtual ports are not offered when the target is the default names: KEPT and PAD differ, but
    // only the USB port is listed and KEPT stays. The preset's own LEAD is not touched either.
    QTest::newRow("into the default names")
        << DeviceNames << Names{{midiIn, "LEAD"}} << Names{{virtualIn, "KEPT"}}
        << Names{{usbIn, "BASS"}, {virtualIn, "PAD"}} << none << Ports{"FROM USB A"}
        << Names{{midiIn, "LEAD"}} << Names{{usbIn, "BASS"}, {virtualIn, "KEPT"}};
}

void MergePortNamesTest::importsNames()
{
    QFETCH(PortNameSet, set);
    QFETCH(Names, own);
    QFETCH(Names, defaults);
    QFETCH(Names, fileOwn);
    QFETCH(Names, fileDefaults);
    QFETCH(QStringList, listed);
    QFETCH(Names, ownAfter);

    Preset preset(own, defaults);
    // The answer has to be queued before the import, which does not return until the dialog is
    // closed.
    answerAndClose([&](QWidget &dialog) {
        QCOMPARE(listedPorts(dialog), listed);
        accept(dialog);
    });
    importPortNames(preset.document, Preset(fileOwn, fileDefaults).content(), nullptr, set);
    QCOMPARE(preset.names(PresetNames), ownAfter);
    // QTEST compares with the named column of the current row, so defaultsAfter is not fetched
    // above.
    QTEST(preset.names(DeviceNames), "defaultsAfter");
    // One step covers all the names of an import. In the row that imports into the default names,
    // own and ownAfter are equal, so 0 steps are expected although the default names do change.
    QCOMPARE(preset.undo.count(), ownAfter == own ? 0 : 1);
}

void MergePortNamesTest::tellsWhenThereIsNothingToChoose_data()
{
    QTest::addColumn<Names>("names");
    QTest::addColumn<QString>("text");
    QTest::newRow("no names") << Names()
                              << "The selected preset file does not define any port names.";
    QTest::newRow("the same names")
        << Names{{midiIn, "LEAD"}} << "The port names are already identical.";
}

void MergePortNamesTest::tellsWhenThereIsNothingToChoose()
{
    QFETCH(Names, names);
    Preset preset({
        {midiIn, "LEAD"}
    });
    QString told;
    // The cast relies on a message box being the only thing to open here. Without a box, told
    // stays empty and matches neither expected text.
    answerAndClose([&told](QWidget &box) { told = static_cast<QMessageBox &>(box).text(); });
    importPortNames(preset.document, Preset(names).content(), nullptr);
    QTEST(told, "text");
}

void MergePortNamesTest::cancelKeepsEverything()
{
    Preset preset({});
    answerAndClose([](QWidget &) {});
    importPortNames(preset.document,
                    Preset({
                               {midiIn, "LEAD"}
    })
                        .content(),
                    nullptr);
    QCOMPARE(preset.names(PresetNames), Names());
}

void MergePortNamesTest::choosesTypesAndCopies()
{
    Preset preset({
        {usbIn, "R & B"}
    });
    answerAndClose([](QWidget &dialog) {
        const Row midi(dialog, 0), usb(dialog, 1);
        // The port has no name yet, so the button shows a substitute marked with a star. A plain
        // click on it leaves the merged name empty; with Ctrl the substitute is copied as text,
        // without the star.
        QCOMPARE(midi.present.text(), QString("* FROM A"));
        QVERIFY(midi.incoming.isChecked());
        QCOMPARE(midi.merged.text(), QString("LEAD"));

        QTest::mouseClick(&midi.present, Qt::LeftButton);
        QVERIFY(midi.present.isChecked() && !midi.incoming.isChecked());
        QCOMPARE(midi.merged.text(), QString());
        QTest::mouseClick(&midi.present, Qt::LeftButton, Qt::ControlModifier);
        QVERIFY(midi.present.isChecked());
        QCOMPARE(midi.merged.text(), QString("FROM A"));

        midi.merged.clear();
        QTest::keyClicks(&midi.merged, "lead");
        // Typing is turned into capitals, and the buttons follow the text: LEAD equals the
        // incoming name and checks its button, while one more character matches neither side.
        QVERIFY(midi.incoming.isChecked());
        QTest::keyClicks(&midi.merged, " 2 ");
        QVERIFY(!midi.present.isChecked() && !midi.incoming.isChecked());

        // A button takes a single & as the mark of a shortcut key, so it has to be doubled for
        // display. The stored name keeps one, as the comparison at the end shows.
        QCOMPARE(usb.present.text(), QString("R && B")); // no mnemonic
        QVERIFY(usb.present.isChecked());
        accept(dialog);
    });
    const Preset file({
        {midiIn, "LEAD"},
        {usbIn,  "BASS"}
    });
    importPortNames(preset.document, file.content(), nullptr);
    QCOMPARE(preset.names(PresetNames), (Names{
                                            {midiIn, "LEAD 2"},
                                            {usbIn,  "R & B" }
    }));
}

// At first USB A keeps its present LEAD and USB B takes the incoming LEAD, so these two clash.
// MIDI A is also LEAD but of another kind, and stays unmarked. Switching USB A to BASS clears both
// marks, so a click must recheck the other rows too.
void MergePortNamesTest::marksConflicts()
{
    Preset preset({
        {usbIn, "LEAD"}
    });
    answerAndClose([](QWidget &dialog) {
        const Row midi(dialog, 0), usbA(dialog, 1), usbB(dialog, 2);
        const auto isMarked = [](const Row &row) {
            return row.merged.palette().color(QPalette::Base) == QColor(255, 174, 201);
        };
        QVERIFY(!isMarked(midi) && isMarked(usbA) && isMarked(usbB));
        QVERIFY(status(dialog).contains("Names highlighted in red"));
        QTest::mouseClick(&usbA.incoming, Qt::LeftButton);
        QVERIFY(!isMarked(usbA) && !isMarked(usbB));
    });
    const Preset file({
        {midiIn,    "LEAD"},
        {usbIn,     "BASS"},
        {usbIn + 1, "LEAD"}
    });
    importPortNames(preset.document, file.content(), nullptr);
}

void MergePortNamesTest::arrowsMoveThroughTheRows()
{
    Preset preset({});
    answerAndClose([](QWidget &dialog) {
        const Row first(dialog, 0), second(dialog, 1);
        // The focus widget is looked up anew for each key, since the key before may have moved the
        // focus.
        const auto press = [&dialog](Qt::Key key) { QTest::keyClick(dialog.focusWidget(), key); };
        QCOMPARE(dialog.focusWidget(), &first.merged);
        press(Qt::Key_Home);
        press(Qt::Key_Right); // within the text
        QCOMPARE(dialog.focusWidget(), &first.merged);
        // Right leaves the field only when the cursor is at the end of the text. From the last
        // control of a row it goes on to the first of the next, and Left goes back the same way.
        press(Qt::Key_End);
        press(Qt::Key_Right);
        QCOMPARE(dialog.focusWidget(), &second.present);
        press(Qt::Key_Up);
        QCOMPARE(dialog.focusWidget(), &first.present);
        press(Qt::Key_Down);
        press(Qt::Key_Left);
        QCOMPARE(dialog.focusWidget(), &first.merged);
    });
    importPortNames(preset.document,
                    Preset({
                               {midiIn, "LEAD"},
                               {usbIn,  "BASS"}
    })
                        .content(),
                    nullptr);
}

// Here the open preset supplies the present names and the inserted one the incoming names, and
// only the inserted one is changed. MIDI A appears twice, first for the preset's own names and,
// after all of those, for the default names, which the true passed below brings in.
void MergePortNamesTest::mergesIntoAnInsertedPreset()
{
    const Preset open(
        {
            {midiIn, "LEAD"}
    },
        {{midiIn, "SYNTH"}});
    Preset inserted(
        {
    },
        {{midiIn, "KEYS"}, {virtualIn, "PAD"}});
    std::optional<PortNameChoices> choices;
    answerAndClose([](QWidget &dialog) {
        // The default name of a virtual port counts as the preset's own.
        QCOMPARE(listedPorts(dialog),
                 QStringList({"FROM MIDI A", "FROM VIRTUAL A", "FROM MIDI A"}));
        const Row own(dialog, 0), byDefault(dialog, 2);
        QVERIFY(byDefault.present.isChecked());
        QTest::mouseClick(&own.incoming, Qt::LeftButton);
        // The inserted preset has no own name for MIDI A, so the merged field is empty and shows
        // the default name chosen in the other row. It must follow when that choice changes from
        // SYNTH to KEYS.
        QCOMPARE(own.merged.placeholderText(), QString("SYNTH"));
        QTest::mouseClick(&byDefault.incoming, Qt::LeftButton);
        QCOMPARE(own.merged.placeholderText(), QString("KEYS"));
        QVERIFY(status(dialog).endsWith("not stored in the undo history."));
        accept(dialog);
    });
    QVERIFY(mergePortNames(open.document, inserted.document, true, choices, nullptr));
    // PAD has moved from the default names to the preset's own, and MIDI A has no own name left,
    // so that KEYS applies.
    QCOMPARE(inserted.names(PresetNames), (Names{
                                              {virtualIn, "PAD"}
    }));
    QCOMPARE(inserted.names(DeviceNames), (Names{
                                              {midiIn, "KEYS"}
    }));
    QCOMPARE(open.names(PresetNames), (Names{
                                          {midiIn, "LEAD"}
    }));
}

void MergePortNamesTest::remembersChoices()
{
    const Preset open({
        {midiIn, "LEAD"},
        {usbIn,  "BASS"}
    });
    Preset inserted({
        {midiIn, "KEYS"},
        {usbIn,  "PAD" }
    });
    // The same object goes into both calls and carries the user's choices from one to the next.
    std::optional<PortNameChoices> choices;
    answerAndClose([](QWidget &dialog) {
        QTest::mouseClick(&Row(dialog, 1).incoming, Qt::LeftButton);
        accept(dialog);
    });
    QVERIFY(mergePortNames(open.document, inserted.document, false, choices, nullptr));
    QCOMPARE(inserted.names(PresetNames), (Names{
                                              {midiIn, "LEAD"},
                                              {usbIn,  "PAD" }
    }));

    answerAndClose([](QWidget &dialog) {
        // MIDI A is LEAD on both sides after the first merge and drops out, so USB A moves from
        // row 1 to row 0. Its choice is still found, which means that choices belong to ports and
        // not to rows.
        QCOMPARE(listedPorts(dialog), QStringList("FROM USB A"));
        QVERIFY(Row(dialog, 0).incoming.isChecked());
    });
    // The dialog is closed without accepting, and the result must say so, unlike the true of an
    // accepted merge.
    QVERIFY(!mergePortNames(open.document, inserted.document, false, choices, nullptr));
}

QTEST_MAIN(MergePortNamesTest)
#include "merge_port_names_test.moc"
