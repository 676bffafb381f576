#include "model/document/undo_commands.h"

#include "engine/pipe_kind.h"
#include "model/document/preset_exchange.h"

#include <array>
#include <ranges>

namespace {

constexpr int paramCount = ParamMapping::maxParameter + 1;
// Restoring one parameter can reset another that was restored already, so all are gone through
// again.
constexpr int passes = 3;
constexpr int parameterBytes = 10; // of a record; kind, flags and link follow

} // namespace

std::vector<ParamUpdate::Change> changesBack(const pipe_t &before, const pipe_t &after,
                                             const pipe_t &present,
                                             const std::vector<ParamUpdate::Change> &edited)
{
    std::array<std::uint32_t, paramCount> wanted;
    for (ParamIndex param = 0; param < paramCount; ++param) {
        const std::uint32_t old = pipe_get_param(before, param);
        wanted[param] = old != pipe_get_param(after, param) ? old : pipe_get_param(present, param);
    }

    pipe_t pipe = present;
    std::vector<ParamUpdate::Change> changes;
    const auto restore = [&](ParamIndex param) {
        if (param < 0 || param >= paramCount || pipe_get_param(pipe, param) == wanted[param])
            return;
        pipe_set_param(pipe, param, wanted[param]);
        changes.emplace_back(param, wanted[param]);
    };
    // The edited parameters go first: they decide what the others mean.
    for (const auto &[param, value] : edited | std::views::reverse)
        restore(param);
    for (int pass = 0; pass < passes; ++pass) {
        for (ParamIndex param = 0; param < paramCount; ++param)
            restore(param);
    }
    return changes;
}

void SetPipeParameterCommand::redo()
{
    if (m_after) // Controls may have turned the pipe since the undo.
        m_before = m_document.table().getPipeAt(m_cell);
    m_document.setParameters(m_cell, m_changes);
    m_after = m_document.table().getPipeAt(m_cell);
}

void SetPipeParameterCommand::undo()
{
    const pipe_t present = m_document.table().getPipeAt(m_cell);
    m_document.setParameters(m_cell, changesBack(m_before, *m_after, present, m_changes));

    // An edit can clear bits that no parameter shows at the moment, such as the upper bits of a
    // controller number while it stands for a channel. They come back with their byte.
    const pipe_t restored = m_document.table().getPipeAt(m_cell);
    pipe_t whole = restored;
    for (int byte = 0; byte < parameterBytes; ++byte) {
        if (m_before[byte] != (*m_after)[byte] && present[byte] == (*m_after)[byte])
            whole[byte] = m_before[byte];
    }
    if (whole != restored)
        m_document.replaceRecord(m_cell, whole);
}

void SelectParameterCommand::giveRecord(pipe_t record)
{
    const pipe_t present = m_document.table().getPipeAt(m_cell);
    for (ParamIndex param = 0; param < paramCount; ++param) {
        const std::uint32_t unchanged = pipe_get_param(m_before, param);
        const std::uint32_t value = pipe_get_param(present, param);
        if (pipe_get_param(m_after, param) == unchanged && value != unchanged)
            pipe_set_param(record, param, value);
    }
    m_document.replaceRecord(m_cell, record);
}

void ReplacePresetCommand::replace(const PresetContent &present, const PresetContent &wanted)
{
    PresetContent preset = wanted;
    keepTurnedValues(preset.store, present.store, m_document.getPipes());
    m_document.replacePreset(present, preset);
}
