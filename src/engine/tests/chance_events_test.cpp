/*
 * Checks the pipe that drops notes by chance and the one that shifts a value by a random amount.
 * Scripts fix the random numbers with draw steps, which are used up in their order, so the results
 * can be foretold. What was decided for a note has to hold until its Note Off; rows put bypass,
 * another target or All Notes Off in between to check this. One more test holds more notes than
 * the randomizer can remember.
 */
#include "engine/kinds/chance_pipe.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

namespace {

// The shift is one of down + up + 1 values, the lowest for draw 0. With 10 up and 5 down, draw 15
// adds 10 and draw 0 takes away 5; velocity 120 stops at 127. Parameter 5 is the step for octaves
// in semitones: at 7, one step takes note 60 to 67.
pipe_t randomizer(int target, int up, int down)
{
    return make_pipe(kind::randomizer, {
                                           {1, target},
                                           {2, up    },
                                           {3, down  },
                                           {5, 12    }
    });
}

} // namespace

class ChanceEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void forgetsTheOldestOfTooManyNotes();
};

// At the pipe's own setting 49 lets a note through and 50 drops it. A chord is what begins within
// 48 units of its first note: at 20 + 27 = 47 the first draw still decides, one unit later a new
// one does.
void ChanceEventsTest::plays_data()
{
    // These are the values of parameter 1. Cents spread by 31 either way even with 0 up and 0
    // down: draw 62 moves the bend from 8192 to 8223, draw 0 moves 9000 to 8969.
    enum { Velocity, PitchCents, PitchSemitones, PitchOctaves, CCValue };
    const pipe_t chance = make_chance_pipe();
    pipe_t timed = chance;
    // Adds a chance for whole periods, here 24 clocks: after draw 99 a note 23 clocks from the
    // start is still dropped, and after 24 the next draw counts.
    pipe_set_param(timed, 3, 50);
    // clang-format off
    addPlayedRows({
        {"chance: of a half", chance, "draw 49, draw 50, on 60, on 62, off 62, off 62 ch2, off 60", "on 60, off 62 ch2, off 60"},
        {"chance: by velocity", chance, "set 6 1, draw 0, draw 1, on 60 1, on 62 1, on 64 127", "on 60 1, on 64 127"},
        {"chance: of chords", chance, "set 1 1, draw 99, draw 0, on 60, wait 20, on 64, wait 27, on 67, wait 1, on 72, on 74, off 67",
         "wait 48, on 72, on 74"},
        {"chance: of a chord after single notes", chance, "draw 99, on 60, set 1 1, draw 0, on 62", "on 62"},
        {"chance: of periods in clocks", timed, "draw 99, draw 0, start, on 60, clock*23, on 62, clock, draw 0, on 64, off 60",
         "start, clock*24, on 64"},
        {"chance: of a period from a position on", timed, "set 2 100, draw 99, position 4, on 60", "position 4"},
        {"chance: of periods in time", timed, "set 5 0, draw 99, wait 1, on 60, wait 1562, on 61, draw 0, wait 1, draw 0, on 62",
         "wait 1564, on 62"},
        {"chance: no periods", timed, "draw 99, start, set 4 0, start, draw 0, on 60", "start*2, on 60"},
        {"chance: bypass in the middle of a dropped note", chance, "draw 99, on 60, set 0 1, off 60, on 62, set 0 0, off 62",
         "off 60, on 62, off 62"},
        {"chance: all notes off", chance, "draw 99, on 60, cc 123 0, off 60", "cc 123 0, off 60"},
        {"chance: a key pressed twice", chance, "draw 99, draw 0, on 60, on 60, off 60", "on 60, off 60"},
        {"chance: mapped", chance, "turn 4 127, get 4, turn 5 0, get 4, turn 4 127, get 4, turn 2 127, get 2", "4=6144, 4=1563, 4=62500, 2=100"},

        {"random velocity", randomizer(Velocity, 10, 5), "draw 15, on 60, draw 0, on 62 3, draw 15, on 64 120, off 60 5",
         "on 60 110, on 62 0, on 64 127, off 60 5"},
        {"random controller", randomizer(CCValue, 10, 0), "set 4 7, draw 10, cc 7 5, cc 8 5, on 60", "cc 7 15, cc 8 5, on 60"},
        {"random semitones", randomizer(PitchSemitones, 12, 12),
         "draw 24, on 60, aftertouch 60 9, aftertouch 61 9, draw 0, on 60, off 60 5, off 60, off 60, draw 24, on 125",
         "on 72, aftertouch 72 9, aftertouch 61 9, on 48, off 72 5, off 48, off 60, on 127"},
        {"random octaves", randomizer(PitchOctaves, 1, 1), "set 5 7, draw 2, on 60, off 60, draw 0, on 60", "on 67, off 67, on 53"},
        {"random cents", randomizer(PitchCents, 0, 0), "draw 62, on 60, bend 9000, draw 0, on 62, bend 10, draw 62, on 60 ch2, set 0 1",
         "bend 8223, on 60, bend 9031, bend 8969, on 62, bend 0, bend 8223 ch2, on 60 ch2, bend 10, bend 8192 ch2"},
        {"randomizer: another target in the middle of a note", randomizer(PitchSemitones, 12, 0), "draw 12, on 60, set 1 0, off 60",
         "on 72, off 72, off 60"},
        {"randomizer: all notes off", randomizer(PitchSemitones, 1, 0), "draw 1, draw 1, on 60 ch3, on 62, cc 123 0 ch3, off 62",
         "on 61 ch3, on 63, cc 123 0 ch3, off 61 ch3, off 63"},
        {"randomizer: mapped", randomizer(Velocity, 0, 0), "turn 1 127, get 1, turn 2 127, get 2, turn 5 127, get 5, turn 5 0, get 5",
         "1=4, 2=127, 5=16, 5=1"},
    });
    // clang-format on
}

// The randomizer must remember each sounding note to release the pitch it sent. There is room for
// 68.
void ChanceEventsTest::forgetsTheOldestOfTooManyNotes()
{
    // Target 2 shifts by semitones, and with no range up or down the notes keep their numbers but
    // are remembered all the same.
    PipePlayer player({
        {make_input_pipe(0), randomizer(2, 0, 0), make_output_pipe(0)}
    });
    for (int note = 0; note < 68; ++note)
        player.play(QString("on %1").arg(note));
    // The 69th note takes the place of note 0, which is ended first so that it cannot hang. The
    // key's own off 0 then finds nothing remembered and passes unchanged.
    QCOMPARE(player.play("on 68, off 0, off 1"), QString("off 0 119, on 68, off 0, off 1"));
}

QTEST_GUILESS_MAIN(ChanceEventsTest)
#include "chance_events_test.moc"
