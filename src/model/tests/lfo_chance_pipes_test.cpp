/*
 * Checks how the CC LFO, Chance and Randomizer pipes store, show and edit their parameters. Many
 * of these depend on a switch: following the clock changes the unit of a rate or period, and the
 * waveform or mode decides whether a parameter counts. The constants at the top are therefore
 * pipes already put in such states, and the table rows start from them. The last test runs the
 * actions behind some LFO parameters with a receiver that counts preview restarts.
 */
#include "engine/kind_params.h"
#include "engine/kinds/chance_pipe.h"
#include "engine/kinds/lfo_pipes.h"
#include "engine/kinds/randomizer_pipe.h"
#include "model/tests/pipe_tables.h"

using namespace lfo;
using namespace lfo_param;
using pipe_tables::after;

namespace {

// Takes the pipe by value, so the constant it is called with stays in its first form.
pipe_t modifier(pipe_t pipe)
{
    pipe_set_modifier_form(pipe, true);
    return pipe;
}

// Each constant is built from earlier ones, so their order matters. Note that synced is also a
// modifier, not just an LFO on the clock.
const pipe_t ccLfo = make_lfo_pipe(), synced = after(modifier(ccLfo), syncToBPM, 1);
const pipe_t sampler = after(ccLfo, waveform, sampleAndHold),
             inputSampler = after(modifier(sampler), mode, 1);
const pipe_t chance = make_chance_pipe(), freeChance = after(chance, 5, 0);
const pipe_t randomizer = make_randomizer_pipe(), ccRandomizer = after(randomizer, 1, 4);

} // namespace

// CC LFO in both forms, Chance and Randomizer.
class LfoChancePipesTest : public QObject
{
    Q_OBJECT

private slots:
    void storesParameters_data()
    {
        const auto row = pipe_tables::records();
        row("CC LFO", ccLfo, "83 00 00 00 00 84 40 28 18 24 0e 00");
        // The rate in bytes 4 and 5 becomes 0x60, or 96 clocks, and the high bit of byte 5, set
        // while the LFO runs, is cleared.
        row("CC LFO follows the clock and stops", synced, "83 00 00 00 60 00 40 28 38 24 0f 00");
        row("CC LFO leaves the clock", after(synced, syncToBPM, 0),
            "83 00 00 00 00 04 40 28 18 24 0f 00");
        // Setting the switch to what it is already must not reset the rate or stop the LFO, unlike
        // the row above.
        row("CC LFO has left it already", after(ccLfo, syncToBPM, 0),
            "83 00 00 00 00 84 40 28 18 24 0e 00");
        row("CC LFO starts again", after(synced, manualRetrigger, 0),
            "83 00 00 00 60 80 40 28 38 24 0f 00");

        row("Chance", chance, "00 00 00 32 00 64 01 00 18 00 16 00");
        row("Chance, more than certain", after(chance, 2, 101),
            "00 00 00 64 00 64 01 00 18 00 16 00");
        // The period changes from 24 clocks to 0x061B, or 1563 steps of 0.32 ms: 500.16 ms.
        row("Chance leaves the clock", freeChance, "00 00 00 32 00 64 00 00 1b 06 16 00");
        row("Chance follows it already", after(after(chance, 4, 96), 5, 1),
            "00 00 00 32 00 64 01 00 60 00 16 00");

        row("Randomizer", randomizer, "00 00 00 00 0b 00 00 00 00 00 17 00");
        // 5 is refused and the 4 set before stays; it does not fall back to the default.
        row("Randomizer, no such parameter", after(ccRandomizer, 1, 5),
            "04 00 00 00 0b 00 00 00 00 00 17 00");
        // The record holds the steps less one: 0x0B stands for 12.
        row("Randomizer, no step per octave", after(randomizer, 5, 0),
            "00 00 00 00 0b 00 00 00 00 00 17 00");
    }
    void storesParameters() { pipe_tables::checkRecord(); }

    void listsMoreForAModifier()
    {
        QCOMPARE(DescribedPipe(ccLfo).lines().size(), 12);
        QCOMPARE(DescribedPipe(modifier(ccLfo)).lines().size(), 17);
    }

    void describesParameters_data()
    {
        const auto row = pipe_tables::lines();
        row(ccLfo, "2 resolution | Resolution | 16Hz of 4 | 16 Hz");
        // Off the clock a rate is stored in 1/1024 Hz, so 512 is 0.5 Hz and the lowest rate is
        // 0.000976563 Hz.
        row(after(ccLfo, rate, 512), "3 rate | Rate | 0.5 of 0.000976563..30 | 0.5 Hz");
        row(after(synced, rate, 36), "3 rate | Rate | 1/4• of 22 | 1/4•");
        // 40 clocks match no option. The value becomes 1/2, which is 48 clocks, while the text
        // keeps the true number.
        row(after(synced, rate, 40), "3 rate | Rate | 1/2 of 22 | 1 / 40 clocks");
        // A full turn is 256 steps: 64 * 360 / 256 = 90 degrees.
        row(after(ccLfo, phase, 64), "4 phase | Phase | 90 of 0..359 | 90.0°");
        row(after(ccLfo, waveform, noise), "4 phase | Phase | 0 of 0..359 | N/A");
        row(ccLfo, "7 dutyCycle | Duty Cycle | 15.6863 of 0..100 | N/A");
        row(after(ccLfo, waveform, pwm), "7 dutyCycle | Duty Cycle | 15.6863 of 0..100 | 15.69%");
        row(sampler, "5 depth | Depth | 64 of 0..255 | 64 of 0..255");
        row(modifier(sampler), "5 depth | Depth | 64 of 0..255 | N/A");
        // The same stored 64 reads as a percentage once input is sampled, with 128 as 100%.
        row(inputSampler, "5 depth | Depth | 50 of 0..200 | 50%");
        row(ccLfo, "15 manualRetrigger | Manual Retrigger |  | [Retrigger]");

        row(chance, "2 chance | Chance | 50 of 0..100 | 50%");
        row(after(chance, 4, 20), "4 period | Period | 1/4 of 19 | 1 / 20 clocks");
        // Longer than the longest option, so there is none to name.
        row(after(chance, 4, 7000), "4 period | Period | none of 19 | 1 / 7000 clocks");
        row(freeChance, "4 period | Period | 500.16 of 0..20000 | 500.16 ms");
        row(chance, "5 sync | Sync | On | On");

        row(after(randomizer, 2, 7), "2 positive | Positive | 7 of 0..127 | +7");
        row(after(randomizer, 3, 5), "3 negative | Negative | -5 of -127..0 | -5");
        row(randomizer, "4 CC | CC | 0 of 0..127 | N/A | unavailable");
        row(ccRandomizer, "4 CC | CC | 0 of 0..127 | 0 of 0..127");
        row(after(randomizer, 1, 3),
            "5 stepsPerOctave | Steps per Octave | 12 of 1..16 | 12 of 1..16");
    }
    void describesParameters() { pipe_tables::checkLine(); }

    void edits_data()
    {
        const auto row = pipe_tables::edits();
        row("rate in Hz", ccLfo, rate, 2.5, "3=2560");
        // Unlike most edits that change nothing, this one still writes its number.
        row("same rate", ccLfo, rate, 1.0, "3=1024");
        row("rate in clocks", synced, rate, "1/4", "3=24");
        row("no rate", synced, rate, "none", "");
        row("phase", ccLfo, phase, 45.0, "4=32");
        // A parameter that is shown as N/A still accepts its value here, so that loading a file
        // does not lose it.
        row("phase of noise, from a file", after(ccLfo, waveform, noise), phase, 45.0, "4=32");
        row("depth that does not count, from a file", modifier(sampler), depth, 50, "5=50");
        // 0.7 * 1024 is 716.8, stored as 717.
        row("rate that is shown as it was typed", ccLfo, rate, 0.7, "3=717");
        // 255 is the whole cycle, so half of it, 127.5, is rounded up to 128.
        row("half a duty cycle", after(ccLfo, waveform, pwm), dutyCycle, 50.0, "7=128");
        row("whole duty cycle", after(ccLfo, waveform, pwm), dutyCycle, 100.0, "7=255");
        row("depth", sampler, depth, 100, "5=100");
        row("depth of input samples", inputSampler, depth, 100, "5=128");
        row("same depth of input samples", inputSampler, depth, 50, "");
        // The press is a live change, marked apart from ordinary writes; the release brings
        // nothing.
        row("retrigger button", ccLfo, manualRetrigger, true, "live 15=0");
        row("released button", ccLfo, manualRetrigger, false, "");

        row("same chance", chance, 2, 50, "2=50");
        row("period in clocks", chance, 4, "1/64", "4=1");
        row("period in ms", freeChance, 4, 100.0, "4=313");

        // The sign is only for show: the record keeps the distance as 12.
        row("downward range", randomizer, 3, -12, "3=12");
        row("same downward range", after(randomizer, 3, 12), 3, -12, "");
        // Here the edit is refused, as the pipe is not in the mode 4 that ccRandomizer has.
        row("controller that does not count", randomizer, 4, 7, "");
        row("controller", ccRandomizer, 4, 7, "4=7");
    }
    void edits() { pipe_tables::checkEdit(); }

    void restartsThePreview()
    {
        struct Preview final : IPipeModelActions {
            void editPortName(std::uint16_t) override {}
            void resetPreview() override { ++restarts; }
            void keepLiveValue(ParamIndex) override {}

            int restarts = 0;
        } preview;
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        const auto descriptor = createModelPipe(ccLfo, context);
        // Each of the two must restart the preview once, hence the 2 below. The parameter started
        // carries no action at all.
        for (const ParamIndex param : {manualRetrigger, fourteenBit})
            descriptor->findParam(param)->getParamUpdate(ccLfo, true).action(preview);
        QCOMPARE(preview.restarts, 2);
        QVERIFY(!descriptor->findParam(started)->getParamUpdate(ccLfo, true).action);
    }
};

QTEST_GUILESS_MAIN(LfoChancePipesTest)
#include "lfo_chance_pipes_test.moc"
