/*
 * Checks the pipes that hold a scale at three levels: the raw bytes a parameter change leaves, the
 * lines that describe parameters, and the changes an edit produces. The tables and their checks
 * come from pipe_tables; a _data slot adds rows and the slot of the same name runs once per row.
 * Further tests load the built-in scales, reverse tables between notes and degrees, and read texts
 * that depend on the pipe's scale or on a device. The shared pipes are constants, and after() and
 * reversed() work on copies, so no row affects another.
 */
#include "engine/float_pack.h"
#include "engine/kinds/micro_scale_pipe.h"
#include "engine/kinds/scale_pipes.h"
#include "model/tests/pipe_tables.h"

#include <limits>

using pipe_tables::after;

namespace {

// Table entries come before base: parameter n is entry n - 1, so parameter 2 is the entry for C
// sharp when the base is C.
enum { base = 16, type = 18, degreeCount = 19, preset = 20, natural6th = 21 };
// Indexes into builtin_scales, which are also the values that the preset parameter takes.
enum { major = 7, minor = 8 };
// On the other kinds 19 and 20 mean degreeCount and preset, so these names fit Micro Scale pipes
// alone.
enum { baseNote = 19, baseFrequency = 20, autoFrequency = 31 }; // of Micro Scale

const pipe_t remap = make_scale_remap_pipe(0), toDegree = make_note_to_degree_pipe(),
             toNote = make_degree_to_note_pipe(), micro = make_micro_scale_pipe(3, 2, 0x8001);

// The pipe after the button of its action was pressed.
pipe_t reversed(pipe_t pipe)
{
    const BasePipeNameProvider names;
    const DetachedPipeContext context(names);
    // The action just describes its changes; the loop has to apply them, and it does so to the
    // local copy.
    const ParamUpdate update = createModelPipe(pipe, context)->getAction(pipe, "Reverse");
    for (const auto &[param, value] : update.changes)
        pipe_set_param(pipe, param, value);
    return pipe;
}

} // namespace

// Scale Remap, Note to Degree, Degree to Note and Micro Scale.
class ScalePipesTest : public QObject
{
    Q_OBJECT

private slots:
    void storesParameters_data()
    {
        const auto row = pipe_tables::records();
        row("Scale Remap", remap, "01 23 45 67 89 ab ff ff 80 0b 0b 00");
        // Base 14 wraps to 14 - 12 = 2, which is D.
        row("Scale Remap from D", make_scale_remap_pipe(14), "01 23 45 67 89 ab ff ff 82 0b 0b 00");
        // Two entries share a byte, the first in the upper half: 0 and 15 give 0f, 2 and 2 give
        // 22.
        row("Scale Remap with a table",
            make_scale_remap_pipe(0, {0, 15, 2, 2, 4, 5, 5, 7, 7, 9, 9, 11}),
            "0f 22 45 57 79 9b ff ff 80 0b 0b 00");
        row("Scale Remap has no type", after(remap, type, 1),
            "01 23 45 67 89 ab ff ff 80 0b 0b 00");
        row("Scale Remap has 12 degrees", after(remap, degreeCount, 7),
            "01 23 45 67 89 ab ff ff 80 0b 0b 00");
        row("Scale Remap to Major", after(remap, preset, major),
            "00 22 45 57 79 9b ff ff 80 0b 0b 00");

        row("Note to Degree", toDegree, "0f 1f 23 f4 f5 f6 00 00 90 06 26 00");
        row("Note to Degree, entry too high", after(toDegree, 15, 16),
            "0f 1f 23 f4 f5 f6 00 f0 90 06 26 00");
        row("Note to Degree, type too low", after(toDegree, type, 0),
            "0f 1f 23 f4 f5 f6 00 00 90 06 26 00");
        row("Note to Degree, type too high", after(toDegree, type, 3),
            "0f 1f 23 f4 f5 f6 00 00 a0 06 26 00");
        row("Note to Degree, no degree", after(toDegree, degreeCount, 0),
            "0f 1f 23 f4 f5 f6 00 00 90 00 26 00");
        // The count is stored less one and held to 15: 7 is 06, and 16 becomes 0e.
        row("Note to Degree, 16 degrees", after(toDegree, degreeCount, 16),
            "0f 1f 23 f4 f5 f6 00 00 90 0e 26 00");
        row("Note to Degree of no scale", after(toDegree, preset, 65),
            "0f 1f 23 f4 f5 f6 00 00 90 06 26 00");

        row("Degree to Note", toNote, "02 45 79 bf ff ff ff ff a0 06 26 00");
        // Loading five degrees sets the sixth to twelfth entries to 0 and leaves the last four at
        // f.
        row("Degree to Note with 5 degrees", after(toNote, preset, 17),
            "02 47 90 00 00 00 ff ff a0 04 26 00");

        row("Micro Scale", micro, "01 80 03 01 13 d0 82 43 3c 00 0c 00");
        row("Micro Scale without pitch bend", after(micro, 2, 0),
            "01 80 03 00 13 d0 82 43 3c 00 0c 00");
    }
    void storesParameters() { pipe_tables::checkRecord(); }

    void describesParameters_data()
    {
        const auto row = pipe_tables::lines();
        row(after(remap, base, 2), "16 base | Base | note 2 of 0..11 | note 2 of 0..11");
        row(remap, "2 ISharp | I# | optional note 1 of 0..12 | optional note 1 of 0..12");
        row(after(remap, 2, 13),
            "2 ISharp | I# | optional note -1 of 0..12 | optional note -1 of 0..12");
        row(after(remap, 2, 0), "20 preset | Preset | none of 65 | Custom");

        row(toDegree, "18 type | Type | Note to Degree of 2 | Note to Degree");
        row(toDegree, "5 E | E | optional note 2 of 0..6 | optional note 2 of 0..6");
        // Key names follow the base: entry 11 on base 11 is (11 + 11) % 12 = 10, A sharp.
        row(after(toDegree, base, 11),
            "12 ASharp | A# | optional note 6 of 0..6 | optional note 6 of 0..6");
        row(after(toDegree, degreeCount, 9),
            "1 C | C | optional note 0 of 0..8 | optional note 0 of 0..8");
        // The editor's range starts at 2, while the text tells the stored count of 1.
        row(after(toDegree, degreeCount, 1), "19 degreeCount | Degree Count | 2 of 2..15 | 1");
        row(toDegree, "13 XIII | XIII |  |  | unavailable");

        row(toNote, "7 VII | VII | optional note 11 of 0..11 | optional note 11 of 0..11");
        row(after(toNote, degreeCount, 6),
            "7 VII | VII | optional note 11 of 0..11 | optional note 11 of 0..11 | unavailable");
        row(toNote, "21 natural6th | Natural 6th | No | No | unavailable");
        row(after(toNote, preset, minor), "21 natural6th | Natural 6th | No | No");

        row(micro, "1 scale | Scale | slot4 of 8 | 4: None");
        row(after(micro, 2, 1), "2 pitchBendDepth | Pitch Bend Depth | 1 of 1..63 | 1 semitone");
        row(after(micro, 2, 101),
            "2 pitchBendDepth | Pitch Bend Depth | 63 of 1..63 | 101 semitones");
        row(micro, "18 useCh16 | Use Ch 16 | Yes | Yes");
        // An out-of-range frequency is limited for the editor, but the text shows what is stored.
        row(after(micro, baseFrequency, pack_float32(30000)),
            "20 baseFrequency | Base Frequency | 22000 of 0.1..22000 | 30000.000000");
        row(after(micro, baseFrequency, pack_float32(std::numeric_limits<float>::quiet_NaN())),
            "20 baseFrequency | Base Frequency | 0.1 of 0.1..22000 | nan");
    }
    void describesParameters() { pipe_tables::checkLine(); }

    void edits_data()
    {
        const auto row = pipe_tables::edits();
        row("other entry", remap, 2, 0, "2=0");
        row("same entry", remap, 2, 1, "");
        // The editor's value for no note is -1, which is stored as 15.
        row("no note", remap, 2, -1, "2=15");
        row("no note as before", toDegree, 2, -1, "");
        row("scale", remap, preset, "Dorian", "20=12");
        row("first scale", remap, preset, "Chromatic", "20=0");
        row("heading of scales", remap, preset, "--- European ---", "");
        row("other type", toDegree, type, "Degree to Note", "18=2");
        row("same type", toDegree, type, "Note to Degree", "");
        // The editor already shows 2, yet the stored count is 1, so entering 2 has to be reported
        // as a change.
        row("count shown higher than it is", after(toDegree, degreeCount, 1), degreeCount, 2,
            "19=2");
        // This row and the next report a change although the value stays the same, unlike the same
        // entry above.
        row("same tuning", micro, 1, "4: None", "1=3");
        row("same channel", micro, 3, true, "3=1");
        const QByteArray a4 = "20=" + QByteArray::number(pack_float32(440));
        row("frequency", micro, baseFrequency, 440.0, a4);
        // The button changes baseFrequency rather than a parameter of its own; note 69 is A4 at
        // 440 Hz.
        row("frequency of the base note", after(micro, baseNote, 69), autoFrequency, true, a4);
        row("released button", micro, autoFrequency, false, "");
    }
    void edits() { pipe_tables::checkEdit(); }

    // A pipe recognises the scale it has loaded, and its table leads back to the opposite one.
    void knowsItsScales_data()
    {
        QTest::addColumn<int>("scale");
        for (std::size_t i = 0; i < builtin_scales.size(); ++i)
            QTest::newRow(builtin_scales[i].name) << static_cast<int>(i);
    }
    void knowsItsScales()
    {
        QFETCH(int, scale);
        const QString name = builtin_scales[scale].name;
        // Major and 7 White Keys give the same degrees, so a degree table cannot tell them apart;
        // Scale Remap still reports Major by its own name.
        const QString firstWithItsDegrees = scale == major ? "7 White Keys (Major)" : name;
        const pipe_t degrees = after(toDegree, preset, scale), notes = after(toNote, preset, scale);
        const auto shown = [](const pipe_t &pipe) {
            // Takes the last field of the line, which is the displayed text as long as the
            // parameter is available.
            return DescribedPipe(pipe).line(preset).section(" | ", -1);
        };
        QCOMPARE(shown(after(remap, preset, scale)), name);
        QCOMPARE(shown(degrees), firstWithItsDegrees);
        QCOMPARE(shown(notes), firstWithItsDegrees);

        QCOMPARE(shown(reversed(degrees)), firstWithItsDegrees);
        QCOMPARE(shown(reversed(notes)), firstWithItsDegrees);
        QCOMPARE(note_table_get_kind(reversed(degrees)), +note_table::degreeToNote);
        QCOMPARE(note_table_get_kind(reversed(notes)), +note_table::noteToDegree);
    }

    void reversesACustomTable()
    {
        // E and F share the third degree, so the fourth has no note, and B has no degree.
        const pipe_t custom = after(after(toDegree, 6, 2), 12, 15);
        // The lower note wins, so degree index 2 gives E (4). Reversing fills just the seven
        // degrees in use: from index 7 on, 4, 15, 5, 15, 15 and the zeros are left over from the
        // old table.
        const std::array<std::uint8_t, 16> expected{0, 2, 4, 15, 7, 9, 15, 4, 15, 5, 15, 15};
        QCOMPARE(note_table_get_entries(reversed(custom)), expected);
    }

    void explainsTheNaturalDegrees()
    {
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        const auto descriptor = createModelPipe(toNote, context);
        // The descriptor was made from toNote, yet its texts depend on the pipe passed in, so a
        // minor pipe can be asked about through the same one.
        const IParam &natural = *descriptor->findParam(natural6th);
        QCOMPARE(natural.getHeaderValue(toNote).toString(), "Only available in Minor scale.");
        QCOMPARE(natural.getToolTip(after(toNote, preset, minor)).toString(),
                 "Override 6th degree as natural.");
    }

    void namesTheTuningsOfTheDevice()
    {
        struct Device final : ILiveDeviceInfo {
            // Nine slots, one more than the eight offered without a device; slot index 8 is shown
            // as 9.
            int microtuningCount() const override { return 9; }
            const Microtuning *microtuning(int slot) const override
            {
                return slot == 8 ? &just : nullptr;
            }
            std::uint32_t liveValue(pipe_id_t, ParamIndex) const override { return 0; }

            const Microtuning just{"Just", {}};
        } const device;
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names, &device);
        const pipe_t pipe = after(micro, 1, 8);
        const auto descriptor = createModelPipe(pipe, context);
        const IParam &tuning = *descriptor->findParam(1);
        QCOMPARE(tuning.getToolTip(pipe).toString(), "9: Just");
        QCOMPARE(tuning.getEditValue(pipe).value<ComboValue>().labels.value(8), "9: Just");
    }
};

QTEST_GUILESS_MAIN(ScalePipesTest)
#include "scale_pipes_test.moc"
