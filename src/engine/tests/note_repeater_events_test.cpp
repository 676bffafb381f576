/*
 * Plays the note repeater and the arpeggiator from scripts and compares the text of what they
 * emit. The rows of plays() compare all events with their timing in clocks and wait steps. Those
 * of walks() keep just the notes that start, and so compare the order in which a pattern goes
 * through keys and octaves. For them arpeggio() makes each clock a step, so that the number of
 * clocks in a script decides how far the walk gets.
 */
#include "engine/kinds/note_repeater_pipes.h"
#include "testing/pipe_player.h"

namespace {

// The scripts use these numbers: "set 6 0" changes Type to Up and "set 8 2" plays each key twice.
// Index 0 is the bypass.
enum Param : ParamIndex {
    Division = 1,
    Length,
    Quantize,
    Swing,
    Accent,
    Type,
    Octaves,
    Repetitions,
    RetriggerOctave,
    StepsPerOctave = 11
};
// These are the values of Type, so the order of the names matters: the row "arpeggio: mapped"
// expects 13, EntirelyDownUp, from a controller at 127.
enum Pattern {
    Up,
    Down,
    UpDown,
    DownUp,
    UpDownIncl,
    DownUpIncl,
    LowUp,
    LowUpDown,
    HighUp,
    HighUpDown,
    Chords,
    Random,
    EntirelyUpDown,
    EntirelyDownUp
};

// Plays a key with each clock.
pipe_t arpeggio(Pattern pattern, int lastOctave = 0)
{
    pipe_t pipe = make_arpeggiator_pipe();
    pipe_set_param(pipe, Division, 1);
    pipe_set_param(pipe, Type, pattern);
    // Octaves are stored with 8 added, which keeps downward ones positive: 0 becomes 8 and -1
    // becomes 7. The mapped row finds 1 and 15 at the ends, seven octaves either way.
    pipe_set_param(pipe, Octaves, lastOctave + 8);
    return pipe;
}

} // namespace

// QTest::addColumn() and QFETCH carry pipe_t as a Qt meta type; the macro has to stand outside the
// namespace above.
Q_DECLARE_METATYPE(pipe_t)

// Note Repeater and Arpeggiator.
class NoteRepeaterEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void walks_data();
    void walks();
};

void NoteRepeaterEventsTest::plays_data()
{
    // By default a step comes every 12 clocks, an eighth at MIDI's 24 to the quarter: a note goes
    // on before clock 1, off before clock 12 and on again before clock 13.
    const pipe_t eighths = make_note_repeater_pipe();
    // clang-format off
    const pipe_t quick = with(eighths, {{Division, 2}, {Length, 1}});
    // Length counts wait steps here instead of clocks. With clocks 40 apart the first note ends at
    // 50; the second is due with the third clock at 80, but swing holds it back until 120.
    const pipe_t timed = with(eighths, {{Division, 2}, {Quantize, false}, {Length, 50}, {Swing, 160}});
    const pipe_t slow = with(make_arpeggiator_pipe(), {{Division, 2}, {Length, 2}});
    // The count of clocks wraps after 16 bars, or 1536 clocks: with a Division of 1000 notes start
    // at clocks 1 and 1001, and then at 1537, although only 536 have passed. A song position
    // counts units of 6 clocks, so position 4 is 24, right on a step, while position 1 is 6 and
    // leaves 6 clocks until the step at 12.
    addPlayedRows({
        {"all keys with each step", eighths, "on 64 90, on 60 80 ch2, on 60 80, clock*13",
         "on 60 80, on 60 80 ch2, on 64 80, clock*11, off 60, off 60 ch2, off 64, clock, on 60 80, on 60 80 ch2, on 64 80, clock"},
        {"a key that is let go", eighths, "on 60, on 62, clock, off 60 5, clock*12",
         "on 60, on 62, clock, off 60 5, clock*10, off 62, clock, on 62, clock"},
        {"every second step louder", quick, "set 5 255, on 60 50, clock*4, on 60 100, clock*3",
         "on 60 50, off 60, clock*2, on 60, off 60, clock*2, on 60, off 60, clock*2, on 60 127, off 60, clock"},
        {"every second step silent", quick, "set 5 0, on 60, clock*5", "on 60, off 60, clock*4, on 60, off 60, clock"},
        {"pressure is heard, too", quick, "on 60, pressure 20, clock*2, aftertouch 60 0, clock",
         "pressure 20, on 60 20, off 60, clock*2, aftertouch 60 0, on 60 1, off 60, clock"},
        {"swing, and lengths in time", timed, "on 60, clock, wait 40, clock, wait 40, clock, wait 100",
         "on 60, clock, wait 40, clock, wait 10, off 60, wait 30, clock, wait 40, on 60, wait 49, off 60"},
        {"from a position in the song", eighths, "on 60, clock*5, position 4, clock, position 1, clock*7",
         "on 60, clock*5, off 60, position 4, on 60, clock, off 60, position 1, clock*6, on 60, clock"},
        {"from the start", eighths, "on 60, clock*5, start, clock", "on 60, clock*5, start, off 60, on 60, clock"},
        {"the clock counts 16 bars", eighths, "set 1 1000, on 60, clock*1537",
         "on 60, clock*11, off 60, clock*989, on 60, clock*11, off 60, clock*525, on 60, clock"},
        {"no division", eighths, "set 1 0, on 60, clock*2", "on 60, clock, off 60, on 60, clock"},
        {"notes that others end", eighths, "on 60, on 62 ch2, clock, cc 123 0, release ch2, clock*12",
         "on 60, on 62 ch2, clock, cc 123 0, off 62 ch2, clock*12"},
        {"bypass in the middle of notes", eighths, "on 60, clock, set 0 1, on 62 50, off 60, clock*11, set 0 0, clock",
         "on 60, clock, off 60, on 62 50, off 60, clock*11, on 62, clock"},
        {"a note that an earlier bypass let through", eighths, "set 0 1, on 60, set 0 0, set 0 1, off 60", "on 60, off 60*2"},
        {"mapped", eighths, "turn 1 64, get 1, turn 2 127, get 2, turn 3 0, turn 2 127, get 2, turn 5 64, get 5",
         "1=36, 2=1536, 2=12500, 5=129"},

        {"arpeggio: one key after another", slow, "on 60, on 64, clock*3", "on 60, clock, off 60, clock, on 64, clock"},
        {"arpeggio: a note ends with its key", slow, "on 60, on 64, on 65, clock, off 64, off 60 7, clock*2",
         "on 60, clock, off 60 7, clock, on 65, clock"},
        {"arpeggio: even when its key is up", arpeggio(Up), "set 8 2, on 60, on 64, clock, off 60, clock*2",
         "on 60, clock, off 60, on 60, clock, off 60, on 64, clock"},
        {"arpeggio: a chord outlasts its keys", arpeggio(Chords, 1), "on 60, on 64, clock*2, off 60, off 64, wait 50, clock",
         "on 60, on 64, clock, off 60, off 64, on 72, on 76, clock, wait 50, off 72, off 76, clock"},
        {"arpeggio: but not for long without a clock", arpeggio(Chords), "on 60, clock, wait 5000, off 60, wait 1, on 60, clock, off 60, wait 5000",
         "on 60, clock, wait 5001, off 60, on 60, clock, wait 3125, off 60"},
        {"arpeggio: another pattern", arpeggio(Chords), "on 60, clock, set 6 0, off 60, clock", "on 60, clock, off 60, clock"},
        {"arpeggio: fewer octaves", arpeggio(Up, 2), "on 60, clock*3, set 7 9, clock",
         "on 60, clock, off 60, on 72, clock, off 72, on 84, clock, off 84, on 60, clock"},
        {"arpeggio: bypass in the middle of a note", arpeggio(Up, 1), "on 60, clock*2, set 0 1, off 60, on 62, set 0 0, clock",
         "on 60, clock, off 60, on 72, clock, off 72, off 60, on 62*2, clock"},
        {"arpeggio: mapped", arpeggio(Up), "turn 6 127, get 6, turn 7 0, get 7, turn 7 127, get 7, turn 8 127, get 8, turn 11 0, get 11",
         "6=13, 7=1, 7=15, 8=16, 11=1"},
    });
    // clang-format on
}

void NoteRepeaterEventsTest::walks_data()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QString>("script");
    QTest::addColumn<QString>("notes");

    // clang-format off
    // A cycle through four, two and one of the keys, and the first note of the next one, an octave higher.
    const struct {
        const char *name;
        Pattern pattern;
        // Down turns the keys around but not the octaves: 71 67 64 60 is followed by 83, an octave
        // above 71. UpDown sounds its turning notes once, UpDownIncl twice.
        const char *notes[3];
    } cycles[] = {
        {"up",                   Up,             {"60 64 67 71 72",                "60 64 72",       "60 72"}},
        {"down",                 Down,           {"71 67 64 60 83",                "64 60 76",       "60 72"}},
        {"up and down",          UpDown,         {"60 64 67 71 67 64 72",          "60 64 60 72",    "60 72"}},
        {"down and up",          DownUp,         {"71 67 64 60 64 67 83",          "64 60 64 76",    "60 72"}},
        {"up and down incl.",    UpDownIncl,     {"60 64 67 71 71 67 64 60 72",    "60 64 64 60 72", "60 60 72"}},
        {"down and up incl.",    DownUpIncl,     {"71 67 64 60 60 64 67 71 83",    "64 60 60 64 76", "60 60 72"}},
        {"low up",               LowUp,          {"60 64 60 67 60 71 72",          "60 64 72",       "60 72"}},
        {"low up and down",      LowUpDown,      {"60 64 60 67 60 71 60 67 72 76", "60 64 72",       "60 72"}},
        {"high up",              HighUp,         {"60 71 64 71 67 71 72",          "60 64 72",       "60 72"}},
        {"high up and down",     HighUpDown,     {"60 71 64 71 67 71 64 71 72 83", "60 64 72",       "60 72"}},
        {"entirely up and down", EntirelyUpDown, {"60 64 67 71 72 76 79 83 79 76 72 71 67 64 60 64", "60 64 72 76 72 64 60 64", "60 72 60 72"}},
        {"entirely down and up", EntirelyDownUp, {"71 67 64 60 83 79 76 72 76 79 83 60 64 67 71 67", "64 60 76 72 76 60 64 60", "60 72 60 72"}},
    };
    // clang-format on
    const char *const keys[] = {"on 60, on 64, on 67, on 71", "on 60, on 64", "on 60"};
    // Chords and Random are not in the table, as one starts several notes with a clock and the
    // other needs its numbers drawn; they have rows of their own below.
    for (const auto &[name, pattern, cycle] : cycles) {
        for (int i = 0; i < 3; ++i) {
            const QString notes = cycle[i];
            // The script gets a clock for each expected note: "60 64 72" has two spaces, hence
            // clock*3.
            QTest::addRow("%s: %s", name, keys[i])
                << arpeggio(pattern, 1)
                << QString("%1, clock*%2").arg(keys[i]).arg(notes.count(' ') + 1) << notes;
        }
    }

    const auto row = [](const char *name, const pipe_t &pipe, const QString &script,
                        const char *notes) { QTest::newRow(name) << pipe << script << notes; };
    const QString three = "on 60, on 64, on 67, ", four = three + "on 71, ";
    const pipe_t keepsOctave = with(arpeggio(Up, 2), {
                                                         {RetriggerOctave, false}
    });
    // clang-format off
    row("low up and down: three keys", arpeggio(LowUpDown, 1), three + "clock*5", "60 64 60 67 72");
    // The highest key alternates with a walk through the others. With three keys that walk is 60
    // 64, and its way back would only lead to 60, where the cycle begins, so the next octave
    // follows at once.
    row("high up and down: three keys", arpeggio(HighUpDown, 1), three + "clock*5", "60 67 64 67 72");
    row("octaves down", arpeggio(Up, -1), three + "clock*7", "60 64 67 48 52 55 60");
    // Octaves that go down join into one descent from 67 to 48 and one ascent back, and the
    // turning notes sound once.
    row("entirely down and up, octaves down", arpeggio(EntirelyDownUp, -1), three + "clock*14",
        "67 64 60 55 52 48 52 55 60 64 67 64 60 55");
    row("small octaves", with(arpeggio(Up, 2), {{StepsPerOctave, 7}}), "on 60, clock*4", "60 67 74 60");
    row("chords", arpeggio(Chords, 1), three + "clock*3", "60 64 67 72 76 79 60 64 67");
    // An octave above 120 would be 132, past 127, the highest MIDI note, so three clocks give just
    // two notes, both 120.
    row("chords beyond the keyboard", arpeggio(Chords, 2), "on 120, clock*3", "120 120");
    row("each key twice", with(arpeggio(Up), {{Repetitions, 2}}), three + "clock*7", "60 60 64 64 67 67 60");
    // Keys are sorted by note and then by channel, whatever the order in which they were pressed.
    row("of one note the channels in order", arpeggio(Up), "on 64, on 60 ch2, on 60, clock*3", "60 60 ch2 64");
    // The script fixes the random numbers. The result fits two draws a note, key and then octave,
    // modulo three: 5 and 5 give the third key, 67, two octaves down, which is 43; 2 and 3 give 67
    // unshifted.
    row("random", arpeggio(Random, -2), "draw 5, draw 5, draw 2, draw 3, " + three + "clock*2", "43 67");

    row("a new key in its place", arpeggio(Up), "on 60, on 67, clock, on 64, clock*2", "60 64 67");
    // 71 would be next when it goes. The walk does not repeat 67, the new top, but turns at once
    // to 64.
    row("up and down without the highest key", arpeggio(UpDown), four + "clock*3, off 71, clock*4", "60 64 67 64 60 64 67");
    row("down and up without the highest key", arpeggio(DownUp), four + "clock*2, off 71, clock*4", "71 67 64 60 64 67");
    row("low up without the lowest key", arpeggio(LowUp), four + "clock*3, off 60, clock*4", "60 64 60 67 64 71 64");
    // 72 takes over the part of the highest key at once, and 71 becomes an inner key with its own
    // turn after 67.
    row("high up with a higher key", arpeggio(HighUp), four + "clock*3, on 72, clock*4", "60 71 64 72 67 72 71");
    row("entirely up and down without the key to turn at", arpeggio(EntirelyUpDown, 1), three + "clock*10, off 60, clock*4",
        "60 64 67 72 76 79 76 72 67 64 67 64 67 76");
    row("the next keys begin anew", arpeggio(Up, 2), "on 60, clock*2, off 60, clock, on 60, clock", "60 72 60");
    // Without RetriggerOctave the new key starts in the octave of the last note, 72, and not in
    // the next one, 84.
    row("or in the octave that was reached", keepsOctave, "on 60, clock*2, off 60, clock, on 60, clock", "60 72 72");
    // The new pattern goes on from the present place: after 64 Up leads to 67 and then around to
    // 60.
    row("another pattern on the way back", arpeggio(UpDown), three + "clock*4, set 6 0, clock*2", "60 64 67 64 67 60");
    row("start begins anew", arpeggio(Down, 1), three + "clock*4, start, clock*2", "67 64 60 79 67 64");
    // clang-format on
}

void NoteRepeaterEventsTest::walks()
{
    QFETCH(const pipe_t, pipe);
    QFETCH(const QString, script);
    PipePlayer player({
        {make_input_pipe(0), pipe, make_output_pipe(0)}
    });
    QStringList notes;
    // Drops ends, clocks and waits, so timing does not count here. A channel stays: "on 60 ch2"
    // becomes "60 ch2".
    for (const QString &event : player.play(script).split(", ")) {
        if (event.startsWith("on "))
            notes << event.mid(3);
    }
    QTEST(notes.join(' '), "notes");
}

QTEST_GUILESS_MAIN(NoteRepeaterEventsTest)
#include "note_repeater_events_test.moc"
