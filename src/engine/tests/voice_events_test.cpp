#include "engine/kinds/dispatcher_pipe.h"
#include "engine/kinds/sustain_pipe.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

namespace {

// To the first channels.
pipe_t dispatcher(int channels, int algorithm, int surplusChannel = -1)
{
    pipe_t pipe = make_dispatcher_pipe();
    for (int channel = channels + 1; channel <= 16; ++channel)
        pipe_set_param(pipe, channel, false);
    pipe_set_param(pipe, 17, algorithm);
    pipe_set_param(pipe, 18, surplusChannel);
    return pipe;
}

pipe_t sustain(int mode)
{
    pipe_t pipe = make_sustain_pipe();
    pipe_set_param(pipe, 2, mode);
    return pipe;
}

} // namespace

class VoiceEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void sustainsWhatItCanRemember();
};

void VoiceEventsTest::plays_data()
{
    enum { RoundRobin, Random, PingPong, Chord, Ascending, Descending };
    enum { All, ChordByChord, SemiSostenuto, Sostenuto };
    const pipe_t inTurn = dispatcher(3, RoundRobin), inTurnOrCh6 = dispatcher(2, RoundRobin, 5);
    // clang-format off
    addPlayedRows({
        {"round robin: a free channel, or that of the oldest", inTurn,
         "on 60, on 62, on 64, off 60 5, on 65, on 67, off 65, on 69, on 70",
         "on 60, on 62 ch2, on 64 ch3, off 60 5, on 65, off 62 ch2, on 67 ch2, off 65, on 69, off 64 ch3, on 70 ch3"},
        {"round robin: start begins anew", inTurn, "on 60, off 60, on 62, off 62, start, on 64",
         "on 60, off 60, on 62 ch2, off 62 ch2, start, on 64"},
        {"round robin: a key that was pressed twice", inTurn,
         "on 60, on 62, on 60, aftertouch 60 9, aftertouch 61 9, off 60, on 60 0",
         "on 60, on 62 ch2, on 60 ch3, aftertouch 60 9, aftertouch 60 9 ch3, off 60, off 60 ch3, on 60 0"},
        {"round robin: all notes end together", inTurn,
         "on 60, on 62, cc 123 0 ch5, on 64, set 3 1, set 3 0, on 65",
         "on 60, on 62 ch2, off 60, off 62 ch2, cc 123 0 ch5, on 64, off 64, on 65"},
        {"surplus: ends where it began", inTurnOrCh6, "on 60, on 62, on 64, aftertouch 64 9, set 18 6, off 60, off 64, off 62",
         "on 60, on 62 ch2, on 64 ch6, aftertouch 64 9 ch6, off 60, off 64 ch6, off 62 ch2"},
        {"surplus: bypass in the middle of notes", inTurnOrCh6, "on 60, on 62, on 64, set 0 1, on 65, set 0 0, off 65, on 67",
         "on 60, on 62 ch2, on 64 ch6, off 60, off 62 ch2, off 64 ch6, on 65, off 65, on 67"},
        {"surplus: goes on when other channels are used", inTurnOrCh6, "on 60, on 62, on 64, set 3 1, clock, off 64",
         "on 60, on 62 ch2, on 64 ch6, off 60, off 62 ch2, clock, off 64 ch6"},
        {"surplus: forgets what others have ended on its own channel", inTurnOrCh6,
         "on 60 ch6, on 62 ch6, on 64 ch6, release ch6, on 64 ch6, aftertouch 64 9 ch6, off 64 ch6",
         "on 60, on 62 ch2, on 64 ch6, off 60, off 62 ch2, off 64 ch6, on 64, aftertouch 64 9, off 64"},
        {"notes that began in bypass end when others silence their channel", inTurnOrCh6, "set 0 1, on 60 ch3, set 0 0, cc 123 0 ch3",
         "on 60 ch3, off 60 ch3, cc 123 0 ch3"},
        {"notes that began in bypass go on there", inTurnOrCh6, "set 0 1, on 60, set 0 0, set 0 1, clock, off 60", "on 60, clock, off 60"},
        {"surplus: takes what has no voice", inTurnOrCh6, "aftertouch 64 9, off 64 5", "aftertouch 64 9 ch6, off 64 5 ch6"},
        {"surplus: any number of notes", inTurnOrCh6, "on 60, on 62, on 64*32, on 65, off 65", "on 60, on 62 ch2, on 64 ch6*32, on 65 ch6, off 65 ch6"},
        {"surplus: none when there are no others", dispatcher(0, RoundRobin, 5), "on 60, clock", "clock"},
        {"random", dispatcher(3, Random), "draw 5, draw 1, on 60, on 62, on 64", "on 60 ch3, on 62 ch2, on 64"},
        {"ping pong", dispatcher(3, PingPong),
         "on 1, off 1, on 2, off 2, on 3, off 3, on 4, off 4, on 5, off 5, on 6, off 6, on 7, on 8, on 9",
         "on 1, off 1, on 2 ch2, off 2 ch2, on 3 ch3, off 3 ch3, on 4 ch2, off 4 ch2, on 5, off 5, on 6 ch2, off 6 ch2, "
         "on 7 ch3, on 8 ch2, on 9"},
        {"chord: closed a while after its last note", dispatcher(4, Chord, 9),
         "on 60, wait 155, on 62, wait 155, on 64, wait 156, on 65, off 60, on 67, off 62, off 64, on 69",
         "on 60, wait 155, on 62 ch2, wait 155, on 64 ch3, wait 156, on 65 ch10, off 60, on 67 ch10, off 62 ch2, off 64 ch3, on 69"},
        {"ascending chord: complete", dispatcher(3, Ascending), "on 64 80, on 60, clock, on 67, off 64, on 65",
         "clock, on 60, on 64 80 ch2, on 67 ch3, off 64 ch2, off 60, on 65"},
        {"ascending chord: no more notes come", dispatcher(3, Ascending), "on 64, wait 100, on 60, wait 155, clock, wait 1",
         "wait 255, clock, wait 1, on 60, on 64 ch2"},
        {"descending chord: of like notes the latest", dispatcher(3, Descending), "on 60 10 ch5, on 60 20 ch6, on 72",
         "on 72, on 60 20 ch2, on 60 10 ch3"},
        {"a chord turned around while it waits", dispatcher(3, Ascending), "on 60, on 64, set 17 5, wait 156", "wait 156, on 64, on 60 ch2"},
        {"a chord that sounds is not played again", dispatcher(3, Chord), "on 64, on 60, set 17 4, wait 200, off 64, off 60",
         "on 64, on 60 ch2, wait 200, off 64, off 60 ch2"},
        {"dispatcher: mapped", inTurn,
         "turn 3 63, get 3, turn 17 109, get 17, turn 18 8, get 18, turn 18 7, get 18, turn 19 127, get 19, turn 19 0, get 19",
         "3=0, 17=4, 18=0, 18=-1, 19=3125, 19=4"},

        {"sustain: until the pedal comes up", sustain(All), "set 1 1, on 60, off 60, on 62, set 1 0, clock, off 62",
         "on 60, on 62, off 60, clock, off 62"},
        {"sustain: a note that sounds is begun anew", sustain(All), "set 1 1, on 60, off 60, on 60, off 60, clock, set 1 0",
         "on 60, off 60, on 60, clock, off 60"},
        {"sustain: until the next chord", sustain(ChordByChord),
         "set 1 1, on 60, on 64, off 60, on 67, off 64, off 67, clock, on 62", "on 60, on 64, on 67, clock, off 60, off 64, off 67, on 62"},
        {"sostenuto: what sounds when the pedal goes down", sustain(Sostenuto),
         "on 60, set 1 1, on 64, off 64, off 60, on 60, off 60, clock, set 1 0", "on 60, on 64, off 64, off 60, on 60, clock, off 60"},
        {"sostenuto: the pedal forgets", sustain(Sostenuto),
         "on 60, set 1 1, set 1 0, off 60, set 1 1, on 60, off 60, clock, set 1 0", "on 60, off 60, on 60, off 60, clock"},
        {"sostenuto: chosen while the pedal is down", sustain(All), "set 1 1, on 60, off 60, set 2 3, on 62, off 62, clock, set 1 0",
         "on 60, on 62, off 62, clock, off 60"},
        {"semi sostenuto: until the key is pressed again", sustain(SemiSostenuto),
         "on 60, on 62, set 1 1, off 60, off 62, on 60, off 60, clock, set 1 0", "on 60, on 62, off 60, on 60, off 60, clock, off 62"},
        {"sustain: bypass in the middle of notes", sustain(All),
         "set 1 1, on 60, off 60, on 62, clock, set 0 1, off 62, on 64, set 0 0, off 64, clock, set 1 0",
         "on 60, on 62, clock, off 60, off 62, on 64, clock, off 64"},
        {"sustain: all notes off", sustain(All), "set 1 1, on 60, off 60, cc 123 0, set 1 0", "on 60, cc 123 0, off 60"},
        {"sustain: notes that others ended", sustain(All), "on 60, release, set 1 1, on 60, off 60, clock, set 1 0",
         "on 60, off 60, on 60, clock, off 60"},
        {"sustain: mapped", sustain(All), "turn 2 95, get 2, turn 2 96, get 2, turn 1 64, get 1, turn 1 63, get 1", "2=2, 2=3, 1=1, 1=0"},
    });
    // clang-format on
}

void VoiceEventsTest::sustainsWhatItCanRemember()
{
    PipePlayer player({
        {make_input_pipe(0), make_sustain_pipe(), make_output_pipe(0)}
    });
    player.play("set 1 1");
    for (int i = 0; i < 137; ++i)
        player.play(QString("on %1 ch%2, off %1 ch%2").arg(i % 100).arg(1 + i / 100));
    QCOMPARE(player.play("on 100, off 100, on 99"), QString("off 100, off 99, on 99"));
    QCOMPARE(player.play("set 1 0").count("off"), 136);
}

QTEST_GUILESS_MAIN(VoiceEventsTest)
#include "voice_events_test.moc"
