#include "engine/kinds/io_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "testing/engine_host.h"

#include <QtTest>

#include <random>

namespace {

// Kinds that end every note that they began once the keys are up, whatever happens in between.
constexpr int tidyKinds[] = {
    kind::noteRemap,    kind::transpose,           kind::velocityAmp,
    kind::channelRemap, kind::harmonizer,          kind::filterChannel,
    kind::limiter,      kind::dispatcher,          kind::equalizer,
    kind::rescale,      kind::filterRangeChannels,
};

// A preset of random pipes, played by somebody who presses keys and turns knobs at random.
class Session final : private IMidiEventTransport
{
public:
    Session(int seed, std::span<const int> kinds) : m_random(seed)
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
        for (int i = 0; i < 20; ++i)
            m_preset.addMapping(anyId(), upTo(127), port(), upTo(3), upTo(20),
                                static_cast<ParamMapping::Mode>(upTo(3)),
                                static_cast<ParamMapping::Source>(upTo(3)), upTo(1));
        m_pipeline.validate();
    }

    void play(int steps)
    {
        for (; steps > 0; --steps) {
            switch (upTo(5)) {
            case 0:
                m_pipeline.setParam(anyId(), upTo(20), upTo(127));
                break;
            case 1:
                m_host.ticks += 20;
                m_pipeline.tick(20);
                break;
            case 2:
                process(midi_event_t::controlChange(upTo(3), upTo(127), upTo(127)));
                break;
            case 3:
                process(midi_event_t::realtime(0xF8 + upTo(7)));
                break;
            default:
                process(midi_event_t::noteOn(upTo(3), upTo(127), upTo(127)));
            }
        }
    }

    void releaseKeys()
    {
        for (int port = 0; port < 16; ++port) {
            const HeldNotes keys = m_keys[port];
            for (const auto &[note, channel] : keys)
                m_pipeline.processEvent(midi_event_t::noteOff(channel, note).withCable(port));
        }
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
    port_t port() { return static_cast<port_t>(upTo(1) ? upTo(1) : 8 + upTo(2)); }
    pipe_id_t anyId() { return static_cast<pipe_id_t>(1 + upTo(m_preset.usedCount())); }

    pipe_t pipe(int kind)
    {
        pipe_t pipe;
        for (int byte = 0; byte < 10; ++byte)
            pipe[byte] = static_cast<std::uint8_t>(upTo(255));
        pipe[10] = static_cast<std::uint8_t>(kind);
        return pipe;
    }

    void process(const midi_event_t &event)
    {
        const int cable = port();
        m_keys[cable].track(event);
        m_pipeline.processEvent(event.withCable(cable));
    }

    void send(const midi_event_t &event) override { m_sounding[event.cable()].track(event); }

    std::mt19937 m_random;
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
    void endEveryNote();
};

void RandomPresetsTest::surviveAnything()
{
    std::vector<int> kinds(kind::count - kind::noteRemap); // all but Input and Output
    std::iota(kinds.begin(), kinds.end(), int{kind::noteRemap});
    for (int seed = 0; seed < 200; ++seed) {
        Session session(seed, kinds);
        session.play(300);
        QCOMPARE(pipeline_status_text(session.status()), "ok");
    }
}

void RandomPresetsTest::endEveryNote()
{
    for (int seed = 0; seed < 500; ++seed) {
        Session session(seed, tidyKinds);
        session.play(300);
        session.releaseKeys();
        QVERIFY2(session.soundingNotes() == 0, qPrintable(QString("seed %1").arg(seed)));
    }
}

QTEST_GUILESS_MAIN(RandomPresetsTest)
#include "random_presets_test.moc"
