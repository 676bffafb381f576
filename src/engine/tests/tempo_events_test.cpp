/*
 * Checks the pipes that divide, delay and make MIDI clocks, down to the step of time at which each
 * clock leaves. Most cases are rows that plays hands to playRow; two tests build a player
 * themselves, one for a long script and one to write to the preset between two calls of play. In
 * the expected texts, waits are added up and stand before the next event, so a wait after the last
 * event does not show.
 */
#include "engine/kinds/clock_pipe.h"
#include "engine/kinds/tempo_pipes.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

class TempoEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void takesTheTempoOfManyTaps();
    void keepsToAWrittenRecord();
};

// A second has 3125 steps, and tempo is given in 32nds of a beat per minute, so 120 beats are
// 3840. A clock leaves at the first whole step after it is due, and the fraction is kept: after
// the one at 1, the next are due at 66.1, 131.2 and 196.3 and leave at 67, 132 and 197.
void TempoEventsTest::plays_data()
{
    // The last clock of each three passes. A start has to reset the count: the first row has one
    // clock left over from four, which would otherwise let a clock out before the "continue".
    const pipe_t divider = make_tempo_divider_pipe(3);
    // A positive delay drops that many clocks, a negative one adds them. With 2, three clocks
    // become one, and two more are dropped after a start; with -3, two clocks become five. Turning
    // the knob down from 2 to -24 sends the 26 clocks of difference at once.
    const pipe_t behind = make_tempo_delay_pipe(2), ahead = make_tempo_delay_pipe(-3),
                 onTime = make_tempo_delay_pipe(0);
    // Each held message keeps its own time: with a delay of 5, a start leaves at 5, and a clock
    // that came at 2 leaves at 7. Notes are not held and overtake both.
    const pipe_t shift = make_sync_shift_pipe();
    // 120 beats are 2880 clocks a minute: one each 65.1 steps of time.
    const pipe_t clock = make_bpm_pipe(false), clockInChain = make_bpm_pipe(true);
    // Parameter 2 tells whether the clock runs. Rows about starting and tapping need it off, or
    // its clocks would mix with what they look for.
    pipe_t stopped = clock;
    pipe_set_param(stopped, 2, false);
    // Begins stopped, so that only a start from the followed port can make it run: the row expects
    // "2=0" after the start from port1.
    pipe_t following = stopped;
    following[6] = 1; // port 0
    // clang-format off
    addPlayedRows({
        {"divider: each third clock after a start", divider,
         "clock*4, on 60, start, clock*2, continue, clock*4", "clock, on 60, start, continue, clock*2"},
        {"divider: fewer than have passed", divider, "clock*2, set 1 2, clock*3", "clock*2"},
        {"divider: by the highest number", make_tempo_divider_pipe(65535), "clock*65534, stop, clock*2", "stop, clock"},
        {"divider: bypassed", divider, "set 0 1, clock*2", "clock*2"},
        {"divider: mapped", divider, "turn 1 127, get 1, turn 1 1, get 1", "1=63, 1=1"},

        {"sync delay: behind from a start on", behind, "clock*3, start, clock*2, on 60, stop, clock*2",
         "clock, start, on 60, stop, clock*2"},
        {"sync delay: changed while it drops clocks", behind, "start, set 1 4, clock, set 1 1, stop, set 1 -2, clock",
         "start, stop, clock*4"},
        {"sync delay: ahead", ahead, "start, clock, set 1 -5, on 60, set 1 0, clock*6", "start, clock*4, on 60, clock*6"},
        {"sync delay: ahead without a start", ahead, "clock*2", "clock*5"},
        {"sync delay: not ahead when something else comes first", ahead, "sensing, clock*2", "sensing, clock*2"},
        {"sync delay: set before the first clock, it counts twice", onTime, "set 1 3, clock*7", "clock"},
        {"sync delay: mapped", behind, "turn 1 0, get 1, turn 1 127, get 1", "clock*26, 1=-24, 1=103"},

        {"sync delay ms: all but notes", shift, "set 1 5, start, on 60, wait 2, clock, 0ff90000, wait 9",
         "on 60, wait 5, start, wait 2, clock"},
        {"sync delay ms: shorter", shift, "set 1 9, start, wait 4, clock, set 1 3, wait 9", "wait 4, start, wait 3, clock"},
        {"sync delay ms: longer", shift, "set 1 3, clock, wait 2, set 1 6, wait 9", "wait 6, clock"},
        {"sync delay ms: none any more", shift, "set 1 9, start, clock, set 1 0, stop", "start, clock, stop"},
        {"sync delay ms: while the time wraps around", shift, "wait 8190, set 1 4, clock, wait 9", "wait 8194, clock"},
        {"sync delay ms: bypass saves starts and stops", shift, "set 1 9, clock, start, clock, stop, set 0 1, clock, wait 9",
         "start, stop, clock"},
        {"sync delay ms: mapped", shift, "turn 1 127, get 1, turn 1 1, get 1", "1=3125, 1=25"},

        {"clock: keeps its tempo", clock, "wait 200", "wait 1, clock, wait 66, clock, wait 65, clock, wait 65, clock"},
        {"clock: beats of other lengths", clock, "set 23 4, wait 522", "wait 261, clock, wait 260, clock"},
        {"clock: gets much faster", clock, "wait 60, set 1 9600, wait 27", "wait 1, clock, wait 60, clock, wait 26, clock"},
        {"clock: nudged up", clock, "turn 25 64, wait 60, turn 25 63, wait 66", "wait 1, clock, wait 59, clock, wait 65, clock"},
        {"clock: nudged down", clock, "set 26 1, wait 73", "wait 1, clock, wait 72, clock"},
        {"clock: started and stopped by hand", stopped,
         "wait 9, set 19 1, wait 1, set 21 1, wait 99, get 2, set 20 1, get 2", "wait 9, start, wait 1, clock, stop, 2=0, wait 99, continue, 2=1"},
        {"clock: by controllers", stopped, "turn 19 126, turn 19 127, turn 21 127, get 2", "start, stop, 2=0"},
        {"clock: follows a port", following, "start port1, wait 9, get 2, start, wait 67, stop, wait 99, continue, wait 1, get 2",
         "2=0, wait 10, clock, wait 66, clock, wait 100, clock, 2=1"},
        {"clock: follows jumps in the song", following, "start, wait 31, position 5, wait 1", "wait 1, clock, wait 31, clock"},
        {"clock: in a chain it follows that", clockInChain, "stop, wait 99, start, wait 1, on 60, stop, wait 99",
         "stop, wait 99, start, wait 1, clock, on 60, stop"},
        {"clock: tapping starts it", stopped, "set 22 2, set 24 1, wait 1563, set 24 1, get 1, wait 1562, get 2, wait 67",
         "1=3838, 2=0, wait 3126, start, wait 65, clock"},
        {"clock: after a measure of taps", stopped,
         "set 24 1, wait 1000, set 24 1, wait 1000, set 24 1, get 1, wait 1000, set 24 1, get 1", "1=3840, 1=6000"},
        {"clock: old taps don't count", stopped, "set 22 2, set 24 1, wait 9375, set 24 1, get 1", "1=3840"},
        {"clock: taps at once", stopped, "set 22 2, set 24 1, set 24 1, get 1", "1=9600"},
        {"clock: mapped", stopped, "turn 1 0, get 1, turn 1 127, get 1, turn 22 127, get 22, turn 23 127, get 23, turn 2 64, get 2",
         "1=960, 1=9088, 22=31, 23=4, 2=1"},
    });
    // clang-format on
}

// Parameter 22 is how many taps are needed. 31 repeats and the last tap make 32, with 31 gaps of
// 3125 steps, or one second: 60 beats, which is 60 * 32 = 1920. The whole run takes 96875 steps,
// more than 16 bits can count.
void TempoEventsTest::takesTheTempoOfManyTaps()
{
    pipe_t clock = make_bpm_pipe(false);
    pipe_set_param(clock, 2, false);
    PipePlayer player({
        {clock, make_output_pipe(0)}
    });
    const QString taps = QString("set 24 1, wait 3125, ").repeated(31);
    QCOMPARE(player.play("set 22 32, " + taps + "set 24 1, get 1"), QString("1=1920"));
}

// A tempo may also change by a pipe written straight into the preset, without the "set" of a
// script. The clock has to notice it and count the new length from the last clock that it sent.
void TempoEventsTest::keepsToAWrittenRecord()
{
    PipePlayer player({
        {make_bpm_pipe(false), make_output_pipe(0)}
    });
    // Sends the first clock, which sets the next one for 66.1. The player keeps its state for the
    // next call, and this output is not compared.
    player.play("wait 1");
    pipe_t faster = player.preset.pipe(1);
    // 9600 is 2.5 times as fast as 3840, so clocks are 26.04 steps apart: the next is due at 27.04
    // and leaves at 28, 27 steps after the first.
    pipe_set_param(faster, 1, 9600);
    player.preset.setPipe(1, faster);
    QCOMPARE(player.play("wait 27"), QString("wait 27, clock"));
}

QTEST_GUILESS_MAIN(TempoEventsTest)
#include "tempo_events_test.moc"
