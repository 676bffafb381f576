/*
 * Files batches in one history for each slot and puts off publishing until control is back in the
 * event loop.
 */
#include "device/probed_events.h"

ProbedEvents::ProbedEvents()
{
    constexpr std::size_t longestHistory = 100'000; // groups; a monitor can be open for days
    m_slots.fill(EventGroupStore(longestHistory));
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
    // Starting a pending timer again still gives a single timeout, which publishes all slots.
    m_publishing.start(0);
}
