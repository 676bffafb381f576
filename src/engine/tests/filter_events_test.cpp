/*
 * Checks the pipes that drop events by type, by channel or by lists of notes and controllers. The
 * scripts go beyond single events: a SysEx message shares the fate of its first part, and a note
 * that sounds when a filter starts to block it still needs its end. Rows therefore change settings
 * and bypass in the middle of messages and held notes.
 */
#include "engine/kinds/filter_pipes.h"
#include "testing/pipe_player.h"

class FilterEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
};

// Notes get their end in two ways. The single-channel filter lets the late off 60 ch3 through
// although channel 3 is blocked by then. The note list sends the Note Offs itself once it covers a
// sounding note, and then swallows the one from the key.
void FilterEventsTest::plays_data()
{
    // One bit for each type, and parameter n switches bit n - 1, so parameter 4 is bit 3, the
    // controllers. A mapped control switches in the middle, as upperHalf does: (64 * 2 + 1) >> 7
    // is 1, (63 * 2 + 1) >> 7 is 0.
    const pipe_t filter = make_filter_type_pipe(0), everything = make_filter_type_pipe(0x3FFFF);
    // Bit 1 drops Note Offs, and a Note On with velocity 0 counts as one; velocity 1 passes.
    const pipe_t noteOffs = make_filter_type_pipe(1 << 1), sysEx = make_filter_type_pipe(1 << 7);
    const pipe_t channels = make_filter_channel_pipe(0), channel1 = make_filter_channel_pipe(1);
    // Parameter 2 says how many numbers count, and they start at parameter 3. Adding 128 marks the
    // start of a range: 138 and 20 cover 10 to 20, while 64 stands for itself.
    const pipe_t notes = make_filter_range_notes_pipe(), controllers = make_filter_range_cc_pipe();
    // The bits are channels 1 and 2. Setting parameter 1 to 0 turns the choice round, which ends
    // the note held on channel 3.
    const pipe_t twoChannels = make_filter_range_channels_pipe(0b11);
    pipe_t endsInRange = controllers; // 5 in the last byte, marked as the start of a range
    // As a parameter this would be 133. With no number after it there is no range, so 5 alone is
    // dropped and 6 passes, just as in the row that sets parameter 11.
    endsInRange[8] = 0x85;
    endsInRange[9] = 0x89;
    // clang-format off
    addPlayedRows({
        {"filter: silent notes are Note Offs", noteOffs, "on 60 0, on 60 1, off 60", "on 60 1"},
        {"filter: what has no type passes", everything,
         "on 60, cc 1 5, position 5, clock, 04f07e00, 05f70000, 0ff40000", "0ff40000"},
        {"filter: a SysEx message goes as a whole", sysEx,
         "04f07e00, set 8 0, 04010203, clock, 07040506, set 0 1, set 0 0, 07f001f7, 04f07e00, set 8 1, 07010203, 07f002f7",
         "clock, 07f001f7, 04f07e00, 07010203"},
        {"filter: bypass comes between messages", sysEx,
         "04f07e00, set 0 1, 07010203, 04f07e00, set 0 0, 07040506, 07f001f7", "04f07e00, 07040506"},
        {"filter: mapped", filter, "turn 4 64, get 4, cc 1 5, turn 4 63, get 4, cc 1 5", "4=1, 4=0, cc 1 5"},

        {"channels: all that has a channel", channel1, "on 60, cc 1 5, program 3 ch2, bend 0, clock, 04f07e00",
         "program 3 ch2, clock, 04f07e00"},
        {"channels: notes end where none may pass", channels,
         "on 60 ch3, on 60 ch2, set 3 1, set 3 1, off 60 ch3, off 60 ch2, set 3 0, on 61 ch3",
         "on 60 ch3, on 60 ch2, off 60 ch3, off 60 ch2, on 61 ch3"},
        {"channels: those begun in bypass, too", channel1,
         "set 0 1, on 60, on 60 ch2, set 0 0, off 60", "on 60, on 60 ch2, off 60"},
        {"channels: mapped", channels, "turn 16 64, get 16, turn 16 0, get 16", "16=1, 16=0"},

        {"channel set: dropped", twoChannels, "on 60, on 60 ch2, on 60 ch3, clock", "on 60 ch3, clock"},
        {"channel set: only it passes", twoChannels,
         "on 60 ch3, set 1 0, on 60, on 60 ch2, set 2 7, set 2 5, off 60 ch2, off 60",
         "on 60 ch3, off 60 ch3, on 60, on 60 ch2, off 60 ch2, off 60"},
        {"channel set: bypassed", twoChannels, "set 0 1, on 60 ch2, on 60 ch3, set 0 0, off 60 ch2, off 60 ch3",
         "on 60 ch2, on 60 ch3, off 60 ch2, off 60 ch3"},

        {"controllers: a range and a single one", controllers,
         "set 3 138, set 4 20, set 5 64, set 2 3, cc 9 0, cc 10 0, cc 20 0, cc 21 0, cc 64 0, on 15, "
         "turn 1 0, cc 9 0, cc 10 0, cc 64 0",
         "cc 9 0, cc 21 0, on 15, cc 10 0, cc 64 0"},
        {"controllers: a range from high to low is empty", controllers, "set 3 133, set 4 3, set 2 2, cc 3 0, cc 4 0, cc 5 0",
         "cc 3 0, cc 4 0, cc 5 0"},
        {"controllers: nine numbers, the last starts no range", controllers, "set 11 133, set 2 12, get 2, cc 5 0, cc 6 0", "2=9, cc 6 0"},
        {"controllers: not even in a damaged record", endsInRange, "cc 5 0, cc 6 0", "cc 6 0"},

        {"notes: those that sound end when a list with them is complete", notes,
         "on 60, on 60 ch3, on 61, set 2 0, set 3 60, aftertouch 60 5, set 2 1, off 60, aftertouch 60 9, off 61",
         "on 60, on 60 ch3, on 61, aftertouch 60 5, off 60, off 60 ch3, aftertouch 60 9, off 61"},
        {"notes: or when a number in it changes", notes, "set 3 60, set 2 1, on 61, set 3 61, set 3 60, set 3 61, off 61", "on 61, off 61"},
        {"notes: so do those begun in bypass", notes,
         "set 3 60, set 2 1, set 0 1, on 60, on 61, set 0 0, off 60, set 1 0, on 62, on 60",
         "on 60, on 61, off 60, off 61, on 60"},
    });
    // clang-format on
}

QTEST_GUILESS_MAIN(FilterEventsTest)
#include "filter_events_test.moc"
