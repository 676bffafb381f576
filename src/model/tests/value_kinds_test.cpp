/*
 * Pins how pipes that remap, transform, scale or time messages are stored, described and edited.
 * Each _data slot fills a table through a pipe_tables helper, and the slot of the same name checks
 * one row at a time. The tables follow a value on its way: the bytes of a new pipe, what a
 * parameter keeps after a write, the line an editor shows for it, and the raw write that an edit
 * causes. Stored and shown values often differ in base or scale, so the same conversions turn up
 * in both directions.
 */
#include "engine/kinds/clock_pipe.h"
#include "engine/kinds/harmony_pipes.h"
#include "engine/kinds/remap_pipes.h"
#include "engine/kinds/tempo_pipes.h"
#include "engine/kinds/transform_pipe.h"
#include "engine/kinds/value_pipes.h"
#include "model/tests/pipe_tables.h"

using pipe_tables::after;

namespace {

constexpr std::uint32_t controlChange = 1, channelPressure = 3; // sources of Rescale and Limiter

} // namespace

// Pipes that change notes, channels, controllers, values and the clock.
class ValueKindsTest : public QObject
{
    Q_OBJECT

private slots:
    // In each record the first ten bytes hold the values and the eleventh tells the kind.
    void makesRecords_data()
    {
        const auto row = pipe_tables::records();
        // 200 is 0xC8 and keeps its low seven bits, 0x48; in the next row channel 16 keeps its low
        // four bits, 0.
        row("Note Remap", make_note_remap_pipe(1, 127, 200, 3),
            "01 7f 48 03 00 00 00 00 00 00 03 00");
        row("Channel Remap", make_channel_remap_pipe(0, 15, 16, 3),
            "00 0f 00 03 00 00 00 00 00 00 07 00");
        row("CC Remap", make_cc_remap_pipe(0, 127, 64, 3), "00 7f 40 03 00 00 00 00 00 00 12 00");
        row("Transpose", make_transpose_pipe(-5), "fb 00 00 00 00 00 00 00 00 00 05 00");
        // Numbers of two bytes have the low byte first: 384 is 0x0180 and becomes 80 01.
        row("Velocity Amp", make_velocity_amp_pipe(384), "80 01 00 00 00 00 00 00 00 00 06 00");
        row("Rescale", make_rescale_pipe(), "00 7f 00 7f 80 00 00 00 00 00 19 00");
        row("Limiter", make_limiter_pipe(), "00 7f 00 00 80 00 00 00 00 00 13 00");
        row("Transform", make_transform_pipe(), "c4 00 02 06 fc 01 ff 01 a0 00 14 00");
        row("Equalizer", make_equalizer_pipe(), "40 40 40 00 00 00 00 00 00 00 18 00");
        row("Harmonizer", make_harmonizer_pipe({4, -5}), "04 fb 00 00 00 00 00 00 00 0b 0a 00");
        // A division by 0 is stored as 1.
        row("Tempo Divider", make_tempo_divider_pipe(0), "01 00 00 00 00 00 00 00 00 00 08 00");
        row("Sync Delay", make_tempo_delay_pipe(-3), "fd ff 00 00 00 00 00 00 00 00 09 00");
        // The tempo counts in steps of 1/32 BPM: 120 * 32 = 3840 = 0x0F00, seen as 00 0f in the
        // fifth and sixth byte. A clock in a chain differs in one bit of the ninth byte.
        row("Clock", make_bpm_pipe(false), "00 00 00 00 00 0f 00 00 01 1a 0d 00");
        row("Clock in a chain", make_bpm_pipe(true), "00 00 00 00 00 0f 00 00 03 1a 0d 00");
        row("Sync Delay Ms", make_sync_shift_pipe(), "00 00 00 00 00 00 00 00 00 00 21 00");
    }
    void makesRecords() { pipe_tables::checkRecord(); }

    // All fields of the Transform pipe share bytes with others.
    void packsTransform()
    {
        constexpr std::uint32_t values[] = {1, 12, 5, 3,  4,  100, 27, 0, 9,
                                            0, 14, 2, 33, 94, 21,  86, 1, 0};
        pipe_t pipe = make_transform_pipe();
        // All parameters are written before the first is read back, so a field that spills into a
        // neighbour's bits shows up. The argument 100 of parameter 6, for example, sits one bit up
        // in the fourth byte, as 0xC8. Parameters count from 1, the array from 0.
        for (ParamIndex param = 1; param <= 18; ++param)
            pipe_set_param(pipe, param, values[param - 1]);

        const pipe_t packed{
            {0x5C, 0x61, 0x6D, 0xC8, 0x7A, 0x43, 0x58, 0x2B, 0x40, 0xE9, 20}
        };
        QVERIFY(pipe == packed);
        for (ParamIndex param = 1; param <= 18; ++param)
            QCOMPARE(pipe_get_param(pipe, param), values[param - 1]);
    }

    void storesOnlyWhatFits_data()
    {
        const auto row = pipe_tables::values();
        const pipe_t transform = make_transform_pipe(), clock = make_bpm_pipe(false);
        const pipe_t pressure = after(make_rescale_pipe(), 1, channelPressure);
        // The columns are the pipe, the parameter, the value written and the value read back.
        // There are 17 message types, 0 to 16, so 17 is refused and the old type stays.
        row("no such message to wait for", transform, 2, 17, 0);
        row("no such message to build", transform, 3, 17, 3);
        row("no such source", transform, 12, 6, 0);
        // A channel keeps the low four bits of 0x23, which is 3, while the controller in the next
        // row keeps all of it.
        row("channel of a pressure", pressure, 6, 0x23, 3);
        row("controller of a limiter", make_limiter_pipe(), 4, 0x23, 0x23);
        row("no steps per octave", make_harmonizer_pipe({}), 11, 0, 12);
        row("no beats per measure", clock, 22, 0, 1);
        row("too many beats per measure", clock, 22, 33, 1);
        // The five durations have the indices 0 to 4; 7 leaves index 2, shown as 4, in place.
        row("no such beat", clock, 23, 7, 2);
        // Here the old value does not stay: writing 0 over 4 gives 1.
        row("no division", make_tempo_divider_pipe(4), 1, 0, 1);
    }
    void storesOnlyWhatFits() { pipe_tables::checkValue(); }

    void startsAndStopsTheClock()
    {
        // The lambda changes this one clock, so each check starts from the state the last one left
        // and their order matters.
        pipe_t clock = make_bpm_pipe(false);
        const auto isStartedAfter = [&clock](ParamIndex command, bool pressed) {
            pipe_set_param(clock, command, pressed);
            return pipe_get_param(clock, 2) != 0;
        };
        QVERIFY(!isStartedAfter(21, true));
        // Releasing the start button must not start a stopped clock.
        QVERIFY(!isStartedAfter(19, false));
        QVERIFY(isStartedAfter(19, true));
        QVERIFY(!isStartedAfter(21, true));
        QVERIFY(isStartedAfter(20, true));
    }

    void describesParameters_data()
    {
        // A line has the parameter with its token, the label, the value for the editor with its
        // bounds, and the text shown. A fifth part marks a parameter that cannot be used at
        // present.
        const auto row = pipe_tables::lines();
        row(make_note_remap_pipe(0, 127, 60, 72),
            "3 outLow | Out Low | note 60 of 0..127 | note 60 of 0..127");
        // Channels are stored from 0 and shown from 1.
        row(make_channel_remap_pipe(0, 15, 0, 15),
            "2 inHigh | In High | 16 of 1..16 | 16 of 1..16");
        row(make_cc_remap_pipe(0, 127, 0, 127),
            "4 outHigh | Out High | 127 of 0..127 | 127 of 0..127");
        row(make_transpose_pipe(0), "1 semitones | Semitones | 0 of -127..127 | +0");
        // -128 fits into the byte but lies outside the editor's bounds, so it is shown as -127.
        row(make_transpose_pipe(-128), "1 semitones | Semitones | -127 of -127..127 | -127");
        // 256 stands for 100%, so 384 is 150%. The largest two-byte value gives the upper bound:
        // 65535 * 100 / 256 is 25599 after rounding down.
        row(make_velocity_amp_pipe(384),
            "1 amplification | Amplification | 150 of 0..25599 | 150%");

        // The inner call comes first: parameter 7 turns off the match with every id, then 6 sets
        // the id. Until then the id shows N/A though its editor keeps a value.
        const pipe_t anyId = make_rescale_pipe(), oneId = after(after(anyId, 7, false), 6, 9);
        row(anyId, "1 kind | Kind | noteVelocity of 4 | Note Velocity");
        row(anyId, "6 id | Id | note 0 of 0..127 | N/A");
        row(oneId, "6 id | Id | note 9 of 0..127 | note 9 of 0..127");
        // The source decides how the same stored 9 is read: as note 9, controller 9 or channel 10.
        row(after(oneId, 1, controlChange), "6 id | Id | 9 of 0..127 | 9 of 0..127");
        row(after(oneId, 1, channelPressure), "6 id | Id | 10 of 1..16 | 10 of 1..16");

        const pipe_t transform = make_transform_pipe(), fromClock = after(transform, 2, 14);
        row(transform, "4 outputData1Source | Set CC Number to | arg1 of 6 | Arg 1");
        row(transform, "5 outputData2Source | Set Value to | inputData2 of 6 | Velocity");
        row(transform, "6 arg1 | Argument 1 | 3 of 0..127 | 3 of 0..127");
        row(transform, "8 prioritizeRealtime | Prioritize Real-Time | Yes | N/A");
        row(transform, "9 inputChannel | Work with Channel | 1 of 1..16 | N/A");
        // The label is put together from the input type; with a clock message as input it becomes
        // (Unused) below.
        row(transform, "13 inputData1RangeLow | Work with Note Number in Range Low | "
                       "note 0 of 0..127 | note 0 of 0..127");
        row(fromClock, "12 outputChannelSource | Set Channel to | incomingChannel of 3 | N/A");
        row(fromClock, "13 inputData1RangeLow | (Unused) | 0 of 0..127 | 0 of 0..127");
        row(after(transform, 3, 0), "6 arg1 | Argument 1 | note 3 of 0..127 | note 3 of 0..127");
        row(after(transform, 3, 4), "5 outputData2Source | (Unused) | inputData2 of 6 | Velocity");
        // The switch is Yes throughout, but its text is N/A until the output type is one it
        // applies to.
        row(after(transform, 3, 8), "8 prioritizeRealtime | Prioritize Real-Time | Yes | Yes");
        row(after(transform, 1, 3), "3 outputType | Into | controlChange of 17 | N/A");

        const pipe_t equalizer = make_equalizer_pipe(), pitchBend = after(equalizer, 4, 5);
        // 64 stands for 100%, so 255 is 398%. The editor stops at 200 while the text shows what is
        // stored.
        row(after(equalizer, 1, 255), "1 low | Low | 200 of 0..200 | 398%");
        row(equalizer, "5 anyId | Any Id? |  | N/A | unavailable");
        row(equalizer, "6 id | Id |  | N/A | unavailable");
        row(after(equalizer, 4, 3), "6 id | Id | note 0 of 0..127 | note 0 of 0..127");
        row(pitchBend, "5 anyChannel | Any Channel? | Yes | Yes");
        row(pitchBend, "6 channel | Channel | 1 of 1..16 | 1 of 1..16");

        const pipe_t harmonizer = make_harmonizer_pipe({4, -5});
        row(harmonizer, "2 2ndInterval | 2nd interval | -5 of -127..127 | -5");
        row(harmonizer, "9 playRootNote | Play Root Note? | Yes | Yes");
        row(after(harmonizer, 10, -16),
            "10 inversion | Inversion | -16 of -16..16 | -16 of -16..16");

        // Written as raw bytes because make_tempo_divider_pipe and pipe_set_param both turn 0 into
        // 1. A stored 0 must still be described as 1.
        const pipe_t clock = make_bpm_pipe(false), divideByZero{
                                                       {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8}
        };
        row(divideByZero, "1 divideBy | Divide by | 1 of 1..65535 | 1 of 1..65535");
        row(make_tempo_delay_pipe(-30),
            "1 delayBy | Delay by | -24 of -24..32767 | -24 of -24..32767");
        // A step is 0.32 ms: 40 steps are 12.8 ms, and 4000 would be 1280 ms, which is held at
        // 1000.
        row(after(make_sync_shift_pipe(), 1, 40),
            "1 delayBy | Delay by | 12.8 of 0..1000 | 12.80 ms");
        row(after(make_sync_shift_pipe(), 1, 4000),
            "1 delayBy | Delay by | 1000 of 0..1000 | 1000.00 ms");
        row(clock, "1 BPM | BPM | 120 of 0.1..300 | 120.0");
        // The editor is held at its minimum of 0.1, but the text shows the stored 0.
        row(after(clock, 1, 0), "1 BPM | BPM | 0.1 of 0.1..300 | 0.0");
        row(clock, "23 beatDuration | Beat Duration | 4 of 5 | 4");
        row(clock, "24 tapTempo | Tap Tempo |  | [Tap...]");

        pipe_t followsUsbB = clock;
        // Set directly to pin the bit: 0x20 in the seventh byte belongs to parameter 8 and leaves
        // parameter 18 off.
        followsUsbB[6] = 0x20;
        row(followsUsbB, "8 useMIDIUSBB | Use MIDI USB B | Yes | Yes");
        row(followsUsbB, "18 useVirtualH | Use Virtual H | No | No");
    }
    void describesParameters() { pipe_tables::checkLine(); }

    void edits_data()
    {
        const auto row = pipe_tables::edits();
        // The last column is the raw write expected as parameter=value; it is empty where the edit
        // must write nothing.
        row("note", make_note_remap_pipe(0, 127, 0, 127), 3, 72, "3=72");
        row("channel", make_channel_remap_pipe(0, 15, 0, 3), 4, 16, "4=15");
        // Channel 4 is stored as 3 already, so nothing is written.
        row("same channel", make_channel_remap_pipe(0, 15, 0, 3), 4, 4, "");
        row("semitones", make_transpose_pipe(7), 1, -12, "1=-12");
        row("same semitones", make_transpose_pipe(-12), 1, -12, "");
        row("amplification", make_velocity_amp_pipe(384), 1, 100, "1=256");
        row("same amplification", make_velocity_amp_pipe(384), 1, 150, "");
        row("id of a channel", after(make_rescale_pipe(), 1, channelPressure), 6, 16, "6=15");
        row("id of a controller", after(make_limiter_pipe(), 1, controlChange), 4, 1, "4=1");

        const pipe_t transform = make_transform_pipe();
        row("mode", transform, 1, "Insert Before", "1=1");
        row("source", transform, 4, "Note Number", "4=3");
        row("same input channel", transform, 9, 1, "");
        row("channel argument", transform, 11, 16, "11=15");
        row("range match", transform, 17, "Outside Range", "17=1");

        const pipe_t equalizer = make_equalizer_pipe();
        // 150% of 64 is 96.
        row("gain", equalizer, 1, 150, "1=96");
        row("same gain", equalizer, 1, 100, "");
        row("no id to choose", equalizer, 5, false, "");
        row("one id", after(equalizer, 4, 1), 5, false, "5=0");
        row("channel of a pitch bend", after(equalizer, 4, 5), 6, 2, "6=1");

        const pipe_t harmonizer = make_harmonizer_pipe({4, -5});
        row("same interval", harmonizer, 2, -5, "");
        // Unlike the interval above, this parameter is written even if the value is the same.
        row("same inversion counts", harmonizer, 10, 0, "10=0");

        // The pipe holds -30 but shows -24, so choosing -24 is a real change.
        row("lowest delay", make_tempo_delay_pipe(-30), 1, -24, "1=-24");
        // 0.5 / 0.32 is 1.56 and rounds to 2 steps; 100 / 0.32 is 312.5 and rounds up to 313.
        row("half a millisecond", make_sync_shift_pipe(), 1, 0.5, "1=2");
        row("100 ms", make_sync_shift_pipe(), 1, 100, "1=313");

        const pipe_t clock = make_bpm_pipe(false);
        row("tempo", clock, 1, 120.5, "1=3856");
        row("same tempo counts", clock, 1, 120, "1=3840");
        row("beat duration", clock, 23, "8", "23=3");
        row("start pressed", clock, 19, true, "live 19=1");
        // Start acts when pressed, so its release writes nothing, whereas a nudge needs both
        // edges.
        row("start released", clock, 19, false, "");
        row("nudge pressed", clock, 25, true, "live 25=1");
        row("nudge released", clock, 25, false, "live 25=0");
    }
    void edits() { pipe_tables::checkEdit(); }
};

QTEST_GUILESS_MAIN(ValueKindsTest)
#include "value_kinds_test.moc"
