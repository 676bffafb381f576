#include "engine/kinds/value_pipes.h"
#include "testing/pipe_player.h"

class ValueEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
};

void ValueEventsTest::plays_data()
{
    const pipe_t up = make_transpose_pipe(12), down = make_transpose_pipe(-5),
                 straight = make_transpose_pipe(0);
    const pipe_t louder = make_velocity_amp_pipe(384);
    const pipe_t rescale = make_rescale_pipe(), limiter = make_limiter_pipe();
    // clang-format off
    addPlayedRows({
        {"transpose: notes and their pressure", up,
         "on 100, aftertouch 100 9, off 100, cc 100 1", "on 112, aftertouch 112 9, off 112, cc 100 1"},
        {"transpose: beyond the keyboard", up, "on 115, on 116, aftertouch 116 9, off 116", "on 127"},
        {"transpose: below it", down, "on 5, on 4", "on 0"},
        {"transpose: a change ends what sounds", up,
         "on 60 ch3, set 1 12, set 1 7, off 60 ch3, on 60", "on 72 ch3, off 72 ch3, off 67 ch3, on 67"},
        {"transpose: so do bypass and its end", up,
         "on 60, set 0 1, off 60, on 62, set 0 1, set 0 0, on 62",
         "on 72, off 72, off 60, on 62, off 62, on 74"},
        {"transpose: by nothing, bypass changes nothing", straight, "on 60, set 0 1, off 60", "on 60, off 60"},
        {"transpose: mapped", straight, "turn 1 127, get 1, turn 1 0, get 1, turn 1 64, get 1", "1=63, 1=-64, 1=0"},
        {"transpose: mapped to a damaged controller", straight, "turn 0 200, get 0, turn 1 200, get 1", "0=0, 1=0"},
        {"transpose: mapped bypass", up, "turn 0 63, get 0, on 60, turn 0 64, get 0", "0=0, on 72, off 72, 0=1"},

        {"velocity: no louder than loud", louder, "on 60 100, on 60 80, off 60 80, cc 1 80",
         "on 60 127, on 60 120, off 60 120, cc 1 80"},
        {"velocity: down to nothing", make_velocity_amp_pipe(1), "on 60 100", "on 60 0"},
        {"velocity: bypassed", louder, "set 0 1, on 60 10", "on 60 10"},
        {"velocity: mapped", louder, "turn 1 127, get 1", "1=2032"},

        {"rescale: notes start, but don't end, louder", rescale, "set 4 64, on 60 1, on 60 127, on 60 0, off 60 5",
         "on 60 64, on 60 127, on 60 0, off 60 5"},
        {"rescale: beyond the input range", rescale, "set 2 20, set 3 100, set 4 10, set 5 50, on 60 5, on 60 60, on 60 120",
         "on 60 10, on 60 30, on 60 50"},
        {"rescale: backwards", rescale, "set 2 127, set 3 0, on 60 1, on 60 127", "on 60 126, on 60 0"},
        {"rescale: a single value", rescale, "set 2 9, set 3 9, set 4 5, on 60 1", "on 60 5"},
        {"rescale: one channel", rescale, "set 1 3, set 7 0, set 6 2, set 5 0, pressure 9, pressure 9 ch3",
         "pressure 9, pressure 0 ch3"},
        {"rescale: unknown source", rescale, "set 1 4, set 5 0, on 60, cc 1 5", "on 60, cc 1 5"},

        {"limiter: reversed", limiter, "set 1 1, set 2 100, set 3 20, cc 1 5, cc 1 50, cc 1 120, on 60 5",
         "cc 1 20, cc 1 50, cc 1 100, on 60 5"},
        {"limiter: one key", limiter, "set 1 2, set 5 0, set 4 60, set 3 9, aftertouch 60 50, aftertouch 61 50",
         "aftertouch 60 9, aftertouch 61 50"},
        {"limiter: mapped", limiter, "turn 4 100, get 4, turn 1 127, get 1, get 4, turn 4 127, get 4, turn 5 63, get 5",
         "4=100, 1=3, 4=4, 4=15, 5=0"},
    });
    // clang-format on
}

QTEST_GUILESS_MAIN(ValueEventsTest)
#include "value_events_test.moc"
