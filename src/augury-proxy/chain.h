#pragma once

#include "augury-proxy/signing.h"

// The service admits the operations of an installation one after another; each names the chain
// token of the one before. The Augury state keeps the head of that chain, the operation that awaits
// its admission, and the latest admitted ones, which can be sent again.
namespace zxaugury {

OperationRecord pendingOperation(const zxaccount::AuguryState &augury); // empty: there is none
OperationRecord admittedOperation(const zxaccount::AuguryState &augury, const QString &id);
OperationRecord nextOperation(const zxaccount::AuguryState &augury, const QString &id,
                              const QByteArray &body, const QString &replacementFor);

// The chain token after the operation, if the headers of a response admit just that operation.
std::optional<QString> successorIn(const mcp_stdio_http::Headers &headers,
                                   const OperationRecord &record);
// False, and nothing changes, unless the operation is pending and the successor fits the chain.
bool admitOperation(zxaccount::AuguryState &augury, const OperationRecord &record,
                    const QString &successor);

} // namespace zxaugury
