/*
 * Signs out, reports the account's state and renames the computer. Each operation opens its own
 * OpenAccount, reads the stored context into it and works on that copy; the first failure ends it
 * and is returned. Logout and rename read under a lock because they write, while the snapshot only
 * reads. Sign-out is committed before anything that may fail later, and a rename is stored only
 * after the service has confirmed it.
 */
#include "account/client.h"

#include "account/account_log.h"
#include "account/augury_context.h"
#include "account/open_account.h"
#include "core/utf8.h"

#include <QJsonArray>

namespace zxaccount {
namespace {

Outcome<> signOut(OpenAccount &account, OperationScope &scope)
{
    // Invalidating is enough to sign out, and needs no login lock. Where the rest can't be done
    // now, a later sync does it.
    if (const Result<> invalidated = account.store.invalidateContext(); !invalidated)
        return refuse("storage_error", invalidated.error());
    // A failure from here on is reported, yet the sign-out above stands.
    if (const Outcome<> read = account.lockAndRead(); !read)
        return read;
    if (account.context.vault.isEmpty()) // nobody has ever signed in
        return {};
    scope.attachInstallationId(account.text("installation_id"));
    if (const Outcome<> reset = account.resetStateForLogout(); !reset)
        return reset;
    // Runs after the reset, and nothing below depends on its success.
    account.deliverLogoutOutbox();
    purgeAugurySecrets(account.client);
    return {};
}

QJsonObject snapshotOf(const OpenAccount &account)
{
    const AccountContext &context = account.context;
    const bool isSignInPending = !account.object("pendingLogin").isEmpty();
    QJsonObject snapshot{
        {"signedIn",            isSignedIn(context)                               },
        {"generation",          QString::number(context.generation)               },
        {"revision",            QString::number(context.revision)                 },
        {"signInPending",       isSignInPending                                   },
        {"serverLogoutPending", !context.state["logoutOutbox"].toArray().isEmpty()},
    };
    // A login lock that can't be had is taken to mean that a sign-in is running now. Otherwise the
    // pending one was interrupted and can be resumed.
    if (isSignInPending)
        snapshot["signingIn"] = !waitForLock(account.client.config(), loginLock, {});
    if (!isSignedIn(context))
        return snapshot;

    snapshot["name"] = accountName(account.text("name"));
    snapshot["installationName"] =
        truncateUtf8(account.text("installationName"), maxInstallationNameBytes);
    snapshot["nameRevision"] = account.number("nameRevision");
    if (context.state.contains("accountFollowupAt"))
        snapshot["accountFollowupDue"] =
            std::max({account.number("accountFollowupAt"), account.number("nextAttempt"),
                      account.number("profileNextAttempt")});
    return snapshot;
}

bool confirmsName(const QJsonValue &installation, const QString &id, int nameRevision)
{
    // The name itself isn't compared, only required not to be blank, so the service may store it
    // in another form. A missing revision counts as -1 and fails against any revision from 0 up; a
    // higher one than asked for is accepted.
    return installation["id"] == id && !installation["name"].toString().trimmed().isEmpty() &&
           installation["nameRevision"].toInt(-1) >= nameRevision;
}

} // namespace

Outcome<> Client::logout() const
{
    OperationScope scope(LogArea::logout);
    OpenAccount account(*this);
    return scope.endWith(signOut(account, scope));
}

Outcome<QJsonObject> Client::snapshotState() const
{
    OpenAccount account(*this);
    // The snapshot is built only if reading succeeded; otherwise the failure passes through
    // unchanged.
    return account.readContext().map([&] { return snapshotOf(account); });
}

Outcome<> Client::renameInstallation(const QString &name, const QString &generation,
                                     int nameRevision) const
{
    OpenAccount account(*this);
    if (const Outcome<> read = account.lockAndRead(); !read)
        return read;
    // Tested after the read under lock, so a name typed for one account can't reach another that
    // has signed in since.
    if (!isSignedInAs(account.context, generation))
        return refuse("stale_context", sentence::accountChanged);
    if (const Outcome<> fresh = account.ensureFreshAccess(); !fresh)
        return fresh;

    const QJsonObject request{
        {"name", truncateUtf8(name.trimmed(), maxInstallationNameBytes)},
        {"nameRevision",      nameRevision                   }
    };
    const auto reply =
        checkResponse(account.sendWithInstallationProof(account.installationPath("name"), request));
    if (!reply)
        return failed(reply.error());
    if (!confirmsName(reply->value("installation"), account.text("installation_id"), nameRevision))
        return refuse("invalid_response", "Couldn’t confirm the computer name.");
    // Takes the name from the reply, so that the stored one matches what the service holds.
    adoptInstallationName(account.context, *reply);
    return account.save();
}

} // namespace zxaccount
