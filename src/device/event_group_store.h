#pragma once

#include "device/probe_stream.h"

#include <deque>
#include <optional>
#include <vector>

// Monitored events that belong together: one that came in and what the pipe sent for it, or all
// that a pipe sent at one tick of its clock. Notices of the device's monitor start groups too.
struct EventGroup {
    quint64 seq = 0;          // its number in the store, from 1 on
    ProbeBatchMetadata batch; // that it began in
    ProbeDecoder::event_t source;
    std::vector<ProbeDecoder::event_t> children; // the further events
};

// Does the event start a group? `newest` is the source of the newest one, null when there is none.
bool startsGroup(const ProbeDecoder::event_t &event, const ProbeDecoder::event_t *newest);

// The events of one probe slot. Readers take up where they stopped: they ask for the groups after
// the last one that they know.
class EventGroupStore
{
public:
    using event_t = ProbeDecoder::event_t;

    struct ReadResult {
        quint64 oldestSeq = 0, latestSeq = 0; // 0: there is none
        quint64 resumeAfterSeq = 0;           // to read on from
        bool truncated = false;               // Some that the reader does not know are gone.
        std::vector<EventGroup> groups;
    };

    // With a capacity, the oldest groups make room for new ones; one stays in any case.
    explicit EventGroupStore(std::optional<std::size_t> capacity = {}) : m_capacity(capacity) {}

    // Events that belong to a group before the first one are dropped.
    void addEvents(const std::vector<event_t> &events, const ProbeBatchMetadata &batch = {});
    void clear(); // and count from 1 again

    // Readers see the newest group when the next one begins, or after this.
    void publishGroups() { m_isNewestPublished = true; }
    ReadResult readSince(quint64 seq, std::size_t maxGroups = 0) const; // 0: all

private:
    void startGroup(const event_t &event, const ProbeBatchMetadata &batch);

    std::optional<std::size_t> m_capacity;
    std::deque<EventGroup> m_groups;
    quint64 m_nextSeq = 1;
    bool m_isNewestPublished = false;
};
