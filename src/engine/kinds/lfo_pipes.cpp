/*
 * Makes a low-frequency wave and sends it as control changes on the first channel. tick counts
 * time into steps; when one is due it plays the wave, then moves the position on, by the rate or
 * by the MIDI clocks that have come in, and closes the cycle. The source pipe starts a chain,
 * while the modifier passes events on, takes its controller out of them as input, and lets notes
 * and the transport control the LFO. Settings and the started flag lie in the pipe; position, last
 * values and input lie in LFOState, which tick and process share.
 */
#include "engine/kinds/lfo_pipes.h"

#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <numbers>

namespace midilib::kinds {
namespace {

// The rate is in 1/1024 Hz, or the length of a cycle in MIDI clocks when it follows the clock.
constexpr Field cc{0, 0, 7}, outputEnabled{0, 7, 1}, phase{3, 0, 8}, rate{4, 0, 15},
    started{5, 7, 1}, depth{6, 0, 8}, dutyCycle{7, 0, 8};
constexpr Field fourteenBit{8, 1, 1}, oneShot{8, 2, 1}, startOnSysCommon{8, 3, 1},
    retriggerOnSysCommon{8, 4, 1}, syncToBPM{8, 5, 1}, retrigger{8, 6, 2}, mode{9, 0, 2},
    resolution{9, 2, 2}, waveform{9, 4, 4};

// Reaches 254 at most, of 255. For the phase, 64 becomes 128, half a cycle.
constexpr Rule twofold = [](std::uint32_t control) { return control * 2; };

// clang-format off
constexpr ParamRow lfoParams[] = {
    {lfo_param::cc,                   cc,                   same,  same},
    {lfo_param::resolution,           resolution,           same,  choiceOf<4>},
    {lfo_param::rate,                 rate,                 same,  squared<32, 30720>}, // 1/32 to 30 Hz
    {lfo_param::phase,                phase,                same,  twofold},
    {lfo_param::depth,                depth,                same,  twofold},
    {lfo_param::waveform,             waveform,             same,  choiceOf<8>},
    {lfo_param::dutyCycle,            dutyCycle,            same,  twofold},
    {lfo_param::started,              started,              onOff, upperHalf},
    {lfo_param::outputEnabled,        outputEnabled,        onOff, upperHalf},
    {lfo_param::mode,                 mode,                 same,  fraction<1, 43>},
    {lfo_param::retrigger,            retrigger,            same,  fraction<1, 43>},
    {lfo_param::syncToBPM,            syncToBPM,            onOff, upperHalf},
    {lfo_param::retriggerOnSysCommon, retriggerOnSysCommon, onOff, upperHalf},
    {lfo_param::startOnSysCommon,     startOnSysCommon,     onOff, upperHalf},
    {lfo_param::oneShot,              oneShot,              onOff, upperHalf},
    {lfo_param::fourteenBit,          fourteenBit,          onOff, upperHalf},
};
// clang-format on

enum Retrigger { Never, OnNote, OnChord };

// The values of an LFO have 14 bits. Until they are sent, they count from the centre.
constexpr int centre = 8192;
constexpr int lowerHalf = 32; // from the controller of the upper 7 bits to that of the others
int clamped(int value) { return std::clamp(value, -centre, centre - 1); }

struct LFOState {
    std::uint32_t time; // since the last step, in 1/1024 of 320 microseconds
    float position;     // in cycles
    // lastValue is the wave before any input is added; lastSent is what went out. The two differ
    // when the output is off or the input is added.
    std::int16_t lastValue, lastSent;

    // Of the modifier
    std::int16_t input;
    std::bitset<128> heldNotes;
    // In MIDI clocks: how far the LFO is behind them, and how far it goes with each step.
    float behind, speed, advance, advanceBefore;

    // Leaves lastValue and lastSent, so that a value which has already gone out is not sent again.
    void rewind()
    {
        time = 0;
        position = behind = advance = 0;
    }
    // Keeps the speed, so a running LFO does not lose the tempo when it is retriggered. The first
    // value is then compared with the centre.
    void restart()
    {
        rewind();
        lastValue = lastSent = 0;
    }
};

// From -1 to 1, like the wave.
float noise(const PipeContext &context)
{
    // Of a 32-bit number 24 bits are left, which a float holds exactly: 0 gives -1, and the
    // largest stays just below 1.
    constexpr float half = 1 << 23;
    return static_cast<float>(context.host->nextRandom() >> 8) / half - 1;
}

float fractionOf(float x) { return x - std::floor(x); }

float waveAt(const PipeContext &context, float x)
{
    const pipe_t &pipe = *context.pipe;
    switch (waveform.read(pipe)) {
    case lfo::sawUp:
        return 2 * (x - std::floor(x + 0.5f));
    case lfo::sawDown:
        return -2 * (x - std::floor(x + 0.5f));
    case lfo::sine:
        return std::sin(static_cast<float>(2 * x * std::numbers::pi));
    case lfo::square:
        return fractionOf(x) < 0.5f ? 1 : -1;
    case lfo::pwm:
    case lfo::sampleAndHold:
        // For sample and hold this rectangle is not heard: its turns say when to take a sample. At
        // 0 or 255 it does not turn.
        return fractionOf(x) < static_cast<float>(dutyCycle.read(pipe)) / 255 ? 1 : -1;
    case lfo::triangle:
        // At x = 0, 0.25 and 0.75 this gives 0, 1 and -1, in step with the sine.
        return 1 - 4 * std::abs(0.5f - fractionOf(x + 0.25f));
    case lfo::noise:
        return noise(context);
    default:
        return 0;
    }
}

class LFOPipe : public BasePipe
{
public:
    constexpr LFOPipe() : BasePipe(lfoParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        const pipe_t before = pipe;
        BasePipe::setParam(context, param, value);
        if (param == lfo_param::syncToBPM && pipe != before) {
            // The rate changes its unit with the sync, so the old number would mean something
            // else: 1024 is one cycle a second, or one in 1024 clocks.
            started.write(pipe, 0);
            rate.write(pipe, value ? 96 : 1024); // a bar, 1 Hz
        }
        if (param == lfo_param::manualRetrigger)
            started.write(pipe, 1);
        if (!context.isLive())
            return;

        auto &state = context.stateAs<LFOState>();
        if (param == lfo_param::manualRetrigger || (started.read(pipe) && !started.read(before)))
            state.restart();
        const bool changesOutput =
            param == lfo_param::outputEnabled || param == lfo_param::syncToBPM;
        // With the output off, lastValue still follows the wave. Without this a square wave that
        // is switched on would stay silent until its next turn.
        if (changesOutput && pipe != before && outputEnabled.read(pipe))
            state.lastValue = state.lastSent = 0;
    }

    void tick(const PipeContext &context, std::uint8_t elapsed) const override
    {
        // 3125 times 320 microseconds make a second. The units divide evenly: 128 steps a second
        // take 25000 of them each.
        constexpr std::uint32_t second = 3125 * 1024;
        constexpr std::uint32_t stepsPerSecond[] = {8, 16, 64, 128};
        const pipe_t &pipe = *context.pipe;
        if (!started.read(pipe))
            return;
        auto &state = context.stateAs<LFOState>();
        const std::uint32_t frequency = stepsPerSecond[resolution.read(pipe)];
        state.time += elapsed * 1024;
        // At 16 steps a second, a step takes 200000 units, or 62.5 ms. The rest stays in time, so
        // no drift builds up.
        const auto steps = static_cast<int>(state.time / (second / frequency));
        state.time %= second / frequency;
        if (steps == 0)
            return;

        // Before the position moves, so that the wave starts at its phase. Several steps in one
        // tick send one value and move the position by all of them.
        playWave(context);
        if (syncToBPM.read(pipe))
            followClock(state, steps, static_cast<float>(std::max(rate.read(pipe), 1u)));
        else
            state.position += static_cast<float>(steps * rate.read(pipe)) / 1024 / frequency;
        endCycle(context);
    }

protected:
    ~LFOPipe() = default;

    // What a turn of the sample and hold wave puts out. playWave asks for it when the wave's value
    // changes.
    virtual int sampleValue(const PipeContext &context) const = 0;

    static int atDepth(const pipe_t &pipe, float wave)
    {
        // A depth of 64 spans the full range. Above that the wave is cut flat: depth 128 and a
        // wave of 0.75 give 12288, which becomes 8191.
        const float deviation = wave * static_cast<float>(depth.read(pipe) * 128);
        return clamped(static_cast<int>(std::lround(deviation)));
    }

    static int modulated(const PipeContext &context, int value)
    {
        const pipe_t &pipe = *context.pipe;
        const bool isSample = waveform.read(pipe) == lfo::sampleAndHold;
        // The input as a sample still lacks the depth, which the wave already has: 1000 at a depth
        // of 64 adds 500.
        const int change = isSample ? value * static_cast<int>(depth.read(pipe)) / 128 : value;
        return clamped(context.stateAs<LFOState>().input + change);
    }

    static void sendValue(const PipeContext &context, int value)
    {
        const pipe_t &pipe = *context.pipe;
        auto &lastSent = context.stateAs<LFOState>().lastSent;
        // The exclusive or shows which bits differ. With seven bits, 8192 to 8200 is no change and
        // lastSent stays, so small steps add up until the upper bits differ.
        const int sent = centre + value, difference = sent ^ (centre + lastSent);
        if (!outputEnabled.read(pipe) || difference >> (fourteenBit.read(pipe) ? 0 : 7) == 0)
            return;
        lastSent = static_cast<std::int16_t>(value);
        const int controller = static_cast<int>(cc.read(pipe));
        // 8292 goes out as 64 and then 100. The upper part goes first, as MIDI receivers may clear
        // the lower one when it arrives.
        context.send(midi_event_t::controlChange(0, controller, sent >> 7));
        // Controllers from 96 up have no partner within 0 to 127.
        if (fourteenBit.read(pipe) && controller + lowerHalf < 128)
            context.send(midi_event_t::controlChange(0, controller + lowerHalf, sent & 0x7F));
    }

private:
    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        if (param == lfo_param::manualRetrigger)
            return 1;
        return param == lfo_param::rate && syncToBPM.read(pipe)
                   ? divisionOf<timeDivisionTicks>(control)
                   : BasePipe::mappedValue(pipe, param, control);
    }

    void playWave(const PipeContext &context) const
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<LFOState>();
        const float offset = static_cast<float>(phase.read(pipe)) / 256;
        const int value = atDepth(pipe, waveAt(context, state.position + offset));
        // A wave that stands still sends nothing. For sample and hold this means that a sample is
        // taken at both edges of the rectangle.
        if (value == state.lastValue)
            return;
        state.lastValue = static_cast<std::int16_t>(value);
        const bool isSample = waveform.read(pipe) == lfo::sampleAndHold;
        const int shown = isSample ? sampleValue(context) : value;
        if (mode.read(pipe) == lfo::freeRunning)
            sendValue(context, shown);
        else if (mode.read(pipe) == lfo::activeModulation)
            sendValue(context, modulated(context, shown));
    }

    // Clocks come unevenly: the LFO follows them smoothly.
    static void followClock(LFOState &state, int steps, float clocksPerCycle)
    {
        constexpr float slowest = 0.01f, fastest = 12500;
        const auto limited = [&](float speed) { return std::clamp(speed, slowest, fastest); };
        for (int i = 0; i < steps; ++i) {
            // The error is what this step should catch up beyond the last advance. The speed
            // learns a twentieth of it and the advance takes 0.4 at once, less a little damping.
            // At 48 clocks and 16 steps a second it settles at 3 clocks a step, where the error is
            // 0.
            const float error = state.behind / static_cast<float>(steps) - state.advance;
            const float change = state.advance - state.advanceBefore;
            state.speed = limited(std::max(state.speed, slowest) + 0.05f * error);
            state.advanceBefore = state.advance;
            state.advance = limited(state.speed + 0.4f * error - 0.00125f * change);
            state.behind -= state.advance;
            state.position += state.advance / clocksPerCycle;
        }
    }

    static void endCycle(const PipeContext &context)
    {
        auto &state = context.stateAs<LFOState>();
        // The value at the end of the shot is not played, since playWave ran before the position
        // moved.
        if (oneShot.read(*context.pipe) && state.position >= 1) {
            started.write(*context.pipe, 0);
            state.rewind();
            state.speed = state.advanceBefore = 0; // each shot gathers way anew
            context.recordChanged();
        } else if (state.position > 1) {
            // Leaves a part above 0 and up to 1: 1.25 becomes 0.25, and 2 becomes 1. The float
            // stays small and so keeps its precision.
            state.position -= std::ceil(state.position) - 1;
        }
    }
};

// Starts a chain: there is nothing that it could listen to.
class LFOSourcePipe final : public LFOPipe
{
public:
    void process(const PipeContext &, const midi_event_t &) const override {}

private:
    int sampleValue(const PipeContext &context) const override
    {
        return atDepth(*context.pipe, noise(context));
    }
};

// Takes the controller from the events that pass, and modulates or samples its value. Notes and
// the transport can start it.
class LFOModifierPipe final : public LFOPipe
{
public:
    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive())
            return context.send(event);
        if (event.codeIndex() == code_index::controlChange && event.channel() == 0)
            return takeController(context, event);

        auto &notes = context.stateAs<LFOState>().heldNotes;
        if (event.isNoteOn()) {
            // Checked before the new note is entered: for OnChord, the first note is the one that
            // finds none held.
            const std::uint32_t rule = retrigger.read(*context.pipe);
            if (rule == OnNote || (rule == OnChord && notes.none()))
                restart(context);
            notes.set(event.data1() & 0x7F);
        } else if (event.isNoteOff()) {
            notes.reset(event.data1() & 0x7F);
        } else if (midi_packet_get_silenced_channels(event)) {
            notes.reset();
        } else {
            followTransport(context, event);
        }
        context.send(event);
    }

private:
    int sampleValue(const PipeContext &context) const override
    {
        return context.stateAs<LFOState>().input;
    }

    static void takeController(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<LFOState>();
        const int controller = static_cast<int>(cc.read(pipe)), input = centre + state.input;
        if (fourteenBit.read(pipe) && event.data1() == controller + lowerHalf) {
            // The lower half is kept and not passed on. 100 after an upper half of 64 gives 8292,
            // which is 100 from the centre.
            state.input = ((input & 0x3F80) | (event.data2() & 0x7F)) - centre;
            return;
        }
        if (event.data1() != controller)
            return context.send(event);
        state.input = ((event.data2() & 0x7F) << 7 | (input & 0x7F)) - centre;

        const bool isSample = waveform.read(pipe) == lfo::sampleAndHold;
        const std::uint32_t way = mode.read(pipe);
        // The event is replaced by the LFO's own value. Free running takes it as a mere chance to
        // send the wave, which sendValue skips if nothing has changed.
        if (way == lfo::activeModulation || way == lfo::passiveModulation)
            sendValue(context, modulated(context, isSample ? state.input : state.lastValue));
        else if (way == lfo::freeRunning && !isSample)
            sendValue(context, state.lastValue);
    }

    static void followTransport(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        const bool restarts = retriggerOnSysCommon.read(pipe), starts = startOnSysCommon.read(pipe);
        const int type = midi_packet_get_filter_type(event);
        // Clocks counted before the start would make the LFO rush to catch up.
        if (type == filter_type::clock && started.read(pipe))
            ++context.stateAs<LFOState>().behind;
        if (starts && (type == filter_type::start || type == filter_type::resume))
            start(context);
        // The position stays, so that a later start goes on from there unless it also restarts.
        if (starts && type == filter_type::stop)
            setStarted(context, false);
        if (restarts && (type == filter_type::start || type == filter_type::songPosition))
            restart(context);
    }

    static void start(const PipeContext &context)
    {
        auto &state = context.stateAs<LFOState>();
        // A standing LFO has to find the tempo again; a running one keeps its speed.
        if (!started.read(*context.pipe))
            state.speed = state.advanceBefore = 0;
        setStarted(context, true);
    }
    static void restart(const PipeContext &context)
    {
        context.stateAs<LFOState>().restart();
        setStarted(context, true);
    }
    static void setStarted(const PipeContext &context, bool isStarted)
    {
        if (started.read(*context.pipe) == isStarted)
            return;
        started.write(*context.pipe, isStarted);
        context.recordChanged();
    }
};

} // namespace

const IPipe &lfoSource() { return instance<LFOSourcePipe>; }
const IPipe &lfoModifier() { return instance<LFOModifierPipe>; }

} // namespace midilib::kinds

// A sine of 1 Hz on controller 3, running and sent 16 times a second.
pipe_t make_lfo_pipe()
{
    return {
        {0x83, 0, 0, 0, 0x00, 0x84, 64, 40, 0x18, 0x24, kind::lfoSource}
    };
}
