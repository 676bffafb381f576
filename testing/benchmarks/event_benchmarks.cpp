/*
 * Runs one fixed stream of events through a pipeline whose output drops them, and takes the
 * processor time for each event. A benchmark fills a Preset and hands it to run, where a Player
 * sends the whole stream once per iteration and then lets a tick pass. That time is also divided
 * by the time of a chain with input and output alone, which is measured once and kept for the
 * later benchmarks. The kinds of pipes register their benchmarks while the constants of the
 * program are set up.
 */
#include "engine/kinds/io_pipes.h"
#include "engine/kinds/value_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "model/pipes/kind_table.h"
#include "testing/engine_host.h"

#include <benchmark/benchmark.h>

#include <ctime>

// Runs events through pipes, and tells the time for one event and how many times as long that is as
// through a chain without pipes.
namespace {

class Nowhere final : public IMidiEventTransport
{
public:
    void send(const midi_event_t &event) override { benchmark::DoNotOptimize(event); }
};

// Chords, controllers and a clock. Every note ends.
std::vector<midi_event_t> denseStream()
{
    std::vector<midi_event_t> events;
    for (int i = 0; i < 48; ++i) {
        events.push_back(midi_event_t::noteOn(0, 36 + i, 1 + i));
        events.push_back(midi_event_t::controlChange(0, i, 2 * i));
        // Ends the note that began three rounds before: at i = 3 it is 36 + 48 % 48 = 36. Rounds 0
        // to 2 end notes 81 to 83, which the last rounds of the previous pass left on.
        events.push_back(midi_event_t::noteOff(0, 36 + (i + 45) % 48));
        events.push_back(midi_event_t::realtime(0xF8));
    }
    return events;
}

class Player
{
public:
    explicit Player(HeapPipes &preset) : m_pipeline(preset, m_host, m_output) {}

    void play()
    {
        for (const midi_event_t &event : events)
            m_pipeline.processEvent(event);
        ++m_host.ticks;
        m_pipeline.tick(1);
    }

    inline static const std::vector<midi_event_t> events = denseStream();

private:
    EngineHost m_host;
    Nowhere m_output;
    // Stands last because its constructor takes the host and the output, which must exist by then.
    MidiPipeline m_pipeline;
};

struct Preset : HeapPipes {
    Preset() : HeapPipes(MidiPipes::maxSlots, MidiMappings::usualCapacity) {}

    void addChain(const std::vector<pipe_t> &pipes)
    {
        // Needs two slots more than there are pipes. Inserting behind 0 starts a new pipeline, so
        // further calls add chains beside the first.
        PipeGraph graph(*this);
        pipe_id_t last = graph.insertPipe(0, make_input_pipe(0));
        for (const pipe_t &pipe : pipes)
            last = graph.insertPipe(last, pipe);
        graph.insertPipe(last, make_output_pipe(0));
    }
};

// Nanoseconds of the processor for one event, when it has played all events so many times since.
double perEvent(std::clock_t since, double times)
{
    // The clock counts processor time, not waiting. 0.768 s for 20,000 passes of 192 events are
    // 200 ns each.
    const double seconds = static_cast<double>(std::clock() - since) / CLOCKS_PER_SEC;
    return 1e9 * seconds / (times * static_cast<double>(Player::events.size()));
}

double throughEmptyChain()
{
    Preset preset;
    preset.addChain({});
    Player player(preset);
    constexpr int times = 20000;
    const std::clock_t start = std::clock();
    for (int i = 0; i < times; ++i)
        player.play();
    return perEvent(start, times);
}

void run(benchmark::State &state, HeapPipes &preset)
{
    // Must come before the clock is read, or the first benchmark would be charged for this
    // measurement too.
    static const double emptyChain = throughEmptyChain();
    Player player(preset);
    const std::clock_t start = std::clock();
    for (auto _ : state)
        player.play();
    const double time = perEvent(start, static_cast<double>(state.iterations()));
    state.counters["ns/event"] = time;
    state.counters["times"] = time / emptyChain;
}

void chain(benchmark::State &state)
{
    Preset preset;
    preset.addChain(std::vector(state.range(), make_transpose_pipe(0)));
    run(state, preset);
}
BENCHMARK(chain)->Arg(0)->Arg(10)->Arg(50);

// The same event passes ten pipes, however many there are beside them.
void tenPipesAmongMany(benchmark::State &state)
{
    Preset preset;
    preset.addChain(std::vector(10, make_transpose_pipe(0)));
    PipeGraph graph(preset);
    // Fills the other slots with a chain at port 1, until insertPipe returns 0.
    for (pipe_id_t last = graph.insertPipe(0, make_input_pipe(1)); last != 0;)
        last = graph.insertPipe(last, make_transpose_pipe(0));
    run(state, preset);
}
BENCHMARK(tenPipesAmongMany);

void fullPreset(benchmark::State &state)
{
    Preset preset;
    std::vector<pipe_t> pipes;
    for (const PipeKind &kind : pipeKinds()) {
        if (kind.kind != kind::input && kind.kind != kind::output)
            pipes.push_back(kind.makeDefault());
    }
    // A chain takes ten slots: eight pipes, input and output. From 255 free slots this makes 25
    // chains and leaves five. Each turn moves on by eight kinds, so there must be at least eight
    // in the list.
    while (PipeGraph(preset).freeSlots() > 10) {
        std::ranges::rotate(pipes, pipes.begin() + 8);
        preset.addChain({pipes.begin(), pipes.begin() + 8});
    }
    for (int i = 0; !preset.isFull(); ++i)
        preset.addMapping(static_cast<pipe_id_t>(1 + i % 255), i % 128, 0, i / 128, 1,
                          ParamMapping::Scale, ParamMapping::ControlChange, false);
    run(state, preset);
}
BENCHMARK(fullPreset);

// One pipe of a kind between input and output.
const bool areKindsRegistered = [] {
    for (const PipeKind &kind : pipeKinds()) {
        if (kind.kind == kind::input || kind.kind == kind::output)
            continue;
        // The benchmark runs long after this loop, so it refers to the entry in the table of
        // kinds, which has to stay in place.
        benchmark::RegisterBenchmark(kind.name, [&kind](benchmark::State &state) {
            Preset preset;
            preset.addChain({kind.makeDefault()});
            run(state, preset);
        });
    }
    return true;
}();

} // namespace
