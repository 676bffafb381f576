/*
 * Tests how the delegate of the properties table turns keys, clicks and typed text into stored
 * values. The usual path is to show a pipe, open() the editor of a parameter, send it events and
 * then compare the stored value, the text of the cell or the number of undo steps. A preview
 * changes the stored value but not the undo stack; the end of the editing makes one step of it,
 * and Escape takes it back. Some tests go round the view: they call the delegate directly, or
 * createParamEditor on a plain model.
 */
#include "base/finish_editing.h"
#include "base/pages.h"
#include "catalog/parameter_catalog.h"
#include "engine/kind_params.h"
#include "testing/modal_dialog.h"
#include "views/properties/param_editors.h"
#include "views/properties/tests/shown_pipe.h"

#include <QComboBox>
#include <QLineEdit>
#include <QListView>
#include <QShortcut>
#include <QSignalSpy>
#include <QSpinBox>
#include <QStandardItemModel>
#include <QToolButton>
#include <QToolTip>

#include <random>

using namespace property;

class ParamDelegateTest : public QObject, ShownPipe
{
    Q_OBJECT

private slots:
    void initTestCase() { registerEditorValueTypes(); }
    void init() { ShownPipe::init(); }

    void editsWithTheKeyboard_data();
    void editsWithTheKeyboard();
    void readsNumbersHoweverTheyAreWritten_data();
    void readsNumbersHoweverTheyAreWritten();
    void doubleClickSelectsTheWholeValue();
    void lookingAtValuesKeepsThem_data();
    void lookingAtValuesKeepsThem();
    void choosesFromItsList();
    void choosesNothingBeforeItsListOpens();
    void findsTheOptionThatIsTyped();
    void opensNoEditorWhereNothingApplies();
    void offersPortsThatCloseNoLoop();
    void valueThatChangesMoreHasNoPreviews_data();
    void valueThatChangesMoreHasNoPreviews();
    void leavingTheEditorIsFinal();
    void undoesInThePresetUnlessSomethingWasTyped();
    void hintsAtRanges();
    void takesControllersFromTheBrowser();
    void namedValueFollowsItsCell();
    void clicksToggle();
    void buttonsAreHeldDown();
    void mapsByMouseAndKeys();
};

void ParamDelegateTest::editsWithTheKeyboard_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("param");
    QTest::addColumn<QString>("typed");
    QTest::addColumn<QString>("shown");

    QTest::newRow("integer") << "Transpose" << 1 << "12"
                             << "+12";
    QTest::newRow("real") << "CC LFO" << 3 << "2.5"
                          << "2.5 Hz";
    QTest::newRow("note") << "Note Remap" << 1 << "c4"
                          << "C4";
    QTest::newRow("optional note") << "Note to Degree" << 3 << "off"
                                   << "Off";
    QTest::newRow("controller") << "CC Remap" << 1 << "74"
                                << "74";
    // A number in a list of note ranges is a note too: 1 reads C#-1, as C-1 is 0.
    QTest::newRow("ranges") << "Note Range Filter" << 2 << "1, C4-D4"
                            << "C#-1, C4-D4";
}

void ParamDelegateTest::editsWithTheKeyboard()
{
    QFETCH(QString, kind);
    QFETCH(int, param);
    QFETCH(QString, typed);
    show(qPrintable(kind));
    const pipe_t before = pipe();
    const QString shownBefore = cell(param).data().toString();

    // Escape comes first, on the same cell, so the Return that follows also shows that a cancelled
    // editor leaves nothing behind.
    for (const Qt::Key end : {Qt::Key_Escape, Qt::Key_Return}) {
        // Return on the name must open the editor in the value column, where it is looked up
        // below.
        m_view->setCurrentIndex(cell(param, NameColumn));
        QTest::keyClick(m_view.get(), Qt::Key_Return);
        QPointer<QWidget> editor = m_view->indexWidget(cell(param));
        QVERIFY(editor);
        QTest::keyClicks(editor, typed);
        QTest::keyClick(editor, end);
        QTRY_VERIFY(!editor);
        if (end == Qt::Key_Escape) {
            QCOMPARE(pipe(), before);
            QCOMPARE(m_undo->count(), 0);
        }
    }
    QTEST(cell(param).data().toString(), "shown");
    QCOMPARE(m_undo->count(), 1);
    m_undo->undo();
    QCOMPARE(pipe(), before);
    QCOMPARE(cell(param).data().toString(), shownBefore);
}

void ParamDelegateTest::readsNumbersHoweverTheyAreWritten_data()
{
    QTest::addColumn<QString>("language");
    QTest::addColumn<QString>("kind");
    QTest::addColumn<int>("param");
    QTest::addColumn<QString>("typed");
    QTest::addColumn<QString>("shown");
    const auto row = [](const char *language, const char *kind, ParamIndex param, const char *typed,
                        const char *shown) {
        QTest::addRow("%s, %s: %s", language, kind, typed)
            << language << kind << param << typed << shown;
    };
    // Kept as pointers because the loop further down tells the kinds apart by address, not by
    // text.
    const char *const rate = "CC LFO", *const wholeNumber = "Tempo Divider",
                      *const milliseconds = "Sync Delay Ms";
    for (const char *const language : {"de_DE", "en_US", "fa_IR"}) {
        // In all three languages a lone point or comma counts as the decimal sign, unless the
        // digits around it can be read as a group of thousands.
        for (const char *const typed : {"2.5", "2,5", "2.5 Hz"})
            row(language, rate, lfo_param::rate, typed, "2.5 Hz");
        for (const char *const typed : {"12.5", "12,5", "12.", "12%"})
            row(language, wholeNumber, 1, typed, "12");
        // Each of these has only one reading, whatever the language: in 1.000,5 and 1,000.5 the
        // last sign is the decimal one.
        for (const char *const typed : {"1 000", "1000.5", "1.000,5", "1,000.5", "1e3"})
            row(language, wholeNumber, 1, typed, "1000");
        // The expected texts are multiples of 0.32: for 0.5 the nearest is 0.64, for 1 it is 0.96,
        // and 1000 is one itself.
        for (const char *const typed : {".5", "0.500", "0,500"})
            row(language, milliseconds, 1, typed, "0.64 ms");
        // A refused text leaves 0.00 ms in place and is not moved to a limit: 1001 does not become
        // 1000.
        for (const char *const typed : {"-5", "1.2.3", "x", "1001"}) // no number up to 1000
            row(language, milliseconds, 1, typed, "0.00 ms");
    }
    // One sign with three digits after it is the ambiguous case, and here the language decides:
    // 1,000 is a thousand in en_US and 1 in de_DE.
    for (const char *const kind : {wholeNumber, milliseconds}) {
        const bool isWhole = kind == wholeNumber;
        row("en_US", kind, 1, "1,000", isWhole ? "1000" : "1000.00 ms");
        row("en_US", kind, 1, "1.000", isWhole ? "1" : "0.96 ms");
        row("de_DE", kind, 1, "1.000", isWhole ? "1000" : "1000.00 ms");
        row("de_DE", kind, 1, "1,000", isWhole ? "1" : "0.96 ms");
    }
    row("en_US", rate, lfo_param::rate, "2,125", "2.125 Hz"); // has no thousands
    row("en_US", "CC Remap", 1, "1,000", "0");                // too much, and not 1
}

// Not every keyboard fits the language of the desktop.
void ParamDelegateTest::readsNumbersHoweverTheyAreWritten()
{
    QFETCH(QString, language);
    QFETCH(QString, kind);
    QFETCH(int, param);
    QFETCH(QString, typed);
    m_view->setLocale(QLocale(language));
    show(qPrintable(kind));
    QPointer<QWidget> editor = open(param);
    QTest::keyClicks(editor, typed);
    QTest::keyClick(editor, Qt::Key_Return);
    QTRY_VERIFY(!editor);
    QTEST(cell(param).data().toString(), "shown");
}

void ParamDelegateTest::doubleClickSelectsTheWholeValue()
{
    constexpr ParamIndex semitones = 1;
    show("Transpose");
    // The second round starts from -12. If the double click took the digits without the sign, the
    // 7 would land behind the minus and give -7.
    for (const char *const typed : {"-12", "7"}) {
        QPointer<QWidget> editor = open(semitones);
        QTest::mouseDClick(editor->findChild<QLineEdit *>(), Qt::LeftButton);
        QTest::keyClicks(editor, typed);
        QTest::keyClick(editor, Qt::Key_Return);
        QTRY_VERIFY(!editor);
    }
    QCOMPARE(cell(semitones).data().toString(), "+7");
}

void ParamDelegateTest::lookingAtValuesKeepsThem_data()
{
    QTest::addColumn<pipe_t>("record");
    for (const PipeKind &kind : pipeKinds())
        QTest::addRow("%d %s", kind.kind, kind.name) << kind.makeDefault();
}

// Editors round many a number.
void ParamDelegateTest::lookingAtValuesKeepsThem()
{
    constexpr int parameterBytes = 10; // kind, flags and link follow
    QFETCH(pipe_t, record);
    // Seeded with the default, so each run gets the same records and a failure can be repeated.
    std::mt19937 random;
    for (int i = 0; i < 10; ++i) {
        // Only the parameters are random; the bytes after them keep the record of its kind.
        for (int byte = 0; byte < parameterBytes; ++byte)
            record[byte] = static_cast<std::uint8_t>(random());
        show(record);
        // Read back after show(), so that the comparison starts from what the document holds and
        // not from the raw bytes.
        const pipe_t before = pipe();
        for (int row = 0; row < m_model->rowCount(); ++row) {
            const QModelIndex value = m_model->index(row, ValueColumn);
            if (editedAs<RangeValue>(value.data(Qt::EditRole))) // comes back in order
                continue;
            // Opens and writes back without a key between, which is all that a look at a value
            // does. Where the delegate gives no editor there is nothing to write.
            const std::unique_ptr<QWidget> editor(
                m_view->itemDelegate()->createEditor(m_view.get(), {}, value));
            if (editor)
                m_view->itemDelegate()->setModelData(editor.get(), m_model.get(), value);
            QVERIFY2(pipe() == before && m_undo->count() == 0,
                     qPrintable(value.siblingAtColumn(NameColumn).data().toString()));
        }
    }
}

void ParamDelegateTest::choosesFromItsList()
{
    constexpr ParamIndex waveform = 6;
    show("CC LFO");
    auto *const box = open<QComboBox>(waveform);
    QVERIFY(box);
    QTest::keyClick(box, Qt::Key_Down); // before the list has opened
    QTRY_VERIFY(box->view()->isVisible());
    QTest::keyClick(box->view(), Qt::Key_Down);
    QTest::keyClick(box->view(), Qt::Key_Return);
    // Return in the list closes only the list. The value is stored, but the step follows when the
    // editing ends, with the next Down.
    QCOMPARE(stored(waveform), 4); // a preview
    QCOMPARE(m_undo->count(), 0);
    QTest::keyClick(box, Qt::Key_Down); // goes to the next row
    QCOMPARE(m_view->currentIndex(), m_view->indexBelow(cell(waveform)));
    QCOMPARE(stored(waveform), 4);
    QCOMPARE(m_undo->count(), 1);

    // After a click, the wheel over the cell changes nothing more.
    QPointer<QComboBox> clicked = open<QComboBox>(waveform);
    QAbstractItemView &list = *clicked->view();
    QTRY_VERIFY(list.isVisible());
    // A click, unlike Return, ends the editing as well: the editor goes and the second step is
    // there.
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                      list.visualRect(list.model()->index(1, 0)).center());
    QTRY_VERIFY(!clicked);
    QCOMPARE(stored(waveform), 1);
    QCOMPARE(m_undo->count(), 2);

    // Nor does it when the list was closed without a choice.
    clicked = open<QComboBox>(waveform);
    clicked->hidePopup();
    // One notch of the wheel downwards, which would step an ordinary combo box to the next option.
    // It is sent to the box itself, as its list is closed.
    QWheelEvent turn({}, {}, {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(clicked, &turn);
    QCOMPARE(stored(waveform), 1);
}

// A choice in this list closes it, and is an edit at once.
void ParamDelegateTest::choosesNothingBeforeItsListOpens()
{
    show("CC");
    const QPointer<QComboBox> box = open<QComboBox>(cc_param::resolution);
    // If this key chose an option, that would already be an edit. The single step at the end shows
    // that it chose nothing.
    QTest::keyClick(box, Qt::Key_Down);
    QTRY_VERIFY(box->view()->isVisible());
    QTest::keyClick(box->view(), Qt::Key_Down);
    QTest::keyClick(box->view(), Qt::Key_Return);
    QTRY_VERIFY(!box);
    QCOMPARE(stored(cc_param::resolution), 2);
    QCOMPARE(m_undo->count(), 1);
}

void ParamDelegateTest::findsTheOptionThatIsTyped()
{
    show("Delay"); // begins at 1/4T, before 1/2T
    const auto *const box = open<QComboBox>(delay_param::delayTime);
    QTRY_VERIFY(box->view()->isVisible());
    // 1/2T and 1/2 both begin with the typed text. A search that took the first match after the
    // current option would stop at 1/2T.
    QTest::keyClicks(box->view(), "1/2");
    QTest::keyClick(box->view(), Qt::Key_Return);
    QCOMPARE(cell(delay_param::delayTime).data().toString(), QString("1/2"));
}

void ParamDelegateTest::opensNoEditorWhereNothingApplies()
{
    // The waveform decides what applies: a sine has no duty cycle to edit, but it has a phase.
    show("CC LFO"); // a sine
    QVERIFY(!open(lfo_param::dutyCycle));
    QVERIFY(open(lfo_param::phase));

    constexpr ParamIndex mode = 1, outputType = 3, firstSource = 4;
    constexpr std::uint32_t drop = 3, noSource = 7; // reads "N/A", and can be mended
    pipe_t transform = *pipeFromTypeName("Transform");
    pipe_set_param(transform, mode, drop);
    pipe_set_param(transform, firstSource, noSource);
    show(transform);
    QVERIFY(!open(outputType));
    QVERIFY(open(firstSource));
}

void ParamDelegateTest::offersPortsThatCloseNoLoop()
{
    show("Input");
    pipe_t output = *pipeFromTypeName("Output");
    pipe_set_param(output, 1, 9); // Virtual B
    // With this pipe the preset sends to port 9, so an Input that read from there would get its
    // own output back.
    m_document->addNewPipe({output, {}, {}}, m_document->index(0, 1), false);
    const auto *const box = open<QComboBox>(1);
    const auto isOffered = [box](int port) {
        return box->model()->index(port, 0).flags().testFlag(Qt::ItemIsEnabled);
    };
    QVERIFY(isOffered(0) && isOffered(8));
    QVERIFY(!isOffered(9));
}

void ParamDelegateTest::valueThatChangesMoreHasNoPreviews_data()
{
    QTest::addColumn<QString>("kind");
    QTest::addColumn<QString>("name");
    QTest::newRow("resolution") << "CC"
                                << "Resolution";
    QTest::newRow("kind of table") << "Note to Degree"
                                   << "Type";
    QTest::newRow("length of the table") << "Degree to Note"
                                         << "Degree Count";
    QTest::newRow("whole table") << "Scale Remap"
                                 << "Preset";
    QTest::newRow("place among the inputs of a port") << "Input"
                                                      << "Source";
}

// Escape could not bring back what a preview had changed beside the value.
void ParamDelegateTest::valueThatChangesMoreHasNoPreviews()
{
    QFETCH(QString, kind);
    QFETCH(QString, name);
    show(qPrintable(kind));
    const pipe_t before = pipe();
    const QModelIndexList rows =
        m_model->match(m_model->index(0, NameColumn), Qt::DisplayRole, name);
    QPointer<QWidget> editor = open(rows.first().data(ParamIdRole).toInt());
    QTest::keyClick(editor, Qt::Key_PageDown);
    // Either the key made an edit at once or it changed nothing in the record; a change without a
    // step would be a preview.
    QCOMPARE(pipe() != before, m_undo->count() == 1);
    // An editor that waits for its end gets it here. One that has made its edit may be gone by
    // now.
    if (m_undo->count() == 0)
        QTest::keyClick(editor, Qt::Key_Return);
    QTRY_VERIFY(!editor);
    QCOMPARE(m_undo->count(), 1);
    // One step has to bring back the whole record, not just the chosen value.
    m_undo->undo();
    QCOMPARE(pipe(), before);
}

void ParamDelegateTest::leavingTheEditorIsFinal()
{
    show("Delay");
    QPointer<QWidget> editor = open(3);
    QTest::keyClick(editor, Qt::Key_Up);
    QTest::keyClick(editor, Qt::Key_Up);
    // Two previews from 4; leaving with the focus makes them one step.
    QCOMPARE(stored(3), 6);
    m_view->setFocus();
    QTRY_VERIFY(!editor);
    QCOMPARE(m_undo->count(), 1);
}

void ParamDelegateTest::undoesInThePresetUnlessSomethingWasTyped()
{
    show("Delay");
    const QShortcut undo(QKeySequence::Undo, m_view.get(), [this] {
        // An open editor has to settle first, or the undo would change the record under its
        // preview.
        finishEditing();
        m_undo->undo();
    });
    const auto press = [](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
        QTest::keyClick(QApplication::focusWidget(), key, modifiers);
    };
    open(delay_param::repetitions);
    press(Qt::Key_7);
    press(Qt::Key_Tab);
    press(Qt::Key_5);
    // Takes back only the 5 in the second editor, so the 7 stays. The next one reaches the preset
    // and goes from 7 back to 4.
    press(Qt::Key_Z, Qt::ControlModifier);
    QCOMPARE(stored(delay_param::repetitions), 7);
    press(Qt::Key_Z, Qt::ControlModifier);
    QCOMPARE(stored(delay_param::repetitions), 4);
}

void ParamDelegateTest::hintsAtRanges()
{
    show("CC Range Filter");
    QPointer<QLineEdit> line = open<QLineEdit>(2);
    QTest::keyClicks(line, "x");
    QVERIFY(QToolTip::text().startsWith("Ranges should look like '1-3, 5, 9-13'"));
    line->selectAll();
    // Unfinished, but not wrong: another range can follow the comma, so the hint goes.
    QTest::keyClicks(line, "1-3,");
    QTRY_VERIFY(!QToolTip::isVisible());
    QTest::keyClicks(line, "x");
    QVERIFY(QToolTip::text().startsWith("Ranges should look like"));
    line->selectAll();
    QTest::keyClicks(line, "1-3x"); // so fast that the hint is still there
    // Gives a hide that is still pending from the text before time to strike; the hint for the new
    // text must outlive it.
    QTest::qWait(500);
    QVERIFY(QToolTip::isVisible());
    line->selectAll();
    // Ten ranges, one too many. The two Backspaces below remove the 19 and leave a comma at the
    // end, which the last Return accepts with nine ranges.
    QTest::keyClicks(line, "1,3,5,7,9,11,13,15,17,19");
    QVERIFY(QToolTip::text().startsWith("Ranges limit reached!"));
    QTest::keyClick(line, Qt::Key_Return); // is refused, and the text can be mended
    QTest::keyClick(line, Qt::Key_Backspace);
    QTest::keyClick(line, Qt::Key_Backspace);
    QTest::keyClick(line, Qt::Key_Return);
    QTRY_VERIFY(!line);
    QCOMPARE(cell(2).data().toString(), QString("1, 3, 5, 7, 9, 11, 13, 15, 17"));
}

void ParamDelegateTest::takesControllersFromTheBrowser()
{
    const ParameterCatalog catalog(shippedFile("ccnrpn.db"));
    m_document->setCatalogSource([&catalog] { return &catalog; });
    show("CC Remap");
    QPointer<QSpinBox> box = open<QSpinBox>(1);
    auto *const button = box->findChild<QToolButton *>("chooseCC");

    // Prepared before the click, which does not return until the dialog has closed.
    answerDialog([](QWidget &browser) { browser.close(); });
    button->click();
    QVERIFY(box && box->isVisible());
    QCOMPARE(stored(1), 0);

    answerDialog([this](QWidget &browser) {
        // Somebody else's edit while the browser is open must close neither it nor the editor. It
        // is the one step counted below; the 74 is a preview until Return.
        takeOverTyping();
        m_document->setDescription("Somebody else's");
        QCoreApplication::processEvents();
        QVERIFY(QTest::qWaitForWindowActive(&browser));
        auto *const results = browser.findChild<QListView *>("parameterResults");
        QVERIFY(QTest::qWaitFor([results] { return results->isEnabled(); }));
        auto *const search = browser.findChild<QLineEdit *>("parameterSearch");
        search->setText("cutoff");
        QTest::keyClick(search, Qt::Key_Return);
        QTest::keyClick(results, Qt::Key_Return);
        QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Return); // CC
    });
    button->click();
    QVERIFY(box);
    QCOMPARE(stored(1), 74);
    QCOMPARE(m_undo->count(), 1);
    QTest::keyClick(box, Qt::Key_Return);
    QTRY_VERIFY(!box);
    QCOMPARE(m_undo->count(), 2);

    // Whoever changes the preset meanwhile closes the editor, and the browser with it.
    box = open<QSpinBox>(1);
    box->setValue(7);
    // finishEditing() ends the editor while its button is still in the click. The 7 is kept as the
    // third step, and `box` turns null.
    answerDialog([](QWidget &) { finishEditing(); });
    box->findChild<QToolButton *>("chooseCC")->click();
    QVERIFY(!box);
    QCOMPARE(stored(1), 7);
    QCOMPARE(m_undo->count(), 3);
}

// Only a connected device has values with names, so a plain item stands for the cell.
void ParamDelegateTest::namedValueFollowsItsCell()
{
    // 0 to 63 reads Off and 64 to 127 On, so 12 gives Off (12) and 70 gives On (70).
    const auto names = [] {
        return QVariant::fromValue(EnumDefinitionPtr(new EnumDefinition{
            {{0, 63, 1, "Off"}, {64, 127, 1, "On"}}
        }));
    };
    QStandardItemModel cells(1, 1);
    const QModelIndex index = cells.index(0, 0);
    cells.setData(index, QVariant::fromValue(IntegerValue(12, 0, 127)), Qt::EditRole);
    cells.setData(index, names(), ValueEnumRole);
    const std::unique_ptr<QWidget> editor(createParamEditor(*m_model, index, nullptr));
    auto *const box = qobject_cast<QSpinBox *>(editor.get());
    QCOMPARE(box->text(), QString("Off (12)"));

    cells.setData(index, QVariant::fromValue(IntegerValue(70, 0, 127)), Qt::EditRole);
    QVERIFY(updateParamEditor(*box, index));
    box->selectAll();
    QTest::keyClicks(box, "500");
    QTest::keyClick(box, Qt::Key_Return);
    QCOMPARE(box->text(), QString("On (70)"));
    // End goes behind the bracket, Left before it, and Backspace turns On (70) into On (7). The
    // update from the cell must then leave this text alone, so that 7 is what gets read.
    for (const Qt::Key key : {Qt::Key_End, Qt::Key_Left, Qt::Key_Backspace})
        QTest::keyClick(box, key);
    QCOMPARE(box->value(), 70);              // until the editing ends
    QVERIFY(updateParamEditor(*box, index)); // a controller turns another parameter
    QCOMPARE(editedValue(*box).value<IntegerValue>().value, 7);

    cells.setData(index, {}, ValueEnumRole); // another parameter
    // False tells that the editor no longer fits the cell: one made for names cannot serve a plain
    // number, nor the other way round below.
    QVERIFY(!updateParamEditor(*box, index));
    const std::unique_ptr<QWidget> plain(createParamEditor(*m_model, index, nullptr));
    QVERIFY(updateParamEditor(*plain, index));
    cells.setData(index, names(), ValueEnumRole);
    QVERIFY(!updateParamEditor(*plain, index));
}

void ParamDelegateTest::clicksToggle()
{
    constexpr ParamIndex infinite = 6;
    show("Delay");
    const int before = stored(infinite);
    click(cell(infinite));
    QCOMPARE(stored(infinite), !before);
    QCOMPARE(m_undo->count(), 1);
    QTest::keyClick(m_view.get(), Qt::Key_Space);
    QCOMPARE(stored(infinite), before);
    QCOMPARE(m_undo->count(), 2);
    click(cell(infinite)); // the first half of a double click
    // A double click counts as one more press, so with the click before it two steps join the two
    // from above.
    QTest::mouseDClick(m_view->viewport(), Qt::LeftButton, {}, placeOf(cell(infinite)));
    QCOMPARE(m_undo->count(), 4);
}

// The name of a port is edited when its button comes up, wherever the mouse is then.
void ParamDelegateTest::buttonsAreHeldDown()
{
    constexpr ParamIndex portName = 2;
    show("Input");
    QSignalSpy edited(m_model.get(), &PipeModel::editPortNameRequested);
    QTest::mousePress(m_view->viewport(), Qt::LeftButton, {}, placeOf(cell(portName)));
    // Pressing only marks the cell; the request goes out with the release, even far away from the
    // button.
    QCOMPARE(m_model->pressedIndex(), cell(portName));
    QCOMPARE(edited.count(), 0);
    QTest::mouseRelease(m_view->viewport(), Qt::LeftButton, {}, {10, 400}); // below all rows
    QVERIFY(!m_model->pressedIndex().isValid());
    QCOMPARE(edited.count(), 1);

    m_view->setCurrentIndex(cell(portName));
    QTest::keyClick(m_view.get(), Qt::Key_Space);
    QCOMPARE(edited.count(), 2);
}

void ParamDelegateTest::mapsByMouseAndKeys()
{
    constexpr ParamIndex semitones = 1;
    show("Transpose");
    MappingOp started = NoMappingOp;
    connect(
        m_model.get(), &PipeModel::mappingStarted, this,
        [&started](pipe_id_t, const QModelIndex &, MappingOp operation) { started = operation; });
    // Reading also resets, so each check sees only what has started since the last one.
    const auto operation = [&started] { return std::exchange(started, NoMappingOp); };
    QSignalSpy finished(m_model.get(), &PipeModel::mappingFinished);

    const QModelIndex map = cell(semitones, MapColumn);
    click(map);
    QCOMPARE(operation(), NoMappingOp); // only a device can learn
    m_model->onSyncStatusChanged(DeviceStatus::InStep);
    click(map);
    QCOMPARE(operation(), LearnMapping);
    // A second click on the cell that is learning ends it and starts nothing new.
    click(map);
    QCOMPARE(operation(), NoMappingOp);
    QCOMPARE(finished.count(), 1);

    m_view->setCurrentIndex(cell(semitones, NameColumn));
    // Two steps to the right lead from the name to the map column, where Plus adds a mapping.
    for (const Qt::Key key : {Qt::Key_Right, Qt::Key_Right, Qt::Key_Plus})
        QTest::keyClick(m_view.get(), key);
    QCOMPARE(operation(), AddMapping);
    m_model->applyLearnedMapping({{}, 0, 7});
    QCOMPARE(m_model->rowCount(m_model->indexOfParam(semitones)), 1);

    m_view->expandAll();
    const QModelIndex mapping = m_model->index(0, MapColumn, m_model->indexOfParam(semitones));
    m_view->setCurrentIndex(mapping);
    QTest::keyClick(m_view.get(), Qt::Key_Return);
    QCOMPARE(operation(), EditMapping);
    m_model->stopMapping();
    click(mapping);
    QCOMPARE(operation(), RemoveMapping);
    QCOMPARE(m_model->rowCount(m_model->indexOfParam(semitones)), 0);
}

QTEST_MAIN(ParamDelegateTest)
#include "param_delegate_test.moc"
