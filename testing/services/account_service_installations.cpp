// The routes that want an access token and a proof of the installation's key.

#include "testing/services/account_service.h"

#include <QDateTime>

namespace {

QJsonObject recordOf(const AccountService::Installation &installation)
{
    return {
        {"id",            installation.id           },
        {"keyThumbprint", installation.keyThumbprint},
        {"name",          installation.name         },
        {"nameRevision",  installation.nameRevision }
    };
}

} // namespace

AccountService::Reply AccountService::answerInstallation(const Request &request)
{
    Installation *const installation = bearerOf(request);
    if (!installation)
        return refusal(401, "invalid_token");
    if (installation->isRevoked)
        return refusal(403, "installation_revoked");
    const QJsonObject &body = request.body, &signIn = installation->request;
    const bool isSigningIn = request.url.contains("/authorizations/");
    if (isSigningIn ? request.target != installation->handle || body["state"] != signIn["state"]
                    : request.target != installation->id || !installation->isBound)
        return refusal(403, "invalid_target");
    if (request.route == "challenge")
        return {200, {{"nonce", m_nonces.insert(jose::randomId(), request.target).key()}}};
    if (!isProven(request, *installation))
        return refusal(401, "invalid_proof");

    const bool isOfSignIn = body["operationId"] == signIn["operationId"];
    if (request.route == "complete" && isOfSignIn) {
        installation->isBound = true;
        return {
            200,
            {{"installation", recordOf(*installation)},
              {"logoutCredential", installation->logoutCredential}}
        };
    }
    if (request.route == "login-completion" && isOfSignIn &&
        body["handle"] == installation->handle && body["flowId"] == installation->flowId)
        return {204};
    if (request.route == "augury-credentials" && body["operationId"].isString())
        return auguryCredential(*installation, body["operationId"].toString());
    if (request.route == "name" && body["nameRevision"] == installation->nameRevision) {
        installation->name = body["name"].toString();
        ++installation->nameRevision;
    } else if (request.route != "activity") {
        return refusal(409, request.route == "name" ? "name_conflict" : "operation_mismatch");
    }
    return {200, {{"installation", recordOf(*installation)}}};
}

bool AccountService::isProven(const Request &request, const Installation &installation)
{
    const QJsonObject header = jose::headerOf(request.proof),
                      claims = jose::claimsOf(request.proof);
    const QJsonObject key = header["jwk"].toObject();
    return header["typ"] == "zentrix-installation-proof+jwt" && !key.contains("d") &&
           jose::thumbprintOf(key) == installation.keyThumbprint &&
           jose::isSignedBy(request.proof, key) &&
           m_nonces.take(claims["nonce"].toString()) == request.target &&
           claims["target"] == request.target && claims["htm"] == request.method &&
           claims["htu"] == request.url &&
           claims["ath"] == jose::hashOf(request.bearerToken.toUtf8()) &&
           claims["body_hash"] == jose::hashOf(request.bytes) &&
           !claims["jti"].toString().isEmpty() &&
           std::abs(claims["iat"].toDouble() - QDateTime::currentSecsSinceEpoch()) < 120;
}

// Only the first credential comes with the start of the chain.
AccountService::Reply AccountService::auguryCredential(Installation &installation,
                                                       const QString &operationId)
{
    if (m_givenAnswers.contains(operationId))
        return m_givenAnswers[operationId];
    installation.auguryToken = "zxa_" + jose::randomId();
    const QJsonObject credential{
        {"token",     installation.auguryToken                               },
        {"tokenType", "DPoP"                                                 },
        {"audience",  "urn:vornik:zentrix:augury"                            },
        {"expiresAt", QDateTime::currentSecsSinceEpoch() + auguryTokenSeconds},
    };
    QJsonObject answer{
        {"augury",             credential                       },
        {"credentialRevision", ++installation.credentialRevision},
        {"installation",       recordOf(installation)           }
    };
    if (installation.credentialRevision == 1) {
        answer["bootstrap"] = QJsonObject{
            {"chainToken",     installation.chainToken   },
            {"installationId", installation.id           },
            {"keyThumbprint",  installation.keyThumbprint},
            {"chainPosition",  0                         },
        };
    }
    return m_givenAnswers[operationId] = {200, answer};
}
