/*
 * Remembers the look of the properties pane for each pipe id, while the single pane shows one pipe
 * at a time. showPipe() swaps states between pane and table, and the store interface lets others
 * read, set and drop them.
 */
#pragma once

#include "model/document/i_pipe_properties_state_store.h"

#include <QHash>

class ILiveDeviceInfo;
class PipelineModel;
class PropertiesPane;

// Shows a pipe's properties as they looked when it was shown last.
class PropertiesStates final : public IPipePropertiesStateStore
{
public:
    PropertiesStates(PropertiesPane &pane, const ILiveDeviceInfo &device)
        : m_pane(pane), m_device(device)
    {}

    void showPipe(pipe_id_t pipe, PipelineModel &document); // 0: none
    void clear() { m_states.clear(); }

    QByteArray getState(pipe_id_t pipe) const override;
    void setState(pipe_id_t pipe, const QByteArray &state) override { m_states[pipe] = state; }
    void removeState(pipe_id_t pipe) override { m_states.remove(pipe); }

private:
    PropertiesPane &m_pane;
    const ILiveDeviceInfo &m_device;
    // Behind the pane for the pipe that is shown, so getState() asks the pane for that one.
    QHash<pipe_id_t, QByteArray> m_states;
};
