#pragma once

#include "ai-tools/configurator_process.h"
#include "base/pages.h"
#include "mcp-common/configurator.h"

#include <QObject>
#include <QVariantMap>

class Commands;
class QAction;

// The AI tools in the window: their entry in the Help menu, the dialog behind it, and the user's
// switch that lets AI clients reach the editor.
class AiTools : public QObject
{
    Q_OBJECT

public:
    explicit AiTools(QWidget &window);

    void addCommands(Commands &commands); // "actionConfigureAiTools"
    // Once the window is up: asks the configurator how the clients stand, for the usage events.
    void start();

    bool isEnabled() const { return m_isEnabled; }
    static bool isSwitchedOn(); // by the last window that asked the user
    // The clients as last seen, as properties of a usage event.
    QVariantMap usageState() const;

    void configureAiTools();

signals:
    void enabledConfirmed(bool enabled); // by the user, maybe as it was
    void contextHelpRequested(HelpTopic topic);

private:
    void applyAiToolsEnabled(bool enabled);
    void updateActionText();
    void onStartUpCheckFinished(const ConfiguratorProcess::Report &report);
    void recordAiToolsState(const QString &event) const;

    QWidget &m_window;
    QAction *m_action = nullptr;
    bool m_isEnabled;
    ConfiguratorToolsReply m_tools;
    ConfiguratorProcess m_startUpCheck;
};
