/*
 * Checks the echoes of notes: when they begin and end, how loud they are and what cuts them short.
 * Time goes by in wait and clock steps, and these stand in the expected text too, so the moment of
 * each event is checked along with the order. The rows start from two records, one that counts
 * clocks and one that counts units of time, and change further parameters in their scripts. A
 * separate test holds more keys than the pipe has room for.
 */
#include "engine/kinds/delay_pipe.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

class DelayEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void endsTheOldestOfTooManyNotes();
};

// A key held for 14 with a delay of 10 is ended at 10, because its first echo begins there on the
// same note. Rising echoes stop at the edge of the keyboard: in steps of 60, note 60 is followed
// by 120 and nothing more. Parameter 5 mixes: 191 halves the played note, 100 to 50, while 64
// halves the echo, 50 to 25, and 255 leaves echoes only.
void DelayEventsTest::plays_data()
{
    // Two echoes, each half as loud as the one before.
    pipe_t synced = make_delay_pipe();
    // Two clocks from one echo to the next. An echo goes out just ahead of the clock on which it
    // falls.
    pipe_set_param(synced, 1, 2);
    // The played note does not count. With 0 there is no echo, yet a held key still ends when the
    // delay is over.
    pipe_set_param(synced, 3, 2);
    // In parts of 128: velocity 100 becomes 100 * 64 / 128 = 50, then 25. At 128 echoes do not
    // fade, as the loop row needs.
    pipe_set_param(synced, 4, 64);
    pipe_t delay = synced;
    // Changing the unit also replaces both times, as the row with another unit of time shows: it
    // reads 781 and 312 afterwards. The delay must therefore be set after this.
    pipe_set_param(delay, 7, false);
    // Ten units of wait, so the echoes are due 10 and 20 after the note.
    pipe_set_param(delay, 1, 10);
    // clang-format off
    addPlayedRows({
        {"echoes are as long as the note", delay, "on 60, wait 3, off 60, wait 40",
         "on 60, wait 3, off 60, wait 7, on 60 50, wait 3, off 60, wait 7, on 60 25, wait 3, off 60"},
        {"in clocks", synced, "on 60, clock, off 60, cc 1 5, clock*6",
         "on 60, clock, off 60, cc 1 5, on 60 50, clock, off 60, clock, on 60 25, clock, off 60, clock*3"},
        {"a key that is held for longer", delay, "on 60, wait 14, off 60, wait 30",
         "on 60, wait 10, off 60, on 60 50, wait 4, off 60, wait 6, on 60 25, wait 10, off 60"},
        {"no repetitions: a held key ends at the delay", delay, "set 3 0, on 60, wait 25, off 60, wait 20", "on 60, wait 10, off 60, wait 15, off 60"},
        {"no feedback: so it does", delay, "set 4 0, on 60, wait 25", "on 60, wait 10, off 60"},
        {"no wet part: so it does", delay, "set 5 0, on 60, wait 25", "on 60, wait 10, off 60"},
        {"echoes of a fixed length", delay, "set 8 1, set 2 4, on 60, wait 2, off 60, wait 30",
         "on 60, wait 2, off 60, wait 8, on 60 50, wait 4, off 60, wait 6, on 60 25, wait 4, off 60"},
        {"a key that is let go between such echoes", delay, "set 8 1, set 2 4, on 60, wait 16, off 60, wait 20",
         "on 60, wait 4, off 60, wait 6, on 60 50, wait 4, off 60, wait 6, on 60 25, wait 4, off 60"},
        {"echoes rise until the last note", delay, "set 10 60, on 60, wait 1, off 60, wait 30", "on 60, wait 1, off 60, wait 9, on 120 50, wait 1, off 120"},
        {"echoes of two notes meet", delay, "set 10 1, on 60, wait 5, off 60, on 61 80, wait 5, off 61, wait 2",
         "on 60, wait 5, off 60, on 61 80, wait 5, off 61, on 61 50"},
        {"mostly wet", delay, "set 5 191, on 60, wait 1, off 60, wait 11", "on 60 50, wait 1, off 60, wait 9, on 60 50, wait 1, off 60"},
        {"mostly dry", delay, "set 5 64, on 60, wait 1, off 60, wait 11", "on 60, wait 1, off 60, wait 9, on 60 25, wait 1, off 60"},
        {"echoes only", delay, "set 5 255, on 60, wait 1, off 60, wait 10", "wait 10, on 60 50, wait 1, off 60"},
        {"echoes only: a key that records nothing holds the one it meets", delay,
         "set 5 255, on 60, wait 5, off 60, wait 6, on 60, wait 1, off 60, set 9 0, wait 1, on 60, wait 6, off 60", "wait 10, on 60 50, wait 9, off 60"},
        {"a key ends the echo of its note", delay, "on 60, wait 5, off 60, wait 7, on 60, wait 1, off 60",
         "on 60, wait 5, off 60, wait 5, on 60 50, wait 2, off 60, on 60, wait 1, off 60"},
        {"a loop to play over", delay, "set 6 1, set 4 128, on 60, wait 2, off 60, set 9 0, on 62, off 62, wait 11, on 60 50, wait 8, off 60, wait 9",
         "on 60, wait 2, off 60, on 62, off 62, wait 8, on 60, wait 2, off 60, wait 1, on 60 50, wait 8, off 60, wait 9, on 60"},
        {"all at once", delay, "set 1 0, on 60", "on 60, off 60, on 60 50, off 60, on 60 25, off 60"},
        {"all at once, up to the last note", delay, "set 1 0, set 3 3, set 4 128, set 10 12, on 103", "on 103, off 103, on 115, off 115, on 127, off 127"},
        {"stop ends echoes but no keys", delay, "on 60, wait 1, off 60, wait 8, on 62, wait 1, stop, wait 30, off 62",
         "on 60, wait 1, off 60, wait 8, on 62, wait 1, on 60 50, off 60, stop, wait 30, off 62"},
        {"so does bypass", delay, "on 60, wait 1, off 60, wait 8, on 62, wait 1, set 0 1, wait 30, off 62",
         "on 60, wait 1, off 60, wait 8, on 62, wait 1, on 60 50, off 60, wait 30, off 62"},
        {"notes that others ended", delay, "on 60, release, wait 11", "on 60, off 60, wait 1, off 60, wait 9, on 60 50, wait 1, off 60"},
        {"all notes off, which may be filtered behind it", delay, "set 3 1, on 60, wait 3, off 60, wait 8, cc 123 0, wait 30",
         "on 60, wait 3, off 60, wait 7, on 60 50, wait 1, cc 123 0, wait 2, off 60"},
        {"a longer delay keeps the place of echoes", delay, "on 60, wait 5, off 60, set 1 20, wait 20",
         "on 60, wait 5, off 60, wait 10, on 60 50, wait 10, off 60"},
        {"no delay: echoes on their way come at once", delay, "on 60, wait 1, off 60, set 1 0, wait 30",
         "on 60, wait 1, off 60, wait 1, on 60 50, wait 1, off 60, on 60 25, wait 1, off 60"},
        {"no delay ends a loop", delay, "set 6 1, on 60, wait 1, off 60, set 1 0, wait 30", "on 60, wait 1, off 60"},
        {"a clock that breaks off", synced, "wait 2000, on 60, off 60, clock*2, wait 3200",
         "wait 2000, on 60, off 60, clock, on 60 50, clock, wait 3125, off 60"},
        {"another unit of time", synced, "on 60, off 60, clock*2, set 7 0, get 1, get 2", "on 60, off 60, clock, on 60 50, clock, off 60, 1=781, 2=312"},
        {"mapped", synced, "turn 1 127, get 1, turn 7 0, turn 1 127, get 1, turn 3 127, get 3, turn 10 0, get 10", "1=1536, 1=12500, 3=255, 10=-64"},
    });
    // clang-format on
}

// A key that is down takes up a place in the pipe's memory, and 33 fit. One more has to push out
// the oldest without leaving it sounding.
void DelayEventsTest::endsTheOldestOfTooManyNotes()
{
    // The scripts here contain no wait or clock, so echoes play no part and only held keys fill
    // the memory.
    PipePlayer player({
        {make_input_pipe(0), make_delay_pipe(), make_output_pipe(0)}
    });
    // Notes 0 to 32 are held and fill each place; what comes out meanwhile is not looked at.
    for (int note = 0; note < 33; ++note)
        player.play(QString("on %1").arg(note));
    // Note 0 is ended before note 33 begins. Its key is still down, and the later off 0 passes as
    // well, so a receiver gets two Note Offs for it, which does no harm in MIDI.
    QCOMPARE(player.play("on 33, off 0, off 1"), QString("off 0, on 33, off 0, off 1"));
}

// The guiless main creates a QCoreApplication, so the test runs without a display.
QTEST_GUILESS_MAIN(DelayEventsTest)
#include "delay_events_test.moc"
