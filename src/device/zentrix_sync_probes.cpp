/*
 * Selects the pipes that the device probes and the filters for them, one of each per probe slot. A
 * change goes into a copy of m_probeSlots, is sent to the device as the whole set, and becomes the
 * known state once the device has taken it. Then resetProbeStream starts a new stream. resetProbes
 * works the other way round: it clears the known state first and writes afterwards.
 */
#include "device/zentrix_sync.h"

namespace {

constexpr version_info_t firstWithProbes{1, 11, 12}, firstWithFilters{1, 16, 9};

bool isProbeSlot(int slot) { return slot >= 0 && slot < probeSlotCount; }

} // namespace

ProbeSlot ZentrixSync::probeSlot(int slot) const
{
    return isProbeSlot(slot) ? m_probeSlots[slot] : ProbeSlot();
}

bool ZentrixSync::setProbedPipeId(int slot, pipe_id_t pipe)
{
    if (!isProbeSlot(slot) || !isConnected() || m_device.firmwareVersion < firstWithProbes)
        return false;
    ProbeSlots probes = m_probeSlots;
    probes[slot].probedPipeId = pipe;
    if (!writeProbedPipes(probes))
        return false;
    // The counter is read after the device has taken the new pipe, and serves as the start of both
    // the slot and the new stream. If the read fails, m_probeSlots keeps its old content.
    const std::optional<quint32> ticks = readValue(BoxComValue::ProbeEventCounter);
    if (!ticks)
        return false;
    probes[slot].startSequence = pipe == 0 ? 0 : *ticks;
    m_probeSlots = probes;
    resetProbeStream(*ticks);
    return true;
}

bool ZentrixSync::hasProbeFilters() const { return m_device.firmwareVersion >= firstWithFilters; }

bool ZentrixSync::setProbeFilter(int slot, const pipe_probe_filter_t &filter)
{
    if (!isProbeSlot(slot) || !isConnected() || !hasProbeFilters())
        return false;
    ProbeSlots probes = m_probeSlots;
    probes[slot].filter = filter;
    if (!writeProbeFilters(probes))
        return false;
    m_probeSlots = probes;
    resetProbeStream(m_probeStream.ticks());
    return true;
}

bool ZentrixSync::chooseProbeFormat()
{
    return !hasCapability(ExtendedProbe) || writeValue(BoxComValue::ExtendedProbeFormat, 1);
}

bool ZentrixSync::resetProbes()
{
    m_probeSlots = {};
    resetProbeStream();
    return m_device.firmwareVersion < firstWithProbes ||
           (writeProbedPipes({}) && (!hasProbeFilters() || writeProbeFilters({})));
}

void ZentrixSync::resetProbeStream(quint32 ticks)
{
    m_probeStream = ProbeStream(hasCapability(ExtendedProbe), ticks);
    m_hasMoreProbes = false;
}

// Old firmware takes the pipes as one number, the first of them in the lowest byte.
bool ZentrixSync::writeProbedPipes(const ProbeSlots &probes)
{
    QByteArray pipes;
    for (const ProbeSlot &probe : probes)
        pipes += static_cast<char>(probe.probedPipeId);
    // Reads exactly four bytes, so there must be at least four slots. Pipes 5, 7, 0 and 0 give 5 +
    // 7 * 256 = 1797.
    if (!hasProbeFilters())
        return writeValue(BoxComValue::ProbedPipes, qFromLittleEndian<quint32>(pipes.constData()));
    return transact(request::writeBytes(BoxComValue::ProbedPipes, pipes)).has_value();
}

bool ZentrixSync::writeProbeFilters(const ProbeSlots &probes)
{
    QByteArray filters;
    QDataStream stream(&filters, QIODevice::WriteOnly);
    // Must be set before the first mask is written, because a QDataStream starts out big-endian.
    stream.setByteOrder(QDataStream::LittleEndian);
    for (const auto &[pipe, filter, start] : probes)
        stream << filter.incomingMask << filter.outgoingMask << filter.incomingChannelMask
               << filter.outgoingChannelMask;
    return transact(request::writeBytes(BoxComValue::ProbeFilters, filters)).has_value();
}
