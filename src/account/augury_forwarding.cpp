/*
 * Sends one call to the hosted service and reduces what comes back to an AuguryOutcome.
 * classifyAuguryReply turns an HTTP status and body into an outcome without side effects.
 * forwardAuguryCall checks the context, sends through the bridge, and either repeats a lost call
 * under a new operation id or hands the outcome to applyAugurySyncError. Sending, context checks
 * and the user's notice are callbacks of AuguryBridge, so the only state kept here between calls
 * is the set in AuguryNotifications.
 */
#include "account/augury_forwarding.h"

#include "account/augury_tools.h"
#include "account/encoding.h"
#include "account/strict_json.h"

namespace zxaccount {
namespace {

constexpr char revoked[] = "installation_revoked";
constexpr char syncError[] = "mcp_sync_error";
constexpr int syncErrorCode = -32001, executionStatusCode = -32002;
constexpr int mostContextsRemembered = 64;

// An unknown or absent status falls through to Unusable, the default kind, so a new status must be
// listed here before callers can act on it.
AuguryOutcome executionOutcome(const QJsonValue &data)
{
    const QString status = data["status"].toString();
    if (status == "admitted" || status == "claimed")
        return {AuguryOutcome::Pending};
    if (status == "cancelled")
        return {AuguryOutcome::Cancelled};
    if (QStringList{"not_executed", "completed", "failed", "interrupted"}.contains(status))
        return {.kind = AuguryOutcome::Settled,
                .replacementAllowed = data["replacementAllowed"].toBool()};
    return {};
}

QByteArray syncErrorReply(const QByteArray &request)
{
    // The error must carry the id of the request it answers. A request that doesn't parse or has
    // no id gets null, as JSON-RPC prescribes.
    const QJsonValue id = parseJsonObject(request).value_or(QJsonObject()).value("id");
    const QJsonObject data{
        {"category", revoked  },
        {"reason",   syncError}
    };
    const QJsonObject error{
        {"code",    syncErrorCode        },
        {"message", auguryNoticeMessage()},
        {"data",    data                 }
    };
    return compactJson({
        {"jsonrpc", "2.0"                               },
        {"id",      id.isUndefined() ? QJsonValue() : id},
        {"error",   error                               }
    });
}

} // namespace

AuguryOutcome classifyAuguryReply(int httpStatus, const QJsonObject &body)
{
    const QJsonValue error = body["error"];
    if (httpStatus == 403 && error == revoked)
        return {.kind = AuguryOutcome::Revoked,
                .code = body["reason"] == syncError ? syncError : ""};
    if (httpStatus != 200 || body["jsonrpc"] != "2.0")
        return {};
    // This must come before the general test for "error", or the AI client would be given the
    // execution status as its answer. For example, code -32002 with category "execution_status"
    // and status "claimed" becomes Pending, while the same code with another category is passed on
    // as a Reply.
    if (error["code"] == executionStatusCode && error["data"]["category"] == "execution_status")
        return executionOutcome(error["data"]);
    if (body.contains("result") || body.contains("error"))
        return {AuguryOutcome::Reply, compactJson(body)};
    return {};
}

bool AuguryNotifications::isFirstFor(const AuguryCall &call)
{
    const QString context = call.scope + ':' + call.contextKey;
    const std::lock_guard lock(m_mutex);
    if (m_contexts.contains(context))
        return false;
    // The 65th context empties the set instead of growing it. A context from before may then be
    // notified once more.
    if (m_contexts.size() == mostContextsRemembered)
        m_contexts.clear();
    m_contexts += context;
    return true;
}

AuguryOutcome applyAugurySyncError(const AuguryBridge &bridge, const AuguryCall &call,
                                   AuguryOutcome outcome)
{
    // Sending may have taken long, so the context is checked again, and a change overrides
    // whatever the service answered.
    if (!bridge.isCurrent(call.scope, call.contextKey))
        return {AuguryOutcome::Stale};
    if (outcome.kind != AuguryOutcome::Revoked || outcome.code != syncError)
        return outcome;
    if (!bridge.confirmRevocation(call.scope, call.contextKey))
        return {AuguryOutcome::Stale};
    outcome.message = auguryNoticeMessage();
    outcome.body = syncErrorReply(call.body);
    // Every affected call gets the error body, but only the first of a context notifies the user.
    if (bridge.notifications.isFirstFor(call))
        bridge.notify(outcome.message);
    return outcome;
}

AuguryOutcome forwardAuguryCall(const AuguryBridge &bridge, const AuguryCall &call)
{
    if (!bridge.isCurrent(call.scope, call.contextKey))
        return {AuguryOutcome::Stale};
    const AuguryOutcome outcome = bridge.send(call);
    if (outcome.kind != AuguryOutcome::Settled || !outcome.replacementAllowed ||
        !call.replacementFor.isEmpty() || !isReplaySafeToolCall(call.body))
        return applyAugurySyncError(bridge, call, outcome);

    // The replacement carries the first operation id in replacementFor, so given a non-empty id
    // the recursion goes one level deep: a second Settled outcome is returned, not replaced again.
    AuguryCall replacement = call;
    replacement.replacementFor = call.operationId;
    replacement.operationId = auguryRecomputeKey(call.scope, call.operationId);
    return forwardAuguryCall(bridge, replacement);
}

} // namespace zxaccount
