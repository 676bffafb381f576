#pragma once

#include "device/zentrix_sync.h"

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
