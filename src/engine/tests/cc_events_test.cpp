/*
 * Plays scripts of MIDI events, parameter changes and turns of mapped controls through the pipes
 * that send controllers, and compares what comes out, written in the same short notation. Qt Test
 * runs plays once for each row of plays_data: a name, a pipe, a script and the expected text. The
 * other two tests build a PipePlayer of their own, since one needs mappings in a preset and the
 * other two pipes in one chain. Such a player keeps its state from one play to the next, so the
 * checks in these tests depend on their order.
 */
#include "engine/kinds/cc_bank_pipe.h"
#include "engine/kinds/cc_pipes.h"
#include "testing/pipe_player.h"

// CC Table, CC, CC RPN and CC NRPN.
class CCEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void handsSlotsOver();
    void tellsNRPNsApart();
};

// Channels are stored from 0 and written from 1, so set 17 2 makes the table send on ch3. A value
// of 14 bits leaves as two halves: 300 is 2 * 128 + 44, hence cc 6 2 and cc 38 44 in the rpn rows.
// Parameters 17 to 19 are the upper half, the lower half and the whole for the pipe's own channel;
// each further three belong to channels 1 to 16, so 65 is 17 + 3 * 16.
void CCEventsTest::plays_data()
{
    // Max counts in 14 bits even when one controller is sent: 6400 is 50 * 128, so a control stops
    // at 50. 16383 is 127 * 128 + 127, the most that two halves hold.
    enum Param : ParamIndex { Max = 7, Resolution = 16 };
    const pipe_t bank = make_cc_bank_pipe(false);
    const pipe_t cc = make_cc_pipe(false), rpn = make_cc_nrpn_pipe(false, false);
    // Listens to controllers 3 and 35. With Max at 1000, a passing cc 6 100 asks for 12800 and is
    // cut to 1000, whose upper half is 7. Then cc 38 0 leaves 7 * 128 = 896, cc 96 makes it 897
    // and two cc 97 make it 895.
    const pipe_t nrpn = make_cc_nrpn_pipe(true, true);
    // clang-format off
    const pipe_t wide = with(cc, {{Resolution, 2}, {Max, 16383}});
    const pipe_t wideModifier = with(make_cc_pipe(true), {{Resolution, 2}, {Max, 16383}});
    addPlayedRows({
        {"table: values of its slots", bank, "set 17 2, set 9 40, set 9 40, set 16 200, get 9, get 16, set 8 90, set 16 5",
         "cc 0 40 ch3, cc 7 72 ch3, 9=40, 16=72, cc 90 5 ch3"},
        {"table: bypassed", bank, "set 9 40, set 0 1, set 9 50, turn 9 60, get 9, set 0 0, get 9", "cc 0 40, 9=40*2"},
        {"table: among other pipes", make_cc_bank_pipe(true), "on 60, cc 0 9, set 9 40, clock", "on 60, cc 0 9, cc 0 40, clock"},
        {"table: mapped", bank, "turn 4 99, get 4, turn 17 127, get 17, turn 18 64, get 18", "4=99, 17=15, 18=1"},

        {"cc: one controller", cc, "set 17 100, set 18 5, set 19 5, set 17 100, get 17", "cc 1 100*2, 17=100"},
        {"cc: two controllers", wide, "set 19 8192, set 19 8192, set 17 65, set 18 3, set 19 16383, get 17, get 18, get 19",
         "cc 1 64, cc 33 0*2, cc 1 65, cc 33 3, cc 1 127, cc 33 127, 17=127, 18=127, 19=16383"},
        {"cc: each channel has its value", cc, "set 5 1, set 17 9, set 65 8, get 17, get 23, get 65", "cc 1 9 ch2, cc 1 8 ch16, 17=9, 23=9, 65=8"},
        {"cc: within other limits", cc, "set 17 100, set 65 3, set 7 6400, set 6 12800, set 7 0, get 17",
         "cc 1 100, cc 1 3 ch16, cc 1 50, cc 1 3 ch16, cc 1 100, cc 1 50 ch16, cc 1 100, cc 1 3 ch16, 17=100"},
        {"cc: bypassed", cc, "set 17 5, set 0 1, set 17 6, set 0 0", "cc 1 5, cc 1 6"},
        {"cc: mapped", cc, "turn 17 64, turn 17 64, turn 18 9, turn 19 9, turn 12 127, get 12, turn 5 127, get 5", "cc 1 64, 12=0, 5=15"},
        {"cc: limits what comes in", with(make_cc_pipe(true), {{Max, 6400}}),
         "cc 1 99, cc 1 99 ch2, cc 33 99, set 4 1, cc 1 99 ch2, get 17, set 0 1, cc 1 98",
         "cc 1 50, cc 1 99 ch2, cc 33 99, cc 1 50 ch2, 17=50, cc 1 98"},
        {"cc: both halves come in", wideModifier, "cc 1 64, cc 33 5, cc 33 5, cc 1 64, on 60", "cc 1 64, cc 33 0, cc 33 5*2, cc 1 64, on 60"},

        {"rpn: selected once", rpn, "set 3 300, set 19 300, set 19 301, set 1 3, set 19 302, set 22 302",
         "cc 101 2, cc 100 44, cc 6 2, cc 38 44, cc 38 45, cc 101 3, cc 38 46"},
        {"rpn: of the last channel", rpn, "set 67 300, get 67", "cc 101 0 ch16, cc 100 0 ch16, cc 6 2 ch16, cc 38 44 ch16, 67=300"},
        {"rpn: always all of it", rpn, "set 19 300, set 13 1, set 14 1, set 15 1, set 19 300, set 13 0, set 14 0, set 19 301", 
         "cc 101 0, cc 100 0, cc 6 2, cc 38 44, cc 101 0, cc 100 0, cc 6 2, cc 38 44, cc 101 127, cc 100 127, "
         "cc 101 0, cc 100 0, cc 38 45, cc 101 127, cc 100 127"},
        {"nrpn: from two controllers", nrpn, "cc 3 64, cc 35 5, cc 3 64 ch2, set 4 1, cc 3 64 ch2", 
         "cc 3 64, cc 99 0, cc 98 0, cc 6 64, cc 38 0, cc 35 5, cc 38 5, cc 3 64 ch2*2, cc 99 0 ch2, cc 98 0 ch2, cc 6 64 ch2, cc 38 0 ch2"},
        {"nrpn: when the upper half comes", nrpn, "set 12 1, cc 35 5, cc 3 64", 
         "cc 35 5, cc 3 64, cc 99 0, cc 98 0, cc 6 64, cc 38 5"},
        {"nrpn: when the lower half is mapped", nrpn, "set 12 2, turn 17 64, turn 18 5, set 17 65", 
         "cc 99 0, cc 98 0, cc 6 64, cc 38 5, cc 6 65"},
        {"nrpn: others send it", with(nrpn, {{Max, 1000}}),
         "cc 99 0, cc 98 0, cc 6 100, get 19, cc 38 0, cc 96 0, get 19, cc 97 0, cc 97 0, get 19, cc 6 100 ch2, cc 98 1, cc 6 100", 
         "cc 99 0, cc 98 0, cc 6 7, 19=1000, cc 38 0, cc 96 0, 19=897, cc 97 0*2, 19=895, cc 6 100 ch2, cc 98 1, cc 6 100"},
        {"nrpn: others send it through a bypass", with(nrpn, {{Max, 1000}}), "set 0 1, cc 99 0, cc 98 0, cc 6 100, get 19", 
         "cc 99 0, cc 98 0, cc 6 100, 19=1000"},
        {"nrpn: mapped", nrpn, "turn 12 86, get 12, turn 9 77, get 9, turn 3 127, get 3", "12=2, 9=77, 3=0"},
    });
    // clang-format on
}

// Two controllers share one value. The one that does not hold it must first move past the present
// value: after 40 from controller 20, controller 21 is ignored at 10 and 30 and takes over at 45.
void CCEventsTest::handsSlotsOver()
{
    enum { FirstValue = 9, Mode = 18 };
    PipePlayer player({
        {make_cc_bank_pipe(false), make_output_pipe(0)}
    });
    // The mappings differ in the controller only, so both contend for the same value of pipe 1.
    // The result identifies the mapping when it is removed.
    const auto map = [&](int controller) {
        return player.preset.addMapping(1, controller, 0, 0, FirstValue, ParamMapping::Scale,
                                        ParamMapping::ControlChange, false);
    };
    const std::uint16_t first = map(20);
    map(21);
    // clang-format off
    QCOMPARE(player.play("cc 20 40, cc 20 40, cc 21 10, cc 21 30, cc 21 45"), "cc 0 40*2, cc 0 45");
    // The value is 45, so 44 and 45 from controller 20 are not enough and 46 is. Controller 21
    // then has to exceed 46; once it has sent 50 it holds the value and may drop to 40 freely.
    QCOMPARE(player.play("cc 20 44, cc 20 45, cc 20 46, cc 21 45, cc 21 50, cc 21 40"), "cc 0 46, cc 0 50, cc 0 40");
    // From above it is the same: 40 only equals the value, 39 lies beyond it.
    QCOMPARE(player.play("cc 20 40, cc 20 39"), "cc 0 39");
    // Setting the value that is already there sends nothing, and the two turns to 100 make one
    // message.
    QCOMPARE(player.play("set 9 39, cc 20 100, cc 21 100"), "cc 0 100");
    // clang-format on
    player.preset.removeMapping(20, first);
    // With the rival mapping gone, 21 gets through at its first turn.
    QCOMPARE(player.play("cc 21 5"), "cc 0 5");
    map(20);
    QCOMPARE(player.play("cc 20 64, set 18 1, cc 20 64, cc 21 64"), "cc 0 64*2");
}

// Those that stand in one chain see what the others send.
void CCEventsTest::tellsNRPNsApart()
{
    enum { ParamLSB = 2, Max = 7, UpperCC = 9, LowerCC = 11 };
    const pipe_t nrpn = make_cc_nrpn_pipe(true, true);
    // Differs from the first in the lower half of its number only, 2 instead of 0. Max 127 keeps
    // the upper half of its value at 0.
    const pipe_t second = with(nrpn, {
                                         {ParamLSB, 2  },
                                         {Max,      127},
                                         {UpperCC,  4  },
                                         {LowerCC,  36 }
    });
    PipePlayer player({
        {make_input_pipe(0), nrpn, second, make_output_pipe(0)}
    });
    // No number has been selected yet, so both halves of it go out before the value.
    QCOMPARE(player.play("cc 36 1"), "cc 36 1, cc 99 0, cc 98 2, cc 6 0, cc 38 1");
    QCOMPARE(player.play("cc 3 64"), "cc 3 64, cc 99 0, cc 98 0, cc 6 64, cc 38 0");
    QCOMPARE(player.play("set 18 7"), "cc 38 7"); // no event passes that the second could answer
    // What the first pipe sent has passed through the second, which thus knows that its number is
    // no longer selected. The upper half, 0, still holds, so cc 98 is enough.
    QCOMPARE(player.play("cc 36 2"), "cc 36 2, cc 98 2, cc 38 2");
    // Number 2 is still selected, so the second pipe takes the 3 as its own value. The last 3 of
    // get picks the third pipe of the chain.
    QCOMPARE(player.play("cc 38 3, get 19 3"), "cc 38 3, 19=3");
    player.play("set 11 35 3, cc 35 1"); // both listen to one controller
    // The first pipe passes the event on before it sends its own messages, so the answer of the
    // second comes out first and the first then selects number 0 again.
    QCOMPARE(player.play("cc 35 2"), "cc 35 2, cc 98 2, cc 38 2, cc 99 0, cc 98 0, cc 38 2");
}

// The class has Q_OBJECT and stands in a source file, so what moc generates for it must be
// included after it.
QTEST_GUILESS_MAIN(CCEventsTest)
#include "cc_events_test.moc"
