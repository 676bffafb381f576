#include "model/document/pipeline_model.h"
#include "model/document/synced_pipe_name_provider.h"
#include "model/dummy_sync.h"
#include "testing/probed_events.h"
#include "views/monitor/event_monitor.h"
#include "views/properties/pipe_model.h"

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QTableView>

// Tells what the monitor costs when it lists many events already: 1.8 million are those of ten
// minutes at 3,000 a second.
namespace {

// They take a row each.
const std::vector<ProbeDecoder::event_t> events =
    probedEvents("1 in on 60, 2 in clock, 3 tick on 60, 3 tick on 64, 3 tick on 67");

struct FilledMonitor {
    explicit FilledMonitor(std::int64_t rowCount)
    {
        monitor.resize(600, 400);
        monitor.show();
        for (std::int64_t i = 0; i < rowCount; i += static_cast<std::int64_t>(events.size()))
            monitor.addEvents(events);
        showEvents();
    }
    // Waits until they are on the screen.
    void showEvents()
    {
        const int before = rows.rowCount();
        while (rows.rowCount() == before)
            QApplication::processEvents(QEventLoop::WaitForMoreEvents);
        QApplication::processEvents();
    }

    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};
    SyncedPipeNameProvider names{document};
    PipeModel parameters{names};
    EventMonitor monitor{parameters};
    const QAbstractItemModel &rows = *monitor.findChild<QTableView *>()->model();
};

// What arrives in 50 ms. The CPU time counts; the rest is waiting.
void showsEvents(benchmark::State &state)
{
    FilledMonitor filled(state.range());
    for (auto _ : state) {
        for (int i = 0; i < 150; i += static_cast<int>(events.size()))
            filled.monitor.addEvents(events);
        filled.showEvents();
    }
}
BENCHMARK(showsEvents)
    ->Arg(1000)
    ->Arg(100'000)
    ->Arg(1'800'000)
    ->Iterations(40)
    ->Unit(benchmark::kMillisecond);

} // namespace
