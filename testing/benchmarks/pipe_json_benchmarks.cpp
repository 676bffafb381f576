#include "engine/heap_pipes.h"
#include "engine/kinds/io_pipes.h"
#include "engine/pipe_graph.h"
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"

#include <benchmark/benchmark.h>

#include <QBuffer>

namespace {

const BasePipeNameProvider names;
const DetachedPipeContext detached(names);

// An input and 254 pipes of all kinds that stand behind one, with two mappings each.
struct Preset : HeapPipes {
    Preset() : HeapPipes(MidiPipes::maxSlots, 512)
    {
        PipeGraph graph(*this);
        pipe_id_t previous = graph.insertPipe(0, make_input_pipe(0));
        for (int i = 0; graph.freeSlots() > 0; ++i) {
            const std::span<const PipeKind> inner = pipeKinds().subspan(kind::output);
            const PipeKind &kind = inner[i % inner.size()];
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

void savePresetFile(benchmark::State &state)
{
    const PresetContent preset{Preset()};
    for (auto _ : state) {
        QBuffer file;
        file.open(QBuffer::WriteOnly);
        benchmark::DoNotOptimize(writePresetJson(file, preset, detached));
    }
}
BENCHMARK(savePresetFile)->Unit(benchmark::kMillisecond);

void openPresetFile(benchmark::State &state)
{
    QBuffer file;
    file.open(QBuffer::ReadWrite);
    writePresetJson(file, PresetContent{Preset()}, detached);
    for (auto _ : state) {
        file.seek(0);
        if (!readPresetJson(file, detached))
            state.SkipWithError("The preset was refused");
    }
}
BENCHMARK(openPresetFile)->Unit(benchmark::kMillisecond);

} // namespace
