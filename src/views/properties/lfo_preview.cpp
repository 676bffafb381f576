/*
 * Turns the settings of an LFO pipe into the points of a preview curve. lfoGraph chooses a span of
 * time and a number of samples, then asks one Wave for the value at each sample and scales it by
 * height. The samples must be taken from left to right, since Wave keeps its random generator and
 * its held value between calls. The same pipe and seed give the same curve.
 */
#include "engine/kind_params.h"
#include "engine/kinds/lfo_pipes.h"
#include "engine/pipe_kind.h"
#include "model/pipes/value_texts.h"
#include "views/properties/preview_graph.h"

#include <cmath>
#include <numbers>

namespace {

// Rounding down wraps negative places, too: -0.25 gives 0.75. The place before the first sample
// can be negative.
double fraction(double cycles) { return cycles - std::floor(cycles); }

// The widest that four cycles exceed: in MIDI clocks when the LFO follows them, else in seconds.
double shownSpan(double fourCycles, bool isSynced)
{
    double span = isSynced ? 6144 : 32;
    const double least = isSynced ? 6 : 0.25;
    // Between the limits, this leaves two to just under four cycles in view. At 24 clocks a cycle,
    // four take 96, so 6144 is halved down to 48, which is two cycles.
    while (span > least && fourCycles <= span)
        span /= 2;
    return span;
}

class Wave
{
public:
    Wave(const pipe_t &pipe, const Xoshiro128StarStarRNG::State &seed)
        : m_waveform(pipe_get_param(pipe, lfo_param::waveform)),
          m_duty(pipe_get_param(pipe, lfo_param::dutyCycle) / 255.0)
    {
        m_random.setState(seed);
    }

    // From -1 to 1, at a place in cycles.
    double at(double position, double previous)
    {
        switch (m_waveform) {
        case lfo::sawUp:
            return 2 * (position - std::floor(position + 0.5));
        case lfo::sawDown:
            return -2 * (position - std::floor(position + 0.5));
        case lfo::sine:
            return std::sin(2 * std::numbers::pi * position);
        case lfo::square:
            return fraction(position) < 0.5 ? 1 : -1;
        case lfo::pwm:
            return fraction(position) < m_duty ? 1 : -1;
        case lfo::triangle:
            return 1 - 4 * std::abs(0.5 - fraction(position + 0.25));
        case lfo::noise:
            return randomValue();
        case lfo::sampleAndHold:
            // Draws a new value at both edges of the duty cycle, and needs the place of the sample
            // before to notice them. Until the first edge, the value is 0.
            if ((fraction(position) < m_duty) != (fraction(previous) < m_duty))
                m_held = randomValue();
            return m_held;
        default:
            return 0;
        }
    }

private:
    // The 31 bits that are kept reach from -1 to just under 1.
    double randomValue() { return (m_random.next() & 0x7FFFFFFF) / double(1u << 30) - 1; }

    const std::uint32_t m_waveform;
    const double m_duty;
    double m_held = 0;
    Xoshiro128StarStarRNG m_random;
};

double height(const pipe_t &pipe)
{
    const double depth = pipe_get_param(pipe, lfo_param::depth);
    if (pipe.kind() != kind::lfoModifier ||
        pipe_get_param(pipe, lfo_param::waveform) != lfo::sampleAndHold)
        return depth / 64;
    return pipe_get_param(pipe, lfo_param::mode) == lfo::freeRunning ? 1 : depth / 128;
}

} // namespace

PreviewGraph lfoGraph(const pipe_t &pipe, const Xoshiro128StarStarRNG::State &seed)
{
    const bool isSynced = pipe_get_param(pipe, lfo_param::syncToBPM);
    const double rate = pipe_get_param(pipe, lfo_param::rate);
    // Synced, the rate is the clocks in a cycle, and at least 1 to avoid a division by 0. Else
    // 1024 is one cycle a second, and a rate of 0 leaves the widest span.
    const double cyclesPerUnit = isSynced ? 1 / std::max(rate, 1.0) : rate / 1024;
    const double span = shownSpan(4 / cyclesPerUnit, isSynced);

    constexpr int samplesPerUnit[] = {8, 16, 64, 128};
    double samples = samplesPerUnit[pipe_get_param(pipe, lfo_param::resolution)] * span;
    // More would not be seen, or make noise a solid block.
    const int most = pipe_get_param(pipe, lfo_param::waveform) == lfo::noise ? 200 : 2000;
    // The count stays whole, so that the last point falls on 1: 128 * 6144 = 786432 ends at 1536,
    // or at 192 for noise.
    while (samples > most)
        samples /= 2;

    PreviewGraph graph;
    Wave wave(pipe, seed);
    const double phase = pipe_get_param(pipe, lfo_param::phase) / 256.0;
    const double step = span * cyclesPerUnit / samples;
    for (int i = 0; i <= samples; ++i) {
        const double value = wave.at(i * step + phase, (i - 1) * step + phase);
        // With a height of 0.5, a peak of 1 lands at 0.75, and 0 stays in the middle.
        graph.curve << QPointF(i / samples, (height(pipe) * value + 1) / 2);
    }

    graph.references = {
        {0, 0.5, 1, 0.5}
    };
    graph.title = "LFO Waveform";
    graph.first = isSynced ? "0" : "0s";
    graph.last = isSynced ? timeDivisionLabel(span) : QString::number(span) + 's';
    graph.mark = pipe_get_param(pipe, lfo_param::fourteenBit) ? "8192" : "64";
    return graph;
}
