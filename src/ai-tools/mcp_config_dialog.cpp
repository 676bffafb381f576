/*
 * Drives the configurator for the dialog, one operation at a time. startOperation notes the
 * operation in m_operation, and onProcessFinished uses it to send the report to the right handler.
 * A successful check goes straight on to fetch the manual instructions, while linking, updating
 * and unlinking work through m_queue with one process for each tool. A chain ends in
 * finishOperation, directly or through failOperation, and only then can the dialog be closed
 * again.
 */
#include "ai-tools/mcp_config_dialog.h"

#include "ai-tools/manual_instructions_dialog.h"
#include "ai-tools/tools_table.h"

#include <QCheckBox>

McpConfigDialog::McpConfigDialog(bool aiToolsEnabled, QWidget *parent)
    : QDialog(parent), m_isEnabled(aiToolsEnabled)
{
    createForm();
    // Set before the connection is made, so that the initial state does not count as a click and
    // start or undo anything.
    m_switch->setChecked(aiToolsEnabled);
    connect(m_switch, &QCheckBox::toggled, this, &McpConfigDialog::onAiToolsEnabledToggled);
    connect(m_table, &ToolsTable::actionClicked, this, &McpConfigDialog::changeTool);
    updateControls();
}

// The window's close button ends here too.
void McpConfigDialog::reject()
{
    if (isIdle())
        QDialog::reject();
}

void McpConfigDialog::showEvent(QShowEvent *event)
{
    QDialog::showEvent(event);
    runFirstCheck();
}

void McpConfigDialog::onAiToolsEnabledToggled(bool enabled)
{
    // The question is asked only if there is something to unlink. Until it is answered m_isEnabled
    // keeps its old value.
    if (!enabled && !toolsFor(Operation::Unlink).isEmpty() && !confirmDisabling()) {
        // Unblocked, putting the check mark back would emit toggled and enter this method again.
        const QSignalBlocker unheard(m_switch);
        m_switch->setChecked(true);
        return;
    }
    m_isEnabled = enabled;
    m_hasFailedToDisable = false;
    updateControls();
    if (enabled)
        runFirstCheck();
    else
        changeAllTools(Operation::Unlink);
}

void McpConfigDialog::onManualInstructionsClicked()
{
    if (m_manual)
        showManualInstructions();
    else
        startOperation(Operation::Manual, {"manual"});
}

void McpConfigDialog::runFirstCheck()
{
    // The flag is set only while the switch is on. A dialog opened with it off therefore still
    // gets its check when it is turned on, and showing the dialog again does not repeat it.
    if (m_isEnabled && !std::exchange(m_hasStartedCheck, true))
        runCheck();
}

void McpConfigDialog::runCheck()
{
    // Dropped because a successful check fetches the instructions anew.
    m_manual.reset();
    startOperation(Operation::Check, {"check"});
}

void McpConfigDialog::changeTool(const ConfiguratorToolEntry &tool)
{
    emit telemetryActionRequested(tool.isLinked() ? "uninstall" : "install", tool.id);
    m_queue = QStringList(tool.id);
    changeNextTool(tool.isLinked() ? Operation::Unlink : Operation::Link);
}

void McpConfigDialog::changeAllTools(Operation operation)
{
    m_queue = toolsFor(operation);
    // Nothing to change means no process and no usage event.
    if (m_queue.isEmpty())
        return;
    changeNextTool(operation);
    const char *action = operation == Operation::Link     ? "install_all"
                         : operation == Operation::Update ? "update_all"
                                                          : "uninstall_all";
    emit telemetryActionRequested(action, {});
}

// Goes by the rows of the last report, so before the first check the list is empty.
QStringList McpConfigDialog::toolsFor(Operation operation) const
{
    QStringList ids;
    for (const ConfiguratorToolEntry &tool : m_tools.tools) {
        if ((operation == Operation::Link && tool.status == ToolStatus::Unconfigured) ||
            (operation == Operation::Update && tool.status == ToolStatus::Outdated) ||
            (operation == Operation::Unlink && tool.isLinked()))
            ids << tool.id;
    }
    return ids;
}

void McpConfigDialog::changeNextTool(Operation operation)
{
    // Updating is installing again: for the tools a and b it runs "install --tool a", then
    // "install --tool b". The queue must not be empty here.
    const char *word = operation == Operation::Unlink ? "uninstall" : "install";
    startOperation(operation, {word, "--tool", m_queue.takeFirst()});
}

void McpConfigDialog::showManualInstructions()
{
    emit telemetryActionRequested("manual_instructions_shown", {});
    ManualInstructionsDialog(*m_manual, this).exec();
}

void McpConfigDialog::startOperation(Operation operation, const QStringList &arguments)
{
    // Set before run, which can report a missing program before it returns; the handler then
    // already needs the operation.
    m_operation = operation;
    updateControls();
    m_process.run(arguments, [this](const Report &report) { onProcessFinished(report); });
}

void McpConfigDialog::onProcessFinished(const Report &report)
{
    if (!report)
        failOperation(report.error());
    else if (m_operation == Operation::Check)
        onChecked(*report);
    else if (m_operation == Operation::ManualPrefetch || m_operation == Operation::Manual)
        onManualLoaded(*report);
    else
        onToolChanged(*report);
}

void McpConfigDialog::onChecked(const QByteArray &report)
{
    const auto reply = parseToolsReply(report, checkStateKey);
    if (!reply)
        return failOperation(reply.error());
    m_tools = *reply;
    m_table->populate(m_tools.tools);
    // Stays as the message during the prefetch and after it, even if the prefetch gives no usable
    // reply.
    m_message = summary();
    startOperation(Operation::ManualPrefetch, {"manual"});
}

void McpConfigDialog::onManualLoaded(const QByteArray &report)
{
    // Read now, because finishOperation resets m_operation before the last test below.
    const bool isAskedFor = m_operation == Operation::Manual;
    const auto reply = parseManualReply(report);
    // Nobody asked for a prefetch, so an unreadable reply is dropped quietly. m_manual stays
    // empty, and the button then tries again with Manual.
    if (!reply)
        return isAskedFor ? failOperation(reply.error()) : finishOperation();
    m_manual = *reply;
    finishOperation();
    if (isAskedFor)
        showManualInstructions();
}

void McpConfigDialog::onToolChanged(const QByteArray &report)
{
    const auto reply = parseToolsReply(report, changeStateKey);
    if (!reply)
        return failOperation(reply.error());
    // Each run names one tool, so exactly one result is expected. Otherwise the first failure in
    // the reply is shown, or the general text if it has none.
    if (reply->tools.size() != 1)
        return failOperation(reply->failures.value(
            0, tr("zentrix-mcp-config returned an unexpected number of valid tool results.")));

    const ConfiguratorToolEntry &changed = reply->tools.first();
    m_tools.ignoredCount = reply->ignoredCount;
    if (changed.restartToApply && !m_restartNames.contains(changed.name))
        m_restartNames << changed.name;
    const auto row = std::ranges::find(m_tools.tools, changed.id, &ConfiguratorToolEntry::id);
    if (row != m_tools.tools.end())
        *row = changed;
    m_table->populate(m_tools.tools);

    // m_operation is still the one that filled the queue, so the next tool gets the same
    // treatment.
    if (!m_queue.isEmpty())
        return changeNextTool(m_operation);
    m_message = tr("%1 Done!").arg(progressText());
    finishOperation();
}

void McpConfigDialog::finishOperation()
{
    m_operation = Operation::None;
    updateControls();
}

void McpConfigDialog::failOperation(const QString &message)
{
    // The tools still waiting are not tried; those already changed stay changed.
    m_queue.clear();
    m_message = message;
    // A failure with the switch off is marked, so that its message stays visible. The next
    // accepted toggle clears the mark.
    m_hasFailedToDisable = !m_isEnabled;
    finishOperation();
}
