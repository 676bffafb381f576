#include "device/zentrix_synchronizer.h"

#include "device/zentrix_sync.h"

void ZentrixSynchronizer::PipesListener::onPipeChanged(pipe_id_t id, const pipe_t &before,
                                                       const pipe_t &after)
{
    // While a control is dragged, its pipe changes many times in a row: the last record is enough.
    // But a slot that was emptied has to forget what its pipe played.
    std::vector<Change> &changes = owner.m_changes;
    if (before.kind() == after.kind() && !changes.empty() && changes.back().step == Pipe &&
        changes.back().request.read<pipe_id_t>() == std::tuple(id))
        changes.pop_back();
    owner.add(Pipe, request::writePipe(id, after));
}

void ZentrixSynchronizer::PipesListener::onParamChanged(pipe_id_t id, ParamIndex param,
                                                        std::uint32_t value)
{
    owner.add(Param, request::writePipeParam(id, static_cast<quint8>(param), value));
}

void ZentrixSynchronizer::PipesListener::onPortHeadChanged(int list, pipe_id_t head)
{
    owner.add(PortHead, request::writePortHead(static_cast<quint8>(list), head));
}

void ZentrixSynchronizer::PipesListener::onGeneratorOrderChanged(pipe_id_t id, std::uint8_t order)
{
    owner.add(GeneratorOrder, request::writeGeneratorOrder(id, order));
}

void ZentrixSynchronizer::PipesListener::onCleared()
{
    owner.add(ClearPipes, request::clearPipes());
}

void ZentrixSynchronizer::MappingsListener::onListHeadChanged(int slot, std::uint16_t,
                                                              std::uint16_t after)
{
    owner.add(ListHead, request::writeMappingHead(static_cast<quint8>(slot), after));
}

void ZentrixSynchronizer::MappingsListener::onMappingChanged(std::uint16_t id, const ParamMapping &,
                                                             const ParamMapping &after)
{
    owner.add(Mapping, request::writeMapping(id, after));
}

void ZentrixSynchronizer::MappingsListener::onCleared()
{
    owner.add(ClearMappings, request::clearMappings());
}

void ZentrixSynchronizer::endUpdate()
{
    if (--m_depth > 0)
        return;
    if (m_sync.status() == ZentrixSync::Status::InStep) {
        sendChanges();
        // A pipe may come out differently on the device, such as a clock whose tempo is tapped.
        constexpr int soon = 30;
        if (m_sync.m_monitorTimer.remainingTime() > soon)
            m_sync.resumeMonitor(soon);
    }
    dropChanges();
}

void ZentrixSynchronizer::sendChanges()
{
    // Taken out first, because every change of status empties the queue.
    const std::vector<Change> changes = std::exchange(m_changes, {});
    if (!changes.empty() && !m_sync.beginEdit())
        return;
    const std::optional<Step> step = failedStep(changes);
    if (!step)
        return m_sync.endEdit();
    // A preset that was loaded in the middle has got the rest of the edit.
    if (*step == UnsoundPreset && m_sync.findChanges() == ZentrixSync::PresetChanged)
        return;
    m_sync.disconnectPorts();
    m_sync.syncError(*step);
}

std::optional<ZentrixSynchronizer::Step>
ZentrixSynchronizer::failedStep(const std::vector<Change> &changes)
{
    // This write has no error code of its own: when it fails, so does the next request.
    m_sync.writeValue(BoxComValue::BatchState, batch_state::writing);
    for (const Change &change : changes) {
        if (!m_sync.transact(change.request))
            return change.step;
    }
    if (!m_sync.writeValue(BoxComValue::BatchState, batch_state::idle))
        return EndOfBatch;
    const std::optional<quint32> presetError = m_sync.readValue(BoxComValue::PresetError);
    if (!presetError)
        return ReadPresetError;
    return *presetError == 0 ? std::nullopt : std::optional(UnsoundPreset);
}
