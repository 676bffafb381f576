// From the authorization to the tokens, and the end of an installation.

#include "testing/services/account_service.h"

#include <QDateTime>
#include <QJsonArray>

namespace {

constexpr char editor[] = "zentrix-editor";
constexpr char keyId[] = "key-1";
constexpr char subject[] = "user-1";

} // namespace

AccountService::Reply AccountService::discovery(const Request &)
{
    return {
        200,
        {{"issuer", origin()},
          {"token_endpoint", origin() + "/token"},
          {"jwks_uri", origin() + "/jwks"},
          {"userinfo_endpoint", origin() + "/userinfo"}}
    };
}

AccountService::Reply AccountService::keySet(const Request &)
{
    QJsonObject key = m_signer.jwk();
    key["kid"] = keyId;
    return {200, {{"keys", QJsonArray{key}}}};
}

AccountService::Reply AccountService::createAuthorization(const Request &request)
{
    const QJsonObject &body = request.body;
    for (const char *const member :
         {"operationId", "state", "nonce", "codeChallenge", "redirectUri", "name"}) {
        if (body[member].toString().isEmpty() || body["originId"] != editor)
            return refusal(400, "invalid_request");
    }
    const QString operationId = body["operationId"].toString();
    if (m_givenAnswers.contains(operationId))
        return m_givenAnswers[operationId];

    Installation &made = m_installations.emplace_back(Installation{body});
    made.keyThumbprint = jose::thumbprintOf(body["publicKey"].toObject());
    made.name = body["name"].toString();
    const QJsonObject flow{
        {"resultUrl", origin() + "/result"                                                    },
        {"flowId",    made.flowId                                                             },
        {"expiresAt", QDateTime::currentDateTimeUtc().addSecs(600).toString(Qt::ISODateWithMs)},
    };
    const QJsonObject answer{
        {"handle",           made.handle                                                   },
        {"browserUrl",       serviceUrl() + "v1/authorizations/" + made.handle + "/browser"},
        {"logoutCredential", made.logoutCredential                                         },
        {"authFlow",         flow                                                          },
    };
    return m_givenAnswers[operationId] = {201, answer};
}

AccountService::Reply AccountService::browserPage(const Request &request)
{
    const Installation *const signIn = find(&Installation::handle, request.target);
    if (!signIn)
        return refusal(410, "expired_transaction");
    const QString result = userDeclines ? "&error=access_denied" : "&code=" + signIn->code;
    return {.status = 303,
            .location = signIn->request["redirectUri"].toString() +
                        "?state=" + signIn->request["state"].toString() + result};
}

// A code and a refresh token are good once.
AccountService::Installation *AccountService::grantee(const QJsonObject &form)
{
    if (form["grant_type"] == "refresh_token")
        return find(&Installation::refreshToken, form["refresh_token"]);
    Installation *const signIn = find(&Installation::code, form["code"]);
    const bool isGranted = signIn && form["grant_type"] == "authorization_code" &&
                           signIn->refreshToken.isEmpty() &&
                           signIn->request.value("redirectUri") == form["redirect_uri"] &&
                           signIn->request.value("codeChallenge") ==
                               jose::hashOf(form["code_verifier"].toString().toUtf8());
    return isGranted ? signIn : nullptr;
}

AccountService::Reply AccountService::token(const Request &request)
{
    const QString requestId = request.body["request_id"].toString();
    if (request.body["client_id"] != editor || requestId.isEmpty())
        return refusal(400, "invalid_client");
    if (m_givenAnswers.contains(requestId))
        return m_givenAnswers[requestId];
    Installation *const installation = grantee(request.body);
    if (!installation || installation->isRevoked)
        return refusal(400, "invalid_grant");

    const qint64 now = QDateTime::currentSecsSinceEpoch();
    QJsonObject claims{
        {"iss", origin()                },
        {"aud", serviceUrl()            },
        {"sub", subject                 },
        {"sid", installation->flowId    },
        {"jti", jose::randomId()        },
        {"iat", now                     },
        {"exp", now + accessTokenSeconds}
    };
    // With the characters that a form must escape.
    installation->refreshToken = "+%41&=" + jose::randomId();
    QJsonObject answer{
        {"token_type",    "Bearer"                  },
        {"access_token",  sign(claims)              },
        {"refresh_token", installation->refreshToken}
    };
    claims["aud"] = editor;
    claims["nonce"] = installation->request.value("nonce");
    claims["name"] = m_userName;
    if (request.body["grant_type"] == "authorization_code")
        answer["id_token"] = sign(claims);
    return m_givenAnswers[requestId] = {200, answer};
}

QString AccountService::sign(const QJsonObject &claims) const
{
    const char *const type = claims["aud"] == editor ? "JWT" : "at+jwt";
    return m_signer.sign(
        {
            {"alg", "EdDSA"},
            {"kid", keyId  },
            {"typ", type   }
    },
        claims);
}

QString AccountService::forged(const QString &token, const QJsonObject &changes) const
{
    QJsonObject claims = jose::claimsOf(token);
    for (const QString &name : changes.keys())
        claims.insert(name, changes[name].isNull() ? QJsonValue::Undefined : changes[name]);
    return m_signer.sign(jose::headerOf(token), claims);
}

AccountService::Installation *AccountService::bearerOf(const Request &request)
{
    const QJsonObject claims = jose::claimsOf(request.bearerToken);
    const bool isGood = jose::isSignedBy(request.bearerToken, m_signer.jwk()) &&
                        claims["aud"] == serviceUrl() &&
                        claims["exp"].toDouble() > QDateTime::currentSecsSinceEpoch();
    return isGood ? find(&Installation::flowId, claims["sid"]) : nullptr;
}

AccountService::Reply AccountService::userinfo(const Request &request)
{
    if (!bearerOf(request))
        return refusal(401, "invalid_token");
    return {
        200, {{"sub", subject}, {"name", m_userName}, {"email", "ada@example.org"}}
    };
}

AccountService::Reply AccountService::logout(const Request &request)
{
    Installation *const installation =
        find(&Installation::logoutCredential, request.body["credential"]);
    if (!installation)
        return refusal(400, "invalid_request");
    installation->isRevoked = true;
    return {204};
}
