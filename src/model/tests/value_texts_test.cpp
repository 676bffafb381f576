/*
 * Pins the texts shown for notes, time divisions, ranges, scales, message arguments and ports, and
 * the tokens that options carry. Notes go through a table of styles, set by setNoteValueDisplay
 * and put back by cleanup; the other tests compare a few chosen values directly. Packed range
 * lists and channel masks are first turned into ranges and then checked through rangeListText, so
 * a mistake there can fail several tests. The token tests use failure, whose text is empty when a
 * check passes.
 */
#include "engine/clock_divisions.h"
#include "engine/kinds/scale_pipes.h"
#include "model/pipes/port_names.h"
#include "model/pipes/value_texts.h"
#include "testing/failure.h"

#include <QTest>

class ValueTextsTest : public QObject
{
    Q_OBJECT

private slots:
    // Runs once before the first test. QVariant needs registered converters to turn types of our
    // own into text, as turnsVariantsIntoText expects.
    void initTestCase() { registerEditorValueTypes(); }
    void cleanup() { setNoteValueDisplay(NoteValue::MiddleC4); }

    void showsNotes_data();
    void showsNotes();
    void turnsVariantsIntoText();
    void namesTimeDivisions();
    void choosesTheNextLongerDivision();
    void listsRanges();
    void unpacksRangeLists();
    void findsRunsOfChannels();
    void namesScales();
    void namesArgumentsOfMessages();
    void givesEveryOptionItsOwnToken();
    void refusesUnusableTokens();
    void namesPorts();
};

void ValueTextsTest::showsNotes_data()
{
    QTest::addColumn<int>("style");
    QTest::addColumn<NoteValue>("note");
    QTest::addColumn<QString>("text");

    using N = NoteValue;
    // ApplicationStyle makes the note follow setNoteValueDisplay, so the style column takes
    // effect.
    const auto note = [](int value, int type = N::FullNote, int offset = 0) {
        return NoteValue{value, 0, 127, type, N::ApplicationStyle, offset};
    };
    QTest::newRow("middle C") << int(N::MiddleC4) << note(60) << "C4";
    QTest::newRow("an octave higher") << int(N::MiddleC5) << note(61) << "C#5";
    QTest::newRow("an octave lower") << int(N::MiddleC3) << note(60) << "C3";
    // The styles differ in the octave alone: 60 / 12 = 5 is octave 3 here, so 0 lies in octave -2.
    QTest::newRow("lowest") << int(N::MiddleC3) << note(0) << "C-2";
    QTest::newRow("two-digit octave") << int(N::MiddleC5) << note(127) << "G10";
    QTest::newRow("number") << int(N::Numbers) << note(60) << "60";
    QTest::newRow("moved") << int(N::MiddleC4) << note(48, N::FullNote, 12) << "C4";
    // The sum is -1. The octave must be rounded down, not towards zero, to give the B below C-1.
    QTest::newRow("moved below zero") << int(N::MiddleC4) << note(0, N::FullNote, -1) << "B-2";
    // 61 is 5 * 12 + 1, and the remainder 1 is C#.
    QTest::newRow("pitch class") << int(N::MiddleC4) << note(61, N::PitchClass) << "C#";
    QTest::newRow("its number") << int(N::Numbers) << note(61, N::PitchClass) << "1";
    QTest::newRow("degree") << int(N::MiddleC4) << note(12, N::ScaleDegree) << "I^";
    QTest::newRow("numeral") << int(N::MiddleC4) << note(3, N::RomanNumeral) << "IV";
    // 4 is not one of the types, and the text says so instead of showing a number.
    QTest::newRow("of no type") << int(N::MiddleC4) << note(3, 4) << "Unknown display type!";
}

void ValueTextsTest::showsNotes()
{
    QFETCH(int, style);
    QFETCH(NoteValue, note);
    setNoteValueDisplay(style);
    QTEST(noteValueText(note), "text");
}

void ValueTextsTest::turnsVariantsIntoText()
{
    QCOMPARE(QVariant::fromValue(IntegerValue(7, 0, 9)).toString(), QString("7"));
    QCOMPARE(QVariant::fromValue(NoteValue{60}).toString(), QString("C4"));
    QCOMPARE(QVariant::fromValue(OptionalNoteValue()).toString(), QString("Off"));
}

void ValueTextsTest::namesTimeDivisions()
{
    // A bar has 96 ticks and a sixteenth 6, so 9 is a dotted sixteenth. Ticks without a name, such
    // as 5, are given as clocks.
    QCOMPARE(timeDivisionLabel(9), QString("1/16•"));
    QCOMPARE(timeDivisionLabel(144), QString("1.5 bars"));
    QCOMPARE(timeDivisionLabel(5), QString("1 / 5 clocks"));
}

void ValueTextsTest::choosesTheNextLongerDivision()
{
    // 40 ticks are not in the table, so the next longer entry is chosen: 48, half a bar of 96.
    const ComboValue choice = timeDivisionChoice(timeDivisionTicks, 40);
    QCOMPARE(choice.labels.value(choice.value), QString("1/2"));
    QCOMPARE(failure(choice.checkTokens(true)), QString());
    // No entry is as long as 1537, which leaves the choice without a selection, -1.
    QCOMPARE(timeDivisionChoice(timeDivisionTicks, 1537).value, -1);
    QCOMPARE(timeDivisionChoice(chancePeriodTicks, 6144).value, 18);
}

void ValueTextsTest::listsRanges()
{
    QCOMPARE(rangeListText(
                 {
                     {1, 3 },
                     {5, 5 },
                     {9, 13}
    },
                 false),
             QString("1-3, 5, 9-13"));
    // The ranges stay in the order given, since sorting is done when a text is parsed. The end of
    // 200 is shown as 127, which is G9.
    QCOMPARE(rangeListText(
                 {
                     {60, 60 },
                     {0,  200}
    },
                 true),
             QString("C4, C-1-G9"));
    QCOMPARE(rangeListText({}, true), QString("None"));
}

void ValueTextsTest::unpacksRangeLists()
{
    const auto unpacked = [](const std::vector<std::uint8_t> &bytes) {
        return rangeListText(unpackRangeList(bytes), false);
    };
    // The high bit marks the start of a range whose end is in the next byte: 0x85 is 5, followed
    // by 10. Bytes without it are single values.
    QCOMPARE(unpacked({60, 0x85, 0x0A, 7}), QString("60, 5-10, 7"));
    QCOMPARE(unpacked({60, 0x85}), QString("60")); // the end of the range is missing
}

void ValueTextsTest::findsRunsOfChannels()
{
    // Bit 0 is channel 1. 0x8007 has bits 0 to 2 and 15 set; a run that reaches bit 15 has to be
    // closed at the end of the mask.
    QCOMPARE(rangeListText(maskToRangeList(0x8007), false), QString("1-3, 16"));
    QCOMPARE(rangeListText(maskToRangeList(0xFFFF), false), QString("1-16"));
    QCOMPARE(rangeListText(maskToRangeList(0), false), QString("None"));
}

void ValueTextsTest::namesScales()
{
    pipe_t pipe = make_degree_to_note_pipe();
    QCOMPARE(scaleName(pipe), QString("7 White Keys (Major)"));
    // Flipping one bit of the scale leaves a set of notes that has no name.
    pipe[0] ^= 0x10;
    QCOMPARE(scaleName(pipe), QString("Custom"));
}

void ValueTextsTest::namesArgumentsOfMessages()
{
    // Each entry is the argument, the message type and the label. Argument 2 has its label even
    // for type 99, and 6 is past the last argument.
    const std::tuple<int, int, QString> labels[] = {
        {3, 6,  "Pressure"    },
        {4, 6,  "N/A"         },
        {3, 11, "Song Pos LSB"},
        {5, 11, "N/A"         },
        {3, 9,  "N/A"         },
        {2, 99, "Ch. Arg"     },
        {6, 0,  "N/A"         },
    };
    for (const auto &[argument, messageType, label] : labels)
        QCOMPARE(transformArgumentLabel(argument, messageType), label);
}

void ValueTextsTest::givesEveryOptionItsOwnToken()
{
    using namespace options;
    for (const OptionTable table : {messageTypes,       transformArguments, transformActions,
                                    equalizerSources,   valueSources,       lfoWaveforms,
                                    lfoRates,           lfoRetriggers,      beatDurations,
                                    lfoModulationModes, chanceModes,        randomizerTargets,
                                    sustainModes,       dispatcherModes,    arpeggiatorPatterns,
                                    noteLengthTriggers, ccBankModes,        ccUpdateModes,
                                    ccResolutions,      rangeMatchModes,    mappingSources,
                                    mappingModes}) {
        // Index 0 selects the first option, so checkTokens(true) can fail only because of the
        // table itself.
        const ComboValue choice(table, 0);
        QVERIFY2(failure(choice.checkTokens(true)).isEmpty(), qPrintable(choice.tokens.join(' ')));
    }
}

void ValueTextsTest::refusesUnusableTokens()
{
    const QStringList labels{"A", "B"};
    const QString missing = "Missing or mismatched machine option tokens",
                  duplicate = "Empty or duplicate machine option token",
                  unselected = "Invalid selected machine option index";
    // No options at all count as missing, although both lists have the same length.
    QCOMPARE(failure(ComboValue({}, {}, 0).checkTokens(false)), missing);
    QCOMPARE(failure(ComboValue(labels, {"a"}, 0).checkTokens(false)), missing);
    QCOMPARE(failure(ComboValue(labels, {"a", "a"}, 0).checkTokens(false)), duplicate);
    QCOMPARE(failure(ComboValue(labels, {"a", ""}, 0).checkTokens(false)), duplicate);
    // No selection, -1, is allowed unless checkTokens is told to require one.
    QCOMPARE(failure(ComboValue(labels, {"a", "b"}, -1).checkTokens(false)), QString());
    QCOMPARE(failure(ComboValue(labels, {"a", "b"}, -1).checkTokens(true)), unselected);
    QCOMPARE(failure(ComboValue(labels, {"a", "b"}, 2).checkTokens(true)), unselected);
}

void ValueTextsTest::namesPorts()
{
    // As a preset names its second output of each kind.
    struct : BasePipeNameProvider {
        QString portName(int *origin, PortDir direction, port_t port, int mode) const override
        {
            // Inputs and the other ports keep the names of the base class. The line below writes
            // origin without a test for null, so callers that reach it must pass a pointer.
            if (direction == PortDir::Input || port % 4 != 1)
                return BasePipeNameProvider::portName(origin, direction, port, mode);
            *origin = Preset;
            return "LEAD";
        }
    } names;
    // Port 5 is the second of the USB ports, 5 % 4 = 1. The given name replaces the letter and the
    // kind stays in front.
    QCOMPARE(portDisplayName(names, 5, PortDir::Output), QString("USB LEAD"));
    QCOMPARE(portDisplayName(names, 5, PortDir::Input), QString("USB B"));
    QCOMPARE(portDisplayName(names, 15, PortDir::Output), QString("Virtual H"));
    // 17 lies behind the last port and has no name.
    QCOMPARE(portDisplayName(names, 17, PortDir::Output), QString());
    QCOMPARE(names.portName(nullptr, PortDir::Input, 8, 0), QString("FROM A"));
}

QTEST_GUILESS_MAIN(ValueTextsTest)
#include "value_texts_test.moc"
