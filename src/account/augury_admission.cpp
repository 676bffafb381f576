// How a credential from the account service gets into the Augury context.

#include "account/augury_context.h"

#include "account/account_database.h"
#include "account/account_guards.h"
#include "account/encoding.h"
#include "account/strict_json.h"

namespace zxaccount {
namespace {

constexpr qint64 longestTokenLife = 3 * 86400 + 120; // seconds, with room for a clock that is ahead

bool belongsTo(const AuguryState &augury, const AccountContext &account)
{
    return augury.generation == account.generation && augury.signer == account.signer &&
           augury.installation == stateString(account, "installation_id") &&
           augury.state["jkt"] == stateString(account, "jkt");
}

Result<AuguryState> firstContext(const Config &config, const AccountContext &account)
{
    const Result<sqlite::Database> database = openAccountDatabase(config);
    if (!database)
        return failed(database.error());
    // A context that can't be read now may hold a running chain, which nothing could bring back.
    if (hasRow(*database, "SELECT 1 FROM augury_context WHERE id=1"))
        return failed("Augury storage could not be opened safely.");
    if (!account.auguryCredential.contains("chainToken"))
        return failed("Open Zentrix Editor and sign out, then sign in to set up Zentrix Augury.");
    const QJsonObject state{
        {"jkt",                account.state["jkt"]},
        {"position",           0                   },
        {"credentialRevision", 0                   }
    };
    return AuguryState{.generation = account.generation,
                       .revision = 0,
                       .installation = stateString(account, "installation_id"),
                       .signer = account.signer,
                       .keyRef = "augury-vault-" + randomToken(),
                       .state = state};
}

Result<AuguryState> contextOf(const Client &client, const AccountContext &account)
{
    if (!isAuguryBinding(stateString(account, "installation_id"), stateString(account, "jkt")))
        return failed("Invalid Augury installation binding.");
    const Result<AuguryState> stored = loadAuguryState(client);
    if (!stored)
        return firstContext(client.config(), account);
    return belongsTo(*stored, account) ? stored : failed("Augury context binding changed.");
}

bool admitChain(AuguryState &augury, const QJsonObject &bootstrap)
{
    const QString chain = bootstrap["chainToken"].toString();
    if (bootstrap["installationId"] != augury.installation ||
        bootstrap["keyThumbprint"] != augury.state.value("jkt") || !matchesIdentifier(chain, "") ||
        exactCount(bootstrap["chainPosition"]) != 0)
        return false;
    if (!augury.state.contains("chain")) // a running chain is never set back
        augury.state["chain"] = chain;
    return true;
}

bool admitToken(QJsonObject &state, const QJsonObject &credential)
{
    const auto revision = exactCount(credential["credentialRevision"]);
    const qint64 secondsLeft = exactCount(credential["expiresAt"]).value_or(0) - nowSeconds();
    if (!matchesIdentifier(credential["token"].toString(), "zxa_") ||
        credential["tokenType"] != "DPoP" ||
        credential["audience"] != "urn:vornik:zentrix:augury" || !revision ||
        *revision < wholePart(state.value("credentialRevision")) || secondsLeft <= 0 ||
        secondsLeft > longestTokenLife)
        return false;
    for (const char *const member : {"token", "expiresAt", "credentialRevision"})
        state[member] = credential[member];
    return true;
}

} // namespace

Result<SealedAuguryState> prepareAuguryContext(const Client &client, const AccountContext &account,
                                               PendingSecretGuard &newKey)
{
    Result<AuguryState> augury = contextOf(client, account);
    if (!augury)
        return failed(augury.error());
    const QJsonObject &credential = account.auguryCredential;
    if (credential.contains("chainToken") && !admitChain(*augury, credential))
        return failed("Invalid Augury chain bootstrap.");
    if (credential["clearToken"].toBool()) {
        augury->state.remove("token");
        augury->state.remove("expiresAt");
    }
    if (credential.contains("token") && !admitToken(augury->state, credential))
        return failed("Invalid Augury credential response.");

    if (augury->revision == 0) {
        if (const Result<QByteArray> key = newKey.createKey(augury->keyRef); !key)
            return failed(key.error());
    }
    return sealAuguryState(client.secrets(), *augury);
}

} // namespace zxaccount
