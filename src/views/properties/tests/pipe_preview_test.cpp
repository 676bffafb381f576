/*
 * Checks the graphs that lfoGraph and equalizerGraph make of a pipe record: their span, their
 * number of points and their height at chosen places. The data slots lay parameters over a default
 * pipe with the helpers in the unnamed namespace, and the test slots read the resulting curve,
 * where heights run from 0 to 1. One test also grabs pictures of the PipePreview widget, to see
 * when random values are drawn anew. How notes are written is a global setting, which has to be
 * put back between tests.
 */
#include "engine/kind_params.h"
#include "views/properties/pipe_preview.h"

#include "engine/kinds/harmony_pipes.h"
#include "engine/kinds/lfo_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/value_texts.h"
#include "views/properties/preview_graph.h"

#include <QTest>

// Qt Test keeps the cells of a data table as variants, so a pipe record has to be a metatype
// before addColumn and QFETCH can use it.
Q_DECLARE_METATYPE(pipe_t)

class PipePreviewTest : public QObject
{
    Q_OBJECT

private slots:
    // Runs after each test and each data row, even when a check has ended the test early, so the
    // switch to plain numbers in namesTheNotesOfTheAxis can't reach another test.
    void cleanup() { setNoteValueDisplay(NoteValue::MiddleC4); }

    void showsAFewCycles_data();
    void showsAFewCycles();
    void drawsWaveforms_data();
    void drawsWaveforms();
    void randomValuesStayUntilTheReset();
    void drawsWhatTheEqualizerMakes_data();
    void drawsWhatTheEqualizerMakes();
    void mirrorsPitchBend();
    void namesTheNotesOfTheAxis();
};

namespace {

using Params = std::vector<std::pair<ParamIndex, std::uint32_t>>;

// Takes the record by value, so the pipe that is passed in stays as it was and can be the base of
// several rows. Parameters are set in list order; when one occurs twice, the later value wins.
pipe_t with(pipe_t pipe, const Params &params)
{
    for (const auto &[param, value] : params)
        pipe_set_param(pipe, param, value);
    return pipe;
}

pipe_t modifier(pipe_t pipe)
{
    pipe_set_modifier_form(pipe, true);
    return pipe;
}

// Takes the point nearest to x, a fraction of the width from 0 to 1, without interpolation. It
// expects a curve with at least one point and evenly spaced points: with 33 of them, x = 0.3 gives
// qRound(9.6), the point at index 10.
double heightAt(const PreviewGraph &graph, double x)
{
    const int last = graph.curve.size() - 1;
    return graph.curve[qRound(x * last)].y();
}

// A fixed state makes random waveforms repeatable. It must not be all zeros, since a xoshiro
// generator would then give nothing but zeros.
constexpr Xoshiro128StarStarRNG::State seed{1, 2, 3, 4};

} // namespace

void PipePreviewTest::showsAFewCycles_data()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QString>("span");
    QTest::addColumn<int>("points");

    // The free pipe runs in seconds; the synced one, in its modifier form, counts its rate in
    // clocks.
    const pipe_t free = make_lfo_pipe(),
                 synced = with(modifier(free), {
                                                   {lfo_param::syncToBPM, 1}
    });
    // Two cycles are shown: 2 s at 1 Hz, 4 s at half a Hz. There are 16 steps to the second and
    // one point to close the curve, so 2 * 16 + 1 = 33 and 4 * 16 + 1 = 65.
    QTest::newRow("1 Hz") << free << "2s" << 33;
    QTest::newRow("half a Hz") << with(free,
                                       {
                                           {lfo_param::rate, 512}
    })
                               << "4s" << 65;
    // The rate counts 1024 to the Hz, so 30720 is 30 Hz. Two cycles would last only 1/15 s; the
    // expected span is 0.25 s instead, with 0.25 * 16 + 1 = 5 points.
    QTest::newRow("30 Hz") << with(free,
                                   {
                                       {lfo_param::rate, 30720}
    })
                           << "0.25s" << 5;
    // A rate of 0 has no cycle length to derive a span from; 32 s is expected, with 32 * 16 + 1 =
    // 513 points.
    QTest::newRow("standing still") << with(free,
                                            {
                                                {lfo_param::rate, 0}
    })
                                    << "32s" << 513;
    // One cycle at this rate lasts 1024 s, yet the span stays at 32 s. The coarser resolution
    // leaves 4 steps to the second: 32 * 4 + 1 = 129.
    QTest::newRow("noise in few steps") << with(free,
                                                {
                                                    {lfo_param::rate,       1         },
                                                    {lfo_param::resolution, 3         },
                                                    {lfo_param::waveform,   lfo::noise}
    })
                                        << "32s" << 129;
    // With 24 clocks to a quarter note, two cycles are 48 clocks or a half note. At 16 steps to
    // the clock that makes 48 * 16 + 1 = 769 points.
    QTest::newRow("a quarter note") << with(synced,
                                            {
                                                {lfo_param::rate, 24}
    })
                                    << "1/2" << 769;
    // Here too the rate gives no cycle; the span is a sixteenth note, 6 clocks, with 6 * 16 + 1 =
    // 97 points.
    QTest::newRow("no clocks") << with(synced,
                                       {
                                           {lfo_param::rate, 0}
    })
                               << "1/16" << 97;
    // A bar of four quarter notes has 96 clocks, so 6144 clocks are 64 bars: a single cycle rather
    // than two. One step for 4 clocks gives 6144 / 4 + 1 = 1537 points.
    QTest::newRow("no more steps than seen")
        << with(synced,
                {
                    {lfo_param::rate,       6144},
                    {lfo_param::resolution, 3   }
    })
        << "64 bars" << 1537;
}

void PipePreviewTest::showsAFewCycles()
{
    QFETCH(pipe_t, pipe);
    const PreviewGraph graph = lfoGraph(pipe, seed);
    QTEST(graph.last, "span");
    QTEST(graph.curve.size(), "points");
}

void PipePreviewTest::drawsWaveforms_data()
{
    // Heights after the first, third, fifth and seventh eighth of a cycle
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QVector<double>>("heights");

    // The row's own parameters come last, so they could also override the resolution or the
    // waveform set here.
    const auto wave = [](int waveform, const Params &params = {}) {
        pipe_t pipe =
            with(make_lfo_pipe(), {
                                      {lfo_param::resolution, 2       },
                                      {lfo_param::waveform,   waveform}
        });
        return with(pipe, params);
    };
    using Heights = QVector<double>;
    // The saw starts at half height and wraps in mid-cycle: 0.5 + 1/8 = 0.625, 0.5 + 3/8 = 0.875,
    // then 0.5 + 5/8 - 1 = 0.125.
    QTest::newRow("saw up") << wave(lfo::sawUp) << Heights{0.625, 0.875, 0.125, 0.375};
    QTest::newRow("saw down") << wave(lfo::sawDown) << Heights{0.375, 0.125, 0.875, 0.625};
    // An eighth of a cycle is 45 degrees: 0.5 + 0.5 * sin(45°) = 0.854.
    QTest::newRow("sine") << wave(lfo::sine) << Heights{0.854, 0.854, 0.146, 0.146};
    QTest::newRow("square") << wave(lfo::square) << Heights{1, 1, 0, 0};
    // A duty cycle of 64 out of 256 is high for the first quarter only, so just the first of the
    // four places is at the top.
    QTest::newRow("pulse") << wave(lfo::pwm,
                                   {
                                       {lfo_param::dutyCycle, 64}
    })
                           << Heights{1, 0, 0, 0};
    QTest::newRow("triangle") << wave(lfo::triangle) << Heights{0.75, 0.75, 0.25, 0.25};
    // A phase of 128 out of 256 shifts by half a cycle and swaps the halves of the square.
    QTest::newRow("phase") << wave(lfo::square,
                                   {
                                       {lfo_param::phase, 128}
    })
                           << Heights{0, 0, 1, 1};
    // Half the swing about the middle: 0.5 + 0.25 and 0.5 - 0.25.
    QTest::newRow("depth") << wave(lfo::square,
                                   {
                                       {lfo_param::depth, 32}
    })
                           << Heights{0.75, 0.75, 0.25, 0.25};
}

void PipePreviewTest::drawsWaveforms()
{
    QFETCH(pipe_t, pipe);
    QFETCH(QVector<double>, heights);
    const PreviewGraph graph = lfoGraph(pipe, seed); // two cycles
    // The graph has two cycles, so an eighth of a cycle is a sixteenth of its width: x is 1/16,
    // 3/16, 5/16 and 7/16, within the first cycle.
    for (int i = 0; i < 4; ++i)
        QVERIFY(qAbs(heightAt(graph, (2 * i + 1) / 16.0) - heights[i]) < 0.001);
}

void PipePreviewTest::randomValuesStayUntilTheReset()
{
    PipePreview preview(with(make_lfo_pipe(), {
                                                  {lfo_param::waveform, lfo::noise}
    }));
    preview.resize(300, 200);
    const QImage first = preview.grab().toImage();
    // Painting again must not draw new random numbers, or the preview would flicker with each
    // repaint; only reset() changes them.
    QCOMPARE(preview.grab().toImage(), first);
    preview.reset();
    QVERIFY(preview.grab().toImage() != first);

    // Each half of a cycle holds a value; sampled input has its full height.
    const pipe_t held =
        with(modifier(make_lfo_pipe()), {
                                            {lfo_param::resolution, 2                 },
                                            {lfo_param::dutyCycle,  128               },
                                            {lfo_param::waveform,   lfo::sampleAndHold},
                                            {lfo_param::depth,      0                 }
    });
    const PreviewGraph graph = lfoGraph(held, seed);
    // Half a cycle is a quarter of the width, so 0.02 and 0.23 lie in the first held value, 0.27
    // and 0.48 in the second.
    QCOMPARE(heightAt(graph, 0.02), heightAt(graph, 0.23));
    QVERIFY(heightAt(graph, 0.23) != heightAt(graph, 0.27));
    QCOMPARE(heightAt(graph, 0.27), heightAt(graph, 0.48));
}

void PipePreviewTest::drawsWhatTheEqualizerMakes_data()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<double>("x");
    QTest::addColumn<double>("height");

    constexpr ParamIndex source = 4;
    const pipe_t neutral = make_equalizer_pipe();
    // Three different bands show which one acts at a place: input 24 gets the low band's 32, input
    // 96 the high band's 127.
    const pipe_t bands = with(neutral, {
                                           {1, 32 },
                                           {2, 64 },
                                           {3, 127}
    });
    // With this source a band is a factor in 64ths, so 128 doubles the input: 0.3 becomes 0.6,
    // while 0.6 would become 1.2 and stops at 1.
    const pipe_t doubled = with(neutral, {
                                             {1,      128},
                                             {2,      128},
                                             {3,      128},
                                             {source, 1  }
    });
    QTest::newRow("gain of all notes") << neutral << 0.3 << 64 / 127.0;
    QTest::newRow("low band") << bands << 24 / 127.0 << 32 / 127.0;
    QTest::newRow("high band") << bands << 96 / 127.0 << 1.0;
    QTest::newRow("same value") << with(neutral,
                                        {
                                            {source, 1}
    })
                                << 0.3 << 0.3;
    QTest::newRow("twice the value") << doubled << 0.3 << 0.6;
    QTest::newRow("no more than the highest") << doubled << 0.6 << 1.0;
}

void PipePreviewTest::drawsWhatTheEqualizerMakes()
{
    QFETCH(pipe_t, pipe);
    QFETCH(double, x);
    QFETCH(double, height);
    // The tolerance is a little more than one step of 1/127, which leaves room for heightAt taking
    // the nearest point.
    QVERIFY(qAbs(heightAt(equalizerGraph(pipe), x) - height) < 0.01);
}

void PipePreviewTest::mirrorsPitchBend()
{
    const pipe_t bend = with(make_equalizer_pipe(), {
                                                        {1, 20},
                                                        {2, 50},
                                                        {3, 90},
                                                        {4, 5 }
    });
    const QPolygonF curve = equalizerGraph(bend).curve;
    // Point symmetry about the centre: a point and its counterpart from the other end add up to
    // (1, 1). In a curve with an odd number of points the middle one meets itself and must be
    // (0.5, 0.5).
    for (int i = 0; i < curve.size(); ++i)
        QCOMPARE(curve[i] + curve[curve.size() - 1 - i], QPointF(1, 1));
}

void PipePreviewTest::namesTheNotesOfTheAxis()
{
    QCOMPARE(equalizerGraph(make_equalizer_pipe()).last, QString("G9 (127)"));
    setNoteValueDisplay(NoteValue::Numbers);
    QCOMPARE(equalizerGraph(make_equalizer_pipe()).last, QString("127"));
}

// The preview is a widget and needs the application object that this macro creates. The moc output
// is included below because the Q_OBJECT class is declared in a source file, not in a header.
QTEST_MAIN(PipePreviewTest)
#include "pipe_preview_test.moc"
