#pragma once

#include "views/monitor/event_group_store.h"

#include <QTimer>

#include <array>

class EventMonitor;

// Keeps the events of the device's probe slots. Those of slot 0 show in the monitor as well.
class ProbedEvents
{
public:
    explicit ProbedEvents(EventMonitor &monitor);

    void addBatch(const ProbeBatchMetadata &batch,
                  const std::vector<ProbeDecoder::event_t> &events);
    void release(int slot); // forgets its events
    void releaseAll();

    const EventGroupStore &slot(int slot) const { return m_slots.at(slot); }

private:
    EventMonitor &m_monitor;
    std::array<EventGroupStore, std::tuple_size_v<ProbeSlots>> m_slots;
    QTimer m_publishing; // Batches that arrive together are published together.
};
