#pragma once

#include "account-ui/account_watcher.h"
#include "account/client.h"
#include "account/state_model.h"

#include <QDeadlineTimer>
#include <QTimer>

#include <optional>
#include <thread>

// Runs the account's operations, one at a time and each on a thread of its own, and keeps a state
// model in step with them and with what other programs do to the account. For the GUI thread.
class AccountOperations : public QObject
{
    Q_OBJECT

public:
    enum Kind { SignIn, Rename, SignOut, Startup, Poll, SetUpAugury };

    struct Request {
        Kind kind;
        QString computerName = {};
        QString generation = {}; // with the name's revision: the account as the user saw it
        int nameRevision = 0;
    };

    AccountOperations(zxaccount::StateModel &state, QObject *parent);
    ~AccountOperations() override; // wraps up, and waits for any operation

    // Before this call no file is touched and no operation starts.
    void open(const zxaccount::Config &config, std::shared_ptr<zxaccount::SecretStore> secrets);
    void block() { m_isBlocked = true; } // from now on nothing starts, and the state stays
    void setPaused(bool paused);         // during a pause nothing starts
    // Ends a sign-in, stores a sign-out that still waits its turn, and blocks. An operation that is
    // cut off after this is taken up by the next run.
    void wrapUp();

    const zxaccount::Config &config() const { return m_config; }
    bool isBusy() const { return m_running.has_value(); }

    // False if the operation can't start now. A start-up or a sign-out then runs later; any other
    // request is dropped.
    bool start(Request request);
    // The sign-in stops even if this fails, but what it has stored may stay.
    Result<> cancelSignIn();
    // Has the account synchronised often for a while: the user may be changing it on the web.
    void scheduleCheckIn();
    QString takeNotice(); // empty if there is none

signals:
    void busyChanged(bool busy);
    void signInProgressed(const QString &text);
    void signInPageKnown(const QString &url);
    void signInEnded();
    void operationFailed(const QString &message); // only of what the user has asked for
    void noticeWaiting();                         // again and again, until it is taken

private:
    struct Job {
        Request request;
        bool isSyncDue;            // of a poll
        QString checkInGeneration; // empty: no check-in
    };

    struct Report {
        zxaccount::Outcome<> checkIn, outcome;
        bool hasNotice;
        zxaccount::Outcome<QJsonObject> snapshot;
    };

    void launch(const Request &request);
    bool takeDueSync();
    void applyResult(const Job &job, const Report &report);
    void applySnapshot(const zxaccount::Outcome<QJsonObject> &snapshot);
    void startNext(bool hasSynchronised);
    void schedulePoll();
    std::chrono::milliseconds timeToNextPoll() const;
    void onPollTimer();

    // On the worker's thread
    Report work(const Job &job);
    zxaccount::Outcome<> perform(const zxaccount::Client &client, const Job &job);

    zxaccount::StateModel &m_state;
    zxaccount::Config m_config;
    std::shared_ptr<zxaccount::SecretStore> m_secrets;

    std::optional<Kind> m_running;
    std::thread m_worker;
    std::atomic<bool> m_cancelRequested = false;
    bool m_isBlocked = true, m_isPaused = false;
    bool m_isStartupOwed = false, m_isSignOutOwed = false;
    bool m_hasNotice = false, m_hasSnapshot = false;
    QString m_pendingCheckIn; // the generation that it is for

    std::optional<AccountWatcher> m_watcher;
    QTimer m_pollTimer{this};
    QDeadlineTimer m_earliestPoll, m_nextSync;
    qint64 m_followUpDueAt = 0; // seconds since 1970; 0: never
};
