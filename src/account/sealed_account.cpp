/*
 * Converts an account's context into encrypted blobs for storage and back. Sealing splits the
 * pending operations and the queued revocations off the state, so that each has a blob of its own;
 * unsealing puts them back under the same names. Both directions must build the same place for a
 * blob, or it won't open. An unreadable state fails the whole account, while an unreadable part is
 * left out and reported as damage.
 */
#include "account/sealed_account.h"

#include "account/encoding.h"
#include "account/failure.h"
#include "account/sealed_blob.h"
#include "account/strict_json.h"

#include <QJsonArray>

namespace zxaccount {
namespace {

// Binds each blob to the vault and to a place: the name of its row, empty for the state itself.
struct Vault {
    QByteArray seal(const QJsonObject &object, const QString &place) const
    {
        return aesGcmSeal(compactJson(object), key, (id + place).toUtf8());
    }

    std::optional<QJsonObject> open(const QByteArray &blob, const QString &place) const
    {
        const auto text = aesGcmOpen(blob, key, (id + place).toUtf8());
        return text ? parseJsonObject(*text) : std::nullopt;
    }

    QString id;
    QByteArray key;
};

// In vault "v1" a pending login is bound to "v1/pendingLogin" and revocation "r1" to
// "v1/logout/r1". Changing either form makes blobs that are already stored unreadable.
QString pendingPlace(const QString &kind) { return '/' + kind; }
QString outboxPlace(const QString &requestId) { return "/logout/" + requestId; }

} // namespace

Result<SealedAccount> sealAccount(const AccountContext &context, const QByteArray &vaultKey)
{
    const Vault vault{context.vault, vaultKey};
    // Works on a copy, since take() removes each part that gets its own blob; the caller's context
    // keeps them all.
    QJsonObject state = context.state;
    SealedAccount sealed;
    for (const char *const kind : {"pendingAuth", "pendingLogin"}) {
        if (const QJsonObject operation = state.take(kind).toObject(); !operation.isEmpty())
            sealed.pending[kind] = vault.seal(operation, pendingPlace(kind));
    }
    for (const QJsonValue entry : state.take("logoutOutbox").toArray()) {
        const QString requestId = entry["requestId"].toString();
        // The id names the row, so it can't be empty. One bad entry fails the whole call, rather
        // than letting a revocation vanish unnoticed.
        if (requestId.isEmpty() || entry["operation"] != revokeOperation)
            return failed("Invalid logout operation.");
        sealed.outbox[requestId] = vault.seal(entry.toObject(), outboxPlace(requestId));
    }
    sealed.state = vault.seal(state, {});
    // An empty blob stands for failed encryption. One among them fails everything, so no partly
    // sealed account is returned.
    if (sealed.state.isEmpty() || (sealed.pending.values() + sealed.outbox.values()).contains({}))
        return failed(sentence::storageUnavailable);
    return sealed;
}

Result<UnsealedAccount> unsealAccount(const SealedAccount &sealed, const QString &vaultId,
                                      const QByteArray &vaultKey)
{
    const Vault vault{vaultId, vaultKey};
    std::optional<QJsonObject> state = vault.open(sealed.state, {});
    if (!state)
        return failed("Account secrets cannot be unlocked. Restore the keyring or sign in as a new "
                      "installation.");
    QStringList damage;
    for (const QString &kind : sealed.pending.keys()) {
        if (const auto operation = vault.open(sealed.pending[kind], pendingPlace(kind)))
            state->insert(kind, *operation);
        else
            damage += "Pending account operation cannot be decrypted.";
    }
    QJsonArray outbox;
    for (const QString &requestId : sealed.outbox.keys()) {
        if (const auto entry = vault.open(sealed.outbox[requestId], outboxPlace(requestId)))
            outbox += *entry;
        else
            damage += "Logout outbox cannot be decrypted.";
    }
    // Where rows exist but none opens, the state gets an empty outbox; without rows it gets no
    // such member.
    if (!sealed.outbox.isEmpty())
        state->insert("logoutOutbox", outbox);
    // Only the first damage is passed on, or an empty text if there was none.
    return UnsealedAccount{*state, damage.value(0)};
}

} // namespace zxaccount
