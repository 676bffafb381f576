/*
 * Checks the pipes that move notes, channels and controllers from one range to another. Qt Test
 * calls plays_data to fill a table and then plays once for each row, where playRow does the work.
 * A row holds its name, the pipe, the events that go in and the events expected to come out. These
 * texts count channels from 1 and leave out the first, while the factories count them from 0.
 */
#include "engine/kinds/remap_pipes.h"
#include "testing/pipe_player.h"

class RemapEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
};

void RemapEventsTest::plays_data()
{
    // Both map each value to itself, so bypass has nothing to change: the rows expect a held note
    // to sound on through "set 0 1", without a Note Off.
    const pipe_t sameNotes = make_note_remap_pipe(0, 127, 0, 127),
                 sameChannels = make_channel_remap_pipe(0, 15, 0, 15);
    // The first two arguments are the range that goes in, the last two the range it lands on, and
    // either may run downwards: note 0 becomes 127, 64 becomes 63, and channel 2 becomes 15. They
    // are also parameters 1 to 4, so "set 3 127" repeats what is there and ends nothing, while
    // "set 3 100" ends the sounding 127.
    const pipe_t backwards = make_note_remap_pipe(0, 127, 127, 0),
                 swapped = make_channel_remap_pipe(15, 0, 0, 15);
    // Three notes go onto two: 1 lands on 0.5 and is rounded up to 1, 2 lands on 1 as well, and 3
    // is outside the range and dropped.
    const pipe_t halves = make_note_remap_pipe(0, 2, 0, 1);
    // clang-format off
    addPlayedRows({
        {"notes: backwards, with their pressure", backwards, "on 0, on 64, aftertouch 127 9, off 0, cc 1 5",
         "on 127, on 63, aftertouch 0 9, off 127, cc 1 5"},
        {"notes: halves are rounded up, others dropped", halves, "on 1, on 2, on 3, off 1", "on 1*2, off 1"},
        {"notes: a single one", make_note_remap_pipe(60, 60, 72, 90), "on 59, on 60, aftertouch 61 9, off 60", "on 72, off 72"},
        {"notes: a change ends what sounds", backwards, "on 0 ch2, set 3 127, clock, set 3 100, off 0 ch2",
         "on 127 ch2, clock, off 127 ch2, off 100 ch2"},
        {"notes: those left as they are go on through a bypass, others end with it", make_note_remap_pipe(60, 72, 60, 72),
         "on 49, on 60, set 0 1, on 50, clock, set 0 0, clock, off 50, off 60", "on 60, on 50, clock, off 50, clock, off 60"},
        {"notes: all as they are, bypass changes nothing", sameNotes, "on 60, set 0 1, clock, off 60", "on 60, clock, off 60"},
        {"notes: mapped", sameNotes, "turn 2 100, get 2", "2=100"},

        {"channels: all that has one", swapped, "on 60, on 61 ch2, bend 5 ch16, clock, 04f07e00, release",
         "on 60 ch16, on 61 ch15, bend 5, clock, 04f07e00, off 60 ch16"},
        {"channels: outside the range", make_channel_remap_pipe(0, 7, 8, 15), "on 60 ch8, on 60 ch9, cc 1 5 ch9", "on 60 ch16"},
        {"channels: a change ends notes where they sound", swapped, "on 60, set 4 14, off 60", "on 60 ch16, off 60 ch16, off 60 ch15"},
        {"channels: so do bypass and its end", swapped, "on 60, set 0 1, clock, on 61 ch2, set 0 0, clock",
         "on 60 ch16, off 60 ch16, clock, on 61 ch2, off 61 ch2, clock"},
        {"channels: those left as they are go on through a bypass, others end with it", make_channel_remap_pipe(0, 7, 0, 7),
         "on 60, set 0 1, on 60 ch9, clock, set 0 0, clock, off 60 ch9, off 60", "on 60, on 60 ch9, clock, off 60 ch9, clock, off 60"},
        {"channels: all as they are, bypass changes nothing", sameChannels, "on 60, set 0 1, clock, off 60", "on 60, clock, off 60"},
        {"channels: mapped", sameChannels, "turn 3 100, get 3", "3=12"},

        {"controllers", make_cc_remap_pipe(0, 63, 64, 127), "cc 63 5, cc 64 5, on 63, set 0 1, cc 64 5", "cc 127 5, on 63, cc 64 5"},
    });
    // clang-format on
}

QTEST_GUILESS_MAIN(RemapEventsTest)
#include "remap_events_test.moc"
