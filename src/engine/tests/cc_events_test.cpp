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
};

void CCEventsTest::plays_data()
{
    const pipe_t bank = make_cc_bank_pipe(false);
    // clang-format off
    addPlayedRows({
        {"table: values of its slots", bank, "set 17 2, set 9 40, set 9 40, set 16 200, get 9, get 16, set 8 90, set 16 5",
         "cc 0 40 ch3, cc 7 72 ch3, 9=40, 16=72, cc 90 5 ch3"},
        {"table: bypassed", bank, "set 9 40, set 0 1, set 9 50, turn 9 60, get 9, set 0 0, get 9", "cc 0 40, 9=40*2"},
        {"table: among other pipes", make_cc_bank_pipe(true), "on 60, cc 0 9, set 9 40, clock", "on 60, cc 0 9, cc 0 40, clock"},
        {"table: mapped", bank, "turn 4 99, get 4, turn 17 127, get 17, turn 18 64, get 18", "4=99, 17=15, 18=1"},
    });
    // clang-format on
}

void CCEventsTest::handsSlotsOver()
{
    enum { FirstValue = 9, Mode = 18 };
    PipePlayer player({
        {make_cc_bank_pipe(false), make_output_pipe(0)}
    });
    const auto map = [&](int controller) {
        return player.preset.addMapping(1, controller, 0, 0, FirstValue, ParamMapping::Scale,
                                        ParamMapping::ControlChange, false);
    };
    const std::uint16_t first = map(20);
    map(21);
    // clang-format off
    QCOMPARE(player.play("cc 20 40, cc 20 40, cc 21 10, cc 21 30, cc 21 45"), "cc 0 40*2, cc 0 45");
    QCOMPARE(player.play("cc 20 44, cc 20 45, cc 20 46, cc 21 45, cc 21 50, cc 21 40"), "cc 0 46, cc 0 50, cc 0 40");
    QCOMPARE(player.play("set 9 40, cc 20 100, cc 21 100"), "cc 0 100");
    // clang-format on
    player.preset.removeMapping(20, first);
    QCOMPARE(player.play("cc 21 5"), "cc 0 5");
    map(20);
    QCOMPARE(player.play("cc 20 64, set 18 1, cc 20 64, cc 21 64"), "cc 0 64*2");
}

QTEST_GUILESS_MAIN(CCEventsTest)
#include "cc_events_test.moc"
