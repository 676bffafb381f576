/*
 * Tests the pipeline as a whole: how a preset is checked, how events travel through chains and
 * virtual ports, how controller messages become parameter values, and what observers are told.
 * Several tests build a preset from chains, play a script through it and compare the output text.
 * Others change single bytes or links directly and expect either a certain status or a run that
 * comes to an end. While the status is not Ok, notes are not passed on, but parameters can still
 * be set and read.
 */
#include "engine/kinds/dispatcher_pipe.h"
#include "engine/kinds/filter_pipes.h"
#include "engine/kinds/lfo_pipes.h"
#include "engine/kinds/remap_pipes.h"
#include "engine/kinds/value_pipes.h"
#include "engine/mapped_control.h"
#include "engine/pipe_kind.h"
#include "testing/pipe_player.h"

#include <functional>

namespace {

// The ids that insertion gives in an empty store.
enum : pipe_id_t { input = 1, transpose, output, virtualInput, virtualOutput, tempo, delay };
// An Output pipe on a virtual port feeds the Input pipes of that port, so one chain can continue
// in another.
constexpr port_t midiA = 0, midiB = 1, virtualA = 8, virtualB = 9;

// Builds three chains: virtualB through a transposition to virtualA, virtualA to midiA, and a
// clock into a delay. The first argument names the pipe to insert behind, and 0 opens a new chain.
// The order of the calls must match the enum above, because the ids follow from it.
void fill(MidiPipes &pipes)
{
    PipeGraph graph(pipes);
    graph.insertPipe(0, make_input_pipe(virtualB));
    graph.insertPipe(input, make_pipe(kind::transpose, {}));
    graph.insertPipe(transpose, make_output_pipe(virtualA));
    graph.insertPipe(0, make_input_pipe(virtualA));
    graph.insertPipe(virtualInput, make_output_pipe(midiA));
    graph.insertPipe(0, make_pipe(kind::clock, {}));
    graph.insertPipe(tempo, make_pipe(kind::delay, {}));
}

// Changes a copy and writes it back past PipeGraph, so nothing adjusts the links to fit. That is
// how the tests get presets which the graph functions would not build.
void setByte(MidiPipes &pipes, pipe_id_t id, int byte, int value)
{
    pipe_t record = pipes.pipe(id);
    record[byte] = static_cast<std::uint8_t>(value);
    pipes.setPipe(id, record);
}

// Writes down what pipes did, in the words of events.
class Log final : public IPipeObserver, public IAppliedObserver
{
public:
    // Writes the observation slot, the number of the cause, what came in and what went out. A
    // parameter change is shown as parameter=value instead of an event.
    void onActivity(int slot, const PipeActivity &activity) override
    {
        QStringList sent;
        for (const midi_event_t &event : activity.sent)
            sent << event_text::print(event);
        const QString cause = activity.cause == PipeActivity::ParamChange
                                  ? QString("%1=%2").arg(activity.param).arg(activity.value)
                                  : event_text::print(activity.event);
        lines
            << QString("%1 %2: %3 > %4").arg(slot).arg(activity.cause).arg(cause, sent.join(", "));
    }
    void onMappingApplied(pipe_id_t pipe) override { lines << QString("changed %1").arg(pipe); }

    QStringList lines;
};

} // namespace

using Chains = std::vector<std::vector<pipe_t>>;
// Qt Test can hold a type of one's own in a data column only after this declaration, which has to
// stand outside any namespace.
Q_DECLARE_METATYPE(Chains)
Q_DECLARE_METATYPE(ParamMapping)

using Damage = std::function<void(MidiPipes &)>;
Q_DECLARE_METATYPE(Damage)

class MidiPipelineTest : public QObject
{
    Q_OBJECT

private slots:
    void findsWhatIsWrong_data();
    void findsWhatIsWrong();
    void runsChains_data();
    void runsChains();
    void convertsControls_data();
    void convertsControls();
    void knowsSelectedParameters();
    void tellsObservers();
    void tellsWhatTogglesDid();
    void runsNothingThroughUnsoundPresets();
    void endsInRingThatNoListReaches();
    void stopsWhenSharedOutputClosesLoop_data();
    void stopsWhenSharedOutputClosesLoop();
    void findsMappingsBehindFreeRecord();
    void endsWhenEventsMultiply();
};

// Each row takes the sound preset of fill(), damages it in its own way and names the status text
// that the check has to return.
void MidiPipelineTest::findsWhatIsWrong_data()
{
    QTest::addColumn<Damage>("damage");
    QTest::addColumn<QString>("finding");
    const auto row = [](const char *name, const char *finding, const Damage &damage) {
        QTest::newRow(name) << damage << finding;
    };
    // The returned function captures by value, since it runs long after this call has ended.
    const auto byte = [](pipe_id_t id, int byte, int value) {
        return [=](MidiPipes &pipes) { setByte(pipes, id, byte, value); };
    };
    const auto head = [](int list, pipe_id_t id) {
        return [=](MidiPipes &pipes) { pipes.setPortHead(list, id); };
    };
    // Positions of two link bytes in a record: to the next pipe of the same list and to the next
    // pipe of the chain. Byte 2 is a link only in pipes that belong to a list. In a transpose pipe
    // it is a parameter, so 200 does no harm there.
    constexpr int listLink = 2, chainLink = 11;

    row("nothing", "ok", [](MidiPipes &) {});
    row("no slots", "pipeline storage too small", [](MidiPipes &pipes) { pipes.setCapacity(0); });
    // The ids run up to delay, which is 7. A capacity of 7 leaves slots 0 to 6 and cuts off just
    // that pipe.
    row("fewer slots than pipes", "pipe data is out of bounds",
        [](MidiPipes &pipes) { pipes.setCapacity(delay); });
    row("null pipe in use", "null pipe layout is invalid", byte(0, 10, kind::transpose));
    row("chain leaves the store", "pipe data is out of bounds", byte(transpose, chainLink, 200));
    row("list leaves the store", "pipe data is out of bounds", byte(delay, listLink, 200));
    row("head outside the store", "pipe data is out of bounds", head(midiB, 200));
    row("parameter that looks like a list link", "ok", byte(transpose, listLink, 200));
    row("output with an empty successor", "output pipe is invalid", byte(output, chainLink, 90));
    row("pipe that cannot be listed", "input pipe is invalid", head(midiB, transpose));
    // virtualInput is in the list of virtualA, but its link now leads to input, which listens on
    // virtualB.
    row("input in the list of another port", "input pipe is invalid",
        byte(virtualInput, listLink, input));
    row("list that bites its tail", "pipeline loop detected", byte(delay, listLink, tempo));
    row("chain that bites its tail", "pipe loop detected", byte(transpose, chainLink, transpose));
    // Slot 90 is empty but inside the store, so a chain may run into it. An Output pipe, in
    // contrast, may not have even such a successor.
    row("chain that runs into an empty slot", "ok", byte(delay, chainLink, 90));
    // The first chain leads from virtualB to virtualA, and the second now leads from virtualA back
    // to virtualB.
    row("loop through virtual ports", "cyclic routing detected", byte(virtualOutput, 0, virtualB));
    // With one pipe of the loop broken, events cannot go round, and the check lets the preset
    // pass.
    row("such a loop with a broken pipe", "ok", [](MidiPipes &pipes) {
        setByte(pipes, virtualOutput, 0, virtualB);
        setByte(pipes, input, 10, 0x40 | kind::input);
    });
}

void MidiPipelineTest::findsWhatIsWrong()
{
    QFETCH(const Damage, damage);
    // Room for 100 pipes puts id 90 inside the store and id 200 outside.
    MidiPipes pipes(100);
    fill(pipes);
    damage(pipes);
    QTEST(QString(pipeline_status_text(MidiPipeline::check(pipes))), "finding");
}

void MidiPipelineTest::runsChains_data()
{
    QTest::addColumn<Chains>("chains");
    QTest::addColumn<QString>("in");
    QTest::addColumn<QString>("out");
    // Pipes are numbered from 1 through the chains in order. In a script, "set 1 8 4" gives
    // parameter 1 of pipe 4 the value 8, and a "get" adds parameter=value to the output.
    const auto row = [](const char *name, const Chains &chains, const char *in, const char *out) {
        QTest::newRow(name) << chains << in << out;
    };
    const auto in = [](port_t port) { return make_input_pipe(port); };
    const auto out = [](port_t port) { return make_output_pipe(port); };
    const pipe_t up = make_transpose_pipe(12);
    const Chains straight{
        {in(0), out(0)}
    };

    // clang-format off
    row("each input of the port, the newest first", {{in(0), up, out(0)}, {in(0), out(1)}},
        "on 60, on 60 port1", "on 60 port1, on 72");
    row("bypassed input", straight, "set 0 1 1, on 60, set 0 0 1, on 61", "on 61");
    row("through virtual ports", {{in(0), up, out(8)}, {in(8), up, out(9)}, {in(9), out(2)}},
        "on 60 ch3, off 60 ch3", "on 84 ch3 port2, off 84 ch3 port2");
    row("chain without an end", {{in(0), up}}, "on 60", "");

    // Held notes are released by pitch first and by channel second, whatever order they were
    // played in: 60, 60 on channel 2, then 64. With the input on port 5, note 61 on port 0 finds
    // no chain and note 62 does.
    row("notes end when their input leaves, the lowest first", straight,
        "on 64, on 60 ch2, on 60, set 1 0 1, set 1 16 1, set 1 5 1, on 61, on 62 port5",
        "on 64, on 60 ch2, on 60, off 60, off 60 ch2, off 64, on 62");
    // The release goes to port 0, where the note was started. The player's own "off 60" comes
    // after the move and goes out on port 1.
    row("notes end when their output moves", straight,
        "on 60, set 1 1 2, off 60", "on 60, off 60, off 60 port1");
    row("notes end when their output is bypassed", straight,
        "on 60, set 0 1 2, off 60, on 61, set 0 0 2, on 62", "on 60, off 60, on 62");
    // The clock marks the moment after the bypass. A release in front of it would mean that the
    // held note had been cut.
    row("notes go on when a channel filter is bypassed",
        {{in(0), make_filter_channel_pipe(1), make_channel_remap_pipe(0, 1, 0, 0), out(0)}},
        "on 60 ch2, set 0 1, clock", "on 60, clock");
    row("or its bypass ends", {{in(0), make_filter_channel_pipe(1), make_dispatcher_pipe(), out(0)}},
        "set 0 1, on 60 ch2, set 0 0, clock, off 60 ch2", "on 60, clock, off 60");
    // Parameter 1 of pipe 4 is its port. At 8 the two chains feed each other and note 61 is lost;
    // at 1 the loop is open again and note 62 passes.
    row("port that closes a loop", {{in(8), out(9)}, {in(9), out(0)}},
        "on 60 port8, off 60 port8, set 1 8 4, on 61 port8, off 61 port8, set 1 1 4, on 62 port8",
        "on 60, off 60, on 62 port1");

    // Sixteen ports share the 128 control values, eight values each: 7 / 8 = 0, 8 / 8 = 1, 64 / 8
    // = 8 and 127 / 8 = 15, rounded down. The first two readings are both 0, which the text
    // shortens to 1=0*2.
    row("mapped ports", straight,
        "turn 1 0, get 1, turn 1 7, get 1, turn 1 8, get 1, turn 1 64, get 1, turn 1 127, get 1",
        "1=0*2, 1=1, 1=8, 1=15");
    // 40 / 8 = 5, so pipe 1 has to leave the list of port 0 and join that of port 5, or note 61
    // would not reach it.
    row("mapped input moves to the list of its port", straight,
        "turn 1 40 1, on 60, on 61 port5", "on 61");
    row("mapped LFO source keeps following the tempo", {{make_lfo_pipe(), out(0)}},
        "turn 12 127, turn 5 1, get 12, get 3", "12=1, 3=96");
    row("mapped control reaches no pipe, others do", {{in(15), out(0)}},
        "turn 0 1, cc 1 1 ch16 port15", "cc 1 1 ch16");
    // clang-format on
}

// Each row gets a new player, so no held note or changed parameter carries over to the next.
void MidiPipelineTest::runsChains()
{
    QFETCH(const Chains, chains);
    QFETCH(const QString, in);
    QTEST(PipePlayer(chains).play(in), "out");
}

// Low and high are the ends of the parameter's range and may be given in reverse. Scale spreads
// the control values over it: 64 gives 20 + 64 * 20 / 127 = 30. Clip limits the value to the range
// and mirrors it in reverse: 33 gives 40 + 20 - 33 = 27. Slice drops what lies outside.
void MidiPipelineTest::convertsControls_data()
{
    QTest::addColumn<ParamMapping>("mapping");
    QTest::addColumn<QString>("events");
    QTest::addColumn<QString>("values");
    const auto row = [](const char *name, ParamMapping::Source source, ParamMapping::Mode mode,
                        int low, int high, const char *events, const char *values) {
        const ParamMapping mapping{.low = static_cast<std::uint8_t>(low),
                                   .high = static_cast<std::uint8_t>(high),
                                   .flags = ParamMapping::packFlags(source, mode, false)};
        QTest::newRow(name) << mapping << events << values;
    };
    using M = ParamMapping;
    constexpr auto cc = M::ControlChange;
    row("scale", cc, M::Scale, 20, 40, "cc 1 0, cc 1 64, cc 1 127", "20 30 40");
    row("scale backwards", cc, M::Scale, 127, 0, "cc 1 0, cc 1 64, cc 1 127", "127 63 0");
    row("clip", cc, M::Clip, 20, 40, "cc 1 5, cc 1 33, cc 1 90", "20 33 40");
    row("clip backwards", cc, M::Clip, 40, 20, "cc 1 5, cc 1 33, cc 1 90", "40 27 20");
    row("slice", cc, M::Slice, 20, 40, "cc 1 5, cc 1 33, cc 1 90", "33");
    // The first cc 100 has no earlier position to rise from and gives nothing. The rise from 0 to
    // 100 gives the high value, 90 is still up, and the rise from 30 to 70 gives the low value.
    row("toggle on the way up", cc, M::Toggle, 10, 100,
        "cc 1 100, cc 1 0, cc 1 100, cc 1 90, cc 1 30, cc 1 70", "100 10");
    // A note on with velocity 0 counts as a release, so these five events hold three presses.
    row("toggle by notes", M::NoteOn, M::Toggle, 10, 100, "on 1 9, off 1, on 1, on 1 0, on 1",
        "100 10 100");
    // With this source the release toggles as well, so the high value lasts only as long as the
    // key is down.
    row("toggle while a note is held", M::NoteOnAndOff, M::Toggle, 10, 100, "on 1, off 1, on 1",
        "100 10 100");
    // The release gives 0 whatever its own velocity is, here 64.
    row("velocity, and its end", M::NoteOnAndOff, M::Scale, 0, 127, "on 1 9, off 1 64, cc 1 5",
        "9 0");
    row("other channel or port", cc, M::Scale, 0, 127, "cc 1 5 ch2, cc 1 5 port1", "");
    row("no source", M::NoSource, M::Scale, 0, 127, "cc 1 5, on 1, off 1", "");
}

void MidiPipelineTest::convertsControls()
{
    QFETCH(const ParamMapping, mapping);
    QFETCH(const QString, events);
    QStringList values;
    // Carried from event to event, because a toggle depends on what came before. 0xFF is no MIDI
    // data value, so it cannot be mistaken for one.
    std::uint8_t last = 0xFF;
    for (const QString &text : events.split(',')) {
        const midi_event_t event = event_text::parse(text);
        // Source, channel and port are compared first, so an event meant for another mapping never
        // reaches the conversion or changes last.
        if (!mapping_matches(mapping, event))
            continue;
        // An empty result means that the parameter keeps its value, as with Slice outside its
        // range.
        if (const auto value = mapping_convert(mapping, event, last))
            values << QString::number(*value);
    }
    QTEST(values.join(' '), "values");
}

void MidiPipelineTest::knowsSelectedParameters()
{
    using Number = ParamSelection::Number;
    PipePlayer player({
        {make_input_pipe(0), make_output_pipe(4)}
    });
    // Port 4 is that of the Output pipe, and index 2 is channel 3 counted from 0. The reference
    // stays valid between the calls of play and shows the current state.
    const ParamSelection &selection = player.host.selections[4][2];
    player.play("cc 99 1 ch3, cc 98 2 ch3, cc 6 5 ch3");
    QVERIFY(!selection.isRpn && selection.nrpn == (Number{1, 2}));
    player.play("cc 101 0 ch3");
    // Only the upper half of the number has come, by cc 101, so the lower half still reads 127.
    QVERIFY(selection.isRpn && selection.rpn == (Number{0, 127}));
    player.play("cc 101 127 ch3, cc 98 9 ch3");
    // cc 98 alone selects an NRPN again and keeps the upper half 1 that was sent at the beginning.
    QVERIFY(!selection.isRpn && selection.nrpn == (Number{1, 9}) && selection.rpn == Number());
}

void MidiPipelineTest::tellsObservers()
{
    PipePlayer player({
        {make_input_pipe(15), make_transpose_pipe(0), make_output_pipe(0)}
    });
    Log log;
    player.pipeline.setObserver(&log);
    // The first number is the slot under which reports arrive, the second the pipe to watch.
    player.pipeline.observe(0, 1);
    player.pipeline.observe(3, 2);
    player.play("on 60 port15, set 1 1, turn 1 127");
    // The note is reported by both pipes in the order of the chain. Setting the parameter sends a
    // release onward from pipe 2. The mapped control is used up on the way, so its two reports
    // have nothing behind the arrow.
    QCOMPARE(log.lines, (QStringList{
                            "0 0: on 60 port15 > on 60 port15",
                            "3 0: on 60 port15 > on 60 port15",
                            "3 3: 1=1 > release",
                            "3 2: cc 1 127 ch16 port15 > ",
                            "0 4: cc 1 127 ch16 port15 > ",
                        }));
}

void MidiPipelineTest::tellsWhatTogglesDid()
{
    PipePlayer player({
        {make_input_pipe(0), make_transpose_pipe(0), make_output_pipe(0)}
    });
    const std::uint16_t toggle = player.preset.addMapping(2, 20, 0, 0, 1, ParamMapping::Toggle,
                                                          ParamMapping::ControlChange, true);
    Log log;
    player.pipeline.setAppliedObserver(&log);
    // cc 20 0 starts low and switches nothing. 100 switches on, 30 only goes back down, and 70
    // switches off, so four messages lead to two notices.
    player.play("cc 20 0");
    QVERIFY(!player.preset.isOn(toggle));
    player.play("cc 20 100, cc 20 30");
    QVERIFY(player.preset.isOn(toggle));
    player.play("cc 20 70");
    QVERIFY(!player.preset.isOn(toggle));
    QCOMPARE(log.lines, (QStringList{"changed 2", "changed 2"}));
}

void MidiPipelineTest::runsNothingThroughUnsoundPresets()
{
    PipePlayer player({
        {make_input_pipe(0), make_output_pipe(0)}
    });
    player.play("on 60");
    player.preset.setPortHead(3, 2); // an Output pipe where Input pipes belong
    QCOMPARE(player.pipeline.validate(), MidiPipeline::InputInvalid);
    // Note 61 is not passed on, and note 60, still held, gets no release although the port
    // changes. Setting and reading the parameter work as usual.
    QCOMPARE(player.play("on 61, set 1 7, wait 1, get 1"), "1=7");
}

void MidiPipelineTest::endsInRingThatNoListReaches()
{
    PipePlayer player({
        {make_input_pipe(0), make_output_pipe(0)}
    });
    pipe_t filter = make_filter_channel_pipe(0), unknown = make_pipe(kind::noteTable, {});
    unknown[8] = 0x30; // a mode that does not exist: events go by this pipe
    // Pipe 3 leads to 4, and 4 leads to itself. No list leads to them, so validate finds nothing
    // wrong. The parameter change below begins at pipe 3, though, and must not follow the ring
    // forever.
    filter.setNext(4);
    unknown.setNext(4);
    player.preset.setPipe(3, filter);
    player.preset.setPipe(4, unknown);
    QCOMPARE(player.pipeline.validate(), MidiPipeline::Ok);
    QCOMPARE(player.play("set 1 1 3, on 60"), "on 60");
}

void MidiPipelineTest::stopsWhenSharedOutputClosesLoop_data()
{
    QTest::addColumn<QString>("change");
    QTest::newRow("by the editor") << "set 1 8 2";
    QTest::newRow("by a control") << "turn 1 64 2";
}

void MidiPipelineTest::stopsWhenSharedOutputClosesLoop()
{
    QFETCH(const QString, change);
    PipePlayer player({
        {make_input_pipe(0),        make_output_pipe(1)},
        {make_input_pipe(virtualA)},
        {make_input_pipe(virtualA),      make_output_pipe(0)                   }
    });
    // Pipes 1 and 2 are the first chain, 3 is the lone input, 4 and 5 are the last chain. Linking
    // 3 to 2 gives two inputs the same output, which separate chains cannot express.
    setByte(player.preset, 3, 11, 2);
    QCOMPARE(player.pipeline.validate(), MidiPipeline::Ok);
    // Both changes put output 2 on port 8, the control by 64 / 8 = 8. Pipe 3 listens there and
    // leads back to output 2. The status below is read without another validate, so the change
    // itself has to bring it about.
    QCOMPARE(player.play(change + ", on 60"), "");
    QCOMPARE(player.pipeline.status(), MidiPipeline::CyclicRouting);
}

void MidiPipelineTest::findsMappingsBehindFreeRecord()
{
    PipePlayer player({
        {make_input_pipe(0), make_transpose_pipe(0), make_output_pipe(0)}
    });
    for (const ParamIndex param : {0, 1})
        player.preset.addMapping(2, 7, 0, 0, param, ParamMapping::Scale,
                                 ParamMapping::ControlChange, true);
    // Marks record 1 as free but leaves it in the list for cc 7, in front of record 2. The search
    // has to go past it: record 2 turns the control value 76 into a transposition of 76 - 64 = 12,
    // so 60 comes out as 72.
    player.preset.record(1).pipe = 0;
    QCOMPARE(player.play("cc 7 76, on 60"), "on 72");
    QCOMPARE(player.preset.countMappings(), 1);
}

void MidiPipelineTest::endsWhenEventsMultiply()
{
    // Sixteen chains from each virtual port to the next make 16^7 notes of one.
    Chains chains;
    for (port_t port = 8; port < 15; ++port)
        chains.insert(chains.end(), 16, {make_input_pipe(port), make_output_pipe(port + 1)});
    chains.push_back({make_input_pipe(15), make_output_pipe(0)});
    // 16^7 is 268435456, so play has to stop before all of them are sent. Only the beginning is
    // compared, because the number after the star depends on where it stops.
    QVERIFY(PipePlayer(chains).play("on 60 port8").startsWith("on 60*"));
}

QTEST_GUILESS_MAIN(MidiPipelineTest)
#include "midi_pipeline_test.moc"
