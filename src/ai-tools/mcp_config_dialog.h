#pragma once

#include "ai-tools/configurator_process.h"
#include "mcp-common/configurator.h"

#include <QDialog>

#include <optional>

class QCheckBox;
class QLabel;
class ToolsTable;

// Shows which AI clients know our two MCP servers, and links and unlinks them by running the
// configurator. That happens at once, whatever closes the dialog; only the switch waits for OK, and
// it is the caller who saves it. While the configurator runs, the dialog cannot be closed.
class McpConfigDialog : public QDialog
{
    Q_OBJECT

public:
    McpConfigDialog(bool aiToolsEnabled, QWidget *parent);

    bool isAiToolsEnabled() const { return m_isEnabled; }
    // The rows, and how many entries the last report had that could not be used.
    const ConfiguratorToolsReply &tools() const { return m_tools; }

    void reject() override;

signals:
    void telemetryActionRequested(const QString &action, const QString &toolId);

protected:
    void showEvent(QShowEvent *event) override;

private:
    enum class Operation { None, Check, ManualPrefetch, Manual, Link, Update, Unlink };
    using Report = ConfiguratorProcess::Report;

    // What is seen: mcp_config_dialog_form.cpp
    void createForm();
    QLayout *createActionButtons();
    QLayout *createBottomRow();
    QPushButton *addButton(QLayout &row, const char *name, const QString &text);
    void updateControls();
    QString statusText() const;
    QString progressText() const;
    QString summary() const;
    QString restartHint() const;
    bool confirmDisabling();

    void onAiToolsEnabledToggled(bool enabled);
    void onManualInstructionsClicked();
    void runFirstCheck();
    void runCheck();
    void changeTool(const ConfiguratorToolEntry &tool);
    void changeAllTools(Operation operation);
    QStringList toolsFor(Operation operation) const; // ids of the tools that it would change
    void changeNextTool(Operation operation);
    void showManualInstructions();

    void startOperation(Operation operation, const QStringList &arguments);
    void onProcessFinished(const Report &report);
    void onChecked(const QByteArray &report);
    void onManualLoaded(const QByteArray &report);
    void onToolChanged(const QByteArray &report);
    void finishOperation();
    void failOperation(const QString &message);
    bool isIdle() const { return m_operation == Operation::None; }

    bool m_isEnabled;
    bool m_hasStartedCheck = false;
    bool m_hasFailedToDisable = false; // then the message is shown although the switch is off
    Operation m_operation = Operation::None;
    QStringList m_queue; // ids of the tools that the operation has yet to change
    QString m_message;   // how the last operation ended
    QStringList m_restartNames;
    ConfiguratorToolsReply m_tools;
    std::optional<ConfiguratorManualReply> m_manual;

    QCheckBox *m_switch;
    ToolsTable *m_table;
    QLabel *m_status;
    QPushButton *m_refresh, *m_updateAll, *m_linkAll, *m_unlinkAll, *m_showManual, *m_ok, *m_cancel;
    ConfiguratorProcess m_process;
};
