// Fetches the credential of the hosted Augury service from the account service.

#include "account/client.h"

#include "account/augury_context.h"
#include "account/encoding.h"
#include "account/open_account.h"
#include "account/strict_json.h"

namespace zxaccount {
namespace {

constexpr int shortestInterval = 60, longestBackOff = 3600; // seconds
// The count stops here, so the input to the back-off stays bounded however long the service is
// down.
constexpr int mostFailuresCounted = 7;

qint64 secondsToRetry(const OpenAccount &account)
{
    return secondsLeft(account.context.state["auguryRetryAt"]);
}

bool isDueBySchedule(const OpenAccount &account, bool force)
{
    // Forcing skips the due time but not the back-off. While a retry time lies ahead the answer is
    // simply no, without an error, as nobody is waiting for this schedule.
    return secondsToRetry(account) <= 0 && (force || account.number("auguryDue") <= nowSeconds());
}

// zentrix-augury asks with the revision that it holds: a newer one may be stored already.
Outcome<bool> isDueOnRequest(const OpenAccount &account, const QString &heldRevision, bool force)
{
    const Result<AuguryState> augury = loadAuguryState(account.client);
    if (!augury)
        return refuse("storage_error", "Zentrix Augury credentials are unavailable.");
    // False means success without a fetch: the caller should read the stored state again. Holding
    // "4" while 5 is stored gives false even when forced. With equal revisions, 400 seconds left
    // is too early, and 300 or fewer is due.
    if (QString::number(credentialRevisionOf(*augury)) != heldRevision ||
        (!force && secondsUntilExpiry(*augury) > renewalLeadSeconds))
        return false;
    // Unlike the schedule, a requester is told how long to wait.
    if (const qint64 wait = secondsToRetry(account); wait > 0)
        return refuse("renewal_deferred", "Zentrix Augury will retry shortly.", 429, int(wait));
    return true;
}

// An attempt counts as failed before it is sent, so that not even a crash gets round the back-off.
Outcome<> paceAttempt(OpenAccount &account)
{
    QJsonObject &state = account.context.state;
    // An id still pending is reused, so an attempt whose reply was lost is repeated as the same
    // operation and not begun as a new one.
    if (account.text("pendingAugury").isEmpty())
        state["pendingAugury"] = randomToken();
    // Two stored failures become 3; seven stay at 7.
    const int failures = std::min(state.value("auguryFailures").toInt() + 1, mostFailuresCounted);
    state["auguryFailures"] = failures;
    state["auguryRetryAt"] = nowSeconds() + backOffSeconds(failures, longestBackOff);
    return account.save("storage_error");
}

Outcome<> noteRefusal(OpenAccount &account, const Failure &refusal)
{
    // Returns before any pacing is stored, since a revoked installation has nothing left to retry.
    if (refusal.code == "installation_revoked") {
        account.invalidate();
        return failed(refusal);
    }
    QJsonObject &state = account.context.state;
    if (refusal.httpStatus == 403 || refusal.httpStatus == 409 || refusal.httpStatus == 410)
        state.remove("pendingAugury"); // the service is done with that operation id
    // The service can lengthen the wait but not shorten it: with 120 seconds left, a retryAfter of
    // 60 changes nothing and 300 replaces it.
    if (refusal.retryAfter > secondsToRetry(account))
        state["auguryRetryAt"] = nowSeconds() + refusal.retryAfter;
    const Outcome<> saved = account.save();
    // A failed save takes precedence over the refusal.
    return saved ? failed(refusal) : saved;
}

// What starts the chain of requests: from the reply, else from the sign-in. Empty where the chain
// is running already.
Outcome<QJsonObject> chainBootstrap(OpenAccount &account, const QJsonObject &reply)
{
    QJsonObject &state = account.context.state;
    QJsonObject bootstrap = reply["bootstrap"].toObject();
    if (bootstrap.isEmpty())
        bootstrap = state.take("legacyAuguryBootstrap").toObject();
    if (!bootstrap.isEmpty())
        return bootstrap;

    const Result<AuguryState> augury = loadAuguryState(account.client);
    if (augury)
        return QJsonObject();
    // An empty sentence means that storage works but holds no usable context. Any other error may
    // pass, so it must not mark the setup as lost.
    if (!augury.error().isEmpty())
        return refuse("storage_error", augury.error());
    // Stored, because without a bootstrap another renewal can't help: renewAuguryCredentials
    // returns early while this is set.
    state["augurySetupLost"] = true;
    state.remove("pendingAugury");
    if (const Outcome<> saved = account.save(); !saved)
        return failed(saved.error());
    return refuse("augury_setup_lost", sentence::augurySetupLost);
}

Outcome<> storeCredential(OpenAccount &account, const QJsonObject &reply)
{
    const QJsonObject issued = reply["augury"].toObject();
    const QJsonValue revision = reply["credentialRevision"];
    // Checked before anything is changed, so an invalid reply leaves the pending id and the
    // back-off in place for the next attempt.
    if (issued.isEmpty() || !revision.isDouble() ||
        reply["installation"]["id"] != account.text("installation_id"))
        return refuse("invalid_response",
                      "Zentrix Augury returned an invalid credential response.");
    const Outcome<QJsonObject> bootstrap = chainBootstrap(account, reply);
    if (!bootstrap)
        return failed(bootstrap.error());

    QJsonObject &credential = account.context.auguryCredential = *bootstrap;
    // Issued members overwrite those of the same name in the bootstrap. If the chain is already
    // running, the bootstrap is empty and only issued members are stored.
    for (const QString &member : issued.keys())
        credential[member] = issued[member];
    credential["credentialRevision"] = revision;

    QJsonObject &state = account.context.state;
    state["auguryRevision"] = revision;
    // At time 1000, an expiry at 4600 makes the next renewal due at 4300. An expiry at 1200 would
    // give 900, already past, so 1060 is used and a short-lived credential can't cause a tight
    // loop.
    state["auguryDue"] = std::max(nowSeconds() + shortestInterval,
                                  wholePart(issued["expiresAt"]) - renewalLeadSeconds);
    // Success closes the operation: the next renewal draws a new id and counts failures from zero.
    for (const char *const pacing : {"pendingAugury", "auguryRetryAt", "auguryFailures"})
        state.remove(pacing);
    return account.save();
}

Outcome<> renew(OpenAccount &account)
{
    // Comes before the access token is refreshed, so a failure there is held back too.
    if (const Outcome<> paced = paceAttempt(account); !paced)
        return paced;
    if (const Outcome<> fresh = account.ensureFreshAccess(); !fresh)
        return fresh;
    QJsonObject request;
    request["operationId"] = account.text("pendingAugury");
    const QString path = account.installationPath("augury-credentials");
    const auto reply = checkResponse(account.sendWithInstallationProof(path, request));
    return reply ? storeCredential(account, *reply) : noteRefusal(account, reply.error());
}

} // namespace

Outcome<> Client::renewAuguryCredentials(const QString &installation, const QString &generation,
                                         const QString &credentialRevision, bool force) const
{
    if (m_config.auguryMcpUrl.isEmpty())
        return {};
    OpenAccount account(*this);
    if (Outcome<> read = account.lockAndRead(); !read) {
        // The read result isn't const so that a busy account can be given a status, like the other
        // conflict below.
        if (read.error().code == "account_busy")
            read.error().httpStatus = 409;
        return read;
    }
    // An empty generation marks the editor's own schedule, which has no held credential to
    // compare.
    const bool isRequested = !generation.isEmpty();
    if (isRequested && (!isSignedInAs(account.context, generation) ||
                        account.text("installation_id") != installation))
        return refuse("stale_context", sentence::accountChanged, 409);
    // Being signed out or having lost the setup isn't an error here: the call succeeds without
    // fetching.
    if (!isSignedIn(account.context) || account.context.state.value("augurySetupLost").toBool())
        return {};

    const Outcome<bool> isDue = isRequested ? isDueOnRequest(account, credentialRevision, force)
                                            : isDueBySchedule(account, force);
    if (!isDue)
        return failed(isDue.error());
    return *isDue ? renew(account) : Outcome<>();
}

} // namespace zxaccount
