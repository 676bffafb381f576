#pragma once

#include "device/event_group_store.h"

#include <QTimer>

#include <array>

// The latest events of all the device's probe slots, for those who read them later.
class ProbedEvents
{
public:
    ProbedEvents();

    void addBatch(const ProbeBatchMetadata &batch,
                  const std::vector<ProbeDecoder::event_t> &events);
    void release(int slot) { m_slots.at(slot).clear(); }

    const EventGroupStore &slot(int slot) const { return m_slots.at(slot); }

private:
    std::array<EventGroupStore, probeSlotCount> m_slots;
    QTimer m_publishing; // Batches that arrive together are published together.
};
