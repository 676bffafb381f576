#pragma once

#include "device/zentrix_sync.h"

#include <QElapsedTimer>

#include <algorithm>

// Shows an animation on the device while it lives.
class ZentrixSync::ScopedAnimateLeds
{
public:
    ScopedAnimateLeds(ZentrixSync &sync, BoxComAnimation animation) : m_sync(sync)
    {
        show(animation);
    }
    ~ScopedAnimateLeds() { show(BoxComAnimation::None); }
    Q_DISABLE_COPY_MOVE(ScopedAnimateLeds)

private:
    void show(BoxComAnimation animation)
    {
        m_sync.writeValue(BoxComValue::LedAnimation, static_cast<quint32>(animation));
    }

    ZentrixSync &m_sync;
};

// While it lives, the device reads the blocks of a preset from that slot.
class ZentrixSync::PresetContextResetter
{
public:
    PresetContextResetter(ZentrixSync &sync, int preset) : m_sync(sync), m_preset(preset)
    {
        sync.writeValue(BoxComValue::PresetContext, preset);
    }
    ~PresetContextResetter()
    {
        if (m_preset != activePreset)
            m_sync.writeValue(BoxComValue::PresetContext, activePreset);
    }
    Q_DISABLE_COPY_MOVE(PresetContextResetter)

private:
    ZentrixSync &m_sync;
    const int m_preset;
};

// While it lives, no MIDI changes the pipes that the device plays.
class ZentrixSync::MidiControlPause
{
public:
    explicit MidiControlPause(ZentrixSync &sync) : m_sync(sync)
    {
        sync.writeValue(BoxComValue::MidiControlBlock, 1);
    }
    ~MidiControlPause() { m_sync.writeValue(BoxComValue::MidiControlBlock, 0); }
    Q_DISABLE_COPY_MOVE(MidiControlPause)

private:
    ZentrixSync &m_sync;
};

// Stops the poll while a batch of requests runs. The next poll follows within 30 ms of its end.
class ZentrixSync::MonitorPause
{
public:
    explicit MonitorPause(ZentrixSync &sync)
        : m_sync(sync), m_remaining(sync.m_monitorTimer.remainingTime())
    {
        m_elapsed.start();
        m_sync.m_monitorTimer.stop();
    }
    ~MonitorPause()
    {
        const int left = m_remaining - static_cast<int>(m_elapsed.elapsed());
        if (m_remaining >= 0 && m_sync.isConnected())
            m_sync.m_monitorTimer.start(std::clamp(left, 1, 30));
    }
    Q_DISABLE_COPY_MOVE(MonitorPause)

private:
    ZentrixSync &m_sync;
    const int m_remaining; // milliseconds until the next poll; -1: none was due
    QElapsedTimer m_elapsed;
};
