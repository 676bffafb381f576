/*
 * Times a patch of one operation on a full preset by calling the function of the API directly,
 * without a server or a connection.
 */
#include "automation/api_editor.h"
#include "automation/edit_request.h"
#include "automation/preset_patch.h"
#include "testing/benchmarks/full_preset.h"

#include <QJsonArray>

#include <benchmark/benchmark.h>

namespace {

// The editor's share of a patch, for which its window stands still.
void patchPreset(benchmark::State &state)
{
    Workbench bench;
    bench.installDocument(PresetContent{FullPreset()}, {});
    ApiEditor editor{bench, [] { return QModelIndex(); }, [] {}};
    bool isBypassed = false;
    for (auto _ : state) {
        // Switches each time, because a patch with the present value would change nothing and
        // count as an error.
        isBypassed = !isBypassed;
        const QJsonObject operation{
            {"op",    "add"                              },
            {"path",  "/rows/0/pipes/1/parameters/bypass"},
            {"value", isBypassed                         }
        };
        // The revision is read anew in each round, since the patch before has changed the
        // document.
        const QJsonObject body{
            {"expectedRevision", apiRevision(bench.document())},
            {"patch",            QJsonArray{operation}        }
        };
        if (!apiApplyPresetPatch(editor, body).body.value("wouldChange").toBool())
            state.SkipWithError("The patch changed nothing");
    }
}
BENCHMARK(patchPreset)->Unit(benchmark::kMillisecond);

} // namespace
