/*
 * Ties the switch for AI tools to its menu entry, the dialog and the usage events. addCommands has
 * to run before the dialog is used, because it sets the action whose text updateActionText
 * rewrites. The start-up check and later the dialog each replace m_tools, from which usageState
 * builds event properties. m_isEnabled is this window's own copy of the setting, read at
 * construction and renewed when the dialog is accepted.
 */
#include "ai-tools/ai_tools.h"

#include "ai-tools/mcp_config_dialog.h"
#include "base/settings.h"
#include "base/usage.h"
#include "views/commands.h"

namespace {

constexpr Setting<bool> aiToolsEnabled{"aiToolsEnabled", true};

void recordDialogAction(const QString &action, const QString &toolId)
{
    QVariantMap properties{std::pair("aia", action)};
    if (!toolId.isEmpty())
        properties["ait"] = toolId;
    recordUsage("ac_trig", properties);
}

} // namespace

AiTools::AiTools(QWidget &window) : m_window(window), m_isEnabled(isAllowed(aiToolsEnabled)) {}

bool AiTools::isSwitchedOn() { return isAllowed(aiToolsEnabled); }

void AiTools::addCommands(Commands &commands)
{
    const Commands::Command configure{.name = "actionConfigureAiTools",
                                      .run = [this] { configureAiTools(); }};
    m_action = &commands.add(commands.menu("menu_Help"), configure, "actionDocumentation");
    updateActionText();
}

void AiTools::start()
{
    // While switched off no process is run, but the event is still sent, with the state as it
    // stands.
    if (!m_isEnabled)
        return recordAiToolsState("on_initialized");
    m_startUpCheck.run({"check"}, [this](const auto &report) { onStartUpCheckFinished(report); });
}

QVariantMap AiTools::usageState() const
{
    QVariantMap statuses;
    for (const ConfiguratorToolEntry &tool : m_tools.tools)
        statuses[tool.id] = toolStatusWord(tool.status);
    return {std::pair("ais", statuses), std::pair("aiv", m_tools.ignoredCount)};
}

void AiTools::configureAiTools()
{
    emit contextHelpRequested(HelpTopic::AiTools);
    // Shows them as on only where they are: another window may have changed the setting since.
    McpConfigDialog dialog(m_isEnabled && isSwitchedOn(), &m_window);
    connect(&dialog, &McpConfigDialog::telemetryActionRequested, this, recordDialogAction);
    if (dialog.exec() == QDialog::Accepted)
        applyAiToolsEnabled(dialog.isAiToolsEnabled());
    // Taken over after a cancel too, since the dialog links and unlinks at once and not on OK.
    m_tools = dialog.tools();
    recordAiToolsState("ac_closed");
}

void AiTools::applyAiToolsEnabled(bool enabled)
{
    // Setting, member and menu text are updated before the signal, so that its listeners meet the
    // new state.
    aiToolsEnabled.set(enabled);
    m_isEnabled = enabled;
    updateActionText();
    emit enabledConfirmed(enabled);
}

void AiTools::updateActionText()
{
    m_action->setText(m_isEnabled ? tr("Configure &AI Tools...")
                                  : tr("Configure &AI Tools... (off)"));
}

void AiTools::onStartUpCheckFinished(const ConfiguratorProcess::Report &report)
{
    // A failed run is parsed as empty output. If that gives no reply, m_tools stays as it was and
    // the event is sent all the same.
    if (const auto reply = parseToolsReply(report.value_or(QByteArray()), checkStateKey))
        m_tools = *reply;
    recordAiToolsState("on_initialized");
}

void AiTools::recordAiToolsState(const QString &event) const
{
    QVariantMap properties = usageState();
    properties["aie"] = m_isEnabled;
    recordUsage(event, properties);
}
