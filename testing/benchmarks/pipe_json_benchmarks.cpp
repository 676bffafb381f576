#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "testing/benchmarks/full_preset.h"

#include <benchmark/benchmark.h>

#include <QBuffer>

namespace {

const BasePipeNameProvider names;
const DetachedPipeContext detached(names);

void exportPreset(benchmark::State &state)
{
    const FullPreset preset;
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
    const FullPreset preset;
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
    const PresetContent preset{FullPreset()};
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
    writePresetJson(file, PresetContent{FullPreset()}, detached);
    for (auto _ : state) {
        file.seek(0);
        if (!readPresetJson(file, detached))
            state.SkipWithError("The preset was refused");
    }
}
BENCHMARK(openPresetFile)->Unit(benchmark::kMillisecond);

} // namespace
