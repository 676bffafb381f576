#pragma once

#include <QtGlobal>

#include <deque>

// Estimates the tempo from the MIDI clocks of the last two seconds, 24 of which make a beat.
class TempoEstimator
{
public:
    // `ticks` is the device's time of the MIDI clock, `now` the editor's time in milliseconds.
    void addClock(quint32 ticks, qint64 now);
    void clear() { m_clocks.clear(); }
    double bpm(qint64 now) const; // 0: there is no steady clock

private:
    std::deque<quint32> m_clocks;
    qint64 m_lastClockTime = 0;
};
