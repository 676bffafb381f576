#include "device/zentrix_sync.h"

#include <QtEndian>

namespace {

constexpr version_info_t firstWithProbes{1, 11, 12}, firstWithFilters{1, 16, 9};

}

bool ZentrixSync::resetProbes()
{
    m_probeSlots = {};
    if (hasCapability(ExtendedProbe) && !writeValue(BoxComValue::ExtendedProbeFormat, 1))
        return false;
    resetProbeState();
    if (m_device.firmwareVersion < firstWithProbes)
        return true;
    constexpr int filterBytes = probeSlotCount * sizeof(pipe_probe_filter_t);
    const auto noFilters =
        request::writeBytes(BoxComValue::ProbeFilters, QByteArray(filterBytes, '\0'));
    return writeProbedPipes({}) &&
           (m_device.firmwareVersion < firstWithFilters || transact(noFilters));
}

void ZentrixSync::resetProbeState() { m_probeDecoder = ProbeDecoder(hasCapability(ExtendedProbe)); }

bool ZentrixSync::writeProbedPipes(const std::array<pipe_id_t, probeSlotCount> &pipes)
{
    if (m_device.firmwareVersion < firstWithFilters)
        return writeValue(BoxComValue::ProbedPipes, qFromLittleEndian<quint32>(pipes.data()));
    const QByteArray bytes(reinterpret_cast<const char *>(pipes.data()), probeSlotCount);
    return transact(request::writeBytes(BoxComValue::ProbedPipes, bytes)).has_value();
}
