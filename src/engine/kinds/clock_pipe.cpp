/*
 * Sends MIDI clocks at a tempo that is set directly, by a controller or by tapping, and follows
 * Start, Continue, Stop and Song Position among the events that pass. The settings live in bit
 * fields of the pipe, the timing in ClockState. tick moves time forward and sends the clocks that
 * have come due, while process passes an event on and then adjusts the timing to it. Transport
 * buttons and the start that tapping schedules share sendTransport. A period of zero is the signal
 * between these paths: it asks sendClocks for a clock at once.
 */
#include "engine/kinds/clock_pipe.h"

#include "engine/bounded_list.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"
#include "engine/midi_pipes.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

constexpr Field tempo{4, 0, 16}; // in 1/32 beats per minute
constexpr Field followedPorts{6, 0, 16}, isRunning{8, 0, 1}, isModifier{8, 1, 1}, beat{9, 0, 3},
    measure{9, 3, 5};

// Controllers reach from 30 to 284 beats per minute: 0 gives 15 * 64 = 960 = 30 * 32, and 127
// gives 142 * 64 = 9088 = 284 * 32.
constexpr Rule mappedTempo = [](std::uint32_t control) { return (control + 15) * 64; };
// Stores one less, so that 32 beats fit into five bits: 4 is kept as 3. A value of 0 wraps to 255
// and lands above the limit.
constexpr Rule beatsPerMeasure = [](std::uint32_t value) {
    return zeroAbove<31>((value - 1) & 0xFF);
};
// The beat is a whole note divided by 2^value: 2 is a quarter note, 4 a sixteenth. Larger values
// become a quarter note.
constexpr Rule beatDuration = [](std::uint32_t value) { return value < 5 ? value : 2; };

// clang-format off
constexpr ParamRow clockParams[] = {
    {clock_param::bpm,             tempo,     same,            mappedTempo},
    {clock_param::started,         isRunning, onOff,           upperHalf},
    {clock_param::measureDuration, measure,   beatsPerMeasure, fraction<1, 4>, 1, plusOne},
    {clock_param::beatDuration,    beat,      beatDuration,    choiceOf<5>},
};
// clang-format on

bool isTransport(ParamIndex param)
{
    // These parameters must stay consecutive and in the order of the status bytes 0xFA to 0xFC,
    // because setParam adds their offset to that of Start.
    return param >= clock_param::manualStart && param <= clock_param::manualStop;
}
bool isNudge(ParamIndex param)
{
    return param == clock_param::nudgeUp || param == clock_param::nudgeDown;
}

constexpr midi_event_t clockEvent = midi_event_t::realtime(0xF8),
                       startEvent = midi_event_t::realtime(0xFA);

enum Nudge : std::uint8_t { NoNudge, Faster, Slower };

struct ClockState {
    // In 2^-19 steps of 320 microseconds.
    std::uint64_t sinceClock;
    std::uint64_t period; // 0: a clock is due

    std::uint32_t rate;                  // that the period comes from
    std::uint16_t startsIn;              // 0: it doesn't start by itself
    BoundedList<std::uint16_t, 32> taps; // their times
    Nudge nudge;
};

class BPMPipe final : public BasePipe
{
public:
    constexpr BPMPipe() : BasePipe(clockParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        if (isTransport(param) && value != 0) {
            isRunning.write(*context.pipe, param != clock_param::manualStop);
            if (context.isLive())
                sendTransport(context, midi_event_t::realtime(startEvent.status() + param -
                                                              clock_param::manualStart));
            return;
        }
        const std::uint32_t wasRunning = isRunning.read(*context.pipe);
        BasePipe::setParam(context, param, value);
        if (!context.isLive())
            return;
        auto &state = context.stateAs<ClockState>();
        // Switching the clock on or off drops the part of a period that had already passed.
        if (isRunning.read(*context.pipe) != wasRunning)
            state.sinceClock = 0;
        if (param == clock_param::bpm || param == clock_param::beatDuration)
            updatePeriod(*context.pipe, state);
        if (param == clock_param::tapTempo && value != 0)
            tap(context);
        if (isNudge(param))
            state.nudge = value == 0 ? NoNudge : param == clock_param::nudgeUp ? Faster : Slower;
    }

    bool applyMapping(const PipeContext &context, const ParamMapping &mapping,
                      std::uint8_t value) const override
    {
        const ParamIndex param = mapping.parameter;
        if (!isTransport(param) && !isNudge(param) && param != clock_param::tapTempo)
            return BasePipe::applyMapping(context, mapping, value);
        // A note presses the button however soft it is.
        const bool isController = mapping.source() == ParamMapping::ControlChange;
        // A controller has to reach 127 for transport and tapping, but 64 for a nudge. Anything
        // lower arrives as 0, which ends a nudge.
        const int lowest = !isController ? 1 : isNudge(param) ? 64 : 127;
        context.pipes->setParam(context, param, value >= lowest);
        return true;
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        context.send(event);
        followTransport(context, event);
    }

    void tick(const PipeContext &context, std::uint8_t elapsed) const override
    {
        auto &state = context.stateAs<ClockState>();
        forgetOldTaps(context);
        if (!isRunning.read(*context.pipe)) {
            if (state.startsIn == 0)
                return;
            // The minimum keeps the unsigned count from wrapping when a tick covers more time than
            // is left.
            state.startsIn -= std::min<std::uint16_t>(state.startsIn, elapsed);
            if (state.startsIn != 0)
                return;
            sendTransport(context, startEvent);
        }
        sendClocks(context, elapsed);
    }

private:
    static void sendTransport(const PipeContext &context, const midi_event_t &event)
    {
        // Needed besides followTransport, which ignores the event in bypass or when its port isn't
        // followed.
        setRunning(context, event.status() != 0xFC);
        context.send(event);
        followTransport(context, event);
    }

    static void setRunning(const PipeContext &context, bool running)
    {
        // A start or stop from elsewhere cancels the one that tapping has scheduled.
        context.stateAs<ClockState>().startsIn = 0;
        isRunning.write(*context.pipe, running);
        context.recordChanged();
    }

    static void followTransport(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        const bool hears = isModifier.read(pipe) || clock_follows_port(pipe, event.cable());
        if (!pipe.isActive() || !hears)
            return;
        auto &state = context.stateAs<ClockState>();
        switch (midi_packet_get_filter_type(event)) {
        case filter_type::songPosition:
            state.sinceClock = 0;
            state.period = 0;
            break;
        case filter_type::start:
            state.sinceClock = 0;
            [[fallthrough]];
        // Continue keeps sinceClock, unlike Start and Song Position.
        case filter_type::resume:
            state.period = 0;
            setRunning(context, true);
            break;
        case filter_type::stop:
            state.taps.clear();
            setRunning(context, false);
            break;
        }
    }

    static void sendClocks(const PipeContext &context, std::uint8_t elapsed)
    {
        constexpr int tenths[] = {10, 9, 11}; // of the period, by the nudge
        auto &state = context.stateAs<ClockState>();
        // Has to be read before updatePeriod, which replaces the zero.
        const bool isDue = state.period == 0;
        updatePeriod(*context.pipe, state);
        if (isDue)
            return context.send(clockEvent);
        const std::uint64_t period = state.period * tenths[state.nudge] / 10;
        // What is left over stays in sinceClock, so fractions of a step aren't lost: at 65.1 steps
        // per clock, most gaps are 65 steps and some are 66.
        state.sinceClock += std::uint64_t{elapsed} << 19;
        for (; state.sinceClock > period; state.sinceClock -= period)
            context.send(clockEvent);
    }

    static void updatePeriod(const pipe_t &pipe, ClockState &state)
    {
        // At 1 beat per minute a beat lasts 187500 steps. As a whole note it has 96 clocks, so one
        // takes 187500 / 96 * 2^19 = 1024000000 units; the 32 cancels the unit of the tempo. For
        // 120 quarter notes, (32 * 1024000000 << 2) / 3840 is 34133333, or 65.1 steps.
        constexpr std::uint64_t ofWholeNotes = 32 * 1'024'000'000ull; // at a tempo of 1
        const std::uint32_t rate = tempo.read(pipe) << 3 | beat.read(pipe);
        if (tempo.read(pipe) == 0 || (state.period != 0 && state.rate == rate))
            return;
        state.rate = rate;
        state.period = (ofWholeNotes << beat.read(pipe)) / tempo.read(pipe);
        state.sinceClock = std::min(state.sinceClock, state.period); // lest a burst makes up for it
    }

    static void forgetOldTaps(const PipeContext &context)
    {
        // This has to run regularly: the 16-bit times wrap after about 21 seconds, and an old tap
        // would then look recent.
        constexpr int timeout = 3 * 3125; // seconds
        auto &taps = context.stateAs<ClockState>().taps;
        if (!taps.isEmpty() &&
            elapsedTicks(taps[taps.size() - 1], context.host->nowTicks()) >= timeout)
            taps.clear();
    }

    // The unsigned result is right across a wrap too: from 65500 to 100 is 136.
    static std::uint16_t elapsedTicks(std::uint16_t from, std::uint16_t to) { return to - from; }

    // Taken from the taps; enough of them also start a clock that stands still, one beat later.
    static void tap(const PipeContext &context)
    {
        pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<ClockState>();
        if (state.taps.isFull())
            state.taps.takeFirst();
        state.taps.append(context.host->nowTicks());
        const int intervals = state.taps.size() - 1;
        const bool isWaiting = !isRunning.read(pipe) && state.startsIn == 0;
        // The field holds one beat less than the measure has, so with four beats a clock that
        // stands still needs three intervals, that is four taps.
        if (intervals == 0 || (isWaiting && intervals < static_cast<int>(measure.read(pipe))))
            return;

        constexpr std::uint32_t aMinute = 60 * 3125 * 32, fastest = 300 * 32;
        std::uint32_t span = 0;
        for (int i = 0; i < intervals; ++i)
            span += elapsedTicks(state.taps[i], state.taps[i + 1]);
        const std::uint32_t interval = span * 32 / intervals; // in 1/32 steps
        // Taps 1562 steps apart give an interval of 49984, and 192000000 / 49984 = 3841 is about
        // 120 beats per minute. The lower bound of 1 prevents a division by zero when taps fall
        // into the same step.
        tempo.write(pipe, std::min(fastest, aMinute * 32 / std::max(interval, 1u)));
        updatePeriod(pipe, state);
        if (isWaiting)
            state.startsIn = static_cast<std::uint16_t>(interval / 32);
    }
};

} // namespace

const IPipe &clock() { return instance<BPMPipe>; }

} // namespace midilib::kinds

// clang-format off
pipe_t make_bpm_pipe(bool modifier)
{
    pipe_t pipe = make_pipe(kind::clock,
                            {{clock_param::bpm, 120 * 32},
                             {clock_param::started, true},
                             {clock_param::measureDuration, 4},
                             {clock_param::beatDuration, 2}});
    pipe_set_modifier_form(pipe, modifier);
    return pipe;
}
// clang-format on

bool clock_follows_port(const pipe_t &pipe, int port)
{
    return midilib::kinds::followedPorts.read(pipe) >> port & 1;
}
