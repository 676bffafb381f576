#pragma once

#include "account/account_guards.h"
#include "account/account_store.h"
#include "account/client.h"
#include "account/service_request.h"

namespace zxaccount {

constexpr char authorizationsPath[] = "/v1/authorizations";
QString authorizationPath(const QJsonObject &pendingSignIn, const QString &action);

// The account while one operation of a Client works on it: its store, its lock and the context as
// read. The methods are the steps that the operations share.
class OpenAccount
{
public:
    explicit OpenAccount(const Client &client) : client(client), store(client.config()) {}

    const Client &client;
    AccountStore store;
    AccountContext context;

    Outcome<> lock(); // until this object ends
    Outcome<> readContext();
    Outcome<> lockAndRead();
    Outcome<> save(const char *failureCode = "stale_context");
    // The service no longer knows this installation. The next sync clears up.
    void invalidate();

    // Members of the context's state, by name
    QString text(const QString &member) const { return stateString(context, member); }
    qint64 number(const QString &member) const { return stateNumber(context, member); }
    QJsonObject object(const QString &member) const { return stateObject(context, member); }

    // open_account_grants.cpp: the sign-in service

    Outcome<> ensureFreshAccess();
    // Sends the token request in `pendingAuth`. It stays there until it has succeeded, so that the
    // service sees the same request again after any interruption.
    Outcome<> exchangePendingGrant();
    Outcome<> refreshProfile();

    // open_account_proofs.cpp: requests that are signed with the installation's key

    ServiceResponse sendWithInstallationProof(const QString &path, const QJsonObject &body) const;
    QString installationPath(const QString &action) const;
    Outcome<> reportActivity();
    void deliverLoginCompletion();

    // open_account_outbox.cpp: revocations

    // Keeps nothing of the state but the queued revocations, queues this installation's too, saves,
    // and removes the installation's key.
    Outcome<> resetStateForLogout(const char *failureCode = "storage_error");
    void deliverLogoutOutbox();

private:
    Outcome<> requestTokens(const QJsonObject &grant);
    Outcome<> requestProfile();

    HeldLock m_lock;
};

} // namespace zxaccount
