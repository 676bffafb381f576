/*
 * Checks the pipe that scales velocities and other values, with settings for the low, middle and
 * high part, and the one that adds notes at intervals to a played note. The harmonizer has to end
 * what it began even if its settings or bypass change while a key is down, so scripts make such
 * changes and expect the Note Offs at once.
 */
#include "engine/kinds/harmony_pipes.h"
#include "testing/pipe_player.h"

class HarmonyEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
};

// An inversion of 1 moves the lowest note up an octave, -1 the highest down: 60, 64, 67 become 64,
// 67, 72 or 55, 60, 64. Parameter 11 sets the size of that octave: at 16, two inversions turn 20,
// 24, 27 into 27, 36, 40.
void HarmonyEventsTest::plays_data()
{
    // 64 is neutral and 32 halves, rounding up: 101 becomes 51. Bends are scaled by their distance
    // from 8192, so 0 becomes 4096. What a control gives parameter 6 depends on parameter 4: the
    // same turn to 127 yields 15 in one case and 127 in the other.
    const pipe_t equalizer = make_equalizer_pipe();
    // The played note sounds too, until parameter 9 is 0: the triad on 60 is 60, 64, 67. An
    // interval of 0 or a repeated one adds nothing, so 7, 0, 7, -5 gives 60, 67, 55. Notes beyond
    // 127 are left out, as 120 + 12 is.
    const pipe_t triad = make_harmonizer_pipe({4, 7}), alone = make_harmonizer_pipe({});
    // clang-format off
    addPlayedRows({
        {"equalizer: neutral", equalizer, "on 0 1, on 60 100, on 127 127, set 4 5, bend 0, bend 9000, bend 16383",
         "on 0 1, on 60, on 127 127, bend 0, bend 9000, bend 16383"},
        {"equalizer: louder towards the low notes", equalizer, "set 1 128, on 0 10, on 24 100, on 42 40, on 60 40, on 96 40, off 24 100, cc 1 40",
         "on 0 32, on 24 127, on 42 55, on 60 40, on 96 40, off 24 100, cc 1 40"},
        {"equalizer: a note is never silent, a controller may be", equalizer, "set 2 127, on 0, set 4 2, cc 1 5", "on 0 1, cc 1 0"},
        {"equalizer: one controller", equalizer, "set 1 32, set 2 32, set 3 32, set 4 2, set 5 0, set 6 7, cc 7 101, cc 8 101, on 7",
         "cc 7 51, cc 8 101, on 7"},
        {"equalizer: one channel", equalizer, "set 1 32, set 2 32, set 3 32, set 4 4, set 5 0, set 6 2, pressure 100 ch3, pressure 100",
         "pressure 50 ch3, pressure 100"},
        {"equalizer: bends by their way from the centre", equalizer,
         "set 1 32, set 2 32, set 3 32, set 4 5, bend 0, bend 8192, bend 16383, set 1 64, set 2 0, set 3 64, bend 4096, bend 12288",
         "bend 4096, bend 8192, bend 12288, bend 8153, bend 8231"},
        {"equalizer: mapped", equalizer, "turn 4 109, get 4, turn 6 127, get 6, turn 4 44, turn 6 127, get 6, turn 4 21, get 6",
         "4=4, 6=15, 6=127, 6=255"},

        {"harmonizer: in the order of the intervals", make_harmonizer_pipe({7, 0, 7, -5}), "on 60 9 ch2, aftertouch 60 5, off 60 ch2, cc 60 1",
         "on 60 9 ch2, on 67 9 ch2, on 55 9 ch2, aftertouch 60 5, aftertouch 67 5, aftertouch 55 5, off 60 ch2, off 67 ch2, off 55 ch2, cc 60 1"},
        {"harmonizer: inverted", triad, "set 10 1, on 60, set 10 0, set 11 16, set 10 2, on 20", "on 64, on 67, on 72, off 64, off 67, off 72, on 27, on 36, on 40"},
        {"harmonizer: inverted downwards", triad, "set 10 -1, on 60", "on 55, on 60, on 64"},
        {"harmonizer: down to the octave", triad, "set 10 -3, on 60", "on 36, on 52, on 55"},
        {"harmonizer: beyond the keyboard", make_harmonizer_pipe({12}), "on 120, off 120", "on 120, off 120"},
        {"harmonizer: a change ends what sounds", triad, "on 60, set 9 0, off 60, on 62", "on 60, on 64, on 67, off 60, off 64, off 67, off 64, off 67, on 66, on 69"},
        {"harmonizer: so do bypass and its end", alone, "set 10 1, on 60, set 0 1, clock, on 62, set 0 0, clock", "on 72, off 72, clock, on 62, off 62, clock"},
        {"harmonizer: the note alone, bypass changes nothing", alone, "on 60, set 0 1, clock, off 60", "on 60, clock, off 60"},
        {"harmonizer: not even that", alone, "set 9 0, on 60, off 60, cc 1 5", "cc 1 5"},
        {"harmonizer: mapped", triad, "turn 1 0, get 1, turn 10 0, get 10, turn 10 127, get 10, turn 11 127, get 11", "1=-64, 10=-16, 10=16, 11=16"},
    });
    // clang-format on
}

QTEST_GUILESS_MAIN(HarmonyEventsTest)
#include "harmony_events_test.moc"
