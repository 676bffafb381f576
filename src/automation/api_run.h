#pragma once

#include "automation/api_account.h"
#include "automation/local_api_telemetry_collector.h"
#include "automation/mcp_sessions.h"

#include <memory>

struct ApiEditor;

// The local API from one start to its stop. Its workers share it, since they may outlive the stop,
// and the editor too. For any thread.
class ApiRun : public std::enable_shared_from_this<ApiRun>
{
public:
    // Editor and `receiver` belong to the GUI thread and live at least until stop().
    ApiRun(ApiEditor &editor, QObject &receiver, const ApiAccount &account, quint64 latestSeq);

    const QString ownerId, authToken;
    const ApiAccount account;
    McpSessions sessions;
    LocalApiTelemetryCollector statistics; // records its usage events on the GUI thread

    // Waits until the GUI thread has run the handler, or until the stop. The handler must capture
    // by value: after a stop it may still be running when the caller has gone.
    ApiReply inEditor(const std::function<ApiReply(ApiEditor &)> &handler);
    bool isStopped() const;
    static ApiReply stoppedReply();
    void stop(); // GUI thread

private:
    void post(const std::function<void()> &call);
    void report(const LocalApiTelemetryCollector::Request &request, quint64 generation);

    ApiEditor &m_editor;
    mutable std::mutex m_mutex; // guards the receiver, and the replies that workers wait for
    std::condition_variable m_answered;
    QObject *m_receiver; // null: stopped
};
