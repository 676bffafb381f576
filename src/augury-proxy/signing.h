#pragma once

#include "account/augury_context.h"
#include "augury-proxy/mcp_headers.h"

// What proves to the hosted service that a request is this installation's, and the next in line.
namespace zxaugury {

// What the service knows an operation by. It is stored before the operation is sent.
struct OperationRecord {
    QString operation;
    QString predecessor; // the chain token that it follows
    QString digest;      // of the message as the AI client sent it
    qint64 position = 0; // in the chain, from 1
    QString replacementFor;

    static OperationRecord fromJson(const QJsonValue &stored);
    QJsonObject toJson() const;
    bool isEmpty() const { return operation.isEmpty(); }
};

enum class Purpose { Call, Recovery, Cancel };

QJsonObject makeDpopClaims(const zxaccount::Config &config, const zxaccount::AuguryState &augury,
                           const OperationRecord &record, const QByteArray &body, Purpose purpose);
mcp_stdio_http::Headers makeAuguryHeaders(const zxaccount::AuguryState &augury,
                                          const OperationRecord &record, const QString &proof,
                                          Purpose purpose);
mcp_stdio_http::Headers::value_type authorizationHeader(const zxaccount::AuguryState &augury);
mcp_stdio_http::UpstreamOptions makeAuguryUpstreamOptions(const zxaccount::Config &config);

// Nonces and chain tokens have this form.
bool isBase64Url32(const QString &text);
// Null unless exactly one header has the name.
QString uniqueHeaderValue(const mcp_stdio_http::Headers &headers, const char *name);

} // namespace zxaugury
