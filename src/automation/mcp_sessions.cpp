/*
 * Lets clients wait for changed resources by long polling. recordChanges() stores the newest
 * sequence number and wakes the waiting polls; a reply then lists what changed between the
 * client's number and that one. One mutex guards the sessions and the number, and poll() gives it
 * up while it waits. No timer runs: idle sessions are dropped when a session is added or looked
 * up.
 */
#include "automation/mcp_sessions.h"

#include <QJsonArray>
#include <QUuid>

namespace {

constexpr qint64 idleLimit = 60'000; // ms

// Each resource once, in the order of its first change after `sinceSeq`.
QJsonArray changedResources(quint64 sinceSeq, quint64 latestSeq, const QSet<QString> &subscribed)
{
    QJsonArray uris;
    // Each number stands for one resource, its remainder picking the URI. With three URIs, going
    // from 4 to 9 would pick 1, 2, 0 and stop, as further numbers only repeat them.
    for (quint64 seq = sinceSeq; seq < latestSeq && seq - sinceSeq < std::size(reportedUris);
         ++seq) {
        const QString uri = reportedUris[seq % std::size(reportedUris)];
        if (subscribed.isEmpty() || subscribed.contains(uri))
            uris << uri;
    }
    return uris;
}

ApiReply unknownSession() { return apiError(HttpStatus::NotFound, "Unknown MCP session."); }

} // namespace

void McpSessions::recordChanges(quint64 latestSeq)
{
    const std::lock_guard lock(m_mutex);
    m_latestSeq = latestSeq;
    m_changed.notify_all();
}

ApiReply McpSessions::changes(quint64 sinceSeq) const
{
    const std::lock_guard lock(m_mutex);
    return feed(sinceSeq, {});
}

ApiReply McpSessions::add()
{
    const QString id = QUuid::createUuid().toString(QUuid::WithoutBraces);
    const std::lock_guard lock(m_mutex);
    pruneIdleSessions();
    if (!m_isClosed)
        m_sessions[id] = {{}, m_now()};
    return feed(0, {}).with("sessionId", id);
}

ApiReply McpSessions::subscribe(const QString &id, const QSet<QString> &uris)
{
    const std::lock_guard lock(m_mutex);
    Session *const session = visit(id);
    if (!session)
        return unknownSession();
    session->uris = uris;
    return apiOk().with("sessionId", id);
}

ApiReply McpSessions::poll(const QString &id, quint64 sinceSeq, std::chrono::milliseconds timeout)
{
    std::unique_lock lock(m_mutex);
    Session *session = visit(id);
    if (!session)
        return unknownSession();
    if (session->isPolling)
        return apiError(HttpStatus::Conflict,
                        "Only one outstanding long-poll request is allowed per MCP session.");
    // A copy, since subscribe() may replace the set during the wait.
    const QSet<QString> uris = session->uris;
    bool hasTimedOut = false;
    if (timeout.count() > 0 && changedResources(sinceSeq, m_latestSeq, uris).isEmpty()) {
        session->isPolling = true;
        // Wakes for any change, even of a resource not subscribed to; the list is then empty and
        // timedOut false.
        hasTimedOut = !m_changed.wait_for(lock, timeout, [&, baseline = m_latestSeq] {
            return m_latestSeq != baseline || !m_sessions.contains(id);
        });
        // The session may have been erased during the wait, so the old pointer must not be used.
        // isPolling is cleared only afterwards, or pruning could drop a session that waited longer
        // than idleLimit.
        session = visit(id);
        if (!session)
            return unknownSession();
        session->isPolling = false;
    }
    return feed(sinceSeq, uris).with("sessionId", id).with("timedOut", hasTimedOut);
}

ApiReply McpSessions::remove(const QString &id)
{
    const std::lock_guard lock(m_mutex);
    if (!visit(id))
        return unknownSession();
    m_sessions.erase(id);
    m_changed.notify_all();
    return apiOk().with("sessionId", id);
}

void McpSessions::close()
{
    const std::lock_guard lock(m_mutex);
    m_isClosed = true;
    m_sessions.clear();
    m_changed.notify_all();
}

// Needs the mutex held; the pointer may be used only until it is released. Pruning first keeps an
// expired session from being revived.
McpSessions::Session *McpSessions::visit(const QString &id)
{
    pruneIdleSessions();
    const auto found = m_sessions.find(id);
    if (found == m_sessions.end())
        return nullptr;
    found->second.lastActivityMs = m_now();
    return &found->second;
}

void McpSessions::pruneIdleSessions()
{
    std::erase_if(m_sessions, [now = m_now()](const auto &entry) {
        return !entry.second.isPolling && now - entry.second.lastActivityMs > idleLimit;
    });
}

ApiReply McpSessions::feed(quint64 sinceSeq, const QSet<QString> &uris) const
{
    // The numbers go as text, because a JSON number read as a double is exact only up to 2^53.
    return apiOk()
        .with("sinceSeq", QString::number(sinceSeq))
        .with("latestSeq", QString::number(m_latestSeq))
        .with("changedResources", changedResources(sinceSeq, m_latestSeq, uris));
}
