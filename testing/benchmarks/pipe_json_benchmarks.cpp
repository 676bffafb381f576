/*
 * Times the JSON of a full preset at two levels: pipe by pipe, with parameters and mappings apart,
 * and as the text of a whole file. Both directions are measured, and all of them use the same
 * context for names outside a document.
 */
#include "model/files/preset_json_export.h"
#include "model/files/preset_json_import.h"
#include "model/pipes/pipe_json.h"
#include "model/pipes/port_names.h"
#include "testing/benchmarks/full_preset.h"

#include <benchmark/benchmark.h>

namespace {

// Has to stand before the context, which is made from it.
const BasePipeNameProvider names;
const DetachedPipeContext detached(names);

void exportPreset(benchmark::State &state)
{
    const FullPreset preset;
    for (auto _ : state) {
        // Starts at 1, as slot 0 holds no pipe.
        for (int id = 1; id < preset.MidiPipes::capacity(); ++id) {
            auto parameters = exportPipeParametersJson(preset.pipe(id), detached);
            auto mappings =
                exportPipeMappingsJson(preset.pipe(id), preset.mappingsOfPipe(id), detached);
            benchmark::DoNotOptimize(parameters);
            benchmark::DoNotOptimize(mappings);
        }
    }
}
BENCHMARK(exportPreset)->Unit(benchmark::kMillisecond);

void importPreset(benchmark::State &state)
{
    const FullPreset preset;
    // The JSON is prepared before the loop, so that only the import is timed. Each display name
    // must also be known as the name of a type, since the result is used unchecked.
    std::vector<std::pair<pipe_t, QJsonObject>> pipes;
    for (int id = 1; id < preset.MidiPipes::capacity(); ++id) {
        const QJsonObject parameters = exportPipeParametersJson(preset.pipe(id), detached).value();
        pipes.emplace_back(*pipeFromTypeName(getPipeDisplayName(preset.pipe(id))), parameters);
    }
    for (auto _ : state) {
        for (const auto &[pipe, parameters] : pipes) {
            auto imported =
                importPipeParametersJson(pipe, parameters, pipe.kind() == kind::input, detached);
            benchmark::DoNotOptimize(imported);
        }
    }
}
BENCHMARK(importPreset)->Unit(benchmark::kMillisecond);

void savePresetFile(benchmark::State &state)
{
    const PresetContent preset{FullPreset()};
    for (auto _ : state)
        benchmark::DoNotOptimize(exportPresetJson(preset, detached).value().text());
}
BENCHMARK(savePresetFile)->Unit(benchmark::kMillisecond);

void openPresetFile(benchmark::State &state)
{
    // Written once, outside the timed loop.
    const QByteArray file = exportPresetJson(PresetContent{FullPreset()}, detached).value().text();
    for (auto _ : state) {
        // A refused file could be done with early and look fast, so it is reported as an error.
        if (!readPresetJson(file, detached))
            state.SkipWithError("The preset was refused");
    }
}
BENCHMARK(openPresetFile)->Unit(benchmark::kMillisecond);

} // namespace
