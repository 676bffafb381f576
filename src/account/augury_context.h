#pragma once

#include "account/account_context.h"
#include "account/client.h"

namespace sqlite {
class Database;
}

// What lets this installation talk to the hosted Augury service. The editor puts the credential
// there; zentrix-augury reads it and adds its own recovery state. For any thread and program.
namespace zxaccount {

struct AuguryState {
    qint64 generation = 0; // of the account
    qint64 revision = 0;   // as last read or written
    QString installation;
    QString signer; // keyring id of the installation's private key
    QString keyRef; // keyring id of the key that seals the state
    // jkt, chain, position, credentialRevision, token, expiresAt; any other member is
    // zentrix-augury's, and is kept.
    QJsonObject state;
};

// The credential is renewed so many seconds before it expires.
constexpr qint64 renewalLeadSeconds = 300;

qint64 secondsUntilExpiry(const AuguryState &augury); // of the credential
qint64 credentialRevisionOf(const AuguryState &augury);

// Fails with an empty sentence where storage and keyring work but hold no usable context.
Result<AuguryState> loadAuguryState(const Client &client);
// Raises the revision. Fails if somebody else has written since the state was read.
Result<> saveAuguryState(const Client &client, AuguryState &augury);
bool isAuguryContextCurrent(const Config &config, const AuguryState &augury);

enum class AuguryAvailability { Absent, Registered, SetupLost };
AuguryAvailability auguryAvailability(const Config &config);

// The claims, signed with the installation's key.
Result<QString> makeAuguryDpopProof(const Client &client, const AuguryState &augury,
                                    const QJsonObject &claims);

// Signs out because the service has revoked the installation. With `leaveNotice` the user is told.
Result<> invalidateAuguryInstallation(const Client &client, const AuguryState &augury,
                                      bool leaveNotice);
// What to tell the user; empty if there is no notice, or it can't be read now.
QString takeAuguryNotice(const Config &config, bool consume);
// Removes the keys of deleted contexts from the keyring; what fails stays listed for the next time.
void purgeAugurySecrets(const Client &client);

// The rest serves the account store, which writes a new credential in its own transaction.

struct SealedAuguryState {
    AuguryState augury;
    QByteArray bytes;
};

bool isAuguryBinding(const QString &installation, const QString &keyThumbprint); // well formed
QByteArray auguryVaultId(const AuguryState &augury); // what the seal is bound to
Result<SealedAuguryState> sealAuguryState(SecretStore &secrets, const AuguryState &augury);
// The context with the account's `auguryCredential` in it. `newKey` gets the key of a first
// context.
Result<SealedAuguryState> prepareAuguryContext(const Client &client, const AccountContext &account,
                                               PendingSecretGuard &newKey);
bool upsertAuguryContext(sqlite::Database &database, const SealedAuguryState &sealed);

} // namespace zxaccount
