#include "mcp-server/change_feed.h"

#include "mcp-server/editor_client.h"
#include "mcp-server/json_rpc.h"
#include "mcp-server/resources.h"

#include <QJsonArray>

namespace {

using Uris = QSet<QString>;

constexpr std::chrono::milliseconds pollTimeout{5000};
constexpr std::chrono::seconds retryPause{1};

QByteArray resourceFingerprint(const QString &uri)
{
    QJsonObject content = readResourceContent(uri);
    if (content.value("ok") == false) // Why there is no answer is no news.
        return {};
    if (uri == statusUri) { // a step of the device's synchronisation alone is no news
        QJsonObject editor = content.value("editor").toObject();
        editor.remove("syncStatus");
        editor.remove("syncStatusName");
        content.insert("editor", editor);
    }
    return compactJson(content);
}

// Differs after every restart of the editor's server.
QString discoveryIdentity(const EditorDiscoveryRecord &editor)
{
    return QStringList{editor.ownerId, editor.baseUrl, QString::number(editor.updatedAtMs),
                       QString::number(editor.pid)}
        .join('|');
}

EditorCallResult postToSessions(const EditorDiscoveryRecord &editor, const QByteArray &route,
                                const QJsonObject &body)
{
    return sendToEditor(editor, {Post, "/api/v1/mcp-sessions/" + route, body, briefTimeout});
}

bool registerSession(const EditorDiscoveryRecord &editor, EditorSession &session)
{
    const EditorCallResult reply = postToSessions(editor, "register", {});
    const QString sessionId = reply.payload["sessionId"].toString();
    const auto latestSeq = jsonToUInt64(reply.payload["latestSeq"]);
    if (!reply.ok || sessionId.trimmed().isEmpty() || !latestSeq)
        return false;
    session.sessionId = sessionId;
    session.latestSeq = *latestSeq;
    return true;
}

bool reportSubscriptions(const EditorDiscoveryRecord &editor, EditorSession &session,
                         const Uris &uris)
{
    const QJsonObject body{
        {"sessionId",      session.sessionId                        },
        {"subscribedUris", QJsonArray::fromStringList(uris.values())}
    };
    if (!postToSessions(editor, "subscriptions", body).ok)
        return false;
    session.registeredUris = uris;
    return true;
}

// Waits until the editor reports changes or the time is up. None: the session is lost.
std::optional<Uris> pollChanges(const EditorDiscoveryRecord &editor, EditorSession &session)
{
    const Query query{
        {"sessionId", session.sessionId                   },
        {"sinceSeq",  QString::number(session.latestSeq)  },
        {"timeoutMs", QString::number(pollTimeout.count())},
    };
    const EditorCallResult reply =
        sendToEditor(editor, {Get, withQuery("/api/v1/mcp-sessions/resource-changes", query)});
    const QJsonValue changed = reply.payload["changedResources"];
    const auto latestSeq = jsonToUInt64(reply.payload["latestSeq"]);
    if (!reply.ok || !changed.isArray() || !latestSeq)
        return {};
    session.latestSeq = *latestSeq;
    Uris uris;
    for (const QJsonValue uri : changed.toArray())
        uris << uri.toString();
    return uris;
}

// Deleting the session also ends a poll that is out.
void endEditorSession(SessionState &state)
{
    std::unique_lock lock(state.mutex);
    const EditorSession session = std::exchange(state.editorSession, {});
    lock.unlock();
    if (session.sessionId.isEmpty())
        return;
    const auto editor = findEditor();
    if (!editor || discoveryIdentity(*editor) != session.editorIdentity)
        return;
    const QJsonObject body{
        {"sessionId", session.sessionId}
    };
    postToSessions(*editor, "delete", body);
}

// One turn of the change thread: find the editor, bring the session up to date, poll once. It works
// on copies, since the main thread goes on meanwhile.
class Cycle
{
public:
    explicit Cycle(SessionState &state) : m_state(state)
    {
        const std::lock_guard lock(state.mutex);
        m_subscribed = state.subscribedUris;
        m_session = state.editorSession;
    }

    // False if it ends without a session.
    bool run()
    {
        const auto editor = findEditor();
        const QString identity = editor ? discoveryIdentity(*editor) : QString();
        if (identity != m_session.editorIdentity) {
            loseSession();
            m_session.editorIdentity = identity;
        }
        if (editor && updateSession(*editor) && publish()) {
            if (const auto changed = pollChanges(*editor, m_session))
                m_pending = *changed;
            else
                loseSession();
        }
        publish();
        return !m_session.sessionId.isEmpty();
    }

private:
    // Without a session nobody has kept track, so anything may have changed.
    void loseSession()
    {
        m_session = {m_session.editorIdentity};
        m_pending = m_subscribed;
    }

    bool updateSession(const EditorDiscoveryRecord &editor)
    {
        if (m_subscribed.isEmpty() ||
            (m_session.sessionId.isEmpty() && !registerSession(editor, m_session)))
            return false;
        if (m_session.registeredUris == m_subscribed)
            return true;
        // The editor has not reported changes of the newly subscribed URIs so far.
        m_pending += m_subscribed - m_session.registeredUris;
        if (reportSubscriptions(editor, m_session, m_subscribed))
            return true;
        loseSession();
        return false;
    }

    // Stores the session and announces what is pending. False if the feed is wanted no longer.
    bool publish()
    {
        std::unique_lock lock(m_state.mutex);
        m_state.editorSession = m_session;
        const bool wanted = !m_state.stopRequested && !m_state.subscribedUris.isEmpty();
        lock.unlock();
        const Uris pending = std::exchange(m_pending, {});
        for (const QString &uri : pending)
            announceResourceIfChanged(uri, m_state);
        return wanted;
    }

    SessionState &m_state;
    Uris m_subscribed, m_pending;
    EditorSession m_session;
};

void runChangeThread(SessionState &state)
{
    const auto isStopped = [&] { return state.stopRequested; };
    const auto hasWork = [&] { return !state.stopRequested && !state.subscribedUris.isEmpty(); };
    for (;;) {
        const bool hasSession = Cycle(state).run();
        std::unique_lock lock(state.mutex);
        if (hasWork() && !hasSession)
            state.wakeup.wait_for(lock, retryPause, isStopped);
        if (hasWork())
            continue;

        lock.unlock();
        endEditorSession(state); // a session that was stored after the main thread had looked
        lock.lock();
        state.wakeup.wait(lock, [&] { return isStopped() || hasWork(); });
        if (isStopped())
            return;
    }
}

} // namespace

void subscribe(const QString &uri, SessionState &state)
{
    // Read first: the thread would take a subscription without a fingerprint for a change.
    const QByteArray fingerprint = resourceFingerprint(uri);
    std::unique_lock lock(state.mutex);
    state.subscribedUris.insert(uri);
    state.lastContent.insert(uri, fingerprint);
    lock.unlock();
    state.wakeup.notify_all();
    if (!state.changeThread.joinable())
        state.changeThread = std::thread(runChangeThread, std::ref(state));
}

void unsubscribe(const QString &uri, SessionState &state)
{
    std::unique_lock lock(state.mutex);
    state.subscribedUris.remove(uri);
    state.lastContent.remove(uri);
    const bool wasLast = state.subscribedUris.isEmpty();
    lock.unlock();
    if (wasLast)
        endEditorSession(state);
}

void announceResourceIfChanged(const QString &uri, SessionState &state)
{
    const auto isWatched = [&] {
        return !state.stopRequested && state.subscribedUris.contains(uri);
    };
    std::unique_lock lock(state.mutex);
    if (!isWatched())
        return;
    lock.unlock();
    const QByteArray fingerprint = resourceFingerprint(uri);
    lock.lock();
    if (!isWatched() || std::exchange(state.lastContent[uri], fingerprint) == fingerprint)
        return;
    lock.unlock();
    const QJsonObject params{
        {"uri", uri}
    };
    writeJsonRpcNotification("notifications/resources/updated", params);
}

void stopChangeFeed(SessionState &state)
{
    std::unique_lock lock(state.mutex);
    state.stopRequested = true;
    lock.unlock();
    state.wakeup.notify_all();
    endEditorSession(state);
    if (state.changeThread.joinable())
        state.changeThread.join();
}
