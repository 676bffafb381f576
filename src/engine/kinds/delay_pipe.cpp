/*
 * Repeats notes as echoes that can change in loudness and pitch. A Note On is recorded as an Echo
 * in DelayState or, without overdub, tied to an existing echo of the same note; endNote later
 * finds the echo that its key belongs to. playEchoes walks the list and lets playEcho end, repeat
 * or give up an entry. It is driven by MIDI clocks when synced and by tick otherwise, and now()
 * supplies the time in the same unit. Start times of one unit are meaningless in the other, so a
 * change of sync empties the list.
 */
#include "engine/kinds/delay_pipe.h"

#include "engine/bounded_list.h"
#include "engine/clock_divisions.h"
#include "engine/kind_params.h"
#include "engine/kinds/kinds.h"

#include <algorithm>

namespace midilib::kinds {
namespace {

// Times are MIDI clocks when synced, else steps of 320 microseconds.
constexpr Field delayTime{0, 0, 16}, repetitions{3, 0, 8}, noteLength{4, 0, 16}, feedback{6, 0, 8},
    dryWet{7, 0, 8}, infinite{8, 0, 1}, sync{8, 1, 1}, fixedLength{8, 2, 1}, overdub{8, 3, 1},
    pitchShift{9, 0, 8, true};

// The square gives fine control over small counts: 8 gives 1, 64 gives 64 and 127 gives 255.
constexpr Rule upTo255Squared = [](std::uint32_t control) {
    return (255 * control * control + 126) / (127 * 127);
};

// clang-format off
constexpr ParamRow delayParams[] = {
    {delay_param::delayTime,   delayTime,   same,  squared<4, 12500>},
    {delay_param::noteLength,  noteLength,  same,  squared<4, 12500>},
    {delay_param::repetitions, repetitions, same,  upTo255Squared},
    {delay_param::feedback,    feedback,    same,  upTo<255>},
    {delay_param::dryWet,      dryWet,      same,  upTo<255>},
    {delay_param::infinite,    infinite,    onOff, upperHalf},
    {delay_param::sync,        sync,        onOff, upperHalf},
    {delay_param::fixedLength, fixedLength, onOff, upperHalf},
    {delay_param::overdub,     overdub,     onOff, upperHalf},
    {delay_param::pitchShift,  pitchShift,  same,  fromCentre},
};
// clang-format on

// A note that was played, and is played again and again.
struct Echo {
    std::uint16_t start;  // when it was played or repeated last
    // Since 0 marks a held key, a measured or stretched length must be at least 1.
    std::uint16_t length; // of the note as it was played; 0: its key is still down
    std::uint8_t note, velocity;
    std::uint8_t left; // repetitions
    std::uint8_t channel : 4, isSounding : 1;
    std::uint8_t isPlayedOver : 1; // by a key that is down and records no echo

    // A key can be down without recording anything, so both cases count.
    bool isKeyDown() const { return length == 0 || isPlayedOver; }
    midi_event_t noteOff() const { return midi_event_t::noteOff(channel, note); }
};
using Echoes = BoundedList<Echo, 33>;

struct DelayState {
    // In the order of recording, which isn't the order of start, as repetitions renew that.
    Echoes echoes;
    std::uint16_t clocks, lastClock; // the count of MIDI clocks, and the time of the last
};

bool isAny(const Echo &) { return true; }
bool isPlaying(const Echo &echo) { return echo.isSounding || echo.isPlayedOver; }
bool isHeld(const Echo &echo) { return echo.length == 0; }

// A balance of 127 leaves notes and echoes as they are; less makes echoes softer, more the notes.
int dryVelocity(const pipe_t &pipe, int velocity)
{
    const int balance = static_cast<int>(dryWet.read(pipe));
    // 192 turns a velocity of 100 into 100 * 63 / 128 = 49, and 255 silences the played note.
    return balance <= 127 ? velocity : velocity * (255 - balance) / 128;
}
int wetVelocity(const pipe_t &pipe, int velocity)
{
    const int balance = static_cast<int>(dryWet.read(pipe));
    return balance >= 127 ? velocity : velocity * balance / 128;
}
int nextVelocity(const pipe_t &pipe, int velocity)
{
    // 128 keeps the loudness, less fades and more grows up to 127. With 115, a velocity of 100
    // goes to 89, 79 and 70.
    return std::min(velocity * static_cast<int>(feedback.read(pipe)) / 128, 127);
}

class DelayPipe final : public BasePipe
{
public:
    constexpr DelayPipe() : BasePipe(delayParams) {}

    void setParam(const PipeContext &context, ParamIndex param, std::uint32_t value) const override
    {
        pipe_t &pipe = *context.pipe;
        const pipe_t before = pipe;
        BasePipe::setParam(context, param, value);
        // Setting the same value again must not reset the times below or cut off echoes.
        if (pipe == before)
            return;
        if (param == delay_param::sync) {
            // The old numbers mean nothing in the other unit.
            delayTime.write(pipe, value ? 24 : 781);  // a quarter note, 250 ms
            noteLength.write(pipe, value ? 24 : 312); // a quarter note, 100 ms
        }
        if (context.isLive() && (param == bypassParam || param == delay_param::sync))
            endEchoes(context);
        else if (context.isLive() && param == delay_param::delayTime)
            stretch(context, delayTime.read(before), delayTime.read(pipe));
    }

    void process(const PipeContext &context, const midi_event_t &event) const override
    {
        const pipe_t &pipe = *context.pipe;
        if (!pipe.isActive())
            return context.send(event);
        if (event.isNoteOn())
            return delayTime.read(pipe) == 0 ? playAtOnce(context, event)
                                             : startNote(context, event);
        if (event.isNoteOff())
            return endNote(context, event);

        const int type = midi_packet_get_filter_type(event);
        auto &state = context.stateAs<DelayState>();
        // Echoes due on this clock go out before the clock itself, which is sent at the end.
        if (type == filter_type::clock && sync.read(pipe)) {
            ++state.clocks;
            state.lastClock = context.host->nowTicks();
            playEchoes(context);
        } else if (type == filter_type::stop) {
            endEchoes(context);
        }
        if (const ChannelSet released = midi_packet_get_released_channels(event))
            releaseKeys(context, released);
        context.send(event);
    }

    void tick(const PipeContext &context, std::uint8_t) const override
    {
        if (!sync.read(*context.pipe))
            return playEchoes(context);
        constexpr int aSecond = 3125;
        auto &lastClock = context.stateAs<DelayState>().lastClock;
        const std::uint16_t now = context.host->nowTicks();
        // When the clock stays away for a second without a Stop, the echoes would hang, so they
        // are ended. Moving lastClock on makes this happen once a second at most.
        if (static_cast<std::uint16_t>(now - lastClock) >= aSecond) {
            lastClock = now;
            endEchoes(context);
        }
    }

private:
    std::optional<std::uint32_t> mappedValue(const pipe_t &pipe, ParamIndex param,
                                             std::uint8_t control) const override
    {
        // When synced, a controller picks from a table of note divisions, because the curve of the
        // parameter table is meant for steps of 320 microseconds.
        return (param == delay_param::delayTime || param == delay_param::noteLength) &&
                       sync.read(pipe)
                   ? divisionOf<timeDivisionTicks>(control)
                   : BasePipe::mappedValue(pipe, param, control);
    }

    static std::uint16_t now(const PipeContext &context)
    {
        return sync.read(*context.pipe) ? context.stateAs<DelayState>().clocks
                                        : context.host->nowTicks();
    }
    static std::uint16_t ageOf(const PipeContext &context, const Echo &echo)
    {
        // The 16-bit difference stays right when the count wraps, as long as less than a full
        // round has passed.
        return now(context) - echo.start;
    }

    // Of the echoes of a note that fit, the one that began last; null: none.
    template <typename Condition>
    static Echo *find(const PipeContext &context, int channel, int note, Condition fits)
    {
        Echo *newest = nullptr;
        for (Echo &echo : context.stateAs<DelayState>().echoes) {
            // With equal ages, the later entry in the list wins.
            if (echo.channel == channel && echo.note == note && fits(echo) &&
                (!newest || ageOf(context, echo) <= ageOf(context, *newest)))
                newest = &echo;
        }
        return newest;
    }

    static void silence(const PipeContext &context, Echo &echo)
    {
        // The flag makes sure that a Note On is answered once, however many paths end the echo.
        if (echo.isSounding)
            context.send(echo.noteOff());
        echo.isSounding = false;
    }

    static void startNote(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        const int channel = event.channel(), note = event.data1();
        const int velocity = dryVelocity(pipe, event.data2());
        // The note is about to sound again, so its echo gets a Note Off first. If the balance
        // mutes the played note, the echo may go on.
        if (Echo *const playing = find(context, channel, note, isPlaying);
            playing && velocity > 0) {
            silence(context, *playing);
            playing->isPlayedOver = false;
        }
        if (overdub.read(pipe)) {
            record(context, event, velocity > 0);
        } else {
            Echo *echo = find(context, channel, note, isPlaying);
            if (!echo)
                echo = find(context, channel, note, isAny);
            if (echo) {
                // Without overdub the key records nothing but borrows an echo of its note. That
                // echo keeps its rhythm silently while the key is down, and its isSounding flag
                // makes endNote send the Note Off.
                echo->isPlayedOver = true;
                echo->isSounding |= velocity > 0;
            }
        }
        // A Note On with velocity 0 would count as a Note Off, so a muted note isn't sent at all.
        if (velocity > 0)
            context.send(event.withData2(velocity));
    }

    static void record(const PipeContext &context, const midi_event_t &event, bool isSounding)
    {
        auto &echoes = context.stateAs<DelayState>().echoes;
        if (echoes.isFull()) {
            // The entry that gives way may still sound, and nothing else would end its note once
            // it is gone.
            silence(context, echoes[0]);
            echoes.takeFirst();
        }
        Echo echo{};
        echo.start = now(context);
        echo.note = event.data1();
        // The velocity as played, not the one after the balance, so that muting the played notes
        // doesn't mute their echoes.
        echo.velocity = event.data2();
        // Endless echoes don't count down; the 1 just has to differ from 0, which means that the
        // echo has run out.
        echo.left = infinite.read(*context.pipe) ? 1 : repetitions.read(*context.pipe);
        echo.channel = event.channel();
        echo.isSounding = isSounding;
        echoes.append(echo);
    }

    static void endNote(const PipeContext &context, const midi_event_t &event)
    {
        const int channel = event.channel(), note = event.data1();
        // A key that is still being recorded comes first, as its release sets the length of the
        // echoes. Otherwise the key may be one that plays over an echo.
        Echo *echo = find(context, channel, note, isHeld);
        if (!echo)
            echo = find(context, channel, note, isPlaying);
        if (echo) {
            releaseKey(context, *echo);
            // Sends nothing if the note has already ended, for example because of a fixed length.
            silence(context, *echo);
        } else if (!find(context, channel, note, isAny)) {
            // No echo knows the note, for example after endEchoes has emptied the list under a
            // held key, so the Note Off has to pass.
            context.send(midi_event_t::noteOff(channel, note));
        }
    }

    static void measureLength(const PipeContext &context, Echo &echo)
    {
        if (isHeld(echo))
            echo.length = std::max<std::uint16_t>(ageOf(context, echo), 1);
    }

    static void releaseKey(const PipeContext &context, Echo &echo)
    {
        measureLength(context, echo);
        echo.isPlayedOver = false;
    }

    // No Note Offs will come for the keys on these channels. Their notes still get the Note Offs of
    // this pipe: the release may not reach the channel on which they sound in the end.
    static void releaseKeys(const PipeContext &context, ChannelSet channels)
    {
        for (Echo &echo : context.stateAs<DelayState>().echoes) {
            if (channels >> echo.channel & 1)
                releaseKey(context, echo);
        }
    }

    static void playEchoes(const PipeContext &context)
    {
        // Without a delay, echoes that are on their way come at once. Endless ones would not stop.
        if (delayTime.read(*context.pipe) == 0 && infinite.read(*context.pipe))
            return endEchoes(context);
        auto &echoes = context.stateAs<DelayState>().echoes;
        // The pointer stays put after a removal, since the next echo has then moved to its place.
        // playEcho must not add or remove entries itself.
        for (Echo *echo = echoes.begin(); echo != echoes.end();) {
            if (playEcho(context, *echo)) {
                ++echo;
            } else {
                silence(context, *echo);
                echoes.remove(echo);
            }
        }
    }

    // False: the echo has run out and is to be removed.
    static bool playEcho(const PipeContext &context, Echo &echo)
    {
        const pipe_t &pipe = *context.pipe;
        const std::uint16_t age = ageOf(context, echo);
        if (age < delayTime.read(pipe)) {
            const bool isFixed = fixedLength.read(pipe);
            // A fixed length also cuts off a note whose key is still down, unless the key plays
            // over an echo.
            const bool isOver =
                isFixed ? age >= noteLength.read(pipe) : !isHeld(echo) && age >= echo.length;
            if (isOver && !echo.isPlayedOver)
                silence(context, echo);
            return true;
        }

        // A key that is being recorded replaces the older echoes of its note.
        const Echo *const newest = find(context, echo.channel, echo.note, isAny);
        if (newest != &echo && isHeld(*newest) && !echo.isPlayedOver)
            return false;
        const int velocity = nextVelocity(pipe, echo.velocity);
        if (echo.left != 0 && velocity != 0) {
            repeat(context, echo, velocity);
            return true;
        }
        // An echo that has run out stays while a key plays over it, as endNote needs it for the
        // Note Off. Once the key is up, it goes when the next delay time has passed.
        echo.left = 0;
        echo.start = now(context);
        return echo.isPlayedOver;
    }

    // Moves the echo on by one repetition and sounds it if nothing is in the way. The state
    // changes even when the echo stays silent, so that it keeps time and fades under a key that
    // plays over it.
    static void repeat(const PipeContext &context, Echo &echo, int velocity)
    {
        const pipe_t &pipe = *context.pipe;
        if (!infinite.read(pipe))
            echo.left = static_cast<std::uint8_t>(std::min(echo.left - 1u, repetitions.read(pipe)));
        echo.velocity = static_cast<std::uint8_t>(velocity);
        // Must come before start changes, since the length is measured from it. A key held beyond
        // the delay time gets the time up to here as its length.
        measureLength(context, echo);
        echo.start = now(context);
        if (echo.isPlayedOver)
            return;

        silence(context, echo);
        const int note = echo.note + static_cast<int>(pitchShift.read(pipe));
        const int wet = wetVelocity(pipe, velocity);
        // The shift adds up from one repetition to the next: 100 with a shift of 12 gives 112 and
        // 124, and then the echo ends because 136 is no note.
        if (wet == 0 || note < 0 || note > 127) {
            echo.left = 0;
            return;
        }
        // Two echoes can meet on one note when the pitch shifts. The one that sounds gives way,
        // but a note under a pressed key isn't disturbed.
        if (Echo *const other = find(context, echo.channel, note, isPlaying)) {
            if (other->isPlayedOver)
                return;
            silence(context, *other);
        }
        echo.note = static_cast<std::uint8_t>(note);
        echo.isSounding = true;
        context.send(midi_event_t::noteOn(echo.channel, note, wet));
    }

    // Keeps each echo at its place between two repetitions.
    static void stretch(const PipeContext &context, std::uint32_t before, std::uint32_t after)
    {
        // There is no ratio to or from a delay of zero.
        if (before == 0 || after == 0)
            return;
        const auto stretched = [&](std::uint32_t time) {
            return static_cast<std::uint16_t>(
                std::min((time * after + before / 2) / before, 0xFFFFu));
        };
        for (Echo &echo : context.stateAs<DelayState>().echoes) {
            echo.start = now(context) - stretched(ageOf(context, echo));
            if (!isHeld(echo))
                echo.length = std::max<std::uint16_t>(stretched(echo.length), 1);
        }
    }

    // Held notes go on until their keys come up.
    static void endEchoes(const PipeContext &context)
    {
        auto &echoes = context.stateAs<DelayState>().echoes;
        for (Echo &echo : echoes) {
            if (!echo.isKeyDown())
                silence(context, echo);
        }
        echoes.clear();
    }

    // Without a delay all repetitions come together.
    static void playAtOnce(const PipeContext &context, const midi_event_t &event)
    {
        const pipe_t &pipe = *context.pipe;
        int note = event.data1(), velocity = event.data2();
        const std::uint32_t count = repetitions.read(pipe);
        // With repetitions the played note is sent even at velocity 0, followed by its Note Off;
        // without them, its Note Off comes from the key by way of endNote.
        if (const int dry = dryVelocity(pipe, velocity); dry > 0 || count > 0)
            context.send(event.withData2(dry));
        if (count > 0)
            context.send(midi_event_t::noteOff(event.channel(), note));
        for (std::uint32_t i = 0; i < count; ++i) {
            note += static_cast<int>(pitchShift.read(pipe));
            if (note < 0 || note > 127)
                return;
            velocity = nextVelocity(pipe, velocity);
            // The balance applies to what is sent, not to the velocity that the next repetition
            // starts from.
            context.send(event.withData1(note).withData2(wetVelocity(pipe, velocity)));
            context.send(midi_event_t::noteOff(event.channel(), note));
        }
    }
};

} // namespace

const IPipe &delay() { return instance<DelayPipe>; }

} // namespace midilib::kinds

// Four echoes, 16 clocks apart, each at 90 % of the one before.
pipe_t make_delay_pipe()
{
    // 0x0A sets sync and overdub, bits 1 and 3 of that byte. The feedback of 115 is 115 / 128,
    // about 90 %.
    return {
        {16, 0, 0, 4, 12, 0, 115, 127, 0x0A, 0, kind::delay}
    };
}
