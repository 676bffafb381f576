/*
 * Checks the pipes that move notes into a scale, turn notes into degrees and back, and tune notes
 * by bending them. The first two groups are rows of a pipe, its input and its expected output,
 * which plays hands to playRow. Tuning has a table of its own, because each row also needs a list
 * of cents and a mask of channels; tunes builds a player from these and compares the text it
 * returns.
 */
#include "engine/kinds/micro_scale_pipe.h"
#include "engine/kinds/scale_pipes.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

namespace {

// Works on its own copy of the pipe, so one pipe can be the start of several. Parameter 20 takes
// the index of a scale, which is the distance of the found entry from the start of builtin_scales;
// the name therefore has to be one from that table.
pipe_t withScale(pipe_t pipe, const char *name, int base = 0)
{
    pipe_set_param(pipe, 16, base);
    pipe_set_param(pipe, 20, scale_find_by_name(name) - builtin_scales.data());
    return pipe;
}

} // namespace

class ScaleEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void tunes_data();
    void tunes();
};

void ScaleEventsTest::plays_data()
{
    // A degree counts seven to an octave: 64 is 5 octaves and the third note of the scale, so 5 *
    // 7 + 2 = 37, and toNote leads from 37 back to 64. Degree 127 would be a note far above 127
    // and is dropped.
    const pipe_t remap = make_scale_remap_pipe(0), toDegree = make_note_to_degree_pipe(),
                 toNote = make_degree_to_note_pipe();
    // Two ways to treat a key outside the scale: with major, 61 moves down to 60, while with
    // whiteKeys it is dropped.
    const pipe_t major = withScale(remap, "Major"), whiteKeys = withScale(remap, "5 White Keys");
    // With parameter 17 off, base 2 says where the scale starts but doesn't transpose: 60 is 10
    // above a D, moves down to 9 above it, and so plays 59. Where it transposes, 61 first becomes
    // 60 and then 62.
    pipe_t fromD = withScale(remap, "Major", 2);
    pipe_set_param(fromD, 17, false);
    // clang-format off
    addPlayedRows({
        {"scale: moves notes", major, "on 61, aftertouch 61 9, off 61, on 1, cc 61 1", "on 60, aftertouch 60 9, off 60, on 0, cc 61 1"},
        {"scale: two keys play one note", major, "on 60, on 61, on 61 ch2, aftertouch 61 9, off 60, off 61",
         "on 60, on 60 ch2, aftertouch 60 9, off 60"},
        {"scale: drops notes", whiteKeys, "on 61, on 62, off 61, off 62", "on 62, off 62"},
        {"scale: transposed to another base", withScale(remap, "Major", 2), "on 61, on 64, on 127", "on 62, on 66"},
        {"scale: counted from another base", fromD, "on 1, on 60, on 61, off 60, on 64, on 65, off 64, off 65",
         "on 59, on 61, off 59, on 64, off 64"},
        {"scale: changed while keys are down", remap, "on 60 80, on 61 70, set 16 1, off 60, off 61, set 16 0",
         "on 60 80, on 61 70, off 60, on 62 70, off 61, off 62"},
        {"scale: bypass in the middle of notes", major, "on 61 ch3, on 64, set 0 1, off 61 ch3, on 61, set 0 0, off 61, on 61",
         "on 60 ch3, on 64, off 64, off 60 ch3, off 61 ch3, on 61, off 61, off 60, on 60"},
        {"scale: keys stay down through a bypass", major, "on 60, set 0 1, set 0 0, clock, on 61, off 60, off 61", "on 60, off 60, clock, off 60"},
        {"scale: a key that went down in bypass is moved", remap, "set 0 1, on 60 30, set 0 0, set 16 1", "on 60 30, off 60*2, on 61 30"},
        {"scale: mapped", major, "turn 16 127, get 16, turn 1 127, get 1, turn 20 0, get 2, turn 20 127, get 2, turn 17 63, get 17", "16=11, 1=11, 2=1, 2=0, 17=0"},

        {"degrees: of notes", toDegree, "on 64, on 61, off 64, on 127", "on 37, off 37, on 74"},
        {"degrees: to notes", toNote, "on 37, on 127, off 37", "on 64, off 64"},
        {"degrees: turned around under a key", toDegree, "on 63, set 18 2, off 63", "on 108, off 108"},
        {"degrees: natural 6th and 7th of minor alone", withScale(toNote, "Minor"),
         "on 6, set 22 1, set 21 1, on 5, set 3 1, set 22 0", "on 10, off 10, on 11, on 9, off 9, off 11, on 8, on 10"},
        {"degrees: mapped", toDegree, "turn 1 127, get 1, turn 18 127, get 18", "1=6, 18=1"},
    });
    // clang-format on
}

// Around middle C at 261.62558 Hz, with full bends of 2 semitones.
void ScaleEventsTest::tunes_data()
{
    QTest::addColumn<std::vector<float>>("cents");
    // One bit for each channel the pipe may use, the lowest for channel 1: 3 allows the first two,
    // and 0 none, which drops Note Ons.
    QTest::addColumn<int>("channels");
    QTest::addColumn<QString>("in");
    QTest::addColumn<QString>("out");
    // Cents above the base for each next key; the last one is where the scale repeats. So narrow
    // has two keys to an octave, and 61 is 30 cents above middle C.
    const std::vector<float> equal{100, 200, 300, 400, 500, 600, 700, 800, 900, 1000, 1100, 1200},
        narrow{30, 1200};
    // clang-format off
    QTest::newRow("equal temperament") << equal << 0xFFFF << "on 64, off 64 5, on 59" << "bend 8192, on 64, off 64 5, bend 8192 ch2, on 59 ch2";
    // 30 of 200 cents are 0.15 of a full bend: 8192 + 0.15 * 8192 = 9421. Key 57 is three keys
    // down, which is two octaves down and 30 cents up, so it plays 36 with the same bend. Bends
    // that come in are dropped, as they would undo the tuning.
    QTest::newRow("bent notes and their pressure") << narrow << 0xFFFF << "bend 0, on 61, aftertouch 61 9, aftertouch 60 9, off 61, on 57, cc 57 1"
        << "bend 9421, on 60, aftertouch 60 9, off 60, bend 9421 ch2, on 36 ch2, cc 57 1";
    // With both channels taken, the third note ends the one on channel 1 and the fourth the one on
    // channel 2. Channel 1 already has the bend that it needs, so none is sent.
    QTest::newRow("channels run out") << narrow << 3 << "on 60, on 61, on 60, on 63 ch9, off 60, off 63 ch9"
        << "bend 8192, on 60, bend 9421 ch2, on 60 ch2, off 60, on 60, off 60 ch2, on 72 ch2, off 60, off 72 ch2";
    QTest::newRow("a key pressed twice") << equal << 0xFFFF << "on 60, on 60, off 60, off 60"
        << "bend 8192, on 60, bend 8192 ch2, on 60 ch2, off 60, off 60 ch2, off 60";
    QTest::newRow("bent only when needed, or always") << equal << 1 << "on 60, off 60, on 60, off 60, set 21 1, on 60"
        << "bend 8192, on 60, off 60, on 60, off 60, bend 8192, on 60";
    // The second note takes the next channel, though the first is free again. Channel 1 is still
    // bent without a note, so bypass has to centre it as well.
    QTest::newRow("no channel stays bent in bypass") << narrow << 0xFFFF << "on 61, off 61, on 61, set 0 1, off 61, on 61"
        << "bend 9421, on 60, off 60, bend 9421 ch2, on 60 ch2, off 60 ch2, bend 8192 ch2, bend 8192, off 61, on 61";
    QTest::newRow("a change ends note after note") << narrow << 0xFFFF << "on 61, off 61, on 61, on 63, set 2 12"
        << "bend 9421, on 60, off 60, bend 9421 ch2, on 60 ch2, bend 9421 ch3, on 72 ch3, off 60 ch2, bend 8192 ch2, off 72 ch3, bend 8192 ch3";
    // The same 30 cents at a depth of 12 semitones: 8192 + 30 / 1200 * 8192 = 8397.
    QTest::newRow("another depth") << narrow << 1 << "on 61, set 2 12, on 61" << "bend 9421, on 60, off 60, bend 8192, bend 8397, on 60";
    QTest::newRow("a knob at the end of the depth") << narrow << 1 << "set 2 1, on 61, turn 2 0, get 2" << "bend 10650, on 60, off 60, bend 8192, 2=1";
    QTest::newRow("the depth that has no bends") << narrow << 1 << "set 2 256, on 61" << "on 0";
    QTest::newRow("all notes off") << narrow << 0xFFFF << "on 61, cc 123 0 ch9, off 61" << "bend 9421, on 60, bend 8192, off 60, cc 123 0 ch9, off 61";
    QTest::newRow("no channel") << narrow << 0 << "on 61, off 61" << "off 61";
    QTest::newRow("no scale") << std::vector<float>() << 1 << "on 61, bend 0, off 61" << "on 61, off 61";
    QTest::newRow("no pitch") << narrow << 1 << "turn 20 0, on 61, off 61" << "on 61, off 61";
    // Parameter 20 is the pitch in Hz, read back as the bits of a 32-bit float.
    QTest::newRow("mapped") << narrow << 1 << "turn 1 127, get 1, turn 2 127, get 2, turn 4 64, get 4, turn 20 127, get 20"
        << "1=7, 2=63, 4=1, 20=1148846080"; // 1000 Hz
    // clang-format on
}

void ScaleEventsTest::tunes()
{
    // The types have to be the same as in addColumn. The column "out" is not fetched here, because
    // QTEST looks it up by itself.
    QFETCH(const std::vector<float>, cents);
    QFETCH(const int, channels);
    QFETCH(const QString, in);
    PipePlayer player({
        {make_input_pipe(0), make_micro_scale_pipe(0, 2, static_cast<std::uint16_t>(channels)),
         make_output_pipe(0)}
    });
    // The pipe gets its cents from the host and not from its arguments, so they have to be there
    // before the first note.
    player.host.microtunings.front() = cents;
    QTEST(player.play(in), "out");
}

QTEST_GUILESS_MAIN(ScaleEventsTest)
#include "scale_events_test.moc"
