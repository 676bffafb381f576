/*
 * Ends the account's stay on this computer and tells the service to revoke its credential.
 * resetStateForLogout() turns the credential into an outbox entry and saves, with no request sent,
 * so a logout works offline too. deliverLogoutOutbox() later sends what is due, keeps what failed
 * with a later time for the next attempt, and saves the rest.
 */
#include "account/open_account.h"

#include "account/account_log.h"
#include "account/encoding.h"
#include "account/sealed_account.h"
#include "account/strict_json.h"

#include <QJsonArray>

namespace zxaccount {
namespace {

// The entry as it stays in the outbox; nothing once the service has taken it.
std::optional<QJsonObject> deliver(QJsonObject entry, const Config &config)
{
    if (secondsLeft(entry.value("nextAttempt")) > 0)
        return entry;
    // Only the credential goes out; the counters and times of the entry are for this side alone.
    const ServiceResponse response =
        serviceRequest(jsonPost(config, "/v1/logout", pick(entry, {"credential"})));
    if (response.isSuccess())
        return {};
    const int attempts = entry.value("attempts").toInt() + 1;
    const qint64 delay = backOffSeconds(attempts);
    entry["attempts"] = attempts;
    entry["nextAttempt"] = nowSeconds() + delay;
    logEvent(LogArea::revocation, LogOutcome::deferred, LogReason::connection_failure,
             {.retrySeconds = delay, .httpStatus = response.status});
    return entry;
}

void queueRevocation(QJsonObject &state, const QString &logoutCredential)
{
    QJsonArray outbox = state.value("logoutOutbox").toArray();
    outbox += QJsonObject{
        {"operation",   revokeOperation },
        {"requestId",   randomToken()   },
        {"credential",  logoutCredential},
        {"createdAt",   nowSeconds()    },
        {"attempts",    0               },
        {"nextAttempt", 0               },
    };
    state["logoutOutbox"] = outbox;
}

} // namespace

Outcome<> OpenAccount::resetStateForLogout(const char *failureCode)
{
    // A login that hasn't finished has its credential inside pendingLogin. With neither one,
    // nothing is queued.
    QString credential = text("logoutCredential");
    if (credential.isEmpty())
        credential = object("pendingLogin").value("logoutCredential").toString();
    if (!credential.isEmpty())
        queueRevocation(context.state, credential);
    // This drops the credential along with the rest, so the revocation must be queued before it.
    context.state = pick(context.state, {"logoutOutbox"});
    context.state["generation"] = QString::number(context.generation);

    // The saved context must no longer name the key when the key is removed. If saving fails the
    // key stays, since the stored account may still refer to it.
    const QString signer = std::exchange(context.signer, {});
    const Outcome<> saved = save(failureCode);
    if (saved && !signer.isEmpty())
        client.secrets().remove(signer);
    return saved;
}

void OpenAccount::deliverLogoutOutbox()
{
    const QJsonArray queued = context.state.value("logoutOutbox").toArray();
    if (queued.isEmpty())
        return;
    logEvent(LogArea::revocation, LogOutcome::started, LogReason::none, {.count = queued.size()});
    QJsonArray left;
    for (const QJsonValue &entry : queued) {
        if (entry["operation"] != revokeOperation)
            continue;
        if (const auto kept = deliver(entry.toObject(), client.config()))
            left += *kept;
    }
    // Saves only if something changed. With two entries, one delivered and one not yet due, one is
    // left and is stored; with both not yet due, nothing is written. A failed delivery changes its
    // entry's counters and so is stored as well.
    if (left != queued) {
        context.state["logoutOutbox"] = left;
        store.save(context, client.secrets()); // at worst the service is told twice
    }
    logEvent(LogArea::revocation, left.isEmpty() ? LogOutcome::succeeded : LogOutcome::deferred,
             LogReason::none, {.count = left.size()});
}

} // namespace zxaccount
