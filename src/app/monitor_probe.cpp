/*
 * Keeps one probe slot of the device on the pipe selected in the grid and passes its events to the
 * monitor. probeSelectedPipe() chooses the pipe, onProbedEvents() takes what the device sends for
 * it, and onProbeSlotReleased() empties the view between two pipes.
 */
#include "app/monitor_probe.h"

#include "views/grid/pipeline_view.h"
#include "views/monitor/event_monitor.h"

namespace {

constexpr int monitorSlot = Workbench::monitorSlot;

} // namespace

MonitorProbe::MonitorProbe(Workbench &bench, const PipelineView &grid, EventMonitor &monitor)
    : QObject(&monitor), m_bench(bench), m_grid(grid), m_monitor(monitor)
{
    connect(&monitor, &EventMonitor::visibilityChanged, this, &MonitorProbe::probeSelectedPipe);
    connect(&bench, &Workbench::probeSlotReleased, this, &MonitorProbe::onProbeSlotReleased);
    connect(&bench.sync(), &ZentrixSync::probedEventsWithMetadata, this,
            &MonitorProbe::onProbedEvents);
}

void MonitorProbe::probeSelectedPipe()
{
    ZentrixSync &sync = m_bench.sync();
    const pipe_id_t pipe =
        m_monitor.isVisible() ? m_bench.document().getPipeIdAt(m_grid.currentSourceIndex()) : 0;
    // If pipe 7 is probed and still selected, nothing is sent. Once the monitor is hidden, pipe is
    // 0, which differs from 7, so the probe ends.
    if (!m_bench.isInStep() || pipe == sync.probeSlot(monitorSlot).probedPipeId)
        return;
    const bool isProbed = sync.setProbedPipeId(monitorSlot, pipe) && pipe != 0;
    m_bench.releaseProbeSlot(monitorSlot); // only now: the old pipe may have sent more events
    // Set after the release, because onProbeSlotReleased() would clear it again.
    if (isProbed)
        m_monitor.setTimeOrigin(sync.probeSlot(monitorSlot).startSequence);
}

void MonitorProbe::onProbeSlotReleased(int slot)
{
    if (slot != monitorSlot)
        return;
    m_monitor.clear();
    m_monitor.clearTimeOrigin();
}

void MonitorProbe::onProbedEvents(const ProbeBatchMetadata &batch,
                                  const std::vector<ProbeDecoder::event_t> &events)
{
    // Batches of other slots arrive by the same signal and don't belong in this view.
    if (batch.slot == monitorSlot)
        m_monitor.addEvents(events);
}
