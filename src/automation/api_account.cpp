/*
 * Ties the local API to the account in the platform's store of secrets. accountInKeyring makes two
 * functions that open the secrets and a client anew on each call. apiRenewAuguryCredentials checks
 * a request, runs the renewal it was given and turns the outcome into an HTTP reply.
 */
#include "automation/api_account.h"

#include "account/client.h"
#include "account/strict_json.h"

ApiAccount accountInKeyring(const zxaccount::Config &config)
{
    // The config is captured by value, since the function outlives this call. A state that cannot
    // be read counts as not signed in.
    const auto isSignedIn = [config] {
        const auto secrets = zxaccount::createPlatformSecrets();
        const auto state = zxaccount::Client(config, *secrets).snapshotState();
        return state && state->value("signedIn").toBool();
    };
    const auto renew = [config](const auto &...arguments) {
        const auto secrets = zxaccount::createPlatformSecrets();
        return zxaccount::Client(config, *secrets).renewAuguryCredentials(arguments...);
    };
    return {isSignedIn, renew};
}

ApiReply apiRenewAuguryCredentials(const ApiAccount &account, const QByteArray &body)
{
    constexpr int maxBytes = 1024, memberCount = 4;
    // A body that is too long or not an object becomes an empty object, which the count below
    // refuses.
    const QJsonObject request = zxaccount::parseJsonObject(body, maxBytes).value_or(QJsonObject());
    const QString installation = request["installation"].toString();
    const QString generation = request["generation"].toString();
    const QString revision = request["credentialRevision"].toString();
    // The exact count also refuses a request with an unknown fifth member.
    if (request.size() != memberCount || installation.isEmpty() || generation.isEmpty() ||
        revision.isEmpty() || !request["force"].isBool())
        return badRequest("invalid_request");

    const auto renewed = account.renewAuguryCredentials(installation, generation, revision,
                                                        request["force"].toBool());
    if (renewed)
        return ApiReply{HttpStatus::Ok, {}}.with("updated", true);
    const zxaccount::Failure &failure = renewed.error();
    // A service may have answered 200 with something that was then refused.
    const bool hasStatus = failure.httpStatus >= 300;
    // A 429 is passed on as it is, while a 200 becomes Unavailable.
    const auto status = hasStatus ? HttpStatus(failure.httpStatus) : HttpStatus::Unavailable;
    return ApiReply{status, {}, failure.retryAfter}.with("error", failure.code);
}
