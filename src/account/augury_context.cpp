#include "account/augury_context.h"

#include "account/account_database.h"
#include "account/augury_tools.h"
#include "account/ed25519.h"
#include "account/encoding.h"
#include "account/sealed_blob.h"
#include "account/strict_json.h"

namespace zxaccount {
namespace {

constexpr int maxSealedBytes = 2 << 20;
constexpr char unavailable[] =
    "Augury account storage is unavailable. Open Zentrix Editor and sign in.";
constexpr char changed[] = "Augury account context changed; stale state discarded.";

auto noUsableContext() { return failed(QString()); }

Result<SealedAuguryState> readRow(const sqlite::Database &database)
{
    sqlite::Statement row(
        database,
        "SELECT o.generation,o.revision,o.installation,o.signer,o.key_ref,o.encrypted_state "
        "FROM augury_context o JOIN account_context a ON a.id=1 AND a.generation=o.generation "
        "WHERE o.id=1");
    if (!row.next())
        return row.isDone() ? noUsableContext() : failed(unavailable);
    const QByteArray bytes = row.value(5).toByteArray();
    if (bytes.isEmpty() || bytes.size() > maxSealedBytes)
        return failed(unavailable);
    const AuguryState augury{row.integer(0), row.integer(1), row.text(2),
                             row.text(3),    row.text(4),    {}};
    return SealedAuguryState{augury, bytes};
}

bool revoke(sqlite::Database &database, const AuguryState &augury, bool leaveNotice)
{
    Transaction transaction(database, Transaction::Writing);
    return transaction.isOpen() &&
           changeOneRow(
               database,
               "UPDATE account_context SET generation=generation+1,revision=revision+1 "
               "WHERE id=1 AND generation=?1 AND "
               "EXISTS(SELECT 1 FROM augury_context WHERE installation=?2 AND generation=?1)",
               augury.generation, augury.installation) &&
           deleteAuguryContext(database) &&
           (!leaveNotice ||
            changeOneRow(database, "INSERT OR REPLACE INTO augury_notice VALUES(1,?)",
                         augury.generation + 1)) &&
           transaction.commit();
}

QStringList keysToRemove(const sqlite::Database &database)
{
    QStringList keyRefs;
    for (sqlite::Statement row(database, "SELECT key_ref FROM augury_secret_cleanup"); row.next();)
        keyRefs += row.text(0);
    return keyRefs;
}

} // namespace

qint64 secondsUntilExpiry(const AuguryState &augury)
{
    return wholePart(augury.state["expiresAt"]) - nowSeconds();
}

qint64 credentialRevisionOf(const AuguryState &augury)
{
    return wholePart(augury.state["credentialRevision"]);
}

Result<AuguryState> loadAuguryState(const Client &client)
{
    const Result<SealedAuguryState> stored = openAccountDatabase(client.config()).and_then(readRow);
    if (!stored)
        return failed(stored.error());
    AuguryState augury = stored->augury;
    const auto key = client.secrets().read(augury.keyRef);
    if (!key)
        return failed(key.error().message);

    const QByteArray text = aesGcmOpen(stored->bytes, *key, auguryVaultId(augury)).value_or("");
    augury.state = parseJsonObject(text, maxSealedBytes).value_or(QJsonObject());
    if (!isAuguryBinding(augury.installation, augury.state.value("jkt").toString()))
        return noUsableContext();
    return augury;
}

Result<> saveAuguryState(const Client &client, AuguryState &augury)
{
    const Result<SealedAuguryState> sealed = sealAuguryState(client.secrets(), augury);
    if (!sealed)
        return failed(sealed.error());
    Result<sqlite::Database> database = openAccountDatabase(client.config());
    if (!database)
        return failed(database.error());
    Transaction transaction(*database, Transaction::Writing);
    if (!transaction.isOpen())
        return failed(unavailable);
    if (!upsertAuguryContext(*database, *sealed) || !transaction.commit())
        return failed(changed);
    ++augury.revision;
    return {};
}

bool isAuguryContextCurrent(const Config &config, const AuguryState &augury)
{
    const Result<sqlite::Database> database = openAccountDatabase(config);
    return database && hasRow(*database,
                              "SELECT 1 FROM augury_context o JOIN account_context a "
                              "ON a.generation=o.generation "
                              "WHERE o.id=1 AND a.id=1 AND o.generation=? AND o.installation=?",
                              augury.generation, augury.installation);
}

AuguryAvailability auguryAvailability(const Config &config)
{
    const Result<sqlite::Database> database = openAccountDatabase(config);
    if (!database)
        return AuguryAvailability::Absent;
    sqlite::Statement row(*database,
                          "SELECT status FROM augury_availability o JOIN account_context a "
                          "ON a.id=o.id AND a.generation=o.generation WHERE o.id=1");
    if (!row.next())
        return AuguryAvailability::Absent;
    return row.text(0) == "lost" ? AuguryAvailability::SetupLost : AuguryAvailability::Registered;
}

Result<QString> makeAuguryDpopProof(const Client &client, const AuguryState &augury,
                                    const QJsonObject &claims)
{
    if (!isAuguryContextCurrent(client.config(), augury))
        return failed(changed);
    const auto key = client.secrets().read(augury.signer);
    if (!key)
        return failed(key.error().message);
    const QString proof = signProof("dpop+jwt", claims, *key);
    if (proof.isEmpty() || augury.state["jkt"] != jwkThumbprint(publicJwk(*key)))
        return failed(sentence::keyUnusable);
    return proof;
}

Result<> invalidateAuguryInstallation(const Client &client, const AuguryState &augury,
                                      bool leaveNotice)
{
    Result<sqlite::Database> database = openAccountDatabase(client.config());
    if (!database)
        return failed(database.error());
    if (!revoke(*database, augury, leaveNotice))
        return failed(changed);
    client.secrets().remove(augury.signer);
    purgeAugurySecrets(client);
    return {};
}

QString takeAuguryNotice(const Config &config, bool consume)
{
    Result<sqlite::Database> database = openAccountDatabase(config);
    if (!database)
        return {};
    Transaction transaction(*database, Transaction::Writing);
    if (!transaction.isOpen())
        return {};
    const bool isPending =
        hasRow(*database, "SELECT 1 FROM augury_notice n JOIN account_context a "
                          "ON a.generation=n.generation WHERE n.id=1 AND a.id=1");
    const bool isTaken =
        (!consume || execSql(*database, "DELETE FROM augury_notice")) && transaction.commit();
    return isPending && isTaken ? auguryNoticeMessage() : QString();
}

void purgeAugurySecrets(const Client &client)
{
    Result<sqlite::Database> database = openAccountDatabase(client.config());
    if (!database)
        return;
    for (const QString &keyRef : keysToRemove(*database)) {
        if (client.secrets().remove(keyRef))
            changeOneRow(*database, "DELETE FROM augury_secret_cleanup WHERE key_ref=?", keyRef);
    }
}

bool isAuguryBinding(const QString &installation, const QString &keyThumbprint)
{
    return matchesIdentifier(installation, "zxi_") && keyThumbprint.size() == 43;
}

QByteArray auguryVaultId(const AuguryState &augury)
{
    const QStringList parts{"augury", augury.installation, QString::number(augury.generation),
                            augury.keyRef};
    return parts.join('/').toUtf8();
}

Result<SealedAuguryState> sealAuguryState(SecretStore &secrets, const AuguryState &augury)
{
    const auto key = secrets.read(augury.keyRef);
    if (!key)
        return failed(key.error().message);
    const QByteArray bytes = aesGcmSeal(compactJson(augury.state), *key, auguryVaultId(augury));
    if (bytes.isEmpty())
        return failed(unavailable);
    if (bytes.size() > maxSealedBytes)
        return failed("Augury recovery state is too large.");
    return SealedAuguryState{augury, bytes};
}

bool upsertAuguryContext(sqlite::Database &database, const SealedAuguryState &sealed)
{
    const AuguryState &augury = sealed.augury;
    return changeOneRow(
        database,
        "INSERT INTO augury_context(id,generation,revision,installation,signer,key_ref,"
        "encrypted_state) SELECT 1,?1,1,?2,?3,?4,?5 "
        "WHERE EXISTS(SELECT 1 FROM account_context WHERE id=1 AND generation=?1) "
        "ON CONFLICT(id) DO UPDATE SET generation=excluded.generation,"
        "revision=augury_context.revision+1,installation=excluded.installation,"
        "signer=excluded.signer,key_ref=excluded.key_ref,encrypted_state=excluded.encrypted_state "
        "WHERE augury_context.generation=excluded.generation AND augury_context.revision=?6",
        augury.generation, augury.installation, augury.signer, augury.keyRef, sealed.bytes,
        augury.revision);
}

} // namespace zxaccount
