// Keeps the stored account in step with the services, and decides when that is due.

#include "account/client.h"

#include "account/account_log.h"
#include "account/augury_context.h"
#include "account/encoding.h"
#include "account/open_account.h"

#include <QRandomGenerator>
#include <QtEndian>

namespace zxaccount {
namespace {

// With 50 to 70 seconds before each, a full series takes at least 500 to 700 seconds.
constexpr int followUpsInSeries = 10;
// Limits the count that backOffSeconds() gets, and with it the growth of the wait.
constexpr int mostFailuresCounted = 6;

// No follow-ups left ends the series.
Outcome<> scheduleFollowUps(OpenAccount &account, qint64 left)
{
    QJsonObject &state = account.context.state;
    if (left > 0) {
        // The upper bound is exclusive, so the wait is 50 to 70 seconds.
        state["accountFollowupAt"] = nowSeconds() + QRandomGenerator::global()->bounded(50, 71);
        state["accountFollowupRemaining"] = left;
    } else {
        state.remove("accountFollowupAt");
        state.remove("accountFollowupRemaining");
    }
    return account.save();
}

Outcome<> startFollowUps(OpenAccount &account, const QString &generation, OperationScope &scope)
{
    // The account is read under the lock, so the generation compared below is the current one and
    // can't be that of an earlier reading.
    if (const Outcome<> read = account.lockAndRead(); !read)
        return read;
    if (!isSignedInAs(account.context, generation))
        return refuse("stale_context", "The account changed before scheduling its check-in.");
    const qint64 next = account.number("accountFollowupAt");
    const qint64 left = account.number("accountFollowupRemaining");
    // A running series goes on undisturbed instead of starting over. A count outside 1 to 10 is
    // not believed, and a new series replaces it.
    if (next > 0 && left >= 1 && left <= followUpsInSeries)
        return scope.skip(LogReason::not_due, next - nowSeconds());
    return scheduleFollowUps(account, followUpsInSeries);
}

// A day, give or take half an hour: installations do not all call at the same time.
qint64 syncInterval(const QString &installationId)
{
    // Hashing the id gives each installation the same offset every time. The remainder is 0 to
    // 3600, so the interval runs from 84600 to 88200 seconds.
    const auto hash = qFromBigEndian<quint32>(sha256(installationId.toUtf8()).constData());
    return 86400 - 1800 + hash % 3601;
}

bool endsSignIn(const Failure &failure)
{
    // With these the sign-in service rejects the credentials themselves, so waiting wouldn't help.
    // Other failures lead to a back-off.
    return failure.httpStatus == 401 || failure.code == "invalid_grant" ||
           failure.code == "invalid_client";
}

// One sync: clears up after a sign-out, then asks both services where that is due.
class Sync
{
public:
    Sync(const Client &client, bool isStartup, OperationScope &scope)
        : m_account(client), m_state(m_account.context.state), m_isStartup(isStartup),
          m_scope(scope)
    {}

    Outcome<> run();

private:
    Outcome<> syncIfDue();
    Outcome<> refreshTokensAndProfile();
    Outcome<> signOutOver(const Failure &failure);
    Outcome<> backOffFromSignInService(const Failure &failure);
    Outcome<> scheduleNextSync(const Outcome<> &run);
    qint64 secondsTo(const char *member) const { return secondsLeft(m_state.value(member)); }

    // Must precede m_state, which is a reference into it.
    OpenAccount m_account;
    QJsonObject &m_state;
    const bool m_isStartup;
    OperationScope &m_scope;
};

Outcome<> Sync::run()
{
    // A keyring that hangs does so before the lock is taken, and holds up nobody else.
    if (const Outcome<> read = m_account.readContext(); !read)
        return read;
    m_scope.attachInstallationId(m_account.text("installation_id"));
    // Read a second time, because the account may have changed before the lock was obtained.
    if (const Outcome<> read = m_account.lockAndRead(); !read)
        return read;
    if (m_account.context.vault.isEmpty())
        return m_scope.skip(LogReason::no_account);
    // State left over from an earlier generation is cleared first, so the steps below don't act
    // for an account that is gone.
    if (!isCurrentGeneration(m_account.context)) {
        if (const Outcome<> reset = m_account.resetStateForLogout("stale_context"); !reset)
            return reset;
    }
    // Done for a signed-out account too: a sign-out that couldn't reach the service is reported by
    // a later sync.
    m_account.deliverLogoutOutbox();
    purgeAugurySecrets(m_account.client); // a sign-out may have stopped before it did so
    return isSignedIn(m_account.context) ? syncIfDue() : Outcome<>();
}

Outcome<> Sync::syncIfDue()
{
    // A start-up ignores this wait for the sign-in service's part, but not for the account
    // service's, which is why it is tested twice below.
    const qint64 serviceWait = secondsTo("nextAttempt");
    // The first test keeps an unset time, 0, from passing for one long overdue.
    const bool isFollowUpDue =
        m_account.number("accountFollowupAt") > 0 && secondsTo("accountFollowupAt") <= 0;
    if (const qint64 wait = secondsTo("profileNextAttempt"); wait > 0)
        return m_scope.skip(LogReason::auth_backoff, wait);
    if (!m_isStartup && serviceWait > 0)
        return m_scope.skip(LogReason::box_backoff, serviceWait);
    if (const qint64 wait = secondsTo("nextAccountSync");
        !m_isStartup && !isFollowUpDue && wait > 0)
        return m_scope.skip(LogReason::not_due, wait);

    // Counted and saved before any request, so a sync that fails has still used up its follow-up.
    // With 10 left, 9 are stored with a new time; with 1 left, the series ends.
    if (isFollowUpDue && serviceWait <= 0) {
        const qint64 left =
            std::min<qint64>(m_account.number("accountFollowupRemaining"), followUpsInSeries);
        if (const Outcome<> counted = scheduleFollowUps(m_account, left - 1); !counted)
            return counted;
    }
    if (const Outcome<> refreshed = refreshTokensAndProfile(); !refreshed)
        return refreshed;
    // Only a start-up gets this far during a back-off. Its tokens and profile are fresh now, and
    // the account service is left alone.
    if (serviceWait > 0)
        return m_scope.skip(LogReason::box_backoff, serviceWait);
    // Makes up for a completion report that didn't get through at sign-in.
    m_account.deliverLoginCompletion();
    return scheduleNextSync(m_account.reportActivity());
}

// The sign-in service's part of a sync.
Outcome<> Sync::refreshTokensAndProfile()
{
    if (const Outcome<> access = m_account.ensureFreshAccess(); !access)
        return endsSignIn(access.error()) ? signOutOver(access.error())
                                          : backOffFromSignInService(access.error());
    const Outcome<> profile = m_account.refreshProfile();
    if (profile)
        return {};
    const Failure &failure = profile.error();
    // The access token was made fresh just before, so a 401 here means that the sign-in itself no
    // longer holds.
    return failure.httpStatus == 401 ? signOutOver(failure) : backOffFromSignInService(failure);
}

Outcome<> Sync::signOutOver(const Failure &failure)
{
    // The failure is still handed on after the account is invalidated, so the caller learns why.
    m_account.invalidate();
    return failed(failure);
}

// Unlike the account service's back-off, this one holds at start-up too.
Outcome<> Sync::backOffFromSignInService(const Failure &failure)
{
    const Outcome<> run = scheduleNextSync(failed(failure));
    // `run` holds a failure in any case: the one passed in, or that of a failed save. After
    // "stale_context" nothing may be written, as the account is no longer the one that was read.
    if (run.error().code == "stale_context")
        return run;
    // syncIfDue() tests this member before all others and without regard to start-up.
    m_state.insert("profileNextAttempt", m_state.value("nextAttempt"));
    return m_account.save().and_then([&] { return run; });
}

// Hands on `run`, the outcome of this sync, unless the schedule can't be saved.
Outcome<> Sync::scheduleNextSync(const Outcome<> &run)
{
    qint64 wait = 0;
    if (run) {
        wait = syncInterval(m_account.text("installation_id"));
        m_state["nextAccountSync"] = nowSeconds() + wait;
        m_state.remove("nextAttempt");
        m_state.remove("renewalFailures");
    } else {
        const Failure &failure = run.error();
        // Waiting cures none of these, so no retry is scheduled and the stored times stay as they
        // are.
        if (failure.code == "stale_context" || failure.code == "installation_revoked" ||
            failure.httpStatus == 401)
            return run;
        const int failures =
            std::min(m_state.value("renewalFailures").toInt() + 1, mostFailuresCounted);
        // The longer wait wins: if the service asks for 900 seconds and the own back-off is
        // shorter, it is 900. A retryAfter of 0 leaves the own one.
        wait = std::max<qint64>(backOffSeconds(failures), failure.retryAfter);
        m_state["renewalFailures"] = failures;
        m_state["nextAttempt"] = nowSeconds() + wait;
        // Makes the sync due as soon as nextAttempt has passed; an older daily time could
        // otherwise hold up the retry.
        m_state["nextAccountSync"] = 0;
    }
    // A schedule that can't be saved outranks the result of the sync, even a success.
    if (const Outcome<> saved = m_account.save(); !saved)
        return saved;
    logEvent(LogArea::sync, LogOutcome::deferred, LogReason::none, {.retrySeconds = wait});
    return run;
}

} // namespace

Outcome<> Client::syncAccount(bool isStartup) const
{
    OperationScope scope(isStartup ? LogArea::startup : LogArea::sync,
                         isStartup ? OperationScope::Loud : OperationScope::Quiet);
    return scope.endWith(Sync(*this, isStartup, scope).run());
}

Outcome<> Client::scheduleCheckIn(const QString &generation) const
{
    OperationScope scope(LogArea::followup);
    OpenAccount account(*this);
    return scope.endWith(startFollowUps(account, generation, scope));
}

} // namespace zxaccount
