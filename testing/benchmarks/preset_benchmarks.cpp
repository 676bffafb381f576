/*
 * Times how long it takes to build the pipes and the mappings of a full preset, and then single
 * operations on one. The two fill functions make the content for both. In onFullPreset all
 * iterations work on the same preset, so an operation has to leave it fit for the next round.
 */
#include "engine/heap_pipes.h"
#include "engine/kinds/io_pipes.h"
#include "engine/midi_pipeline.h"
#include "engine/pipe_graph.h"
#include "engine/pipe_kind.h"

#include <benchmark/benchmark.h>

namespace {

constexpr int chainLength = 8;
// Slot 0 holds no pipe, so this is the highest number of a pipe and also the count of them.
constexpr pipe_id_t lastPipe = MidiPipes::maxSlots - 1;

// Pipelines of eight pipes, the last one shorter. A third of them leads from one virtual port to
// the next; half of the pipes between input and output are timed.
void fill(MidiPipes &pipes)
{
    PipeGraph graph(pipes);
    pipe_id_t previous = 0;
    for (int i = 0; i < lastPipe; ++i) {
        // The 255 pipes make 31 rows of eight and one of seven, which ends without an output.
        const int row = i / chainLength, column = i % chainLength;
        // Inputs are at ports 8 to 14 in every third row and at 0 to 7 in the others. The output
        // is one port higher, at most 15, so no row leads back to a lower port and no loop can
        // arise.
        const auto port = static_cast<port_t>(row % 3 == 0 ? 8 + row % 7 : row % 8);
        if (column == 0)
            previous = graph.insertPipe(0, make_input_pipe(port));
        else if (column == chainLength - 1)
            previous = graph.insertPipe(previous, make_output_pipe(port + 1));
        else
            previous = graph.insertPipe(previous,
                                        make_pipe(column % 2 ? kind::transpose : kind::delay, {}));
    }
}

void fill(MidiMappings &mappings)
{
    for (int i = 0; i < mappings.maxMappings(); ++i)
        mappings.addMapping(static_cast<pipe_id_t>(1 + i % lastPipe), i % 128, i % 16, i / 128, 1,
                            ParamMapping::Scale, ParamMapping::ControlChange, false);
}

void buildPipes(benchmark::State &state)
{
    for (auto _ : state) {
        MidiPipes pipes;
        fill(pipes);
        benchmark::DoNotOptimize(pipes);
    }
}
BENCHMARK(buildPipes);

void buildMappings(benchmark::State &state)
{
    for (auto _ : state) {
        // Made anew in each iteration, so its construction is part of the time.
        MidiMappings mappings(MidiMappings::usualCapacity);
        fill(mappings);
        benchmark::DoNotOptimize(mappings);
    }
}
BENCHMARK(buildMappings);

// One operation on 255 pipes with 511 mappings.
void onFullPreset(benchmark::State &state, int (*operation)(HeapPipes &))
{
    HeapPipes preset(MidiPipes::maxSlots, MidiMappings::usualCapacity);
    // The casts choose between the two fill functions, as a HeapPipes is both.
    fill(static_cast<MidiPipes &>(preset));
    fill(static_cast<MidiMappings &>(preset));
    for (auto _ : state)
        benchmark::DoNotOptimize(operation(preset));
}

BENCHMARK_CAPTURE(onFullPreset, checkStructure,
                  [](HeapPipes &preset) -> int { return MidiPipeline::check(preset); });
BENCHMARK_CAPTURE(onFullPreset, findFreePorts, [](HeapPipes &preset) -> int {
    return PipeGraph(preset).loopsForChain(chainLength)[8];
});
BENCHMARK_CAPTURE(onFullPreset, moveInput, [](HeapPipes &preset) {
    // Flips the lowest bit, so the port asked for differs from the present one: 9 when it is 8.
    PipeGraph(preset).setParam(1, 1, pipe_get_port(preset.pipe(1)) ^ 1);
    return 0;
});
BENCHMARK_CAPTURE(onFullPreset, replaceLastPipe, [](HeapPipes &preset) -> int {
    PipeGraph graph(preset);
    // Asked before the removal, while the pipe still has its place in the chain. The new pipe gets
    // the one slot that is free, so lastPipe is valid again in the next round.
    const pipe_id_t before = graph.previousPipe(lastPipe);
    graph.removePipe(lastPipe);
    return graph.insertPipe(before, make_pipe(kind::delay, {}));
});
BENCHMARK_CAPTURE(onFullPreset, readAParameterOfEachPipe, [](HeapPipes &preset) {
    // The sum is returned so that the reads can't be optimized away.
    std::uint32_t sum = 0;
    for (const pipe_t &pipe : preset.data())
        sum += pipe_get_param(pipe, 1);
    return static_cast<int>(sum);
});
BENCHMARK_CAPTURE(onFullPreset, countMappings,
                  [](HeapPipes &preset) { return preset.countMappings(); });
BENCHMARK_CAPTURE(onFullPreset, askForMappingsOfAPipe,
                  [](HeapPipes &preset) -> int { return preset.hasMappingsForPipe(lastPipe); });
BENCHMARK_CAPTURE(onFullPreset, replaceMapping, [](HeapPipes &preset) -> int {
    // The preset is full, so one mapping has to go before another finds room.
    preset.removeMapping(3, preset.getListHead(3));
    return preset.insertMapping(lastPipe, 3, {.parameter = 7});
});

} // namespace
