#include "engine/kinds/io_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "testing/engine_host.h"

#include <QtTest>

#include <random>

namespace {

// All but Input and Output pipes, and those left out.
std::vector<int> kindsWithout(std::initializer_list<int> leftOut)
{
    std::vector<int> kinds;
    for (int kind = kind::noteRemap; kind < kind::count; ++kind) {
        if (std::ranges::find(leftOut, kind) == leftOut.end())
            kinds.push_back(kind);
    }
    return kinds;
}

// A preset of random pipes, played by somebody who presses keys and turns knobs at random.
class Session final : private IMidiEventTransport
{
public:
    Session(int seed, std::span<const int> kinds, bool hasVirtualPorts = true)
        : m_random(seed), m_hasVirtualPorts(hasVirtualPorts)
    {
        PipeGraph graph(m_preset);
        for (int chain = upTo(12); chain >= 0; --chain) {
            const auto anyPipe = [&] { return pipe(kinds[upTo(kinds.size() - 1)]); };
            pipe_id_t last = graph.insertPipe(0, anyPipe()); // 0, unless it can start a chain
            if (last == 0)
                last = graph.insertPipe(0, make_input_pipe(port()));
            for (int length = upTo(6); length > 0; --length)
                last = graph.insertPipe(last, anyPipe());
            graph.insertPipe(last, make_output_pipe(port()));
        }
        // Not on virtual ports: there they would change pipes that the event has just left.
        for (int i = 0; i < 20; ++i)
            m_preset.addMapping(anyId(), upTo(127), upTo(1), upTo(3), upTo(20),
                                static_cast<ParamMapping::Mode>(upTo(3)),
                                static_cast<ParamMapping::Source>(upTo(3)), upTo(1));
        m_pipeline.validate();
    }

    // The last controllers are orders, like that all notes are to end.
    void play(int steps, int highestController = 119)
    {
        for (; steps > 0; --steps) {
            switch (upTo(5)) {
            case 0:
                m_pipeline.setParam(anyId(), upTo(20), upTo(127));
                break;
            case 1:
                wait(20);
                break;
            case 2:
                process(midi_event_t::controlChange(upTo(3), upTo(highestController), upTo(127)),
                        port());
                break;
            case 3:
                process(midi_event_t::realtime(0xF8 + upTo(7)), port());
                break;
            default:
                touchKey(port(), upTo(3), upTo(7));
            }
        }
    }

    // Lets go of keys and pedals, stops what makes events by itself, and waits for the last notes.
    void end()
    {
        for (int port = 0; port < 16; ++port) {
            const HeldNotes keys = m_keys[port];
            for (const auto &[key, channel] : keys)
                touchKey(port, channel, key);
        }
        constexpr struct {
            int kind;
            ParamIndex param;
            std::uint32_t value;
        } ends[] = {
            {kind::sustain,    1, 0}, // its pedal
            {kind::noteLength, 1, 0}, // which could be minutes
            {kind::clock,      0, 1},
            {kind::delay,      0, 1},
        };
        for (int id = 1; id < m_preset.usedCount(); ++id) {
            for (const auto &[kind, param, value] : ends) {
                if (m_preset.pipe(id).kind() == kind)
                    m_pipeline.setParam(id, param, value);
            }
        }
        for (int i = 0; i < 130; ++i) // as long as the longest chord
            wait(255);
    }

    MidiPipeline::Status status() { return m_pipeline.validate(); }
    int soundingNotes() const
    {
        int count = 0;
        for (const HeldNotes &notes : m_sounding)
            count += notes.count();
        return count;
    }

private:
    int upTo(std::size_t highest) { return static_cast<int>(m_random() % (highest + 1)); }
    port_t port()
    {
        return static_cast<port_t>(m_hasVirtualPorts && upTo(1) ? 8 + upTo(2) : upTo(1));
    }
    pipe_id_t anyId() { return static_cast<pipe_id_t>(1 + upTo(m_preset.usedCount())); }

    pipe_t pipe(int kind)
    {
        pipe_t pipe;
        for (int byte = 0; byte < 10; ++byte)
            pipe[byte] = static_cast<std::uint8_t>(upTo(255));
        if (kind == kind::tempoDelay)
            pipe[1] = 0; // not thousands of clocks at once, which crowd out all others
        pipe[10] = static_cast<std::uint8_t>(kind);
        return pipe;
    }

    void process(const midi_event_t &event, int port)
    {
        m_pipeline.processEvent(event.withCable(port));
    }

    // Keyboards share no notes.
    void touchKey(int port, int channel, int key)
    {
        const bool isDown = m_keys[port].isHeld(key, channel);
        m_keys[port].set(key, channel, !isDown);
        const int note = port * 8 + key;
        process(isDown ? midi_event_t::noteOff(channel, note)
                       : midi_event_t::noteOn(channel, note, 1 + upTo(126)),
                port);
    }

    void wait(std::uint8_t ticks)
    {
        m_host.ticks += ticks;
        m_pipeline.tick(ticks);
    }

    void send(const midi_event_t &event) override { m_sounding[event.cable()].track(event); }

    std::mt19937 m_random;
    const bool m_hasVirtualPorts;
    HeapPipes m_preset{MidiPipes::maxSlots, 64};
    EngineHost m_host;
    std::array<HeldNotes, 16> m_keys, m_sounding;
    MidiPipeline m_pipeline{m_preset, m_host, *this};
};

} // namespace

class RandomPresetsTest : public QObject
{
    Q_OBJECT

private slots:
    void surviveAnything();
    void endEveryNote_data();
    void endEveryNote();
};

void RandomPresetsTest::surviveAnything()
{
    const std::vector<int> kinds = kindsWithout({});
    for (int seed = 0; seed < 200; ++seed) {
        Session session(seed, kinds);
        session.play(300, 127);
        QCOMPARE(pipeline_status_text(session.status()), "ok");
    }
}

void RandomPresetsTest::endEveryNote_data()
{
    QTest::addColumn<std::vector<int>>("kinds");
    QTest::addColumn<bool>("mergesKeys");
    // The two that drop Note Offs, or make notes of other events, because they are told to, are
    // not here. Two others expect a Note Off for each note: they would not get it where keys merge.
    QTest::newRow("most kinds") << kindsWithout({kind::filterType, kind::transform, kind::sustain,
                                                 kind::chance})
                                << true;
    QTest::newRow("kinds that count notes")
        << std::vector<int>{kind::sustain, kind::chance, kind::velocityAmp, kind::filterChannel}
        << false;
}

void RandomPresetsTest::endEveryNote()
{
    QFETCH(const std::vector<int>, kinds);
    QFETCH(const bool, mergesKeys);
    for (int seed = 0; seed < 300; ++seed) {
        Session session(seed, kinds, mergesKeys);
        session.play(300);
        session.end();
        QVERIFY2(session.soundingNotes() == 0, qPrintable(QString("seed %1").arg(seed)));
    }
}

QTEST_GUILESS_MAIN(RandomPresetsTest)
#include "random_presets_test.moc"
