/*
 * Keeps the account's tokens fresh and fetches the user's profile from the sign-in service. A
 * token request is first stored in the state as pendingAuth, then posted to the endpoint that
 * discovery names, and the answer is verified before it replaces the state. The profile takes a
 * similar path: discovery, trust check, request, comparison with the account, save. The methods
 * work on the context as already read, so it has to be loaded before they are called.
 */
#include "account/open_account.h"

#include "account/account_log.h"
#include "account/encoding.h"
#include "account/service_urls.h"
#include "account/token_request.h"
#include "account/token_verifier.h"
#include "core/utf8.h"

namespace zxaccount {
namespace {

// With access_exp at 1000, the token counts as current up to second 939; from 940 on, 1000 > 940 +
// 60 no longer holds and a refresh begins.
constexpr int refreshAhead = 60; // seconds before the access token expires

Outcome<QJsonObject> get(const QString &url, const QString &bearerToken = {})
{
    return checkResponse(serviceRequest({.url = url, .bearerToken = bearerToken}));
}

Outcome<QJsonObject> discover(const Config &config)
{
    return get(config.authIssuer + "/.well-known/openid-configuration");
}

// Credentials go nowhere but to the issuer of the configuration, whatever its document says.
bool isTrusted(const QJsonObject &discovery, const QString &endpoint, const Config &config)
{
    return discovery["issuer"] == config.authIssuer && sameOrigin(endpoint, config.authIssuer);
}

// Names and values are encoded apart, so an "&" or "=" inside a token can't split a pair. A value
// that isn't a string is sent as empty, so a grant has to hold strings only.
QByteArray formOf(const QJsonObject &fields)
{
    QByteArrayList pairs;
    for (const QString &name : fields.keys())
        pairs +=
            QUrl::toPercentEncoding(name) + '=' + QUrl::toPercentEncoding(fields[name].toString());
    return pairs.join('&');
}

// The token endpoint's answer, and the keys to check it with.
struct IssuedTokens {
    // Both tokens are checked with the same keys and issuer; the audience differs: the service's
    // resource for the access token, the client's id for the identity token.
    Result<QJsonObject> claims(const char *member, const QString &audience) const
    {
        return verifyToken(answer[member].toString(), keySet, {issuer, audience}, nowSeconds());
    }

    QString issuer;
    QJsonObject answer, keySet;
};

struct TokenService {
    QString tokenUrl, keysUrl;
};

Outcome<TokenService> findTokenService(const Config &config)
{
    const Outcome<QJsonObject> discovery = discover(config);
    if (!discovery)
        return failed(discovery.error());
    const TokenService service{discovery->value("token_endpoint").toString(),
                               discovery->value("jwks_uri").toString()};
    // The key address needs the same check as the token address: whoever supplies the keys decides
    // which tokens pass verification.
    if (!isTrusted(*discovery, service.tokenUrl, config) ||
        !isTrusted(*discovery, service.keysUrl, config))
        return refuse("invalid_discovery", "Zentrix Editor couldn’t verify the sign-in service. "
                                           "Sign-in stopped to protect your account.");
    return service;
}

Outcome<IssuedTokens> postGrant(const TokenService &service, const Config &config,
                                const QJsonObject &grant)
{
    const Outcome<QJsonObject> answer =
        checkResponse(serviceRequest({.url = service.tokenUrl,
                                      .method = "POST",
                                      .body = formOf(grant),
                                      .contentType = "application/x-www-form-urlencoded"}));
    if (!answer)
        return failed(answer.error());
    // If the keys can't be fetched, the answer is dropped with the tokens in it. The caller's
    // state still has pendingAuth then, so the same grant can be sent again.
    return get(service.keysUrl).map([&](const QJsonObject &keySet) {
        return IssuedTokens{config.authIssuer, *answer, keySet};
    });
}

// Hands the verdict back unchanged, so that a caller can log and test it in one condition.
bool logVerdict(LogArea area, bool isValid)
{
    if (isValid)
        logEvent(area, LogOutcome::accepted);
    else
        logEvent(area, LogOutcome::rejected, LogReason::invalid_token);
    return isValid;
}

// The subject alone isn't enough: the same user in another session has the same "sub" but a
// different "sid".
bool isSameSession(const QJsonObject &one, const QJsonObject &other)
{
    return one["sub"] == other["sub"] && one["sid"] == other["sid"];
}

Outcome<QJsonObject> verifiedAccess(const IssuedTokens &tokens, const Config &config)
{
    const Result<QJsonObject> claims = tokens.claims("access_token", config.serviceResource);
    // The token type is compared without regard to case, so "Bearer" and "bearer" both pass.
    const bool isBearer = tokens.answer["token_type"].toString().toLower() == "bearer";
    if (!logVerdict(LogArea::access_validation, isBearer && claims))
        return refuse("invalid_token", "Auth access token verification failed.");
    return *claims;
}

Outcome<QJsonObject> verifiedIdentity(const IssuedTokens &tokens, const QJsonObject &access,
                                      const QJsonValue &nonce)
{
    const Result<QJsonObject> claims = tokens.claims("id_token", clientId);
    // The nonce ties the identity token to the login that was begun here, and the session check
    // ties it to the access token of the same answer.
    const bool isOurs = claims && claims->value("nonce") == nonce && isSameSession(*claims, access);
    if (!logVerdict(LogArea::identity_validation, isOurs))
        return refuse("invalid_token", "Auth identity token verification failed.");
    return *claims;
}

// Of all that is told about the user, only the name is kept.
void takeProfile(QJsonObject &state, const QJsonObject &profile)
{
    // The limit counts bytes and not letters: a name in two-byte letters is cut after 100 of them.
    constexpr int longestName = 200; // bytes; the menu measures every letter
    state["name"] = truncateUtf8(profile["name"].toString(), longestName);
    state.remove("email");
}

// The state with the tokens in it.
Outcome<QJsonObject> withTokens(QJsonObject state, const IssuedTokens &tokens, const Config &config)
{
    // The state came in by value, so each refusal below leaves the caller's context as it was,
    // with pendingAuth still in it.
    const Outcome<QJsonObject> access = verifiedAccess(tokens, config);
    if (!access)
        return access;
    // Taking pendingAuth out here means that the state returned on success no longer asks for an
    // exchange. A login code must bring an identity token, which also supplies the name; a refresh
    // has none checked and must stay within the session already stored.
    if (state.take("pendingAuth")["grant_type"] == "authorization_code") {
        const auto identity =
            verifiedIdentity(tokens, *access, state.value("pendingLogin")["nonce"]);
        if (!identity)
            return identity;
        takeProfile(state, *identity);
    } else if (!isSameSession(state, *access)) {
        return refuse("invalid_token", "Refresh changed the account or grant.");
    }
    // Required after a refresh too. Without one, ensureFreshAccess() could only demand a new login
    // once this access token runs out.
    if (tokens.answer["refresh_token"].toString().isEmpty())
        return refuse("invalid_token", "Auth did not return a refresh credential.");

    state["access_token"] = tokens.answer["access_token"];
    state["refresh_token"] = tokens.answer["refresh_token"];
    // Expiry, subject and session come from the verified claims and not from the plain fields of
    // the answer.
    state["access_exp"] = access->value("exp");
    state["sub"] = access->value("sub");
    state["sid"] = access->value("sid");
    return state;
}

Outcome<QJsonObject> fetchProfile(const Config &config, const QString &accessToken)
{
    const Outcome<QJsonObject> discovery = discover(config);
    if (!discovery)
        return discovery;
    QString url = discovery->value("userinfo_endpoint").toString();
    // Only a missing member leads to the default route. One that is present is used as it stands
    // and has to pass the trust check below, before the access token is sent anywhere.
    if (!discovery->contains("userinfo_endpoint")) {
        logEvent(LogArea::profile, LogOutcome::accepted, LogReason::default_userinfo_route);
        url = config.authIssuer + "/userinfo";
    }
    if (!isTrusted(*discovery, url, config))
        return refuse("invalid_discovery",
                      "Auth profile discovery does not match configured trust.");
    return get(url, accessToken);
}

// A missing name is accepted and a name of another type is not: for subject "u1", {"sub":"u1"}
// passes and {"sub":"u1","name":5} fails. An empty subject matches nothing, so a state without an
// account takes no profile.
bool isProfileOf(const QJsonObject &profile, const QString &subject)
{
    return !subject.isEmpty() && profile["sub"] == subject &&
           (!profile.contains("name") || profile["name"].isString());
}

auto loginRequired() { return refuse("login_required", "Sign in using Zentrix Editor."); }

} // namespace

Outcome<> OpenAccount::ensureFreshAccess()
{
    OperationScope scope(LogArea::refresh, OperationScope::Quiet);
    if (!isCurrentGeneration(context))
        return scope.endWith<void>(loginRequired());
    // An unfinished request goes first, even while the access token is current. Building a new
    // grant below would overwrite it.
    if (!object("pendingAuth").isEmpty())
        return scope.endWith(exchangePendingGrant());
    if (number("access_exp") > nowSeconds() + refreshAhead)
        return scope.skip(LogReason::access_current);
    if (text("refresh_token").isEmpty())
        return scope.endWith<void>(loginRequired());

    // The request gets its id once, here, and is stored with it. Every repetition reads the stored
    // grant and so carries the same id.
    context.state["pendingAuth"] = QJsonObject{
        {"grant_type",    "refresh_token"      },
        {"client_id",     clientId             },
        {"refresh_token", text("refresh_token")},
        {"request_id",    randomToken()        },
    };
    // The grant is sent only after it has been saved. Otherwise an interruption after sending
    // would leave no record of a request that the service may already have carried out.
    return scope.endWith(save("storage_error").and_then([this] { return exchangePendingGrant(); }));
}

Outcome<> OpenAccount::exchangePendingGrant()
{
    OperationScope scope(LogArea::exchange);
    const QJsonObject grant = object("pendingAuth");
    // No pending grant counts as success, so callers needn't check first.
    return scope.endWith(grant.isEmpty() ? Outcome<>() : requestTokens(grant));
}

Outcome<> OpenAccount::requestTokens(const QJsonObject &grant)
{
    logEvent(LogArea::exchange, LogOutcome::accepted, LogReason::pending_operation);
    const Outcome<TokenService> service = findTokenService(client.config());
    if (!service)
        return failed(service.error());
    // Taken after discovery and held until the method returns, which includes save(). Code that
    // takes this mutex exclusively therefore waits until the new tokens have been dealt with, and
    // not just until they have arrived.
    const std::shared_lock untilSaved(tokenRequests);
    const Outcome<IssuedTokens> tokens = postGrant(*service, client.config(), grant);
    if (!tokens)
        return failed(tokens.error());
    const Outcome<QJsonObject> state = withTokens(context.state, *tokens, client.config());
    if (!state)
        return failed(state.error());
    context.state = *state;
    return save();
}

Outcome<> OpenAccount::refreshProfile()
{
    OperationScope scope(LogArea::profile);
    return scope.endWith(requestProfile());
}

Outcome<> OpenAccount::requestProfile()
{
    // The access token is sent as stored, without a look at its expiry; ensureFreshAccess() is the
    // step that renews it.
    const Outcome<QJsonObject> profile = fetchProfile(client.config(), text("access_token"));
    if (!profile)
        return failed(profile.error());
    if (!isProfileOf(*profile, text("sub")))
        return refuse("invalid_profile",
                      "Auth returned a profile that does not match this account.");

    // Copied before takeProfile() overwrites it, so that the event below can say whether the name
    // changed. The event is logged only if the save succeeded.
    const QString oldName = text("name");
    takeProfile(context.state, *profile);
    context.state.remove("profileNextAttempt");
    return save().map([&] {
        logEvent(LogArea::publication, LogOutcome::accepted, LogReason::none,
                 {.changed = text("name") != oldName});
    });
}

} // namespace zxaccount
