/*
 * Answers from the connected device's state, with defaults while there is no connection.
 */
#include "device/live_device_info.h"

#include "device/zentrix_sync.h"

int LiveDeviceInfo::microtuningCount() const
{
    constexpr int usualCount = 8;
    return m_sync.isConnected() ? static_cast<int>(m_sync.device().microtunings.size())
                                : usualCount;
}

const Microtuning *LiveDeviceInfo::microtuning(int slot) const
{
    // Static, because callers get a pointer to it that must stay valid after the return.
    static const Microtuning unknown;
    if (m_sync.isConnected())
        return m_sync.device().microtuning(slot);
    return slot < microtuningCount() ? &unknown : nullptr;
}

std::uint32_t LiveDeviceInfo::liveValue(pipe_id_t pipe, ParamIndex param) const
{
    const quint32 value = m_sync.isConnected() ? m_sync.fetchPipeParam(pipe, param) : 0;
    // These three values are outcomes without a reading, so callers get 0 for them.
    switch (value) {
    case ZentrixSync::NoAnswer:
    case ZentrixSync::OtherAnswer:
    case ZentrixSync::NoSuchParam:
        return 0;
    default:
        return value;
    }
}
