#pragma once

#include "device/zentrix_sync.h"

// Sets a value on the device while it lives.
class ZentrixSync::ScopedValue
{
public:
    ScopedValue(ZentrixSync &sync, BoxComValue id, quint32 value, quint32 usualValue = 0)
        : m_sync(sync), m_id(id), m_value(value), m_usualValue(usualValue)
    {
        sync.writeValue(id, value);
    }
    ~ScopedValue()
    {
        if (m_value != m_usualValue)
            m_sync.writeValue(m_id, m_usualValue);
    }
    Q_DISABLE_COPY_MOVE(ScopedValue)

private:
    ZentrixSync &m_sync;
    const BoxComValue m_id;
    const quint32 m_value, m_usualValue;
};

// Shows an animation on the device while it lives.
struct ZentrixSync::ScopedAnimateLeds : ScopedValue {
    ScopedAnimateLeds(ZentrixSync &sync, BoxComAnimation animation)
        : ScopedValue(sync, BoxComValue::LedAnimation, static_cast<quint32>(animation))
    {}
};

// While it lives, the device reads the blocks of a preset from that slot.
struct ZentrixSync::PresetContextResetter : ScopedValue {
    PresetContextResetter(ZentrixSync &sync, int preset)
        : ScopedValue(sync, BoxComValue::PresetContext, preset, activePreset)
    {}
};
