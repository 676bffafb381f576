/*
 * Checks the pipe that makes one event out of another, or drops it. Each row starts from a pipe
 * with a few parameters changed, plays a line of events through it and compares what comes out;
 * playRow does this for plays. The enums in plays_data give names to the numbers of parameters and
 * their values, but the scripts use the bare numbers.
 */
#include "engine/kinds/transform_pipe.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

class TransformEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
};

void TransformEventsTest::plays_data()
{
    // clang-format off
    enum Param : ParamIndex { Mode = 1, Input, Output, Data1, Data2, Arg1, Arg2, Priority, Channel, AnyChannel,
                              // Counting goes on from Mode = 1, so in the scripts "set 8" is
                              // Priority, 15 and 16 are Low2 and High2, and 17 and 18 are Outside1
                              // and Outside2.
                              ChannelArg, ChannelSource, Low1, High1, Low2, High2, Outside1, Outside2 };
    enum { Replace, Before, After, Drop };
    // As input, Off also matches a Note On with velocity 0. As output, OnAndOff leaves a note on
    // or off as it came.
    enum { On, Off, OnAndOff, Control, Program, Bend = 7, Start, Position = 11, Clock = 14, Sense };
    // Data that the event doesn't have is replaced by the argument: a program change has no second
    // byte, so the controller gets Arg2. An argument used as the channel is scaled down from 128
    // values to 16: 100 / 8 is 12, which is channel 13.
    enum { FromArg1, FromArg2, FromChannelArg, FromData1, FromData2 };
    // clang-format on
    const auto with = [](std::initializer_list<std::pair<ParamIndex, std::uint32_t>> params) {
        pipe_t pipe = make_transform_pipe();
        // The factory's pipe sends its controller after the note, which stays. Replacing is set
        // before the loop, so that a row can still choose another mode.
        pipe_set_param(pipe, Mode, Replace);
        for (const auto &[param, value] : params)
            pipe_set_param(pipe, param, value);
        return pipe;
    };
    // Low1 above High1 is still the range from 20 to 100, both included: 19 and 101 pass. With
    // Outside1 set it is the other way round, and 20 and 100 pass.
    const pipe_t dropped = with({
        {Mode,  Drop   },
        {Input, Control},
        {Low1,  100    },
        {High1, 20     }
    });
    // clang-format off
    addPlayedRows({
        {"velocity as a controller", make_transform_pipe(), "on 60 ch5, on 61 0, off 60 ch5",
         "on 60 ch5, cc 3 100 ch5, on 61 0, cc 3 0, off 60 ch5"},
        {"before the event", with({{Mode, Before}, {Output, Program}, {Data1, FromData1}, {Data2, FromArg2}}), "on 60",
         "program 60, on 60"},
        {"notes that end, in either way", with({{Input, Off}, {Data2, FromData1}}), "on 60, on 60 0, off 61", "on 60, cc 3 60, cc 3 61"},
        {"notes stay on or off", with({{Input, OnAndOff}, {Output, OnAndOff}, {Data1, FromData1}, {ChannelArg, 9}, {ChannelSource, FromChannelArg}}),
         "on 60, on 61 0, off 60 5", "on 60 ch10, on 61 0 ch10, off 60 5 ch10"},
        {"data that the event does not have", with({{Input, Program}, {Arg2, 7}}), "program 9 ch3", "cc 3 7 ch3"},
        {"a system message has neither data nor channel",
         with({{Input, Clock}, {Output, On}, {Data1, FromData1}, {Arg1, 64}, {Arg2, 100}}), "clock", "on 64"},
        {"an argument as the channel", with({{Arg1, 100}, {ChannelSource, FromArg1}}), "on 60", "cc 100 100 ch13"},
        {"a bend as a position", with({{Input, Bend}, {Output, Position}, {Data1, FromData1}}), "bend 300 ch2", "position 300"},
        {"start ahead of others, or in its turn", with({{Input, Clock}, {Output, Start}}), "clock, set 8 0, clock", "start, 0ffa8000"},
        {"one channel", with({{Mode, Drop}, {AnyChannel, false}, {Channel, 2}}), "on 60 ch2, on 60 ch3", "on 60 ch2"},
        {"range of controllers, reversed", dropped, "cc 19 0, cc 20 0, cc 100 0, cc 101 0", "cc 19 0, cc 101 0"},
        {"outside of it", dropped, "set 17 1, cc 19 0, cc 20 0, cc 100 0, cc 101 0", "cc 20 0, cc 100 0"},
        {"range of values", dropped, "set 15 5, set 16 5, cc 50 5, cc 50 6, set 18 1, cc 50 5, cc 50 6", "cc 50 6, cc 50 5"},
        {"no system messages of one kind", with({{Mode, Drop}, {Input, Sense}}), "sensing, clock, set 0 1, sensing", "clock, sensing"},
        {"mapped", dropped, "turn 3 7, get 3, turn 3 8, get 3, turn 3 127, get 3, turn 4 127, get 4, turn 12 0, get 12, turn 9 127, get 9",
         "3=0, 3=1, 3=16, 4=5, 12=0, 9=15"},
    });
    // clang-format on
}

// The class with Q_OBJECT is in a source file, so the output of moc is included below it;
// otherwise the linker would not find its meta-object.
QTEST_GUILESS_MAIN(TransformEventsTest)
#include "transform_events_test.moc"
