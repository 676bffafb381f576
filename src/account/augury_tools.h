#pragma once

#include <QString>

// What the editor and zentrix-augury agree on about calls to the hosted service.
namespace zxaccount {

// For the user and the AI client, once the service has revoked the installation over a sync error.
QString auguryNoticeMessage();

// Whether the JSON-RPC message calls a tool that does no harm when it runs twice.
bool isReplaySafeToolCall(const QByteArray &message);

// The operation id of the call that replaces another: the same at every attempt.
QString auguryRecomputeKey(const QString &scope, const QString &operationId);

} // namespace zxaccount
