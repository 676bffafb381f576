/*
 * Turns an operation's record and the stored state into what a request carries: the claims for its
 * proof and the matching headers. Both depend on the purpose. A call sends the operation itself,
 * whereas a recovery or a cancellation has another body and therefore adds the digest of the
 * original. The claims and the headers describe the same operation, so a change to the cases in
 * one needs its counterpart in the other.
 */
#include "augury-proxy/signing.h"

#include "account/encoding.h"
#include "account/strict_json.h"
#include "core/http.h"

namespace zxaugury {

using namespace zxaccount;
using mcp_stdio_http::Headers;

OperationRecord OperationRecord::fromJson(const QJsonValue &stored)
{
    // The names must match those in toJson(). Missing texts become empty, so a record that was
    // never stored reads as one without an operation.
    return {stored["operation"].toString(), stored["predecessor"].toString(),
            stored["digest"].toString(), wholePart(stored["position"]),
            stored["replacementFor"].toString()};
}

QJsonObject OperationRecord::toJson() const
{
    return {
        {"operation",      operation     },
        {"predecessor",    predecessor   },
        {"digest",         digest        },
        {"position",       position      },
        {"replacementFor", replacementFor},
    };
}

QJsonObject makeDpopClaims(const Config &config, const AuguryState &augury,
                           const OperationRecord &record, const QByteArray &body, Purpose purpose)
{
    // Each call draws a new jti and the current time, so claims are made for one request and not
    // reused. The access token and the predecessor appear only as digests here; the headers carry
    // them in full.
    QJsonObject claims{
        {"jti",             randomToken()                                      },
        {"iat",             nowSeconds()                                       },
        {"htm",             "POST"                                             },
        {"htu",             config.auguryMcpUrl                                },
        {"ath",             digestOf(augury.state["token"].toString().toUtf8())},
        {"installation_id", augury.installation                                },
        {"chain_hash",      digestOf(record.predecessor.toUtf8())              },
        {"operation_id",    record.operation                                   },
        {"body_hash",       digestOf(body)                                     },
        {"recovery",        purpose == Purpose::Recovery                       },
        {"nonce",           augury.state["nonce"]                              }, // if there is one
    };
    // body_hash covers what is sent now, such as the "{}" of a recovery; this digest ties the
    // request to the message first sent.
    if (purpose != Purpose::Call)
        claims["original_body_hash"] = record.digest;
    // A cancellation never mentions a replacement, even if its record has one. makeAuguryHeaders()
    // makes the same choice.
    if (purpose == Purpose::Cancel)
        claims["control"] = "cancel";
    else if (!record.replacementFor.isEmpty())
        claims["replacement_for"] = record.replacementFor;
    return claims;
}

Headers makeAuguryHeaders(const AuguryState &augury, const OperationRecord &record,
                          const QString &proof, Purpose purpose)
{
    Headers headers{
        authorizationHeader(augury),
        {"DPoP",                 proof.toStdString()             },
        {"Zentrix-Operation-Id", record.operation.toStdString()  },
        {"Zentrix-Chain-Token",  record.predecessor.toStdString()},
    };
    if (purpose == Purpose::Recovery)
        headers.emplace_back("Zentrix-Recovery", "metadata");
    // The counterpart of original_body_hash in the claims, under the same condition.
    if (purpose != Purpose::Call)
        headers.emplace_back("Zentrix-Request-Digest", record.digest.toStdString());
    if (purpose == Purpose::Cancel)
        headers.emplace_back("Zentrix-Control", "cancel");
    else if (!record.replacementFor.isEmpty())
        headers.emplace_back("Zentrix-Replacement-For", record.replacementFor.toStdString());
    return headers;
}

Headers::value_type authorizationHeader(const AuguryState &augury)
{
    return {"Authorization", "DPoP " + augury.state["token"].toString().toStdString()};
}

mcp_stdio_http::UpstreamOptions makeAuguryUpstreamOptions(const Config &config)
{
    return {.upstream_url = config.auguryMcpUrl.toStdString(),
            .client_name = "Zentrix Augury",
            .ca_cert_path = caBundlePath().toStdString()};
}

// Thirty-two bytes take 43 characters without padding. An empty text decodes to no bytes, so a
// missing nonce fails here as well.
bool isBase64Url32(const QString &text) { return base64UrlDecodeStrict(text).size() == 32; }

QString uniqueHeaderValue(const Headers &headers, const char *name)
{
    QStringList values;
    for (const auto &[key, value] : headers)
        if (qstricmp(key.c_str(), name) == 0)
            values << QString::fromStdString(value);
    // Two headers of the same name give an empty text, just like none, so no choice is made
    // between conflicting values. Names are compared without regard to case: "dpop-nonce" is found
    // as "DPoP-Nonce".
    return values.size() == 1 ? values.first() : QString();
}

} // namespace zxaugury
