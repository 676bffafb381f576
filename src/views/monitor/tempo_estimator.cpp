/*
 * Turns the mean distance between recent MIDI clocks into beats per minute.
 */
#include "views/monitor/tempo_estimator.h"

#include "device/probe_decoder.h"

constexpr quint32 ticksPerSecond = ProbeDecoder::event_t::ticksPerSecond;

void TempoEstimator::addClock(quint32 ticks, qint64 now)
{
    m_clocks.push_back(ticks);
    // Unsigned subtraction survives the wrap of the tick counter; the clock just added has
    // distance 0, which ends the loop.
    while (ticks - m_clocks.front() > 2 * ticksPerSecond)
        m_clocks.pop_front();
    m_lastClockTime = now;
}

double TempoEstimator::bpm(qint64 now) const
{
    constexpr qint64 longestPause = 2500;        // ms
    constexpr double beatsPerMinute = 60.0 / 24; // at a clock per second

    if (m_clocks.empty() || now - m_lastClockTime >= longestPause)
        return 0;
    const quint32 duration = m_clocks.back() - m_clocks.front();
    const auto intervals = static_cast<double>(m_clocks.size() - 1);
    // At 3125 ticks per second, 26 clocks 125 ticks apart give 2.5 * 25 * 3125 / 3125 = 62.5.
    return duration == 0 ? 0 : beatsPerMinute * intervals * ticksPerSecond / duration;
}
