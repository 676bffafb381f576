/*
 * Checks the pipes that store a time either in clocks or in real time. The constants below are
 * default pipes and counterparts with the clock switched off, from which rows derive further
 * states through after(). The rows compare stored bytes, described lines or the changes of an
 * edit, using the checks in pipe_tables. The last test crosses the two units: a value edited in
 * one must not be applied to a pipe that uses the other.
 */
#include "engine/kinds/delay_pipe.h"
#include "engine/kinds/note_length_pipe.h"
#include "engine/kinds/note_repeater_pipes.h"
#include "model/tests/pipe_tables.h"

using pipe_tables::after;

namespace {

// The parameter that turns the clock off differs by kind: 7 on Delay, 4 on Note Length, 3 on Note
// Repeater. The default pipe has to be defined before the one derived from it.
const pipe_t delay = make_delay_pipe(), freeDelay = after(delay, 7, 0);
const pipe_t noteLength = make_note_length_pipe(), freeNoteLength = after(noteLength, 4, 0);
const pipe_t repeater = make_note_repeater_pipe(), freeRepeater = after(repeater, 3, 0);
const pipe_t arpeggiator = make_arpeggiator_pipe();

} // namespace

// Delay, Note Length, Note Repeater and Arpeggiator.
class TimePipesTest : public QObject
{
    Q_OBJECT

private slots:
    void storesParameters_data()
    {
        const auto row = pipe_tables::records();
        row("Delay", delay, "10 00 00 04 0c 00 73 7f 0a 00 1f 00");
        // Switching resets the times instead of converting them: 16 and 12 clocks become 781 and
        // 312 steps of 0.32 ms, about 250 and 100 ms.
        row("Delay leaves the clock", freeDelay, "0d 03 00 04 38 01 73 7f 08 00 1f 00");
        // Coming back gives 24 clocks for both times, not the former 16 and 12.
        row("Delay follows it again", after(freeDelay, 7, 1),
            "18 00 00 04 18 00 73 7f 0a 00 1f 00");
        row("Delay follows it already", after(delay, 7, 1), "10 00 00 04 0c 00 73 7f 0a 00 1f 00");
        row("Note Length", noteLength, "18 00 00 03 80 00 60 ea 00 00 20 00");
        row("Note Length leaves the clock", freeNoteLength, "fa 00 00 02 80 00 60 ea 00 00 20 00");
        row("Note Length on Note Off", after(noteLength, 3, 1),
            "18 00 00 01 80 00 60 ea 00 00 20 00");
        row("Note Repeater", repeater, "0c 00 00 00 80 00 0c 80 00 00 1d 00");
        // Note Repeater resets its length to 12 clocks even if the clock was on already; the
        // arpeggiator below keeps its 6.
        row("Note Repeater quantizes again", after(after(repeater, 2, 6), 3, 1),
            "0c 00 00 00 80 00 0c 80 00 00 1d 00");
        row("Note Repeater, no length", after(freeRepeater, 2, 0),
            "0c 00 00 00 80 00 01 00 00 00 1d 00");
        // The length has 15 bits, as the top bit is set while the clock is followed, so 39062 is
        // held at 7fff, or 32767.
        row("Note Repeater, too long", after(freeRepeater, 2, 39062),
            "0c 00 00 00 80 00 ff 7f 00 00 1d 00");
        row("Arpeggiator", arpeggiator, "0c 00 00 00 80 0b 0c 80 c0 00 1e 00");
        row("Arpeggiator quantizes already", after(after(arpeggiator, 2, 6), 3, 1),
            "0c 00 00 00 80 0b 06 80 c0 00 1e 00");
        // The parameter is the octave count plus 8, so 7 means -1, stored as f in four bits.
        row("Arpeggiator, octave down", after(arpeggiator, 7, 7),
            "0c 00 00 00 80 0b 0c 80 c0 f0 1e 00");
        row("Arpeggiator, no repetition", after(arpeggiator, 8, 0),
            "0c 00 00 00 80 0b 0c 80 c0 00 1e 00");
        row("Arpeggiator, no such type", after(arpeggiator, 6, 14),
            "0c 00 00 00 80 0b 0c 80 c0 00 1e 00");
    }
    void storesParameters() { pipe_tables::checkRecord(); }

    void describesParameters_data()
    {
        const auto row = pipe_tables::lines();
        row(delay, "1 delayTime | Delay Time | 1/4T of 22 | 1/4T");
        // No division has 40 clocks, so the editor falls on one from its list while the text gives
        // the true count.
        row(after(delay, 1, 40), "1 delayTime | Delay Time | 1/2 of 22 | 1 / 40 clocks");
        row(freeDelay, "1 delayTime | Delay Time | 249.92 of 0..62500 | 250 ms");
        row(after(freeDelay, 2, 0), "2 noteLength | Note Length | 1 of 1..62500 | 0 ms");
        row(delay, "4 feedback | Feedback | 90 of 0..200 | 90%");
        row(delay, "5 dryWet | Dry/Wet | 50 of 0..100 | 50%");
        row(after(delay, 10, -100), "10 pitchShift | Pitch Shift | -64 of -64..63 | -64");
        row(after(delay, 10, 7), "10 pitchShift | Pitch Shift | 7 of -64..63 | +7");
        row(after(freeNoteLength, 1, 65535), "1 length | Length | 60000 of 1..60000 | 65535 ms");
        row(noteLength, "3 trigger | Trigger | noteOn of 2 | Note On");
        row(noteLength, "5 decay | Decay | 60000 of 1..60000 | 60000 ms | unavailable");
        row(after(noteLength, 3, 1), "5 decay | Decay | 60000 of 1..60000 | 60000 ms");
        row(freeRepeater, "2 noteLength | Note Length | 99.84 of 1..12500 | 100 ms");
        row(after(repeater, 4, 1), "4 swing | Swing | 51 of 50..90 | 50%");
        row(after(repeater, 5, 255), "5 accent | Accent | 200 of 0..200 | 200%");
        row(after(arpeggiator, 6, 13),
            "6 type | Type | entirelyDownThenUp of 14 | Entirely Down then Up");
        row(after(arpeggiator, 7, 0), "7 octaveRange | Octave Range | -7 of -7..7 | -7");
        row(after(arpeggiator, 10, 0), "10 retriggerRepetitions | Retrigger Repetitions | No | No");
    }
    void describesParameters() { pipe_tables::checkLine(); }

    void edits_data()
    {
        const auto row = pipe_tables::edits();
        row("other division", delay, 1, "1/4", "1=24");
        row("same division", delay, 1, "1/4T", "");
        // 100 / 0.32 = 312.5, cut to 312.
        row("other time", freeDelay, 1, 100.0, "1=312");
        row("same time", freeDelay, 1, 250.0, "");
        // 30000 / 0.32 = 93750 exceeds 16 bits and is limited to 65535.
        row("more time than fits", freeDelay, 1, 30000.0, "1=65535");
        row("feedback", delay, 4, 100, "4=128");
        // The stored 127 already shows as 50%, but 50 converts to 128, so this counts as a change.
        row("dry and wet", delay, 5, 50, "5=128");
        row("pitch", delay, 10, -5, "10=-5");
        row("length in ms", freeNoteLength, 1, 251, "1=251");
        row("same gate", noteLength, 2, 100, "");
        row("trigger", noteLength, 3, "Note Off", "3=1");
        // The edit asks for 39062; limiting it to 32767 happens when the pipe stores it.
        row("more length than is kept", freeRepeater, 2, 12500.0, "2=39062");
        row("swing", repeater, 4, 70, "4=127");
        row("accent", repeater, 5, 50, "5=64");
        row("accent that changes nothing", repeater, 5, 100, "5=127");
        row("pattern", arpeggiator, 6, "Chords", "6=10");
        row("octaves", arpeggiator, 7, 3, "7=11");
        // The stored 3 stands for 3 - 8 = -5, the value entered.
        row("same octaves", after(arpeggiator, 7, 3), 7, -5, "");
        row("same steps", arpeggiator, 11, 12, "11=12");
    }
    void edits() { pipe_tables::checkEdit(); }

    // An editor may still be open when the pipe changes between clocks and milliseconds.
    void refusesTheOtherUnit()
    {
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        for (const auto &[synced, free, param] : {
                 std::tuple{delay,      freeDelay,      1},
                 std::tuple{delay,      freeDelay,      2},
                 std::tuple{noteLength, freeNoteLength, 1},
                 std::tuple{repeater,   freeRepeater,   2}
        }) {
            const auto descriptor = createModelPipe(synced, context);
            const IParam &time = *descriptor->findParam(param);
            // getEditValue supplies what an editor opened on the other pipe would hold; taking it
            // over would store a number in the wrong unit.
            QVERIFY(time.getParamUpdate(synced, time.getEditValue(free)).isNoChange());
            QVERIFY(time.getParamUpdate(free, time.getEditValue(synced)).isNoChange());
        }
    }
};

QTEST_GUILESS_MAIN(TimePipesTest)
#include "time_pipes_test.moc"
