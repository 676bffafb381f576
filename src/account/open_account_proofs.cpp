/*
 * Sends requests that carry a proof signed with the installation's key. Each takes two round
 * trips: the first fetches a nonce from a challenge path, the second is the real request with the
 * nonce inside its signed proof. The reports of activity and of a finished login are built on this
 * and update the context by the service's answer.
 */
#include "account/open_account.h"

#include "account/account_log.h"
#include "account/ed25519.h"
#include "account/encoding.h"

namespace zxaccount {
namespace {

// Whom a proof is for, and how its one-time nonce is asked for.
struct Challenge {
    QString target, path;
    QJsonObject body;
};

Challenge challengeFor(const OpenAccount &account, const QString &path)
{
    // Requests about a login in progress are proved for its handle, all others for the
    // installation. The added slash limits this to paths below the authorizations path, such as
    // "/v1/authorizations/h1/challenge"; the bare path counts as the installation's.
    if (!path.startsWith(authorizationsPath + QString('/')))
        return {account.text("installation_id"), account.installationPath("challenge"), {}};
    const QJsonObject signIn = account.object("pendingLogin");
    return {signIn["handle"].toString(), authorizationPath(signIn, "challenge"),
            pick(signIn, {"state"})};
}

// The proof covers method, address, bearer token and body, so the request must be complete before
// this is called. A change to any of them afterwards would no longer match what was signed.
QJsonObject proofClaims(const ServiceRequest &request, const QString &target,
                        const QJsonValue &nonce)
{
    return {
        {"jti",       randomToken()                         },
        {"iat",       nowSeconds()                          },
        {"nonce",     nonce                                 },
        {"htm",       request.method                        },
        {"htu",       request.url                           },
        {"ath",       digestOf(request.bearerToken.toUtf8())},
        {"target",    target                                },
        {"body_hash", digestOf(request.body)                },
    };
}

} // namespace

QString authorizationPath(const QJsonObject &signIn, const QString &action)
{
    return authorizationsPath + ('/' + signIn["handle"].toString() + '/' + action);
}

QString OpenAccount::installationPath(const QString &action) const
{
    return "/v1/installations/" + text("installation_id") + '/' + action;
}

ServiceResponse OpenAccount::sendWithInstallationProof(const QString &path,
                                                       const QJsonObject &body) const
{
    const QString accessToken = text("access_token");
    const Challenge challenge = challengeFor(*this, path);
    const ServiceResponse answer =
        serviceRequest(jsonPost(client.config(), challenge.path, challenge.body, accessToken));
    // The caller gets this answer as if it were the one to its own request. A 401 seen by
    // reportActivity() may thus come from the challenge.
    if (answer.status != 200)
        return answer;

    // The key is read for each request and not kept in this object, and only once there is a nonce
    // to sign.
    const auto key = client.secrets().read(context.signer);
    if (!key) {
        logEvent(LogArea::keyring, LogOutcome::failed, LogReason::keyring_unavailable);
        return {.error = sentence::keyringUnavailable};
    }
    ServiceRequest request = jsonPost(client.config(), path, body, accessToken);
    request.proof = signProof("zentrix-installation-proof+jwt",
                              proofClaims(request, challenge.target, answer.body["nonce"]), *key);
    if (request.proof.isEmpty()) {
        logEvent(LogArea::local_proof, LogOutcome::failed, LogReason::invalid_proof);
        return {.error = sentence::keyUnusable};
    }
    return serviceRequest(request);
}

Outcome<> OpenAccount::reportActivity()
{
    OperationScope scope(LogArea::activity);
    QJsonObject report;
    if (!client.config().editorVersion.isEmpty())
        report["editorVersion"] = client.config().editorVersion;
    const auto reply =
        checkResponse(sendWithInstallationProof(installationPath("activity"), report));
    if (!reply) {
        // These two are taken to mean that the installation isn't accepted any more. Other
        // failures, such as a 503, leave it valid.
        if (reply.error().httpStatus == 401 || reply.error().httpStatus == 403)
            invalidate();
        return scope.endWith<void>(failed(reply.error()));
    }
    adoptInstallationName(context, *reply);
    context.state["lastActivity"] = nowSeconds();
    return scope.endWith(save());
}

// The result page in the user's browser waits for this report. If it fails, the next sync sends it
// again.
void OpenAccount::deliverLoginCompletion()
{
    const QJsonObject outcome = object("loginOutcome");
    if (outcome.isEmpty() || !isCurrentGeneration(context))
        return;
    // A report whose time has run out isn't sent, only removed below.
    if (secondsUntil(outcome["expiresAt"]) > 0) {
        const QJsonObject report = pick(outcome, {"handle", "operationId", "flowId"});
        const int status =
            sendWithInstallationProof(installationPath("login-completion"), report).status;
        // Both statuses settle the matter and let the outcome be removed. After any other, such as
        // 503, it stays in the state.
        if (status != 204 && status != 410)
            return;
    }
    context.state.remove("loginOutcome");
    // The result isn't looked at: if the save fails, the stored outcome remains and is reported
    // once more.
    store.save(context, client.secrets());
}

} // namespace zxaccount
