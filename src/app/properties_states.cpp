/*
 * Saves the view state of the pipe that is left, then shows the next one and gives it back the
 * state kept for it.
 */
#include "app/properties_states.h"

#include "views/properties/properties_pane.h"

void PropertiesStates::showPipe(pipe_id_t pipe, PipelineModel &document)
{
    // Before setPipe(), which replaces the pipe that state() describes.
    if (const pipe_id_t shown = m_pane.model().pipeIndex())
        m_states[shown] = m_pane.state();
    m_pane.model().setPipe(pipe, &document, &m_device);
    m_pane.restoreState(m_states.value(pipe));
}

QByteArray PropertiesStates::getState(pipe_id_t pipe) const
{
    return pipe == m_pane.model().pipeIndex() ? m_pane.state() : m_states.value(pipe);
}
