/*
 * Shows 25 equal pipelines in a window and times two things in it: a jump from one end of the grid
 * to the other, and a live change of one parameter with the events that follow.
 */
#include "model/dummy_sync.h"
#include "testing/preset_rows.h"
#include "views/grid/pipeline_view.h"

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QScrollBar>

// Tells what a user waits for in the grid of a full preset. A frame of the screen takes 16 ms.
namespace {

struct ShownPreset {
    ShownPreset()
    {
        const QString pipeline = "Input > Transpose > Filter > Chance > Delay > Equalizer > "
                                 "Harmonizer > CC LFO > Velocity Amp > Output";
        // Ten pipes in each row make 250.
        constexpr int rowCount = 25;
        addRows(document, QVector<QString>(rowCount, pipeline).toList());
        view.setDocument(&document);
        view.resize(1600, 1000);
        view.show();
        // Handles the events of the first showing here, so that they are not timed.
        QApplication::processEvents();
    }

    DummySync sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};
    PipelineView view;
};

void scrollsTheGrid(benchmark::State &state)
{
    const ShownPreset preset;
    QScrollBar &bar = *preset.view.verticalScrollBar();
    for (auto _ : state) {
        // Jumps between the ends so that there is a new part to draw, and repaint draws at once
        // instead of waiting for the event loop.
        bar.setValue(bar.value() == bar.maximum() ? 0 : bar.maximum());
        preset.view.viewport()->repaint();
    }
}
BENCHMARK(scrollsTheGrid)->Unit(benchmark::kMillisecond);

// As while the value of a parameter is dragged.
void showsAPreview(benchmark::State &state)
{
    constexpr ParamIndex semitones = 1;
    ShownPreset preset;
    PipelineModel &document = preset.document;
    const QModelIndex cell = document.index(0, 1);
    const pipe_id_t pipe = document.getPipeIdAt(cell);
    std::uint32_t value = 0;
    for (auto _ : state) {
        // Runs through 0 to 11, so each value differs from the one before.
        value = (value + 1) % 12;
        document.modifyPipeLive(pipe, ParamUpdate(semitones, value).changes);
        QApplication::processEvents();
    }
}
BENCHMARK(showsAPreview)->Unit(benchmark::kMillisecond);

} // namespace
