#pragma once

#include <QJsonObject>
#include <QSet>

#include <functional>
#include <mutex>

// One call to the hosted Augury service, with the sending and the checks left to the caller.
namespace zxaccount {

struct AuguryOutcome {
    enum Kind {
        Reply,   // a JSON-RPC result or error for the AI client
        Settled, // the execution is over, but its result is not here
        Pending,
        Cancelled,
        Revoked, // the service refuses the installation
        Unusable,
        Stale, // the Augury context has changed meanwhile
    };

    Kind kind = Unusable;
    QByteArray body = {};            // for the AI client
    QString code = {};               // of Revoked: "mcp_sync_error", or empty
    QString message = {};            // for the user
    bool replacementAllowed = false; // of Settled
};

AuguryOutcome classifyAuguryReply(int httpStatus, const QJsonObject &body);

struct AuguryCall {
    QString scope, contextKey; // together they name the Augury context
    QString operationId;
    QString replacementFor; // an operation id, or empty
    QByteArray body;
};

// The contexts whose revocation the user has been told of. For several threads at once.
class AuguryNotifications
{
public:
    bool isFirstFor(const AuguryCall &call);

private:
    std::mutex m_mutex;
    QSet<QString> m_contexts;
};

struct AuguryBridge {
    using ContextCheck = std::function<bool(const QString &scope, const QString &contextKey)>;

    AuguryNotifications &notifications;
    std::function<AuguryOutcome(const AuguryCall &)> send;
    ContextCheck isCurrent, confirmRevocation;
    std::function<void(const QString &)> notify;
};

// Turns a revocation over a sync error into a notice for the user and an error for the AI client.
AuguryOutcome applyAugurySyncError(const AuguryBridge &bridge, const AuguryCall &call,
                                   AuguryOutcome outcome);
// A replay-safe call whose result the service has lost is sent once more.
AuguryOutcome forwardAuguryCall(const AuguryBridge &bridge, const AuguryCall &call);

} // namespace zxaccount
