#include "testing/benchmarks/full_preset.h"
#include "testing/open_preset.h"

#include <benchmark/benchmark.h>

namespace {

// How long people wait for a device that answers at once: what counts is the number of requests,
// and what the editor does in between. The preset is full, and plays on the device: an edit also
// reads the pipes that have changed there.
void onDevice(benchmark::State &state, bool (*operation)(OpenPreset &))
{
    OpenPreset preset{PresetContent(FullPreset())};
    if (!preset.connect())
        state.SkipWithError("There is no device");
    preset.zentrix.device.takeRequests();
    for (auto _ : state) {
        if (!operation(preset)) {
            state.SkipWithError("The device did not follow");
            break;
        }
    }
    const auto requests = static_cast<double>(preset.zentrix.device.takeRequests().size());
    state.counters["requests"] = {requests, benchmark::Counter::kAvgIterations};
}

void timed(benchmark::internal::Benchmark *benchmark)
{
    benchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK_CAPTURE(onDevice, connect, [](OpenPreset &preset) {
    return preset.zentrix.connect();
})->Apply(timed);
BENCHMARK_CAPTURE(onDevice, upload, [](OpenPreset &preset) {
    return preset.upload().has_value();
})->Apply(timed);
BENCHMARK_CAPTURE(onDevice, download, [](OpenPreset &preset) {
    return preset.zentrix.sync.download(activePreset).has_value();
})->Apply(timed);
BENCHMARK_CAPTURE(onDevice, edit, [](OpenPreset &preset) {
    preset.document.toggleBypass(preset.document.index(0, 1));
    return preset.zentrix.sync.isSynced();
})->Apply(timed);

} // namespace
