/*
 * Drops notes by chance on two levels. If there is a period, each one is let through or dropped as
 * a whole; outside dropped periods, a note or a group of close notes is drawn by a fixed chance or
 * by velocity. Dropped notes are remembered, so that their Note Offs can be dropped with them.
 * Depending on the sync setting, MIDI clocks in process or the time in tick use up the period, and
 * both do so through spendTime.
 */
#include "engine/kinds/chance_pipe.h"

#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

// The period is in MIDI clocks when it follows the clock, else in steps of 320 microseconds.
constexpr Field chanceOfNote{3, 0, 8}, granularity{4, 0, 8}, timedChance{5, 0, 8}, sync{6, 0, 8},
    useVelocity{7, 0, 8}, period{8, 0, 16};

// clang-format off
constexpr ParamRow chanceParams[] = {
    {chance_param::granularity, granularity,  onOff,       upperHalf},
    {chance_param::chance,      chanceOfNote, atMost<100>, upTo<100>},
    {chance_param::timedChance, timedChance,  atMost<100>, upTo<100>},
    {chance_param::period,      period},
    {chance_param::sync,        sync,         onOff,       upperHalf, 1, onOff},
    {chance_param::useVelocity, useVelocity,  onOff,       upperHalf},
};
// clang-format on

struct ChanceState {
    HeldNotes dropped; // whose Note Offs are to be dropped, too
    std::uint16_t periodLeft;
    std::uint8_t chordLeft; // steps of 320 microseconds
    bool dropsPeriod, dropsChord;
};

// Lets notes or chords through by chance, and drops all of them for some periods.
class ChancePipe final : public BasePipe
{
public:
    constexpr ChancePipe() : BasePipe(chanceParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        // Compared before the base class stores the new setting, or no change could be seen.
        const bool switchesUnit =
            param == chance_param::sync && (value != 0) != getParam(context, param);
        BasePipe::setParam(context, param, value);
        // The old number would mean another length in the new unit: 24 clocks are a quarter note,
        // but 24 steps are 7.68 ms.
        if (switchesUnit)
            period.write(*context.pipe, value ? 24 : 1563); // a quarter note, half a second
        if (context.isLive() &&
            (param == bypassParam || param == chance_param::period || switchesUnit)) {
            auto &state = context.stateAs<ChanceState>();
            // With nothing left, the next clock or elapsed step begins a new period and draws
            // again. The marks go as well, since Note Offs pass without clearing them during a
            // bypass.
            state.periodLeft = 0;
            state.dropped.clear();
        }
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        if (!context.pipe->isActive())
            return context.send(event);
        auto &dropped = context.stateAs<ChanceState>().dropped;
        if (event.isNoteOn()) {
            const bool isPlayed = playsNote(context, event);
            // Written for a played note too, which removes a mark left by the same note struck
            // earlier.
            dropped.set(event.data1(), event.channel(), !isPlayed);
            if (!isPlayed)
                return;
        } else if (event.isNoteOff() && dropped.isHeld(event.data1(), event.channel())) {
            // The mark is used up, so a further Note Off for this note passes.
            dropped.set(event.data1(), event.channel(), false);
            return;
        }
        // Marks from before the silence no longer count on these channels.
        if (const ChannelSet silenced = midi_packet_get_silenced_channels(event))
            dropped.clearChannels(silenced);
        followClock(context, midi_packet_get_filter_type(event));
        context.send(event);
    }

    void tick(const PipeContext &context, std::uint8_t elapsed) const override
    {
        // Time is in steps of 320 microseconds, the unit of a period without sync; with sync,
        // followClock counts instead.
        if (!sync.read(*context.pipe))
            spendTime(context, elapsed);
        auto &left = context.stateAs<ChanceState>().chordLeft;
        // Stops at 0, where the unsigned number would otherwise wrap around to a long time.
        left -= std::min(left, elapsed);
    }

private:
    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        if (param != chance_param::period)
            return BasePipe::mappedValue(pipe, param, control);
        // Without sync, 62500 steps are 20 seconds.
        return sync.read(pipe) ? divisionOf<chancePeriodTicks>(control)
                               : squared<0, 62500>(control);
    }

    static bool happens(const PipeContext &context, std::uint32_t chance, std::uint32_t certainty)
    {
        // For 50 of 100, the remainders 0 to 49 count as a hit. A chance of 0 fails for every
        // number, and certainty uses up no random number.
        return chance == certainty || context.host->nextRandom() % certainty < chance;
    }

    static bool playsNote(const PipeContext &context, const midi_event_t &event)
    {
        // 48 steps are 15.36 ms.
        constexpr int chordTime = 48;
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<ChanceState>();
        // A dropped period overrules the other settings and starts no chord.
        if (state.dropsPeriod)
            return false;
        // Later notes share the fate of the first and do not extend the time, so a longer run of
        // notes is split into several groups.
        if (granularity.read(pipe) && state.chordLeft != 0)
            return !state.dropsChord;
        // A velocity of 127 is certain, and one of 64 passes about half of the time. For a chord,
        // the velocity of its first note decides.
        const bool plays = useVelocity.read(pipe) ? happens(context, event.data2(), 127)
                                                  : happens(context, chanceOfNote.read(pipe), 100);
        if (granularity.read(pipe)) {
            state.dropsChord = !plays;
            state.chordLeft = chordTime;
        }
        return plays;
    }

    static void followClock(const PipeContext &context, int eventType)
    {
        // The period restarts with the song, even when it does not follow the clock.
        if (eventType == filter_type::start || eventType == filter_type::songPosition)
            beginPeriod(context);
        else if (eventType == filter_type::clock && sync.read(*context.pipe))
            spendTime(context, 1);
    }

    static void spendTime(const PipeContext &context, int elapsed)
    {
        auto &left = context.stateAs<ChanceState>().periodLeft;
        // Compared before subtracting, as periodLeft is unsigned. It starts one below the length:
        // from 23, 23 clocks lead to 0 and the 24th begins the next period.
        if (left < elapsed)
            beginPeriod(context);
        else
            left -= elapsed;
    }

    static void beginPeriod(const PipeContext &context)
    {
        const pipe_t &pipe = *context.pipe;
        auto &state = context.stateAs<ChanceState>();
        const std::uint32_t length = period.read(pipe);
        // timedChance is the chance of being let through, hence the negation. A length of 0 turns
        // periods off, so none is dropped.
        state.dropsPeriod = length != 0 && !happens(context, timedChance.read(pipe), 100);
        state.periodLeft = static_cast<std::uint16_t>(lessOne(length));
    }
};

} // namespace

const IPipe &chance() { return instance<ChancePipe>; }

} // namespace midilib::kinds

// Half of the notes pass.
pipe_t make_chance_pipe()
{
    // Each note is drawn on its own. The period is set to 24 clocks, but with its chance at 100 it
    // drops nothing until that is lowered.
    return {
        {0, 0, 0, 50, 0, 100, 1, 0, 24, 0, kind::chance}
    };
}
