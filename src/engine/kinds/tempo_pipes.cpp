/*
 * Thins, shifts or delays MIDI clock and the other real-time messages with three pipes. The
 * divider counts clocks in the pipe's own record, while the other two keep their progress in the
 * context's state. The tempo delay works in whole clocks, which it drops or adds, and the sync
 * shift queues events with their arrival time and sends them from tick(). Changing a delay on a
 * live pipe corrects what is under way, so both override setParam().
 */
#include "engine/kinds/tempo_pipes.h"

#include "engine/bounded_list.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

// Tests only the 16 bits that the divisor field can hold: 65536 would be stored as 0, so it
// becomes 1 too.
constexpr Rule atLeastOne = [](std::uint32_t value) { return value & 0xFFFF ? value : 1; };
constexpr Rule thirteenBits = [](std::uint32_t value) { return value & 0x1FFF; };
// Control 0 gives -24, which wraps as an unsigned number; its low 16 bits read back as -24 from
// the signed field. Control 127 gives 103.
constexpr Rule fromMinus24 = [](std::uint32_t control) { return control - 24; };
// Adding 63 rounds to the nearest step. Control 127 gives 3125 steps of 320 microseconds, exactly
// one second, and control 1 gives 25, or 8 ms.
constexpr Rule upToASecond = [](std::uint32_t control) { return (control * 3125 + 63) / 127; };

constexpr Field divisor{0, 0, 16}, clocksCounted{2, 0, 16};
constexpr Field delayInClocks{0, 0, 16, true};
constexpr Field delay{4, 0, 16}; // in 320 microseconds

// clang-format off
constexpr ParamRow tempoDividerParams[] = {
    {tempo_divider_param::divideBy, divisor, atLeastOne, fraction<1, 2>}, // one clock in so many passes
};
constexpr ParamRow tempoDelayParams[] = {
    {sync_delay_param::delayBy, delayInClocks, same, fromMinus24},
};
constexpr ParamRow syncShiftParams[] = {
    {sync_delay_param::delayBy, delay, thirteenBits, upToASecond, 1, thirteenBits},
};
// clang-format on

class TempoDividerPipe final : public BasePipe
{
public:
    constexpr TempoDividerPipe() : BasePipe(tempoDividerParams) {}

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        // While bypassed, isNext() isn't called, so the count stands still.
        if (!context.pipe->isActive() || isNext(*context.pipe, event))
            context.send(event);
    }

private:
    static bool isNext(pipe_t &pipe, const midi_event_t &event)
    {
        const int type = midi_packet_get_filter_type(event);
        const std::uint32_t count = clocksCounted.read(pipe) + 1;
        // With a divisor of 3, counts 1 and 2 are held back and the third clock passes and resets
        // the count. A divisor lowered below the count lets the next clock through at once.
        const bool isHeldBack = type == filter_type::clock && count < divisor.read(pipe);
        // A start resets the count, so the first clock after it counts as 1. Other messages pass
        // without touching it.
        if (type == filter_type::clock || type == filter_type::start)
            clocksCounted.write(pipe, isHeldBack ? count : 0);
        return !isHeldBack;
    }
};

struct TempoDelayState {
    bool hasBegun;
    std::int32_t clocksToDrop; // starts as the delay, also as a negative one, which drops nothing
};

// From a start on, runs some clocks behind, or ahead.
class TempoDelayPipe final : public BasePipe
{
public:
    constexpr TempoDelayPipe() : BasePipe(tempoDelayParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        const int before = delayOf(context);
        BasePipe::setParam(context, param, value);
        if (!context.isLive() || !context.pipe->isActive())
            return;
        // Positive when the delay grew. A change of another parameter gives 0, and then nothing
        // below has an effect.
        const int longer = static_cast<std::int16_t>(delayOf(context) - before);
        std::int32_t &clocksToDrop = context.stateAs<TempoDelayState>().clocksToDrop;
        // A shorter delay first gives up the clocks that it has not dropped yet.
        const int missing = clocksToDrop >= 0 ? std::max(-longer - clocksToDrop, 0) : 0;
        // Going from 10 clocks to 4 with 2 still to drop, longer is -6 and missing is 4: the count
        // ends at 0 and four clocks go out to catch up. With 7 still to drop, missing is 0 and the
        // count becomes 1.
        clocksToDrop += longer + missing;
        sendClocks(context, missing);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive() || event.codeIndex() != code_index::singleByte)
            return context.send(event);
        const int type = midi_packet_get_filter_type(event), delayBy = delayOf(context);
        const bool isClock = type == filter_type::clock, isStart = type == filter_type::start;
        auto &[hasBegun, clocksToDrop] = context.stateAs<TempoDelayState>();
        // The first single-byte message of whatever type uses this up.
        const bool isFirst = !std::exchange(hasBegun, true);
        if (isFirst)
            clocksToDrop = delayBy < 0 ? delayBy : clocksToDrop + delayBy;
        // Each start begins the delay anew. The start itself is sent at once; with a delay of 6,
        // the next six clocks are dropped and the seventh passes.
        if (delayBy >= 0 && isStart)
            clocksToDrop = delayBy;
        if (delayBy >= 0 && isClock && clocksToDrop > 0) {
            --clocksToDrop;
            return;
        }
        context.send(event);
        // Being ahead means extra clocks right after the start, which must be out first: a delay
        // of -24 adds 24. A stream joined at a clock gets the same lead. For a delay of zero or
        // more the count isn't positive, and nothing is added.
        if (isStart || (isFirst && isClock))
            sendClocks(context, -delayBy);
    }

private:
    static int delayOf(const PipeContext &context)
    {
        return static_cast<int>(delayInClocks.read(*context.pipe));
    }

    static void sendClocks(const PipeContext &context, int count)
    {
        for (int i = 0; i < count; ++i)
            context.send(midi_event_t::realtime(0xF8));
    }
};

// A real-time event, and when it came.
struct DelayedEvent {
    // Only the low bits of the tick count and of the status are kept. 0xFA is stored as 2, and
    // event() restores it by setting the bits of 0xF8.
    std::uint16_t time : 13, number : 3;

    midi_event_t event() const { return midi_event_t::realtime(0xF8 | number); }
};
using DelayedEvents = BoundedList<DelayedEvent, 137>;

class SyncShiftMsPipe final : public BasePipe
{
public:
    constexpr SyncShiftMsPipe() : BasePipe(syncShiftParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        // Has to be worked out before the base class writes the bypass, or the pipe would already
        // look bypassed.
        const bool endsDelay =
            param == bypassParam && value != 0 && !pipe_is_bypassed(*context.pipe);
        BasePipe::setParam(context, param, value);
        if (context.isLive() && endsDelay)
            sendTransport(context);
        else if (context.isLive())
            sendDue(context);
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive() || event.codeIndex() != code_index::singleByte ||
            delay.read(*context.pipe) == 0)
            return context.send(event);
        if (midi_packet_get_filter_type(event) == filter_type::none)
            return;
        DelayedEvent delayed;
        delayed.time = context.host->nowTicks() & 0x1FFF;
        delayed.number = event.status() & 7;
        context.stateAs<DelayedEvents>().append(delayed);
    }

    void tick(const PipeContext &context, std::uint8_t) const override { sendDue(context); }

private:
    static void sendDue(const PipeContext &context)
    {
        auto &events = context.stateAs<DelayedEvents>();
        const std::uint32_t now = context.host->nowTicks();
        // Events wait in order of arrival, so checking the first is enough. The age is taken
        // modulo 8192, which survives the wrap of the stored time: stored at 8190 and looked at in
        // tick 8200, an event is 10 ticks old.
        while (!events.isEmpty() && thirteenBits(now - events[0].time) >= delay.read(*context.pipe))
            context.send(events.takeFirst().event());
    }

    // A start or stop must not get lost; a late clock is worth nothing.
    static void sendTransport(const PipeContext &context)
    {
        auto &events = context.stateAs<DelayedEvents>();
        for (const DelayedEvent &delayed : events) {
            if (midi_packet_is_significant(delayed.event()))
                context.send(delayed.event());
        }
        events.clear();
    }
};

} // namespace

const IPipe &tempoDivider() { return instance<TempoDividerPipe>; }
const IPipe &tempoDelay() { return instance<TempoDelayPipe>; }
const IPipe &syncShift() { return instance<SyncShiftMsPipe>; }

} // namespace midilib::kinds

// clang-format off
pipe_t make_tempo_divider_pipe(std::uint16_t divideBy)
{
    return make_pipe(kind::tempoDivider, {{tempo_divider_param::divideBy, divideBy}});
}

pipe_t make_tempo_delay_pipe(std::int16_t delayBy)
{
    return make_pipe(kind::tempoDelay, {{sync_delay_param::delayBy, delayBy}});
}
// clang-format on

pipe_t make_sync_shift_pipe() { return make_pipe(kind::syncShift, {}); }
