#pragma once

#include "model/i_live_device_info.h"

class ZentrixSync;

// What pipes ask of the connected device.
class LiveDeviceInfo final : public ILiveDeviceInfo
{
public:
    explicit LiveDeviceInfo(ZentrixSync &sync) : m_sync(sync) {} // which must outlive it

    int microtuningCount() const override;
    const Microtuning *microtuning(int slot) const override;
    std::uint32_t liveValue(pipe_id_t pipe, ParamIndex param) const override;

private:
    ZentrixSync &m_sync;
};
