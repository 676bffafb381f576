#pragma once

#include <QHash>
#include <QJsonObject>
#include <QSet>

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <thread>

// The session that an editor keeps for this program, to report changes of the registered URIs.
struct EditorSession {
    QString editorIdentity = {}; // empty: no editor is running
    QString sessionId = {};      // empty: not registered
    QSet<QString> registeredUris = {};
    quint64 latestSeq = 0; // of the last change that was taken
};

// All that outlives a message of the client. There is one, shared with the change thread.
struct SessionState {
    // The main thread's alone.
    bool formElicitation = false; // the client can put a question to its user
    bool stayOffline = false;     // the user has chosen "Work offline"
    int nextRequestId = 1;
    std::map<int, std::optional<QJsonObject>> awaitedResponses; // by the id of each open question
    std::thread changeThread;

    // Guards what follows. Never held during a request to the editor, nor while a line is written.
    std::mutex mutex;
    std::condition_variable wakeup; // for a new subscription, and for the stop
    QSet<QString> subscribedUris;
    QHash<QString, QByteArray> lastContent; // the fingerprint of each subscribed resource
    EditorSession editorSession;
    bool stopRequested = false;
};

// One "tools/call" while it runs.
struct ToolCall {
    const QString tool;
    const QJsonObject arguments;
    SessionState &state;
};
