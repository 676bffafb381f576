/*
 * Runs account operations one at a time and decides when the next one is due. A request enters
 * through start, launch turns it into a Job for a worker thread, and work gathers a Report that is
 * posted back to the GUI thread. There applyResult joins the thread, feeds the state model, starts
 * whatever is owed and sets the poll timer again. Apart from the cancel flag, the worker changes
 * no field. The watcher comes into being in open, and until then the object is blocked, which
 * keeps start and schedulePoll away from it.
 */
#include "account-ui/account_operations.h"

#include "account/account_store.h"
#include "account/augury_context.h"
#include "account/encoding.h"

using namespace std::chrono_literals;
using zxaccount::Outcome;

namespace {

// The first is the least time between the starts of two polls, the second the wait while something
// is outstanding that no file change would announce, the third the time between regular
// synchronisations.
constexpr std::chrono::milliseconds shortestPollInterval = 1s, pollInterval = 2s,
                                    syncInterval = 60s;

bool isUsersWish(AccountOperations::Kind kind)
{
    using enum AccountOperations::Kind;
    return kind == SignIn || kind == Rename || kind == SignOut;
}

} // namespace

AccountOperations::AccountOperations(zxaccount::StateModel &state, QObject *parent)
    : QObject(parent), m_state(state)
{
    m_pollTimer.setSingleShot(true);
    m_pollTimer.setTimerType(Qt::PreciseTimer); // a poll that comes early finds nothing due
    m_pollTimer.callOnTimeout(this, &AccountOperations::onPollTimer);
}

AccountOperations::~AccountOperations()
{
    // Before the join, which would otherwise wait for a sign-in that nobody has told to stop.
    wrapUp();
    if (m_worker.joinable())
        m_worker.join();
}

void AccountOperations::open(const zxaccount::Config &config,
                             std::shared_ptr<zxaccount::SecretStore> secrets)
{
    m_config = config;
    m_secrets = std::move(secrets);
    // Lifted before the start-up below, which start would otherwise refuse.
    m_isBlocked = false;

    connect(&m_watcher.emplace(config), &AccountWatcher::changed, this,
            &AccountOperations::schedulePoll);
    start({Startup});
}

void AccountOperations::setPaused(bool paused)
{
    m_isPaused = paused;
    // A timer that ran out during the pause was not set again, so the end of the pause has to do
    // it.
    schedulePoll();
}

void AccountOperations::wrapUp()
{
    if (!m_cancelRequested)
        cancelSignIn();
    // Invalidating is enough to sign out; the next synchronisation tells the service.
    if (m_isSignOutOwed && !m_isBlocked)
        zxaccount::AccountStore(m_config).invalidateContext();
    // Last, because the block also tells a second call, such as the destructor's, that the owed
    // sign-out has been stored.
    block();
}

bool AccountOperations::start(Request request)
{
    // Noted before the refusal below, so that neither is lost while another operation runs. The
    // mark goes when the operation is launched.
    m_isStartupOwed |= request.kind == Startup;
    m_isSignOutOwed |= request.kind == SignOut;
    if (isBusy() || m_isBlocked || m_isPaused)
        return false;
    // This is how a start-up that was refused during a pause is made up for.
    if (request.kind == Poll && m_isStartupOwed)
        request.kind = Startup;

    if (request.kind == Startup) {
        m_isStartupOwed = false;
    } else if (request.kind == SignOut) {
        m_isSignOutOwed = false;
    } else if (request.kind == Poll) {
        // A poll asked for 0.4 s after the last one began is refused, and timeToNextPoll then
        // gives the 600 ms that are left.
        if (!m_earliestPoll.hasExpired())
            return false;
        m_earliestPoll = shortestPollInterval;
    }
    launch(request);
    return true;
}

void AccountOperations::launch(const Request &request)
{
    const bool carriesCheckIn = request.kind == Poll || request.kind == Startup;
    // Asking for the due synchronisation also restarts its interval, so it is asked for a poll
    // alone. The check-in is taken out here, and applyResult puts it back if the account was busy.
    const Job job{request, request.kind == Poll && takeDueSync(),
                  carriesCheckIn ? std::exchange(m_pendingCheckIn, {}) : QString()};
    m_running = request.kind;
    m_cancelRequested = false;
    m_pollTimer.stop();
    // Before the worker reads: a write during the run then still counts as a change and leads to
    // another poll.
    m_watcher->markSeen();
    m_worker = std::thread([this, job] {
        const Report report = work(job);
        QMetaObject::invokeMethod(this, [this, job, report] { applyResult(job, report); });
    });
    emit busyChanged(true);
}

bool AccountOperations::takeDueSync()
{
    const bool isFollowUpDue = m_followUpDueAt > 0 && m_followUpDueAt <= zxaccount::nowSeconds();
    if (!isFollowUpDue && !m_nextSync.hasExpired())
        return false;
    // A follow-up restarts the regular interval too, since it synchronises just the same.
    m_nextSync = syncInterval;
    return true;
}

AccountOperations::Report AccountOperations::work(const Job &job)
{
    const zxaccount::Client client(m_config, *m_secrets);
    const QString &generation = job.checkInGeneration;
    // The members are evaluated from top to bottom, so the snapshot shows the account after the
    // check-in and the operation.
    return {.checkIn = generation.isEmpty() ? Outcome<>() : client.scheduleCheckIn(generation),
            .outcome = perform(client, job),
            // Looking for a notice waits for any write that is under way. So the snapshot after it
            // holds every change that the watcher has marked as seen.
            .hasNotice = !zxaccount::takeAuguryNotice(m_config, false).isEmpty(),
            .snapshot = client.snapshotState()};
}

Outcome<> AccountOperations::perform(const zxaccount::Client &client, const Job &job)
{
    // Turns a signal into a callback for the worker's thread. The flag is tested on arrival, so
    // that text still under way can't replace the dialog's word about cancelling.
    const auto post = [this](void (AccountOperations::*signal)(const QString &)) {
        return [this, signal](const QString &text) {
            QMetaObject::invokeMethod(this, [this, signal, text] {
                if (!m_cancelRequested)
                    emit(this->*signal)(text);
            });
        };
    };
    const Request &request = job.request;
    switch (request.kind) {
    case SignIn:
        return client.login(request.computerName, m_cancelRequested,
                            post(&AccountOperations::signInProgressed),
                            post(&AccountOperations::signInPageKnown));
    case Rename:
        return client.renameInstallation(request.computerName, request.generation,
                                         request.nameRevision);
    case SignOut:
        return client.logout();
    case Startup:
        return client.syncAccount(true);
    case Poll:
        return job.isSyncDue ? client.syncAccount(false) : Outcome<>();
    case SetUpAugury:
        return client.setupAuguryCredentials();
    }
    return {};
}

void AccountOperations::applyResult(const Job &job, const Report &report)
{
    const Kind kind = job.request.kind;
    // Posting the result was the thread's last step, so this hardly waits. It must precede the
    // next launch, because assigning to a joinable std::thread ends the program.
    m_worker.join();
    m_running.reset();
    emit busyChanged(false);
    if (kind == SignIn)
        emit signInEnded();
    if (m_isBlocked)
        return;

    applySnapshot(report.snapshot);
    m_hasNotice = report.hasNotice;
    // A check-in that met a busy account is kept for the next poll, unless a newer one waits or
    // the account is of another generation by now.
    if (!report.checkIn && report.checkIn.error().code == "account_busy" &&
        m_pendingCheckIn.isEmpty() && m_state.generation() == job.checkInGeneration)
        m_pendingCheckIn = job.checkInGeneration;
    // A sign-in is thus followed by a start-up, which synchronises, and that by SetUpAugury.
    m_isStartupOwed |= kind == SignIn && report.outcome;
    startNext(kind == Startup || job.isSyncDue);
    schedulePoll();
    if (!report.outcome && isUsersWish(kind) && report.outcome.error().code != "cancelled")
        emit operationFailed(report.outcome.error().message);
}

void AccountOperations::applySnapshot(const Outcome<QJsonObject> &snapshot)
{
    const QJsonObject state = snapshot.value_or(QJsonObject());
    m_hasSnapshot = snapshot.has_value();
    // A missing value or a failed snapshot gives 0, which means never.
    m_followUpDueAt = static_cast<qint64>(state["accountFollowupDue"].toDouble());
    m_state.applyState(state, snapshot ? QString() : snapshot.error().message);
}

void AccountOperations::startNext(bool hasSynchronised)
{
    if (m_isSignOutOwed)
        start({SignOut});
    else if (m_isStartupOwed)
        start({Startup});
    else if (hasSynchronised && m_state.signedIn())
        start({SetUpAugury});
}

// A poll that is already scheduled may come sooner, but never later.
void AccountOperations::schedulePoll()
{
    if (isBusy() || m_isBlocked || m_isPaused)
        return;
    const std::chrono::milliseconds wait = timeToNextPoll();
    if (!m_pollTimer.isActive() || wait < m_pollTimer.remainingTimeAsDuration())
        m_pollTimer.start(wait);
}

std::chrono::milliseconds AccountOperations::timeToNextPoll() const
{
    using std::chrono::milliseconds;
    if (m_watcher->hasChanged())
        return milliseconds(m_earliestPoll.remainingTime());
    // The watcher can't see that the dialog which held a notice back has closed, that another
    // editor has died while signing in, or that the keyring has been unlocked.
    const bool isOwed = m_isStartupOwed || m_isSignOutOwed || !m_pendingCheckIn.isEmpty();
    if (isOwed || m_hasNotice || m_state.signingIn() || !m_hasSnapshot || !m_watcher->isWatching())
        return pollInterval;

    // With a synchronisation due in 45 s and a follow-up in 10 s the wait is 10 s. An overdue
    // follow-up makes it negative, and the lower bound turns that into 2 s.
    milliseconds wait(m_nextSync.remainingTime());
    if (m_followUpDueAt > 0)
        wait = std::min<milliseconds>(wait, 1s * (m_followUpDueAt - zxaccount::nowSeconds()));
    return std::max(wait, pollInterval);
}

void AccountOperations::onPollTimer()
{
    if (m_hasNotice && !m_isBlocked)
        emit noticeWaiting();
    start({Poll});
    // The timer is single-shot, so after a refused poll this is what keeps the polling going.
    schedulePoll();
}

Result<> AccountOperations::cancelSignIn()
{
    if (m_running != SignIn)
        return {};
    // Set before the store is touched, so the sign-in stops even if that fails.
    m_cancelRequested = true;
    // Whatever the sign-in still stores is then of a past generation.
    return zxaccount::AccountStore(m_config).invalidateContext();
}

void AccountOperations::scheduleCheckIn()
{
    // If the poll can't start now, the generation stays pending, and that shortens the next wait
    // to pollInterval.
    m_pendingCheckIn = m_state.generation();
    start({Poll});
    schedulePoll();
}

QString AccountOperations::takeNotice()
{
    m_hasNotice = false;
    return zxaccount::takeAuguryNotice(m_config, true);
}
