/*
 * Tests what probes report of the MIDI that passes a simulated device. Most tests use
 * ProbedDevice: it puts one pipe between an input and an output, plays a short script into the
 * memory, then reads and decodes the probe stream, and print() turns the events into text to
 * compare. The last test takes the longer way through LinkedDevice and ZentrixSync, as an editor
 * does. Time is moved by the tests themselves, so the expected ticks are exact.
 */
#include "device/probe_decoder.h"
#include "engine/kinds/clock_pipe.h"
#include "engine/kinds/io_pipes.h"
#include "engine/kinds/note_length_pipe.h"
#include "engine/kinds/value_pipes.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"
#include "testing/event_text.h"
#include "testing/linked_device.h"

#include <QtTest>

using V = BoxComValue;
using Event = ProbeDecoder::event_t;
// The data tables below have columns of these types, which QtTest keeps in variants.
Q_DECLARE_METATYPE(pipe_t)
Q_DECLARE_METATYPE(pipe_probe_filter_t)

namespace {

constexpr pipe_id_t probedPipe = 2; // between an Input and an Output pipe

void addChain(SimulatedMemory &memory, const pipe_t &pipe)
{
    PipeGraph graph(memory.live().store);
    pipe_id_t last = 0;
    // Each pipe goes behind the one before, so in an empty preset the three get the ids 1, 2 and
    // 3, and the given one is probedPipe.
    for (const pipe_t &next : {make_input_pipe(0), pipe, make_output_pipe(0)})
        last = graph.insertPipe(last, next);
}

// A device in whose live preset one pipe is probed.
class ProbedDevice
{
public:
    explicit ProbedDevice(const pipe_t &pipe, bool isExtended = true) : m_decoder(isExtended)
    {
        // From here on the clock moves only when a script waits.
        memory.ticks = 0;
        addChain(memory, pipe);
        // The memory has to write the format that the decoder was made for, or the stream cannot
        // be read.
        ask(request::writeValue(V::ExtendedProbeFormat, isExtended));
        // One byte for each probe: the first watches the pipe, the others stay at 0.
        ask(request::writeBytes(V::ProbedPipes, QByteArray(1, probedPipe) + QByteArray(3, '\0')));
    }

    BoxComMessage ask(const BoxComMessage &request)
    {
        // A request without an answer gives an empty message, so its data compares equal to an
        // empty array.
        return memory.answer(request).value_or(BoxComMessage());
    }

    // Events, "wait N" and "knob N" for the first parameter of the pipe.
    void play(const QString &script)
    {
        for (const QString &step : script.split(", ")) {
            // This is the part behind the first blank. It is read for every step but used for
            // "wait" and "knob" alone; for "cc 1 2" it fails to parse and gives 0.
            const quint32 number = step.section(' ', 1).toUInt();
            if (step.startsWith("wait"))
                wait(number);
            else if (step.startsWith("knob"))
                memory.turnKnob(probedPipe, 1, number);
            else
                memory.receive(event_text::parse(step));
        }
    }

    std::vector<Event> takeProbed()
    {
        std::vector<Event> events;
        // One answer may hold just a part of the stream, so it is read until an answer comes back
        // empty.
        for (QByteArray bytes; !(bytes = ask(request::readBytes(V::ProbeStream)).data).isEmpty();) {
            m_bytes += bytes;
            const auto *const begin = reinterpret_cast<const quint8 *>(m_bytes.constData());
            // feed() tells how many bytes it has used up. The rest, such as the start of a group,
            // waits in m_bytes for the next answer, even across calls.
            m_bytes.remove(0, m_decoder.feed({begin, static_cast<std::size_t>(m_bytes.size())}));
            for (const ProbeDecoder::Group &group : m_decoder.takeGroups())
                events.insert(events.end(), group.events.begin(), group.events.end());
        }
        return events;
    }

    SimulatedMemory memory;

private:
    void wait(quint32 ticks)
    {
        for (quint32 stride = 0; ticks > 0; ticks -= stride) {
            // SimulatedPlayer::advance() skips gaps of more than 3125 ticks, and timers would be
            // missed. So 2500 ticks are played as 1000, 1000 and 500.
            stride = std::min(ticks, 1000u);
            *memory.ticks += stride;
            memory.advance();
        }
    }

    ProbeDecoder m_decoder;
    QByteArray m_bytes;
};

QString print(const std::vector<Event> &events)
{
    // Indexed by the type of the event, so the order has to match the enumeration in ProbeDecoder.
    constexpr const char *types[] = {"", "timed ", "mapped ", "set ", "behind ", "skipped ", ""};
    QStringList texts;
    for (const Event &event : events) {
        midi_event_t midi;
        // The lower 32 bits of the data hold the MIDI event, its first byte lowest.
        qToLittleEndian(static_cast<quint32>(event.data), midi.bytes.data());
        // For a parameter that was set, the incoming event has the new value in the upper 32 bits:
        // 5 << 32 prints as "set 5".
        const bool isParam = event.type == Event::ParamSet && event.direction == Event::Input;
        texts << QString("%1: %2%3%4")
                     .arg(event.ticks)
                     .arg(types[event.type], event.direction == Event::Output ? "> " : "",
                          isParam ? QString::number(event.data >> 32) : event_text::print(midi));
    }
    return texts.join(", ");
}

} // namespace

class SimulatedMidiTest : public QObject
{
    Q_OBJECT

private slots:
    void reportsWhatPassesProbes_data();
    void reportsWhatPassesProbes();
    void filters_data();
    void filters();
    void countsWhatIsLost();
    void followsMappings();
    void reportsTappedTempo();
    void capturesEventToLearn();
    void reachesTheEditor();
};

void SimulatedMidiTest::reportsWhatPassesProbes_data()
{
    QTest::addColumn<pipe_t>("pipe");
    QTest::addColumn<QString>("in");
    QTest::addColumn<QString>("out");

    const pipe_t octave = make_transpose_pipe(12);
    QTest::newRow("notes") << octave << "on 60, wait 3, off 60"
                           << "0: on 60, 0: > on 72, 3: off 60, 3: > off 72";
    QTest::newRow("after a long silence") << octave << "wait 100000, on 60"
                                          << "100000: on 60, 100000: > on 72";
    QTest::newRow("bytes that look like control") << octave << "0fff0000"
                                                  << "0: 0fff0000, 0: > 0fff0000";
    QTest::newRow("SysEx") << octave << "04f00102, clock, 070304f7"
                           << "0: 04f00102, 0: > 04f00102, 0: clock, 0: > clock, "
                              "0: 070304f7, 0: > 070304f7";
    // The note still sounds as 72 when the knob is turned, so the change brings a release at the
    // output.
    QTest::newRow("knob") << octave << "on 60, knob 5"
                          << "0: on 60, 0: > on 72, 0: set 5, 0: set > release";
    // The incoming "off 60" has no output. The pipe ends the note by its own timer after 3125
    // ticks, one second at 320 microseconds each, and waiting 4000 goes past that.
    QTest::newRow("timer") << make_note_length_pipe() << "on 60, off 60, wait 4000"
                           << "0: on 60, 0: > on 60, 0: off 60, 3125: timed > 00800001";
}

void SimulatedMidiTest::reportsWhatPassesProbes()
{
    QFETCH(const pipe_t, pipe);
    QFETCH(const QString, in);
    // Both formats of the stream have to tell the same story.
    for (const bool isExtended : {false, true}) {
        ProbedDevice device(pipe, isExtended);
        device.play(in);
        QTEST(print(device.takeProbed()), "out");
    }
}

void SimulatedMidiTest::filters_data()
{
    QTest::addColumn<pipe_probe_filter_t>("filter");
    QTest::addColumn<QString>("out");
    constexpr quint32 noteOn = 1 << filter_type::noteOn;
    const auto row = [](const char *name, const pipe_probe_filter_t &filter, const char *out) {
        QTest::newRow(name) << filter << out;
    };
    // A set bit hides. Hiding an incoming event hides its outcome too: neither "on 60" nor "> on
    // 72" is left. The outgoing mask in the next row hides the outcome alone.
    row("types", {noteOn, 0, 0, 0}, "0: off 60, 0: > off 72, 0: cc 1 2 ch2, 0: > cc 1 2 ch2");
    row("types that are sent", {0, noteOn, 0, 0},
        "0: on 60, 0: off 60, 0: > off 72, 0: cc 1 2 ch2, 0: > cc 1 2 ch2");
    // Channels count from bit 0: 1 hides channel 1, and the 2 in the next row hides what is sent
    // on channel 2.
    row("channels", {0, 0, 1, 0}, "0: cc 1 2 ch2, 0: > cc 1 2 ch2");
    row("channels that are sent", {0, 0, 0, 2},
        "0: on 60, 0: > on 72, 0: off 60, 0: > off 72, 0: cc 1 2 ch2");
}

void SimulatedMidiTest::filters()
{
    QFETCH(const pipe_probe_filter_t, filter);
    ProbedDevice device(make_transpose_pipe(12));
    const QByteArray bytes(reinterpret_cast<const char *>(&filter), sizeof(filter));
    // The zeros are the filters of the other probes. A filter of zeros hides nothing.
    device.ask(request::writeBytes(V::ProbeFilters, bytes.leftJustified(48, '\0')));
    device.play("on 60, off 60, cc 1 2 ch2");
    QTEST(print(device.takeProbed()), "out");
}

void SimulatedMidiTest::countsWhatIsLost()
{
    constexpr int played = 10000;
    ProbedDevice device(make_transpose_pipe(12));
    // Nothing reads the stream meanwhile, so it fills up and the later events are lost.
    for (int i = 0; i < played; ++i)
        device.play("on 60");
    std::vector<Event> events = device.takeProbed();
    QCOMPARE(int(events.back().type), int(Event::Overflow));
    events.pop_back();
    // Each note is reported twice, coming in and going out, so half the events is the number of
    // notes that got through.
    const quint64 received = events.size() / 2;

    device.play("off 60");
    events = device.takeProbed();
    QCOMPARE(int(events.front().type), int(Event::OverflowSummary));
    // The summary counts lost incoming and outgoing events in its two halves. Had 4000 notes got
    // through, both would be 6000.
    QCOMPARE(events.front().data, (played - received) << 32 | (played - received));
    // The summary is followed by "off 60" and its outcome, which fit again after the first
    // reading.
    QCOMPARE(events.size(), 3u);
}

void SimulatedMidiTest::followsMappings()
{
    ProbedDevice device(make_transpose_pipe(12));
    device.memory.live().store.addMapping(probedPipe, 1, 0, 0, 1, ParamMapping::Scale,
                                          ParamMapping::ControlChange, true);
    // The input pipe has id 1. Watching both shows the event before and behind it.
    constexpr char inputAndPipe[] = {1, probedPipe, 0, 0};
    device.ask(request::writeBytes(V::ProbedPipes, QByteArray(inputAndPipe, 4)));
    QCOMPARE(device.ask(request::readBytes(V::ChangedPipes)).data, QByteArray());

    device.play("on 60, cc 1 71");
    // The controller is used up by the mapping: it passes the input pipe as skipped, and the
    // transposing pipe gets a new parameter instead of the event.
    QCOMPARE(print(device.takeProbed()),
             "0: on 60, 0: > on 60, 0: on 60, 0: > on 72, "
             "0: mapped cc 1 71, 0: mapped > release, 0: skipped cc 1 71");
    QStringList sent;
    for (const midi_event_t &event : device.memory.sentEvents())
        sent << event_text::print(event);
    // The release reaches the output as the end of the note that was sounding, at its old pitch of
    // 72.
    QCOMPARE(sent, QStringList({"on 72", "off 72"}));
    QCOMPARE(int(pipe_get_param(device.memory.live().store.pipe(probedPipe), 1)), 7);
    // One bit for each pipe, the lowest first: pipe 2 gives 4 in the first of 32 bytes.
    QCOMPARE(device.ask(request::readBytes(V::ChangedPipes)).data,
             QByteArray(1, 1 << probedPipe).leftJustified(32, '\0'));
}

void SimulatedMidiTest::reportsTappedTempo()
{
    constexpr quint8 tapTempo = 24;
    ProbedDevice device(make_bpm_pipe(true));
    const auto tap = [&device] {
        device.play("wait 1000");
        device.ask(request::writePipeParam(probedPipe, tapTempo, 1));
        return device.ask(request::readBytes(V::ChangedPipes)).data;
    };
    // A single tap has no interval, so device and editor still agree. The second comes 1000 ticks
    // later and gives a tempo that the editor cannot work out, so the pipe is reported.
    QCOMPARE(tap(), QByteArray());
    QCOMPARE(tap(), QByteArray(1, 1 << probedPipe).leftJustified(32, '\0'));
}

void SimulatedMidiTest::capturesEventToLearn()
{
    ProbedDevice device(make_transpose_pipe(0));
    const auto captured = [&device] {
        const auto reply = device.ask(request::readValue(V::CapturedEvent));
        return std::get<1>(reply.read<V, quint32>());
    };
    device.play("clock, off 60, cc 7 1 port2, on 60");
    // The lowest byte comes first: 2B for a controller on port 2, B0 for the message on channel 1,
    // then controller 7 and value 1. The clock and the note off before it are passed over, and the
    // later note does not replace it.
    QCOMPARE(captured(), 0x0107B02Bu);
    // Writing 0 empties the place of the captured event.
    device.ask(request::writeValue(V::CapturedEvent, 0));
    QCOMPARE(captured(), 0u);
}

void SimulatedMidiTest::reachesTheEditor()
{
    LinkedDevice zentrix;
    std::vector<Event> events;
    QObject::connect(&zentrix.sync, &ZentrixSync::probedEvents, [&events](const auto &batch) {
        events.insert(events.end(), batch.begin(), batch.end());
    });
    zentrix.device.with([](SimulatedMemory &memory) {
        // A device that has been running for long: the stream has to carry large times as well.
        memory.ticks = 10000000;
        addChain(memory, make_transpose_pipe(12));
    });
    QVERIFY(zentrix.connect());
    QVERIFY(zentrix.sync.setProbedPipeId(2, probedPipe));
    const auto wait = [&zentrix](int seconds) {
        zentrix.device.with([seconds](SimulatedMemory &memory) {
            for (int second = 0; second < seconds; ++second) {
                *memory.ticks += 3125;
                // Steps of 3125 ticks are the longest that are still played through and not
                // skipped.
                memory.advance();
            }
        });
    };
    wait(3);
    // The editor reads the stream in its own time. It has to have caught up before the long
    // silence begins.
    QTRY_VERIFY(zentrix.device.with([](auto &memory) { return memory.probeStream.isEmpty(); }));
    wait(57);
    zentrix.device.with([](auto &memory) { memory.receive(midi_event_t::noteOn(0, 60, 100)); });
    // 3 and 57 seconds of 3125 ticks make 187500, on top of the 10000000 at the start.
    QTRY_COMPARE(print(events), "10187500: on 60, 10187500: > on 72");
}

QTEST_GUILESS_MAIN(SimulatedMidiTest)
#include "simulated_midi_test.moc"
