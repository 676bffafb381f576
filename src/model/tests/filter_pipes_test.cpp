/*
 * Checks these pipes from three sides: the bytes a maker puts in the record, the number a
 * parameter keeps when it is set, and the way the model shows and edits it. The table tests come
 * in pairs: a slot ending in _data fills the rows, and Qt Test runs the slot of the same name once
 * per row, where a helper from pipe_tables compares. The last two tests build a model descriptor
 * themselves, because they look at the action behind a button and at commands that change many
 * parameters together.
 */
#include "engine/kinds/dispatcher_pipe.h"
#include "engine/kinds/filter_pipes.h"
#include "engine/kinds/io_pipes.h"
#include "engine/kinds/sustain_pipe.h"
#include "model/tests/pipe_tables.h"

using pipe_tables::after;

namespace {

QVariant ranges(std::vector<RangeValue::Range> items)
{
    RangeValue value;
    value.items = std::move(items);
    return QVariant::fromValue(value);
}

// Receives the action of the port name button and keeps the number it passes. The initial -1
// matches no port, so an action that never calls editPortName() fails the comparison.
struct PortNameEditor final : IPipeModelActions {
    void editPortName(std::uint16_t number) override { port = number; }
    void resetPreview() override {}
    void keepLiveValue(ParamIndex) override {}

    int port = -1;
};

} // namespace

// Ports, filters, Dispatcher and Sustain.
class FilterPipesTest : public QObject
{
    Q_OBJECT

private slots:
    // Records are twelve bytes in hexadecimal with the low byte first: the mask 0x20001 becomes 01
    // 00 02 00. The eleventh byte holds the kind.
    void makesRecords_data()
    {
        const auto row = pipe_tables::records();
        row("Input", make_input_pipe(5), "05 00 00 00 00 00 00 00 00 00 01 00");
        row("Output", make_output_pipe(15), "0f 00 00 00 00 00 00 00 00 00 02 00");
        row("Filter", make_filter_type_pipe(0x20001), "01 00 02 00 00 00 00 00 00 00 04 00");
        row("Channel Filter", make_filter_channel_pipe(0x8001),
            "01 80 00 00 00 00 00 00 00 00 11 00");
        row("Note Range Filter", make_filter_range_notes_pipe(),
            "00 00 00 00 00 00 00 00 00 80 1a 00");
        row("CC Range Filter", make_filter_range_cc_pipe(), "00 00 00 00 00 00 00 00 00 80 1b 00");
        row("Channel Range Filter", make_filter_range_channels_pipe(0x8001),
            "01 00 01 80 00 00 00 00 00 00 1c 00");
        row("Dispatcher", make_dispatcher_pipe(), "ff ff 00 f8 9c 00 00 00 00 00 15 00");
        row("Sustain", make_sustain_pipe(), "00 00 00 00 00 00 00 00 00 00 10 00");
    }
    void makesRecords() { pipe_tables::checkRecord(); }

    // A row ends with the parameter, the number to set and the number to read back. Some
    // parameters refuse a bad number and keep the old one (port 16 leaves 3), others go to the
    // nearest limit (12 bytes become 9).
    void storesOnlyWhatFits_data()
    {
        const auto row = pipe_tables::values();
        row("no such port", make_input_pipe(3), 1, 16, 3);
        row("more bytes than a list has", make_filter_range_cc_pipe(), 2, 12, 9);
        // 0x85 is 5 with the high bit, which marks the low end of a range. The high end needs a
        // byte after it, and parameter 11 is the last of the nine, so a plain 5 is kept.
        row("range that would start in the last byte", make_filter_range_cc_pipe(), 11, 0x85, 5);
        row("no surplus channel", make_dispatcher_pipe(), 18, 255, -1);
        row("no grace period", make_dispatcher_pipe(), 19, 0, 1);
        row("grace period too long", make_dispatcher_pipe(), 19, 70000, 65535);
        row("no such sustain mode", make_sustain_pipe(), 2, 4, 0);
    }
    void storesOnlyWhatFits() { pipe_tables::checkValue(); }

    void describesParameters_data()
    {
        const auto row = pipe_tables::lines();
        const pipe_t dispatcher = make_dispatcher_pipe();
        row(make_input_pipe(5), "1 source | Source | USB B | USB B");
        row(make_output_pipe(15), "1 destination | Destination | Virtual H | Virtual H");
        row(make_output_pipe(0), "2 name | Name | [Edit...] | [Edit...]");
        // Parameter n is bit n - 1 of the mask: 0x20000 is bit 17, hence parameter 18.
        row(make_filter_type_pipe(0x20000), "18 reset | Reset | Yes | Yes");
        row(make_filter_channel_pipe(1), "16 channel16 | Channel 16 | No | No");
        row(make_filter_range_channels_pipe(0x800F), "2 ranges | Ranges | 1-4, 16 | 1-4, 16");
        // 60 stands alone, 0xC0 is 64 with the high bit, and 67 closes that range. The 3 in the
        // tenth byte counts the bytes in use, not the items.
        row(
            {
                {60, 0xC0, 67, 0, 0, 0, 0, 0, 0, 3, kind::filterRangeNotes}
        },
            "2 ranges | Ranges | C4, E4-G4 | C4, E4-G4");
        row(
            {
                {60, 0xC0, 67, 0, 0, 0, 0, 0, 0, 3, kind::filterRangeCC}
        },
            "2 ranges | Ranges | 60, 64-67 | 60, 64-67");
        row(dispatcher, "1 useCh1 | Use Ch 1 | Yes | Yes");
        row(dispatcher, "17 algorithm | Algorithm | roundRobin of 6 | Round Robin");
        row(dispatcher, "18 surplusCh | Surplus Ch | 0 of 0..16 | Reuse oldest");
        // The record counts channels from 0 and the editor from 1, so 15 is shown as 16. By the
        // same step the stored -1 of the row above becomes 0.
        row(after(dispatcher, 18, 15), "18 surplusCh | Surplus Ch | 16 of 0..16 | 16");
        // The record can hold more than the editor offers: 65535 steps of 0.32 ms are 20971 ms.
        // The value stops at 20000, but the text tells the real time.
        row(after(dispatcher, 19, 65535),
            "19 chordGracePeriod | Chord Grace Period | 20000 of 1..20000 | 20971 ms");
        row(after(make_sustain_pipe(), 1, 1), "1 pedalOn | Pedal On | On | On");
        row(after(make_sustain_pipe(), 2, 2),
            "2 mode | Mode | semiSostenuto of 4 | Semi Sostenuto");
    }
    void describesParameters() { pipe_tables::checkLine(); }

    // The last column lists the expected writes in order, as parameter=number. It is empty both
    // for a value that is there already and for one that is refused.
    void edits_data()
    {
        const auto row = pipe_tables::edits();
        row("other port", make_input_pipe(4), 1, 5, "1=5");
        row("same port", make_input_pipe(4), 1, 4, "");
        row("no such port", make_input_pipe(4), 1, 16, "");
        row("type to filter", make_filter_type_pipe(0), 1, true, "1=1");
        row("type that passes already", make_filter_type_pipe(0), 1, false, "");
        // The count is set to 0 first and to its final 3 last, so between the writes the list is
        // empty and not a mix of old and new bytes.
        row("notes", make_filter_range_notes_pipe(), 2,
            ranges({
                {60, 60},
                {64, 67}
        }),
            "2=0 3=60 4=192 5=67 2=3");
        row("no notes", make_filter_range_notes_pipe(), 2, ranges({}), "2=0 2=0");
        // Five pairs need ten bytes and the list has nine. The edit is dropped as a whole, not
        // shortened.
        row("more notes than fit", make_filter_range_notes_pipe(), 2,
            ranges({
                {0, 1},
                {2, 3},
                {4, 5},
                {6, 7},
                {8, 9}
        }),
            "");
        // Channels 1 to 4 are bits 0 to 3 and channel 16 is bit 15: 0x800F, or 32783.
        row("channels", make_filter_range_channels_pipe(0), 2,
            ranges({
                {1,  4 },
                {16, 16}
        }),
            "2=32783");
        row("channels that do not exist", make_filter_range_channels_pipe(0), 2,
            ranges({
                {0, 255}
        }),
            "2=65535");
        row("surplus channel", make_dispatcher_pipe(), 18, 16, "18=15");
        // 10 ms divided by 0.32 ms is 31.25, stored as 31.
        row("grace period", make_dispatcher_pipe(), 19, 10.0, "19=31");
        row("sustain mode", make_sustain_pipe(), 2, "Chord", "2=1");
    }
    void edits() { pipe_tables::checkEdit(); }

    void asksForThePortsName()
    {
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        // Outputs are numbered after the sixteen inputs: output 0 is port 16, while input 15 stays
        // 15.
        for (const auto &[pipe, port] : {
                 std::pair{make_output_pipe(0), 16},
                 std::pair{make_input_pipe(15), 15}
        }) {
            const std::unique_ptr<IModelPipe> descriptor = createModelPipe(pipe, context);
            const IParam &name = *descriptor->findParam(2);
            QVERIFY(!name.getParamUpdate(pipe, true).action); // once, when the button is released
            const ParamUpdate update = name.getParamUpdate(pipe, false);
            // The button writes no parameter; its whole effect is in the action, which runs only
            // when it is given a receiver.
            QVERIFY(update.isNoChange());
            PortNameEditor editor;
            update.action(editor);
            QCOMPARE(editor.port, port);
        }
    }

    void switchesAllItemsAtOnce()
    {
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        const pipe_t firstChannel = make_filter_channel_pipe(1);
        // Hides the after() of pipe_tables inside this test. It works on a copy, so each check
        // starts from channel 1 alone.
        const auto after = [&](const char *action) {
            pipe_t pipe = firstChannel;
            const ParamUpdate update = createModelPipe(pipe, context)->getAction(pipe, action);
            for (const auto &[param, value] : update.changes)
                pipe_set_param(pipe, param, value);
            return pipe;
        };
        QVERIFY(after("Enable All") == make_filter_channel_pipe(0xFFFF));
        QVERIFY(after("Disable All") == make_filter_channel_pipe(0));
        QVERIFY(after("Invert") == make_filter_channel_pipe(0xFFFE));
        // Command names are matched with their case; an unknown one brings no changes.
        QVERIFY(after("invert") == firstChannel);
    }
};

// The class with Q_OBJECT is defined in this source file, so the moc output has to be included
// below it.
QTEST_GUILESS_MAIN(FilterPipesTest)
#include "filter_pipes_test.moc"
