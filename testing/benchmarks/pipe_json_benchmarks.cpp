#include "engine/heap_pipes.h"
#include "engine/kinds/io_pipes.h"
#include "engine/pipe_graph.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"

#include <benchmark/benchmark.h>

namespace {

const BasePipeNameProvider names;
const DetachedPipeContext detached(names);

// 254 pipes of all kinds in one chain, with two mappings each.
struct Preset : HeapPipes {
    Preset() : HeapPipes(MidiPipes::maxSlots, 512)
    {
        PipeGraph graph(*this);
        pipe_id_t previous = graph.insertPipe(0, make_input_pipe(0));
        for (int i = 0; graph.freeSlots() > 0; ++i) {
            const PipeKind &kind = pipeKinds()[1 + i % (pipeKinds().size() - 1)];
            previous = graph.insertPipe(previous, kind.makeDefault());
        }
        for (int i = 0; !isFull(); ++i)
            addMapping(static_cast<pipe_id_t>(1 + i % 255), i % 128, 0, i / 128, 0,
                       ParamMapping::Scale, ParamMapping::ControlChange, false);
    }
};

void exportPreset(benchmark::State &state)
{
    const Preset preset;
    for (auto _ : state) {
        for (int id = 1; id < preset.MidiPipes::capacity(); ++id) {
            QJsonObject parameters;
            QJsonArray mappings;
            exportPipeParametersJson(preset.pipe(id), detached, parameters);
            exportPipeMappingsJson(preset.pipe(id), preset.mappingsOfPipe(id), detached, mappings);
            benchmark::DoNotOptimize(parameters);
            benchmark::DoNotOptimize(mappings);
        }
    }
}
BENCHMARK(exportPreset)->Unit(benchmark::kMillisecond);

void importPreset(benchmark::State &state)
{
    const Preset preset;
    std::vector<std::pair<pipe_t, QJsonObject>> pipes;
    for (int id = 1; id < preset.MidiPipes::capacity(); ++id) {
        QJsonObject parameters;
        exportPipeParametersJson(preset.pipe(id), detached, parameters);
        pipes.emplace_back(*pipeFromTypeName(getPipeDisplayName(preset.pipe(id))), parameters);
    }
    for (auto _ : state) {
        for (auto [pipe, parameters] : pipes) {
            importPipeParametersJson(pipe, parameters, pipe.kind() == kind::input, detached);
            benchmark::DoNotOptimize(pipe);
        }
    }
}
BENCHMARK(importPreset)->Unit(benchmark::kMillisecond);

} // namespace
