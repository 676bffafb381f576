/*
 * Checks the validators that read typed notes, ranges, device names and port names. The note and
 * range tests go in a circle: a text made by noteValueText or rangeListText is parsed again and
 * must give back the value it came from. Tables of typed texts then pin what is acceptable, what
 * is still unfinished and what is refused. The style of note names is a setting shared between
 * tests, so those that change it rely on cleanup to put it back.
 */
#include "model/pipes/note_value_validator.h"
#include "model/pipes/range_value_validator.h"
#include "model/pipes/value_texts.h"
#include "model/text_limits.h"

#include <QTest>

class ValidatorsTest : public QObject
{
    Q_OBJECT

private slots:
    // Qt Test runs this after a failed test too, so readsOff can count on C4 being 60.
    void cleanup() { setNoteValueDisplay(NoteValue::MiddleC4); }

    void readsEveryNoteItShows();
    void readsEveryPitchClassItShows();
    void readsEveryDegreeItShows();
    void readsNotes_data();
    void readsNotes();
    void readsOff();
    void readsRanges_data();
    void readsRanges();
    void tellsWhatItPassesOver();
    void readsNoteRangesItShows();
    void cutsTextsBetweenCharacters_data();
    void cutsTextsBetweenCharacters();
    void wantsDeviceNamesInAscii();
    void turnsPortNamesIntoCapitals();
};

namespace {

// Takes the text by value because validate may rewrite it; the caller's copy stays as typed.
QValidator::State stateOf(const QValidator &validator, QString text)
{
    int position = 0;
    return validator.validate(text, position);
}

QString fixed(const QValidator &validator, QString text)
{
    validator.fixup(text);
    return text;
}

} // namespace

void ValidatorsTest::readsEveryNoteItShows()
{
    for (int style = NoteValue::Numbers; style <= NoteValue::MiddleC3; ++style) {
        setNoteValueDisplay(style);
        for (int value = 0; value < 128; ++value) {
            // The offset moves the stored -5..122 to 0..127 on display, and parse has to take it
            // off again: a stored 55 is shown as C4 in the MiddleC4 style and must be read as 55,
            // not 60.
            NoteValue note{value - 5, -5, 122};
            note.offset = 5;
            QCOMPARE(NoteValueValidator(note).parse(noteValueText(note)),
                     std::optional(note.value));
        }
    }
}

// Tables of degrees begin at their base.
void ValidatorsTest::readsEveryPitchClassItShows()
{
    for (int base = 0; base < 12; ++base) {
        for (int value = 0; value < 12; ++value) {
            // The sum of value and base can pass the octave. With base 7, value 6 gives 13, which
            // is shown as C#; parse must return 6 and not 1 - 7 = -6.
            NoteValue note{value, 0, 11, NoteValue::PitchClass};
            note.offset = base;
            QCOMPARE(NoteValueValidator(note).parse(noteValueText(note)), std::optional(value));
        }
    }
}

void ValidatorsTest::readsEveryDegreeItShows()
{
    for (const int type : {NoteValue::ScaleDegree, NoteValue::RomanNumeral}) {
        for (int style = NoteValue::Numbers; style <= NoteValue::MiddleC3; ++style) {
            // 12 is included because the degree an octave up has a text of its own, I^ for
            // example, and must not be read as 0.
            for (int value = 0; value <= 12; ++value) {
                const NoteValue note{value, 0, 12, type, style};
                QCOMPARE(NoteValueValidator(note).parse(noteValueText(note)), std::optional(value));
            }
        }
    }
}

void ValidatorsTest::readsNotes_data()
{
    QTest::addColumn<int>("type");
    QTest::addColumn<QString>("text");
    QTest::addColumn<int>("value"); // -1: none
    QTest::addColumn<int>("state");

    const int note = NoteValue::FullNote, numeral = NoteValue::RomanNumeral;
    const int acceptable = QValidator::Acceptable, intermediate = QValidator::Intermediate,
              invalid = QValidator::Invalid;
    QTest::newRow("lower case") << note << "c4" << -1 << intermediate;
    QTest::newRow("lower case, lowest octave") << note << "c#-1" << -1 << intermediate;
    // A name without octave gives the pitch class, a bare degree the semitones above the root: E
    // and iii are both 4.
    QTest::newRow("without octave") << note << "E" << 4 << acceptable;
    QTest::newRow("degree") << note << " iii" << 4 << acceptable;
    // 128 is above the maximum but stays Intermediate, while a further digit makes it Invalid.
    QTest::newRow("out of bounds") << note << "128" << -1 << intermediate;
    QTest::newRow("far out") << note << "1280" << -1 << invalid;
    // With C4 at 60, C#10 would be 61 + 6 * 12 = 133, above 127.
    QTest::newRow("octave out of bounds") << note << "C#10" << -1 << invalid;
    // For this type the value counts numerals from 0, so IV is 3 and not its 5 semitones.
    QTest::newRow("numeral") << numeral << "IV" << 3 << acceptable;
    QTest::newRow("no numeral") << numeral << "12" << -1 << intermediate;
    QTest::newRow("no pitch class") << int(NoteValue::PitchClass) << "-3" << -1 << intermediate;
}

void ValidatorsTest::readsNotes()
{
    QFETCH(int, type);
    QFETCH(QString, text);
    const NoteValueValidator validator({0, 0, 127, type});
    QTEST(validator.parse(text).value_or(-1), "value");
    QTEST(int(stateOf(validator, text)), "state");
}

void ValidatorsTest::readsOff()
{
    const OptionalNoteValueValidator validator({0, 0, 127});
    // Off is -1, below the minimum of 0, so it cannot collide with a note.
    QCOMPARE(validator.parse(" OFF "), std::optional(-1));
    QCOMPARE(validator.parse("C4"), std::optional(60));
    QCOMPARE(stateOf(validator, "  of"), QValidator::Intermediate);
    QCOMPARE(stateOf(validator, ""), QValidator::Intermediate);
    QCOMPARE(fixed(validator, " Off "), QString("Off"));
    // fixup drops the blanks, also the one inside, makes capitals and turns the Persian digit into
    // 4.
    QCOMPARE(fixed(validator, " c ۴"), QString("C4"));
}

void ValidatorsTest::readsRanges_data()
{
    QTest::addColumn<QString>("text");
    QTest::addColumn<QString>("ranges");

    QTest::newRow("list") << "1-3, 5, 9-13"
                          << "1-3, 5, 9-13";
    QTest::newRow("Persian digits") << "۱-۳"
                                    << "1-3";
    QTest::newRow("touching") << "5,4"
                              << "4-5";
    QTest::newRow("overlapping") << "5-7,1,3-5"
                                 << "1, 3-7";
    QTest::newRow("enclosed") << "1-100,3-5,50"
                              << "1-100";
    QTest::newRow("backwards") << "10-5"
                               << "5-10";
    // A range with one end out of bounds is dropped whole, not clamped: 1-200 leaves nothing, and
    // neither does 300.
    QTest::newRow("one bad end") << "1-200,300,7"
                                 << "7";
    // Of 3-5-7 the first two numbers count; -9 has no start and is dropped.
    QTest::newRow("rubbish between") << "1,x,3-5-7,-9"
                                     << "1, 3-5";
    QTest::newRow("shown for none") << "None"
                                    << "None";
    // Seven single values of one byte and one range of two bytes fill the 9 bytes exactly.
    QTest::newRow("as long as fits") << "1,3,5,7,9,11,13,15-17"
                                     << "1, 3, 5, 7, 9, 11, 13, 15-17";
    QTest::newRow("too long") << "1,3,5,7,9,11,13,15,17,19"
                              << "too long";
    // Five ranges need 5 * 2 = 10 bytes, one more than the limit of 9.
    QTest::newRow("too many ranges") << "1-2,4-5,7-8,10-11,13-14"
                                     << "too long";
}

void ValidatorsTest::readsRanges()
{
    QFETCH(QString, text);
    const RangeValueValidator validator({9, 0, 127, false, {}});
    const std::optional<RangeValue> value = validator.parse(text);
    // Without a value the list was too long. An empty list is still a value, shown as None.
    QTEST(value ? rangeListText(value->items, false) : QString("too long"), "ranges");
    QCOMPARE(stateOf(validator, text), value ? QValidator::Acceptable : QValidator::Intermediate);
}

void ValidatorsTest::tellsWhatItPassesOver()
{
    // The flag starts as false, so parse has to set it for a text to count as read.
    const auto isAllRead = [](const QString &text, bool showsNotes = true) {
        bool result = false;
        RangeValueValidator({9, 0, 127, showsNotes, {}}).parse(text, &result);
        return result;
    };
    // Each beginning of this text must pass, even C2- or F-, so an unfinished last item is not
    // reported as passed over. In F-1 the minus belongs to the octave.
    const QString typed = "C2-D#3, F-1, 5-12";
    for (int length = 1; length <= typed.size(); ++length)
        QVERIFY2(isAllRead(typed.left(length)), qPrintable(typed.left(length)));
    for (const char *const text : {"H", "C2-H", "C2x", "1-200", "-3"})
        QVERIFY2(!isAllRead(text), text);
    QVERIFY(isAllRead("1-3,", false));
    // Without note names, C is not the beginning of a number.
    QVERIFY(!isAllRead("1-C", false));
}

// An editor that is closed without an edit must leave the ranges as they are.
void ValidatorsTest::readsNoteRangesItShows()
{
    // The low range puts minus signs into the octaves: 0 to 11 is C-1-B-1 in the MiddleC4 style,
    // where only the middle minus separates the ends.
    const std::vector<RangeValue::Range> ranges{
        {0,   11 },
        {13,  13 },
        {120, 127}
    };
    for (int style = NoteValue::Numbers; style <= NoteValue::MiddleC3; ++style) {
        setNoteValueDisplay(style);
        const auto value =
            RangeValueValidator({9, 0, 127, true, {}}).parse(rangeListText(ranges, true));
        QVERIFY(value && value->items == ranges);
    }
}

void ValidatorsTest::cutsTextsBetweenCharacters_data()
{
    QTest::addColumn<int>("maximum");
    QTest::addColumn<QString>("text");
    QTest::addColumn<QString>("cut");

    QTest::newRow("fits") << 6 << "abcdé"
                          << "abcdé";
    // The text has 4 + 2 = 6 bytes. A cut at 5 would split the last character, so it goes as a
    // whole and 4 bytes remain.
    QTest::newRow("two bytes") << 5 << "abcdé"
                               << "abcd";
    QTest::newRow("four bytes") << 5 << "ab𝄞"
                                << "ab";
    QTest::newRow("nothing fits") << 1 << "é"
                                  << "";
}

void ValidatorsTest::cutsTextsBetweenCharacters()
{
    QFETCH(int, maximum);
    QFETCH(QString, text);
    QFETCH(QString, cut);
    const StringLengthInBytesValidator validator(maximum);
    QCOMPARE(fixed(validator, text), cut);
    QCOMPARE(stateOf(validator, text), text == cut ? QValidator::Acceptable : QValidator::Invalid);
}

void ValidatorsTest::wantsDeviceNamesInAscii()
{
    const ZentrixNameValidator validator;
    QCOMPARE(stateOf(validator, QString(31, 'x')), QValidator::Acceptable);
    QCOMPARE(stateOf(validator, QString(32, 'x')), QValidator::Invalid);
    // Five bytes are well within the limit of 31; the accent alone makes it invalid.
    QCOMPARE(stateOf(validator, "Café"), QValidator::Invalid);
}

void ValidatorsTest::turnsPortNamesIntoCapitals()
{
    const PortNameValidator validator(4);
    QString text = " lea\td ";
    int position = 0;
    // The trimmed LEA D has 5 bytes for a limit of 4, yet the text is rewritten even when the
    // answer is Invalid.
    QCOMPARE(validator.validate(text, position), QValidator::Invalid);
    QCOMPARE(text, QString(" LEA D "));
    text = "fuß";
    position = 3;
    validator.validate(text, position);
    QCOMPARE(text.left(position), QString("FUSS")); // typing goes on behind both letters
    QCOMPARE(stateOf(validator, " lead "), QValidator::Acceptable);
    // In capitals the text has 1 + 3 + 3 = 7 bytes; the cut at 4 falls right behind the first N.
    QCOMPARE(fixed(validator, "aŉŉ"), QString("AʼN")); // the capital has a byte more
}

// Q_OBJECT stands in a .cpp here, so the moc output has to be included at the end for the test to
// link.
QTEST_GUILESS_MAIN(ValidatorsTest)
#include "validators_test.moc"
