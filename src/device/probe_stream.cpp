/*
 * Turns the bytes of the device's probe stream into numbered batches of events with full clock
 * times. feed joins new bytes to the unfinished rest and lets the decoder take what is whole.
 * followTicks must then settle the offset between the decoder's time and the device's, because
 * batchOf adds it to each event.
 */
#include "device/probe_stream.h"

std::vector<ProbeStream::Batch> ProbeStream::feed(const QByteArray &bytes)
{
    constexpr int longestElement = 12;
    const quint32 ticksBefore = m_decoder.ticks();
    m_pending += bytes;
    const auto *const data = reinterpret_cast<const quint8 *>(m_pending.constData());
    m_pending.remove(0, m_decoder.feed({data, static_cast<std::size_t>(m_pending.size())}));

    std::vector<Batch> batches;
    std::vector<ProbeDecoder::Group> groups = m_decoder.takeGroups();
    // The time goes on without events, too.
    if (!groups.empty() || m_decoder.ticks() != ticksBefore)
        followTicks();
    for (ProbeDecoder::Group &group : groups)
        batches.push_back(batchOf(group));
    if (m_pending.size() >= longestElement) // longer than any element: the stream is damaged
        startAnew();
    return batches;
}

ProbeStream::Batch ProbeStream::batchOf(ProbeDecoder::Group &group)
{
    for (ProbeDecoder::event_t &event : group.events) {
        event.ticks += *m_offset;
        m_needsTicks |= event.type == ProbeDecoder::event_t::Overflow ||
                        event.type == ProbeDecoder::event_t::OverflowSummary;
    }
    const quint64 first = m_lastSequence + 1;
    m_lastSequence += group.events.size();
    return {
        {first, m_lastSequence, group.slot, 0},
        std::move(group.events)
    };
}

// The decoder's time begins at 0 again, so the old offset is void. m_ticks and m_lastSequence
// stay, and the numbering goes on.
void ProbeStream::startAnew()
{
    m_pending.clear();
    m_decoder = ProbeDecoder(m_isExtended);
    m_offset.reset();
    m_needsTicks = true;
}

void ProbeStream::setTicks(quint32 ticks)
{
    m_ticks = ticks;
    m_offset.reset();
    m_needsTicks = false;
}

void ProbeStream::followTicks()
{
    const quint32 sent = m_decoder.ticks();
    if (!m_offset) {
        // The nearest time that ends with the bits that were sent.
        constexpr quint32 sentBits = 0x7FFF, half = 0x4000;
        // With m_ticks at 100000 and 1000 sent, the masked sum is 15688. Less half, that is -696,
        // so the time is 99304 and the offset 98304.
        m_offset = m_ticks + ((sent - m_ticks + half) & sentBits) - half - sent;
    }
    m_ticks = sent + *m_offset;
}
