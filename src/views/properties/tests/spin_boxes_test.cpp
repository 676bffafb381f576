/*
 * Checks the spin boxes for notes, plain numbers and named values by sending them keys and clicks
 * and comparing value and text. The tests share a pattern: text is typed over a selection, then a
 * step, the Return key or a loss of focus ends the input. They also follow the tool tip, which
 * tells the user why a text can't become a value. Tests that depend on focus or tool tips show a
 * window first and mostly wait until it is active.
 */
#include "model/pipes/value_texts.h"
#include "views/properties/enum_spin_box.h"
#include "views/properties/note_spin_box.h"

#include <QSignalSpy>
#include <QTest>
#include <QToolTip>

class SpinBoxesTest : public QObject
{
    Q_OBJECT

private slots:
    void editsNotes_data();
    void editsNotes();
    void stepsFromATypedNote();
    void tellsOfTypedNotesAtTheEnd();
    void hintsAtWhatIsNoValue_data();
    void hintsAtWhatIsNoValue();
    void returnsToTheLatestValue();
    void sharesItsFieldWithTheButton();
    void stepsFromNameToName_data();
    void stepsFromNameToName();
    void typesTheNumberOfANamedValue();
    void offersNamesInAList();
};

namespace {

// The value of a note box that has no note, one below the lowest note 0.
constexpr int off = -1;

EnumDefinitionPtr names(const std::vector<EnumDefinition::Entry> &entries)
{
    return std::make_shared<const EnumDefinition>(EnumDefinition{entries});
}

// Both ends of a range belong to it, so 63 is still Off and 64 is On. Together the two names cover
// 0 to 127 without a gap.
const EnumDefinitionPtr onOff = names({
    {0,  63,  EnumDefinition::Discrete, "Off"},
    {64, 127, EnumDefinition::Discrete, "On" }
});

} // namespace

void SpinBoxesTest::editsNotes_data()
{
    QTest::addColumn<NoteValue>("note");
    QTest::addColumn<bool>("canBeOff");
    QTest::addColumn<QString>("typed");
    QTest::addColumn<int>("steps");
    QTest::addColumn<int>("value");
    QTest::addColumn<QString>("text");

    const NoteValue c4{60, 0, 127}, lowest{0, 0, 127}, highest{127, 0, 127};
    NoteValue aboveD{11, 0, 11, NoteValue::PitchClass}, none = aboveD;
    // With an offset of 2 the value 0 means D. Both notes need it, as none was copied before the
    // offset was set.
    aboveD.offset = none.offset = 2;
    none.value = off;

    QTest::newRow("untouched") << c4 << false << "" << 0 << 60 << "C4";
    // Typed text stays as it is, in lower case, and still counts as D5: 60 + 12 + 2 = 74. Only a
    // step writes the note in its usual form, as in the row with D#5.
    QTest::newRow("typed") << c4 << false << "d5" << 0 << 74 << "d5";
    QTest::newRow("number with a point") << c4 << false << "12." << 0 << 12 << "12.";
    QTest::newRow("no note") << c4 << false << "x" << 0 << 60 << "x";
    QTest::newRow("step from what was typed") << c4 << false << "d5" << 1 << 75 << "D#5";
    QTest::newRow("an octave down") << c4 << false << "" << -12 << 48 << "C3";
    QTest::newRow("beyond the end") << highest << false << "" << 10 << 127 << "G9";
    // Off lies one step below the lowest note, but only in a box that can be off.
    QTest::newRow("below the lowest is off") << lowest << true << "" << -1 << off << "Off";
    QTest::newRow("typed off") << c4 << true << "off" << 0 << off << "off";
    // From off, a step up goes to the first value whatever its size, so 10 steps give 0 and not 9.
    QTest::newRow("up from off") << none << true << "" << 10 << 0 << "D";
    QTest::newRow("stays off") << none << true << "" << -1 << off << "Off";
    // C lies below the base D, so it is taken from the next octave: 12 - 2 = 10, the eleventh
    // value of the scale that starts at D.
    QTest::newRow("next octave of the base") << aboveD << true << "C" << 0 << 10 << "C";
}

void SpinBoxesTest::editsNotes()
{
    QFETCH(NoteValue, note);
    QFETCH(bool, canBeOff);
    QFETCH(QString, typed);
    QFETCH(int, steps);
    const std::unique_ptr<NoteSpinBox> box(canBeOff
                                               ? new NoteSpinBox(nullptr, OptionalNoteValue(note))
                                               : new NoteSpinBox(nullptr, note));
    if (!typed.isEmpty()) {
        box->selectAll();
        QTest::keyClicks(box.get(), typed);
    }
    // Rows without steps leave stepBy out, so they see value and text just as typing left them.
    if (steps != 0)
        box->stepBy(steps);
    QTEST(box->note().value, "value");
    QTEST(box->text(), "text");
}

// The box itself still has the highest one.
void SpinBoxesTest::stepsFromATypedNote()
{
    NoteSpinBox box(nullptr, {127, 0, 127});
    box.selectAll();
    QTest::keyClicks(&box, "d5");
    // At its maximum a spin box refuses a step up. The typed 74 has to decide here, not the 127
    // that the box still holds.
    QTest::keyClick(&box, Qt::Key_Up);
    QCOMPARE(box.text(), QString("D#5"));
}

void SpinBoxesTest::tellsOfTypedNotesAtTheEnd()
{
    NoteSpinBox box(nullptr, {60, 0, 127});
    QSignalSpy changes(&box, qOverload<int>(&QSpinBox::valueChanged));
    box.selectAll();
    QTest::keyClicks(&box, "72");
    // Typing alone announces nothing, so an edit doesn't send half-typed values. The first Return
    // reports 72; the second has nothing new to report.
    QCOMPARE(changes.count(), 0);
    QTest::keyClick(&box, Qt::Key_Return);
    QTest::keyClick(&box, Qt::Key_Return);
    QCOMPARE(changes.count(), 1);
    QCOMPARE(changes[0][0].toInt(), 72);
    box.selectAll();
    QTest::keyClicks(&box, "C4"); // its first text
    // The text is the one the box began with, but the value has been 72 since, so it has to be
    // read anew and not taken for unchanged.
    QCOMPARE(box.note().value, 60);
}

void SpinBoxesTest::hintsAtWhatIsNoValue_data()
{
    QTest::addColumn<bool>("isNote");
    QTest::addColumn<QString>("begun"); // may become a value
    QTest::addColumn<QString>("typed");
    QTest::addColumn<QString>("hint");
    // "C#-" can still become C#-1, so no hint may appear yet; the 9 rules out any note in range.
    QTest::newRow("note") << true << "C#-"
                          << "9"
                          << "Must be between C-1 and G9.";
    QTest::newRow("number with too many digits") << true << "123"
                                                 << "4"
                                                 << "Must be between C-1 and G9.";
    QTest::newRow("number") << false << "0."
                            << "x"
                            << "Must be between 0.1 and 300.0.";
    // 50 is a value itself, but 500 lies above the maximum of 300.
    QTest::newRow("too much") << false << "50"
                              << "0"
                              << "Must be between 0.1 and 300.0.";
}

// No key is left out: 50 for 500 would be a value that nobody has typed.
void SpinBoxesTest::hintsAtWhatIsNoValue()
{
    QFETCH(bool, isNote);
    QFETCH(QString, begun);
    QFETCH(QString, typed);
    QWidget window;
    // Gives the focus somewhere to go, so that the box can lose it.
    QLineEdit next(&window);
    NoteSpinBox note(&window, {60, 0, 127});
    NumberSpinBox<QDoubleSpinBox> number(&window);
    number.setDecimals(1);
    number.setRange(0.1, 300);
    number.setValue(120);
    QAbstractSpinBox &box = isNote ? static_cast<QAbstractSpinBox &>(note) : number;
    const QString before = box.text();
    window.show();
    QVERIFY(QTest::qWaitForWindowActive(&window));
    box.setFocus();
    box.selectAll();
    QTest::keyClicks(&box, begun);
    QVERIFY(!QToolTip::isVisible());
    QTest::keyClicks(&box, typed);
    QCOMPARE(box.text(), begun + typed);
    QTEST(QToolTip::text(), "hint");
    QToolTip::hideText();
    // hideText() hides the tip after a short delay, so the test has to wait before it can tell a
    // new hint from the old one.
    QTRY_VERIFY(!QToolTip::isVisible());
    QTest::keyClick(&box, Qt::Key_Return);
    // Return neither corrects nor discards a text that is no value; the user can go on editing it.
    QCOMPARE(box.text(), begun + typed);
    QTRY_VERIFY(QToolTip::isVisible()); // says why
    next.setFocus();
    // Leaving the box restores its former text at once, while the hint that explains this comes
    // only in a later pass of the event loop.
    QVERIFY(!QToolTip::isVisible());
    QCOMPARE(box.text(), before);
    QTRY_VERIFY(QToolTip::isVisible());
    QToolTip::hideText();
    QTRY_VERIFY(!QToolTip::isVisible());
}

void SpinBoxesTest::returnsToTheLatestValue()
{
    NumberSpinBox<QSpinBox> box;
    box.setRange(64, 127);
    box.show();
    QVERIFY(QTest::qWaitForWindowActive(&box));
    // Tells whether the text itself raised a hint. That is read before the end key, which may show
    // or hide the tip.
    const auto type = [&box](const char *text, Qt::Key end) {
        box.selectAll();
        QTest::keyClicks(&box, text);
        const bool isHinted = QToolTip::isVisible();
        QTest::keyClick(&box, end);
        return isHinted;
    };
    // 1 and 11 are below the minimum of 64 but may be the start of a longer number, so neither is
    // hinted at. The end key here is one more digit; with the 0 that follows the text is 110.
    QVERIFY(!type("1", Qt::Key_1)); // may become 110
    QTest::keyClicks(&box, "0");
    QVERIFY(!QToolTip::isVisible());
    QTest::keyClick(&box, Qt::Key_Return);
    QVERIFY(type("500", Qt::Key_Up));
    // The step starts from the last valid value, 110 + 1, and not from the rejected 500 or the
    // maximum.
    QCOMPARE(box.value(), 111);
    QTRY_VERIFY(!QToolTip::isVisible());
    type("112", Qt::Key_Return);
    type("500", Qt::Key_Return);
    QCOMPARE(box.value(), 112);
}

void SpinBoxesTest::sharesItsFieldWithTheButton()
{
    CCPickerSpinBoxBase<NoteSpinBox> box(nullptr, NoteValue{60, 0, 127});
    const auto *const line = box.findChild<QLineEdit *>();
    auto *const button = box.findChild<QToolButton *>("chooseCC");
    box.resize(200, 30);
    box.ensurePolished();
    // The box isn't shown, so no layout has happened on its own; polishing it first lets the style
    // settle the size hints.
    box.layOutField();
    QCOMPARE(button->width(), button->sizeHint().width());
    QCOMPARE(button->x(), line->geometry().right() + 1);

    const int fieldEnd = button->geometry().right();
    button->hide();
    box.layOutField();
    // Without the button, the line takes over its room up to the same end.
    QCOMPARE(line->geometry().right(), fieldEnd);
}

void SpinBoxesTest::stepsFromNameToName_data()
{
    QTest::addColumn<EnumDefinitionPtr>("names");
    QTest::addColumn<int>("minimum");
    QTest::addColumn<int>("maximum");
    QTest::addColumn<int>("value");
    QTest::addColumn<int>("steps");
    QTest::addColumn<int>("result");

    const EnumDefinitionPtr run = names({
        {10, 20, EnumDefinition::Continuous, "Depth"}
    });
    // A discrete range counts as one stop: from 10, within Off, a step leads to 64, the start of
    // On, and from there back to 0.
    QTest::newRow("up to the next name") << onOff << 0 << 127 << 10 << 1 << 64;
    QTest::newRow("down to the start") << onOff << 0 << 127 << 64 << -1 << 0;
    QTest::newRow("last name") << onOff << 0 << 127 << 64 << 1 << 64;
    // There is no name below Off, so the value stays 10 and doesn't slide to the start of its
    // range.
    QTest::newRow("first name") << onOff << 0 << 127 << 10 << -1 << 10;
    // In a continuous range each number is a stop. The box cuts the run 10 to 20 down to 15 to 20.
    QTest::newRow("within a run") << run << 15 << 30 << 15 << 2 << 17;
    QTest::newRow("end of a run") << run << 15 << 30 << 20 << 1 << 20;
    // 25 has no name; the nearest stop below it is the end of the run.
    QTest::newRow("back into a run") << run << 15 << 30 << 25 << -1 << 20;
    QTest::newRow("start of a cut run") << run << 15 << 30 << 15 << -1 << 15;
    QTest::newRow("no name in range") << run << 40 << 50 << 45 << 1 << 45;
}

void SpinBoxesTest::stepsFromNameToName()
{
    QFETCH(EnumDefinitionPtr, names);
    QFETCH(int, minimum);
    QFETCH(int, maximum);
    QFETCH(int, value);
    QFETCH(int, steps);
    EnumSpinBox box(nullptr, names);
    box.setRange(minimum, maximum);
    box.setValue(value);
    // The first key press stands before the loop, which therefore starts at 1: 2 steps are two
    // presses. A row needs a step count other than 0.
    QTest::keyClick(&box, steps > 0 ? Qt::Key_Up : Qt::Key_Down);
    for (int i = 1; i < std::abs(steps); ++i)
        QTest::keyClick(&box, steps > 0 ? Qt::Key_Up : Qt::Key_Down);
    QTEST(box.value(), "result");
}

void SpinBoxesTest::typesTheNumberOfANamedValue()
{
    EnumSpinBox box(nullptr, onOff);
    box.setRange(0, 127);
    box.setValue(12);
    QCOMPARE(box.text(), "Off (12)");
    QTest::keyClick(&box, Qt::Key_End);
    // The cursor is behind the parenthesis. After the key to the left, two more presses remove the
    // 2 and the 1 and leave the brackets empty.
    QTest::keyClick(&box, Qt::Key_Backspace); // the parenthesis stays
    QCOMPARE(box.text(), "Off (12)");
    QTest::keyClick(&box, Qt::Key_Left);
    QTest::keyClick(&box, Qt::Key_Backspace);
    QTest::keyClick(&box, Qt::Key_Backspace);
    QVERIFY(!QToolTip::isVisible()); // Another number may follow.
    QTest::keyClick(&box, Qt::Key_1);
    QTest::keyClick(&box, Qt::Key_Return);
    QCOMPARE(box.value(), 1);

    // From 1, within Off, this goes to 64. As only the number is selected, 99 replaces it between
    // the brackets, and since 99 is still On the name stays.
    QTest::keyClick(&box, Qt::Key_Up); // selects the number
    QTest::keyClicks(&box, "99");
    QTest::keyClick(&box, Qt::Key_Return);
    QCOMPARE(box.text(), "On (99)");

    box.setLocale(QLocale("fa_IR"));
    box.selectAll();
    // The digits of the locale are read as 12, even without a name around them, while the box goes
    // on writing its own text with 12.
    box.findChild<QLineEdit *>()->insert("۱۲");
    QTest::keyClick(&box, Qt::Key_Return);
    QCOMPARE(box.text(), "Off (12)");
}

void SpinBoxesTest::offersNamesInAList()
{
    EnumSpinBox box(nullptr, onOff);
    box.setRange(0, 100);
    box.setValue(70);
    box.show();
    QListWidget &list = *box.findChild<QListWidget *>();

    QTest::keyClick(&box, Qt::Key_F4);
    QVERIFY(list.isVisible());
    // The list shows the part of a range that the box allows: On ends at its maximum of 100, not
    // at 127.
    QCOMPARE(list.currentItem()->text(), QStringLiteral("On (64–100)"));
    QTest::keyClick(&list, Qt::Key_Return);
    QVERIFY(!list.isVisible());
    // Choosing the name that already applies keeps the number 70 and doesn't move it to the start
    // of the range.
    QCOMPARE(box.value(), 70);

    QTest::keyClick(&box, Qt::Key_Down, Qt::AltModifier);
    QTest::keyClick(&list, Qt::Key_Up);
    QTest::keyClick(&list, Qt::Key_Escape);
    // Moving through the list changes nothing until a name is chosen; Escape drops the move to
    // Off.
    QCOMPARE(box.value(), 70);

    QTest::mouseClick(&box.pickerButton(), Qt::LeftButton);
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                      list.visualItemRect(list.item(0)).center());
    // A different name sets the first value of its range, here 0 for Off.
    QCOMPARE(box.value(), 0);
}

QTEST_MAIN(SpinBoxesTest)
#include "spin_boxes_test.moc"
