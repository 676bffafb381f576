/*
 * Sorts incoming batches into one store per slot, hands the events of slot 0 to the monitor too,
 * and lets a single timer publish all stores.
 */
#include "views/monitor/probed_events.h"

#include "views/monitor/event_monitor.h"

ProbedEvents::ProbedEvents(EventMonitor &monitor) : m_monitor(monitor)
{
    m_publishing.setSingleShot(true);
    m_publishing.callOnTimeout([this] {
        for (EventGroupStore &slot : m_slots)
            slot.publishGroups();
    });
}

void ProbedEvents::addBatch(const ProbeBatchMetadata &batch,
                            const std::vector<ProbeDecoder::event_t> &events)
{
    if (batch.slot >= m_slots.size())
        return;
    m_slots[batch.slot].addEvents(events, batch);
    if (batch.slot == 0)
        m_monitor.addEvents(events);
    // Starting at 0 ms defers publishing to the event loop, so one run covers every batch added
    // before it.
    m_publishing.start(0);
}

void ProbedEvents::release(int slot)
{
    m_slots.at(slot).clear();
    if (slot == 0)
        m_monitor.clear();
}

void ProbedEvents::releaseAll()
{
    for (int slot = 0; slot < static_cast<int>(m_slots.size()); ++slot)
        release(slot);
}
