#pragma once

#include "automation/api_values.h"
#include "automation/steady_clock.h"
#include "mcp-common/resource_uris.h"

#include <QSet>

#include <condition_variable>
#include <map>

// The changes of the editor's resources, and the MCP programs that wait for them. For any thread.
// Each change has a number. The resources always change together and in the same order, so the
// latest number tells all that has happened.
class McpSessions
{
public:
    static constexpr int resourceCount = std::size(reportedUris);

    explicit McpSessions(quint64 latestSeq, MillisecondClock clock = steadyMilliseconds)
        : m_now(std::move(clock)), m_latestSeq(latestSeq)
    {}

    void recordChanges(quint64 latestSeq);
    ApiReply changes(quint64 sinceSeq) const;

    // A session ends by itself after a minute without a request.
    ApiReply add();
    ApiReply subscribe(const QString &id, const QSet<QString> &uris); // empty: all resources
    // Waits for a change of any resource, and tells those that the session has subscribed to.
    ApiReply poll(const QString &id, quint64 sinceSeq, std::chrono::milliseconds timeout);
    ApiReply remove(const QString &id);
    void close(); // All sessions end, and none is kept from now on.

private:
    struct Session {
        QSet<QString> uris;
        qint64 lastActivityMs;
        bool isPolling = false;
    };

    Session *visit(const QString &id); // null: there is none, or no longer
    void pruneIdleSessions();
    ApiReply feed(quint64 sinceSeq, const QSet<QString> &uris) const;

    const MillisecondClock m_now;
    mutable std::mutex m_mutex; // guards all that follows
    std::condition_variable m_changed;
    std::map<QString, Session> m_sessions;
    quint64 m_latestSeq;
    bool m_isClosed = false;
};
