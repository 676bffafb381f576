#pragma once

#include "workbench/workbench.h"

class EventMonitor;
class PipelineView;

// Feeds the monitor with the events of the selected pipe, for as long as the monitor is seen. It is
// a child of the monitor.
class MonitorProbe final : public QObject
{
public:
    MonitorProbe(Workbench &bench, const PipelineView &grid, EventMonitor &monitor);

    void probeSelectedPipe(); // after the selection has moved, or the device has come into step

private:
    void onProbeSlotReleased(int slot);
    void onProbedEvents(const ProbeBatchMetadata &batch,
                        const std::vector<ProbeDecoder::event_t> &events);

    Workbench &m_bench;
    const PipelineView &m_grid;
    EventMonitor &m_monitor;
};
