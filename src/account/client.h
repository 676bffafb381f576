#pragma once

#include "account/config.h"
#include "account/failure.h"
#include "account/secret_store.h"

#include <QJsonObject>

#include <atomic>
#include <functional>

namespace zxaccount {

// What a program can do with the user's account. Every operation blocks on the keyring or the
// network, so none belongs on the GUI thread. An operation that writes fails with "account_busy"
// while another one does so, in whatever program.
class Client
{
public:
    using TextHandler = std::function<void(const QString &)>;

    // The secret store outlives the client.
    Client(const Config &config, SecretStore &secrets) : m_config(config), m_secrets(secrets) {}

    const Config &config() const { return m_config; }
    SecretStore &secrets() const { return m_secrets; }

    // Signs in through the browser and binds this computer to the account. An interrupted sign-in
    // goes on where it stopped; a cancelled one is undone. The handlers are called on this thread,
    // and `openBrowser` must not wait for the page.
    Outcome<> login(const QString &installationName, const std::atomic<bool> &cancel,
                    const TextHandler &progress, const TextHandler &openBrowser) const;
    // Takes effect at once, offline too; the service is told now or by a later sync.
    Outcome<> logout() const;

    // Does what is due: revocations, tokens, profile, activity report. At start-up the daily
    // schedule does not hold it back.
    Outcome<> syncAccount(bool isStartup) const;
    // Makes the next ten syncs due about a minute apart.
    Outcome<> scheduleCheckIn(const QString &generation) const;

    // signedIn, generation, revision, signInPending, serverLogoutPending; signingIn while a sign-in
    // is pending; name, installationName, nameRevision and maybe accountFollowupDue when signed in.
    Outcome<QJsonObject> snapshotState() const;

    // `generation` and `nameRevision` are those of the snapshot that the user saw.
    Outcome<> renameInstallation(const QString &name, const QString &generation,
                                 int nameRevision) const;

    // Fetches a credential for Augury where one is due. The three texts name the credential that
    // zentrix-augury holds, numbers in decimal; they are empty for the editor's own schedule.
    Outcome<> renewAuguryCredentials(const QString &installation, const QString &generation,
                                     const QString &credentialRevision, bool force) const;
    Outcome<> setupAuguryCredentials() const { return renewAuguryCredentials({}, {}, {}, false); }

private:
    const Config m_config;
    SecretStore &m_secrets;
};

} // namespace zxaccount
