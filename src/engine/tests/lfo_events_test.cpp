/*
 * Plays scripts of waits, MIDI events and parameter changes through chains that hold an LFO pipe,
 * and compares what comes out, timing included, as text. In modifier form the LFO stands behind an
 * input and can take in the controller it drives; otherwise it makes events by itself. The table
 * covers wave shapes, resolution, restarts and mapped parameters. The two tests after it drive the
 * LFO by clock messages, one against a fixed pattern and one against its own first run.
 */
#include "engine/kind_params.h"
#include "engine/kinds/lfo_pipes.h"
#include "testing/pipe_player.h"

namespace {

// Starts from the default LFO, overrides the given parameters and then marks the pipe as one that
// works between an input and an output.
pipe_t modifier(std::initializer_list<std::pair<ParamIndex, std::uint32_t>> params)
{
    pipe_t pipe = with(make_lfo_pipe(), params);
    pipe_set_modifier_form(pipe, true);
    return pipe;
}

} // namespace

// CC LFO, at the start of a chain and inside one. A step takes 195 or 196 ticks, a cycle 16 steps.
class LfoEventsTest : public QObject
{
    Q_OBJECT

private slots:
    void plays_data();
    void plays() { playRow(); }
    void followsTheClock();
    void playsEachShotAlike();
};

void LfoEventsTest::plays_data()
{
    using namespace lfo;
    using namespace lfo_param;
    // Values of the retrigger parameter, so OnChord is 2. playsEachShotAlike passes true, which is
    // 1 and thus the same as OnNote.
    enum { OnNote = 1, OnChord };
    const pipe_t sineWave = make_lfo_pipe();
    // clang-format off
    const pipe_t squareWave = with(sineWave, {{waveform, square}});
    const pipe_t random = with(sineWave, {{waveform, sampleAndHold}, {dutyCycle, 128}});
    // At depth 1 the 14-bit value moves by 32 in a step, as the pairs 64/32 and 64/64 after the
    // second and third step show. Its upper half reaches 65 only at the fifth, hence the 977 ticks
    // in the 7-bit row. The lower half goes to controller 3 + 32 = 35; controller 100 has no such
    // partner, as 132 is above 127.
    const pipe_t fine = with(sineWave, {{waveform, triangle}, {depth, 1}, {fourteenBit, true}});
    const pipe_t squareWaveModifier = modifier({{waveform, square}});
    const pipe_t listener = modifier({{waveform, square}, {depth, 8}});
    const pipe_t sampler = modifier({{waveform, sampleAndHold}, {dutyCycle, 128}});
    // A wait in the expected text counts from the previous event, and one with no event after it
    // is left out. In "output off and on" the cycle runs on while nothing is sent: 127 comes at
    // 1172, the sixth step, and 0 at 1172 + 586 = 1758, where the plain square wave falls too. In
    // "begun by each note" the note at 1900 restarts the wave, so 127 comes at 2096, and the
    // release at 2100 restarts nothing.
    addPlayedRows({
        {"sine", sineWave, "wait 600", "wait 391, cc 3 88, wait 195, cc 3 109"},
        {"square", squareWave, "wait 3400", "wait 196, cc 3 127, wait 1562, cc 3 0, wait 1563, cc 3 127"},
        {"saw down, from a quarter of the cycle", with(sineWave, {{waveform, sawDown}, {phase, 64}}), "wait 196", "wait 196, cc 3 32"},
        {"high for a quarter of the cycle", with(sineWave, {{waveform, pwm}, {dutyCycle, 64}}), "wait 1200",
         "wait 196, cc 3 127, wait 976, cc 3 0"},
        {"noise", with(sineWave, {{waveform, noise}}), "draw 1073741824, draw -1073741824, wait 400", "wait 196, cc 3 32, wait 195, cc 3 96"},
        {"random steps", random, "draw 1073741824, draw -1073741824, wait 2000", "wait 196, cc 3 32, wait 1758, cc 3 96"},
        {"14 bits", fine, "wait 600", "wait 391, cc 3 64, cc 35 32, wait 195, cc 3 64, cc 35 64"},
        {"14 bits without a second controller", with(fine, {{cc, 100}}), "wait 400", "wait 391, cc 100 64"},
        {"7 bits", with(fine, {{fourteenBit, false}}), "wait 1000", "wait 977, cc 3 65"},
        {"finer steps at once", squareWave, "wait 100, set 2 3, wait 1", "wait 101, cc 3 127"},
        {"one cycle", with(squareWave, {{oneShot, true}}), "wait 5000, get 8, set 8 1, wait 200",
         "wait 196, cc 3 127, wait 1562, cc 3 0, 8=0, wait 3438, cc 3 127"},
        {"output off and on", squareWave, "set 9 0, wait 1000, set 9 1, wait 1000", "wait 1172, cc 3 127, wait 586, cc 3 0"},
        {"begun anew", squareWave, "wait 1800, set 15 1, wait 200", "wait 196, cc 3 127, wait 1562, cc 3 0, wait 238, cc 3 127"},
        {"mapped", listener, "turn 3 64, get 3, turn 12 64, get 3, get 8, turn 3 64, get 3, turn 15 0, get 8, turn 10 127, get 10, turn 6 16, get 6",
         "3=7825, 3=96, 8=0, 3=36, 8=1, 10=2, 6=1"},

        {"modifier: takes its controller", listener, "cc 3 5, cc 4 5, cc 3 5 ch2, cc 35 5, set 17 1, cc 35 5", "cc 4 5, cc 3 5 ch2, cc 35 5"},
        {"modifier: moves it all the time", with(listener, {{mode, activeModulation}}), "cc 3 32, wait 200", "cc 3 32, wait 196, cc 3 40"},
        {"modifier: moves it when it comes", with(listener, {{mode, passiveModulation}}), "wait 200, cc 3 64, cc 3 120",
         "wait 200, cc 3 72, cc 3 127"},
        {"modifier: holds it", sampler, "cc 3 100, wait 200, cc 3 20, wait 1800", "wait 196, cc 3 100, wait 1758, cc 3 20"},
        {"modifier: bypassed", listener, "set 0 1, cc 3 5, wait 400, on 60", "cc 3 5, wait 400, on 60"},
        {"modifier: begun by each note", with(squareWaveModifier, {{retrigger, OnNote}}), "wait 1800, on 60, wait 100, on 62, wait 200, on 62 0, wait 1600",
         "wait 196, cc 3 127, wait 1562, cc 3 0, wait 42, on 60, wait 100, on 62, wait 196, cc 3 127, wait 4, on 62 0, wait 1558, cc 3 0"},
        {"modifier: begun by a chord", with(squareWaveModifier, {{retrigger, OnChord}}), "on 60, wait 1800, on 62, wait 200, off 60, off 62, on 62, wait 200",
         "on 60, wait 196, cc 3 127, wait 1562, cc 3 0, wait 42, on 62, wait 200, off 60, off 62, on 62, wait 196, cc 3 127"},
        {"modifier: a chord lasts until its keys are up", with(squareWaveModifier, {{retrigger, OnChord}}), "on 60, wait 200, cc 123 0, on 62, wait 200",
         "on 60, wait 196, cc 3 127, wait 4, cc 123 0, on 62"},
        {"modifier: runs with the song", squareWaveModifier, "wait 1000, stop, wait 1000, start, wait 200, position 0, wait 200",
         "wait 196, cc 3 127, wait 804, stop, wait 1000, start, wait 196, cc 3 127, wait 4, position 0, wait 196, cc 3 127"},
        {"modifier: goes on where it stopped", with(squareWaveModifier, {{retriggerOnSysCommon, false}}), "wait 1700, stop, wait 1000, continue, wait 200",
         "wait 196, cc 3 127, wait 1504, stop, wait 1000, continue, wait 58, cc 3 0"},
        {"modifier: no clocks in a cycle", squareWaveModifier, "set 12 1, set 3 0, start, clock*11, wait 400",
         "start, clock*11, wait 196, cc 3 127, wait 195, cc 3 0"},
    });
    // clang-format on
}

// Falls in the first half of each bar and rises in the second.
void LfoEventsTest::followsTheClock()
{
    // Phase 64 shifts the wave by a quarter of its cycle. That puts each change of level in the
    // middle of a 48-clock half bar instead of at the border between two of them.
    PipePlayer player({
        {make_input_pipe(0),
         modifier({{lfo_param::waveform, lfo::square},
                   {lfo_param::phase, 64},
                   {lfo_param::syncToBPM, true}}),
         make_output_pipe(0)}
    });
    // Keeps the first controller message of each half bar. A half bar without one adds a bare
    // semicolon, so a missing change shows in the comparison.
    const auto playHalfBars = [&](int count) {
        QString values;
        for (int i = 0; i < count; ++i) {
            const QString played = player.play(QString("clock, wait 65, ").repeated(48));
            values += QRegularExpression("cc 3 \\d+").match(played).captured() + ';';
        }
        return values;
    };
    player.play("start");
    playHalfBars(4);
    QCOMPARE(playHalfBars(4), "cc 3 0;cc 3 127;cc 3 0;cc 3 127;");
    // Clocks that come while the song is stopped must not move the wave. These 1000 are ten cycles
    // of 96 and 40 more, so counting them would bring the rise before the fall.
    player.play("stop, clock*1000, continue");
    QCOMPARE(playHalfBars(4), "cc 3 0;cc 3 127;cc 3 0;cc 3 127;");
}

// Each note starts a single cycle of 96 clocks, and the 150 clocks after it let that cycle finish
// before the next note. The second shot must match the first in values and waits alike.
void LfoEventsTest::playsEachShotAlike()
{
    PipePlayer player({
        {make_input_pipe(0),
         modifier({{lfo_param::waveform, lfo::sawUp},
                   {lfo_param::syncToBPM, true},
                   {lfo_param::oneShot, true},
                   {lfo_param::retrigger, true}}),
         make_output_pipe(0)}
    });
    const auto shoot = [&] {
        player.play("on 60");
        return player.play(QString("clock, wait 65, ").repeated(150));
    };
    const QString first = shoot();
    // Two empty results would compare equal, so the first has to contain a message.
    QVERIFY(first.contains("cc 3 "));
    QCOMPARE(shoot(), first);
}

QTEST_GUILESS_MAIN(LfoEventsTest)
#include "lfo_events_test.moc"
