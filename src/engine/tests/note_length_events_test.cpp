/*
 * Plays scripts of MIDI events through a note length pipe and compares what comes out, as text,
 * with an expected script. plays_data() gives the rows and plays() runs once for each; times are
 * written as wait steps or clocks, so a row also tells when an event must come. Another test fills
 * one pipe with sounding notes until it has to end one.
 */
#include "engine/kinds/note_length_pipe.h"
#include "testing/pipe_player.h"

class NoteLengthEventsTest : public QObject
{
    Q_OBJECT

private slots:
    // Qt Test finds the rows of plays() by this name, its own plus _data, so the two must be
    // renamed together.
    void plays_data();
    void plays() { playRow(); }
    void endsTheOldestNoteWhenThereAreTooMany();
};

namespace {

// The scripts use the same numbers: "set 3 1" sets Trigger and "set 4 1" sets Sync. Index 0 is the
// bypass and has no name here.
enum Param : ParamIndex { Length = 1, Gate, Trigger, Sync, Decay };

} // namespace

void NoteLengthEventsTest::plays_data()
{
    // The default pipe counts clocks, 24 to a note: in the row "by the clock" the note starts
    // after 5 clocks and ends just before the 24th that follows.
    const pipe_t synced = make_note_length_pipe();
    // clang-format off
    const pipe_t free = with(synced, {{Sync, false}, {Length, 32}}); // 100 steps
    // With Trigger 1 the note comes when the key is let go, softer the longer it was held. A Decay
    // of 320 reaches silence after 1000 steps, so 250 steps turn velocity 100 into 75 and 100
    // steps turn it into 90.
    const pipe_t onRelease = with(free, {{Trigger, 1}, {Decay, 320}});
    const pipe_t syncedOnRelease = with(synced, {{Length, 3}, {Trigger, 1}, {Decay, 320}});
    // A row is a name, a pipe, the script and the expected output. A Gate of 64 halves the 100
    // steps to 50, and a Gate of 0 still leaves one step between on and off.
    addPlayedRows({
        {"longer than the key", free, "on 60, wait 10, off 60 7, wait 200, off 60", "on 60, wait 100, off 60 7, wait 110, off 60"},
        {"shorter than the key", free, "on 60, wait 150, off 60 7, clock", "on 60, wait 100, off 60, wait 50, clock"},
        {"played again before its end", free, "on 60, off 60 7, wait 50, on 60, wait 200",
         "on 60, wait 50, off 60 7, on 60, wait 100, off 60"},
        {"each channel has its notes", free, "on 60, wait 50, on 60 ch2, off 60, off 60 ch2, wait 200",
         "on 60, wait 50, on 60 ch2, wait 50, off 60, wait 50, off 60 ch2"},
        {"others pass", free, "off 60 5, clock, cc 1 1, aftertouch 60 1", "off 60 5, clock, cc 1 1, aftertouch 60 1"},
        {"half of the length", free, "set 2 64, on 60, wait 200", "on 60, wait 50, off 60"},
        {"no length", free, "set 2 0, on 60, wait 200", "on 60, wait 1, off 60"},
        {"a length that its clock cannot count", free, "set 1 60000, set 2 255, on 60, off 60, wait 300000",
         "on 60, wait 192000, off 60"},
        {"by the clock", synced, "clock*5, on 60, off 60, clock*23, cc 1 1, clock*9",
         "clock*5, on 60, clock*23, cc 1 1, off 60, clock*9"},
        {"the clock stops", synced, "clock, on 60, off 60, wait 4000", "clock, on 60, wait 3125, off 60"},
        {"all notes off", free, "on 60, on 60 ch2, cc 123 0, off 60, wait 200",
         "on 60, on 60 ch2, cc 123 0, off 60, wait 100, off 60 ch2"},
        {"others cannot end them", free, "on 60, release, wait 200", "on 60, wait 100, off 60"},
        {"bypass in the middle of a note", free, "on 60, set 0 1, on 62, off 60, set 0 0, off 62, wait 200, clock",
         "on 60, off 60, on 62, off 60, off 62, wait 200, clock"},
        {"another trigger in the middle of a bypassed note", free, "set 0 1, on 60, set 3 1, off 60, set 0 0", "on 60, off 60*2"},
        {"another clock in the middle of a note", free, "on 60, set 4 1, get 1, set 4 0, get 1, wait 200, clock",
         "on 60, off 60, 1=24, 1=250, wait 200, clock"},

        {"on release: the longer the key, the softer", onRelease, "on 60, wait 250, off 60 7, wait 200",
         "wait 250, on 60 75, wait 100, off 60 7"},
        {"on release: at last silent", onRelease, "on 60, wait 1000, off 60, clock", "wait 1000, clock"},
        {"on release: no decay at all", onRelease, "set 5 0, on 60, off 60, clock", "clock"},
        {"on release: the next key prolongs a note", onRelease, "on 60, off 60, wait 50, on 60, wait 100, off 60",
         "on 60, wait 150, off 60 100, on 60 90"},
        {"on release: but not one that counts clocks", syncedOnRelease, "clock, on 60, off 60, wait 50, on 60, clock*4",
         "clock, on 60, wait 50, clock*2, off 60, clock*2"},
        {"on release: the next note cuts it", onRelease, "on 60, off 60, wait 50, on 60, off 60, wait 200",
         "on 60, wait 50, off 60, on 60, wait 100, off 60"},
        {"on release: synced, the key is still timed", syncedOnRelease, "clock, on 60, wait 250, off 60, clock*4",
         "clock, wait 250, on 60 75, clock*2, off 60, clock*2"},
        {"on release: a key that was down before", onRelease, "set 3 0, on 60, set 3 1, off 60, wait 200, clock",
         "on 60, off 60*2, wait 200, clock"},

        {"mapped", free, "turn 1 127, get 1, turn 4 64, turn 1 64, get 1, turn 2 64, get 2, turn 5 0, get 5, turn 3 64, get 3",
         "1=4000, 1=36, 2=129, 5=1, 3=1"},
    });
    // clang-format on
}

void NoteLengthEventsTest::endsTheOldestNoteWhenThereAreTooMany()
{
    // One player serves the whole test, since the sounding notes must pile up from one play() to
    // the next.
    PipePlayer player({
        {make_input_pipe(0), make_note_length_pipe(), make_output_pipe(0)}
    });
    for (int note = 0; note < 44; ++note)
        QCOMPARE(player.play(QString("on %1").arg(note)), QString("on %1").arg(note));
    // The 45th note with no key let go: the oldest, 0, has to end before the new one comes out.
    QCOMPARE(player.play("on 44"), "off 0, on 44");
}

QTEST_GUILESS_MAIN(NoteLengthEventsTest)
#include "note_length_events_test.moc"
