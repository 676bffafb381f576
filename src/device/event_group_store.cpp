/*
 * Sorts a probe slot's event stream into numbered groups and hands them to readers by number.
 * addEvents() lets startsGroup() decide whether an event opens a group or joins the newest one.
 * Numbers in the queue are consecutive, and readSince() relies on that to find a group by
 * subtraction.
 */
#include "device/event_group_store.h"

#include <algorithm>

bool startsGroup(const ProbeDecoder::event_t &event, const ProbeDecoder::event_t *newest)
{
    using event_t = ProbeDecoder::event_t;
    if (event.direction == event_t::Input || event.type == event_t::Overflow ||
        event.type == event_t::OverflowSummary)
        return true;
    return event.type == event_t::Tick && (!newest || newest->ticks != event.ticks);
}

void EventGroupStore::addEvents(const std::vector<event_t> &events, const ProbeBatchMetadata &batch)
{
    for (const event_t &event : events) {
        if (startsGroup(event, m_groups.empty() ? nullptr : &m_groups.back().source))
            startGroup(event, batch);
        else if (!m_groups.empty())
            m_groups.back().children.push_back(event);
    }
}

void EventGroupStore::clear()
{
    m_groups.clear();
    m_nextSeq = 1;
}

void EventGroupStore::startGroup(const event_t &event, const ProbeBatchMetadata &batch)
{
    // Making room before the push keeps the new group even with a capacity of 0.
    if (m_capacity && !m_groups.empty() && m_groups.size() >= *m_capacity)
        m_groups.pop_front();
    m_groups.push_back({m_nextSeq++, batch, event, {}});
    m_isNewestPublished = false;
}

EventGroupStore::ReadResult EventGroupStore::readSince(quint64 seq, std::size_t maxGroups) const
{
    ReadResult result;
    result.resumeAfterSeq = seq;
    const std::size_t hidden = m_isNewestPublished ? 0 : 1;
    // Past this check latestSeq is at least oldestSeq, which the clamp below needs.
    if (m_groups.size() <= hidden)
        return result;

    result.oldestSeq = m_groups.front().seq;
    result.latestSeq = m_groups.back().seq - hidden;
    const quint64 beforeOldest = result.oldestSeq - 1;
    result.truncated = seq < beforeOldest;
    // With groups 5 to 9 and 9 still hidden, seq 2 becomes 4, so 5 to 8 are returned and truncated
    // is set.
    const quint64 known = std::clamp(seq, beforeOldest, result.latestSeq);
    std::size_t count = result.latestSeq - known;
    if (maxGroups != 0)
        count = std::min(count, maxGroups);
    const auto first = m_groups.begin() + static_cast<std::ptrdiff_t>(known - beforeOldest);
    result.groups.assign(first, first + static_cast<std::ptrdiff_t>(count));
    if (count > 0)
        result.resumeAfterSeq = result.groups.back().seq;
    return result;
}
