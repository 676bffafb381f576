#pragma once

#include "automation/api_account.h"
#include "automation/api_editor.h"
#include "automation/api_listener.h"

// The loopback API through which zentrix-mcp and zentrix-augury read and change the running editor.
// Each start has a port and a token of its own, which the discovery record tells the user's
// programs. It belongs to the GUI thread, where all handlers that touch the editor run.
class ZentrixLocalApiServer : public QObject
{
public:
    ZentrixLocalApiServer(Workbench &bench, const std::function<QModelIndex()> &selectedCell);
    ~ZentrixLocalApiServer() override; // waits for the open connections

    bool start(const ApiAccount &account); // true: it runs, maybe from an earlier start
    void stop();                           // returns at once, even if requests are waiting
    bool isRunning() const { return m_run != nullptr; }
    void advertiseAgain(); // if no editor is: one that started later has closed

    void setTelemetryEnabled(bool isEnabled);

private:
    void notifyResourcesChanged();
    void onVersionChanged(std::size_t version);

    ApiEditor m_editor;
    std::size_t m_announcedVersion;
    quint64 m_resourceChangeSeq = 0; // goes on from one start to the next
    bool m_isTelemetryEnabled = false;
    QTimer m_summaryTimer;

    std::shared_ptr<ApiRun> m_run;        // null while stopped
    std::vector<ApiListener> m_listeners; // the last is the run's; those before it are ending
};
