/*
 * Connects the event monitor with the device and lets a property learn its mapping from a played
 * event. The monitor has one probe slot: showing or hiding the monitor leads to
 * probeSelectedPipe(), which sets the pipe for the slot, and batches of that slot go on to the
 * view. When the slot is released, the view is emptied.
 */
#include "app/main_window.h"

#include "engine/midi_event.h"
#include "views/dialogs/progress_dialog.h"
#include "views/grid/pipeline_view.h"
#include "views/monitor/event_monitor.h"
#include "views/properties/properties_pane.h"

namespace {

constexpr int monitorSlot = Workbench::monitorSlot;

}

void MainWindow::connectMonitor()
{
    showOnlyInFront(*pane("eventMonitorWidget"));
    connect(m_monitor, &EventMonitor::visibilityChanged, this, &MainWindow::probeSelectedPipe);
    connect(&m_bench, &Workbench::probeSlotReleased, this, &MainWindow::onProbeSlotReleased);
    connect(m_monitor, &EventMonitor::focusGained, this,
            [this] { showHelp(HelpTopic::MidiMonitor); });
    connect(
        &m_sync, &ZentrixSync::probedEventsWithMetadata, m_monitor,
        [this](const ProbeBatchMetadata &batch, const std::vector<ProbeDecoder::event_t> &events) {
            if (batch.slot == monitorSlot)
                m_monitor->addEvents(events);
        });
}

// The monitor follows the selection while it is seen.
void MainWindow::probeSelectedPipe()
{
    // 0 stands for no pipe, so a hidden monitor gives its probe up.
    const pipe_id_t pipe =
        m_monitor->isVisible() ? m_document.getPipeIdAt(m_grid->currentSourceIndex()) : 0;
    if (!m_bench.isInStep() || pipe == m_sync.probeSlot(monitorSlot).probedPipeId)
        return;
    const bool isProbed = m_sync.setProbedPipeId(monitorSlot, pipe) && pipe != 0;
    m_bench.releaseProbeSlot(monitorSlot); // The pipe before could send events until now.
    // This has to follow the release, whose handler clears the time origin.
    if (isProbed)
        m_monitor->setTimeOrigin(m_sync.probeSlot(monitorSlot).startSequence);
}

void MainWindow::onProbeSlotReleased(int slot)
{
    if (slot != monitorSlot)
        return;
    m_monitor->clear();
    m_monitor->clearTimeOrigin();
}

void MainWindow::learnMapping(PropertiesPane &properties)
{
    // A range from 0 to 0 shows a busy bar, as nobody knows when the event will come.
    SizedProgressDialog dialog(
        tr("Mapping... Send a Note or CC message to any Zentrix input port."), tr("Cancel"), 0, 0,
        &properties);
    connect(&dialog, &QProgressDialog::canceled, &m_sync, &ZentrixSync::cancel);
    dialog.setModal(true);
    dialog.show();
    // Without an event, as after Cancel, the model still has to be told that the wait is over.
    if (const std::optional<midi_event_t> event = m_sync.sniffMidiEvent())
        properties.model().applyLearnedMapping(learnedMapping(*event));
    else
        properties.model().stopMapping();
}
