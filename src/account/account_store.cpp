#include "account/account_store.h"

#include "account/account_database.h"
#include "account/account_guards.h"
#include "account/account_log.h"
#include "account/augury_context.h"
#include "account/encoding.h"
#include "account/sealed_account.h"

namespace zxaccount {
namespace {

constexpr char unreadable[] = "Cannot read account snapshot.";
constexpr char emptyQueues[] = "DELETE FROM pending_operations; DELETE FROM logout_outbox;";

template <typename Work> auto logged(const Work &work)
{
    OperationScope scope(LogArea::storage, OperationScope::Quiet);
    return scope.endWith(work(), "storage_error");
}

struct StoredAccount {
    AccountContext context; // without its state
    SealedAccount sealed;
};

std::optional<SealedAccount::Rows> readRows(const sqlite::Database &database, const char *sql)
{
    SealedAccount::Rows rows;
    sqlite::Statement query(database, sql);
    while (query.next())
        rows[query.text(0)] = query.value(1).toByteArray();
    return query.isDone() ? std::optional(rows) : std::nullopt;
}

// The three tables as they were at one moment.
std::optional<StoredAccount> readSnapshot(sqlite::Database &database)
{
    Transaction transaction(database, Transaction::Reading);
    const auto pending = readRows(database, "SELECT kind,encrypted_state FROM pending_operations");
    const auto outbox = readRows(database, "SELECT request_id,encrypted_state FROM logout_outbox");
    sqlite::Statement row(database, "SELECT generation,revision,vault,signer,encrypted_state "
                                    "FROM account_context WHERE id=1");
    if (!pending || !outbox || !row.next())
        return {};
    const AccountContext context{row.integer(0), row.integer(1), row.text(2), row.text(3), {}, {}};
    const SealedAccount sealed{row.value(4).toByteArray(), *pending, *outbox};
    return transaction.commit() ? std::optional(StoredAccount{context, sealed}) : std::nullopt;
}

bool writeRows(sqlite::Database &database, const char *insert, const SealedAccount::Rows &rows)
{
    return std::ranges::all_of(rows.keys(), [&](const QString &key) {
        return changeOneRow(database, insert, key, rows[key]);
    });
}

// Tells zentrix-augury that somebody is signed in, and whether Augury can be set up.
bool writeAvailability(sqlite::Database &database, const AccountContext &context)
{
    const QString status = context.state["augurySetupLost"].toBool() ? "lost" : "registered";
    return execSql(database, "DELETE FROM augury_notice") &&
           changeOneRow(database, "INSERT OR REPLACE INTO augury_availability VALUES(1,?,?)",
                        context.generation, status);
}

bool writeAccount(sqlite::Database &database, const AccountContext &context,
                  const SealedAccount &sealed)
{
    return changeOneRow(database,
                        "UPDATE account_context SET revision=revision+1,vault=?,signer=?,"
                        "encrypted_state=? WHERE id=1 AND generation=? AND revision=?",
                        context.vault, context.signer, sealed.state, context.generation,
                        context.revision) &&
           (!isSignedIn(context) || writeAvailability(database, context)) &&
           execSql(database, emptyQueues) &&
           writeRows(database, "INSERT INTO pending_operations VALUES(?,?)", sealed.pending) &&
           writeRows(database, "INSERT INTO logout_outbox VALUES(?,'revoke_installation',?)",
                     sealed.outbox);
}

bool clearAccount(sqlite::Database &database, const AccountContext &context)
{
    Transaction transaction(database, Transaction::Writing);
    return transaction.isOpen() &&
           changeOneRow(database,
                        "UPDATE account_context SET generation=generation+1,revision=revision+1,"
                        "vault='',signer='',encrypted_state=X'' "
                        "WHERE id=1 AND generation=? AND revision=?",
                        context.generation, context.revision) &&
           deleteAuguryContext(database) && execSql(database, "DELETE FROM augury_notice") &&
           execSql(database, emptyQueues) && transaction.commit();
}

// `expected` is negative for any generation.
Result<> raiseGeneration(sqlite::Database &database, qint64 expected)
{
    Transaction transaction(database, Transaction::Writing);
    if (transaction.isOpen() &&
        changeOneRow(database,
                     "UPDATE account_context SET generation=generation+1,revision=revision+1 "
                     "WHERE id=1 AND (?1<0 OR generation=?1)",
                     expected) &&
        deleteAuguryContext(database) && transaction.commit())
        return {};
    return failed("Could not invalidate account state.");
}

} // namespace

Result<> AccountStore::open()
{
    if (m_database.isOpen())
        return {};
    return openAccountDatabase(m_config).map(
        [this](sqlite::Database &&database) { m_database = std::move(database); });
}

Result<AccountContext> AccountStore::load(SecretStore &secrets)
{
    return logged([&] { return open().and_then([&] { return read(secrets, AfterLoss::Fail); }); });
}

Result<AccountContext> AccountStore::loadOrReset(SecretStore &secrets)
{
    return logged([&] { return open().and_then([&] { return read(secrets, AfterLoss::Reset); }); });
}

Result<AccountContext> AccountStore::read(SecretStore &secrets, AfterLoss afterLoss)
{
    const std::optional<StoredAccount> stored = readSnapshot(m_database);
    if (!stored)
        return failed(unreadable);
    AccountContext context = stored->context;
    if (context.vault.isEmpty())
        return context;

    const auto lose = [&](const QString &why) {
        return afterLoss == AfterLoss::Reset ? reset(context, secrets) : failed(why);
    };
    const auto key = secrets.read(context.vault);
    if (!key)
        return key.error().isMissing ? lose(key.error().message) : failed(key.error().message);
    const auto unsealed = unsealAccount(stored->sealed, context.vault, *key);
    if (!unsealed)
        return lose(unsealed.error());
    context.state = unsealed->state;
    if (unsealed->damage.isEmpty())
        return context;
    // A damaged row of a queue is not worth signing the user out.
    if (afterLoss == AfterLoss::Reset && isSignedIn(context))
        return save(context, secrets).map([&] { return context; });
    return lose(unsealed->damage);
}

Result<AccountContext> AccountStore::reset(const AccountContext &lost, SecretStore &secrets)
{
    if (!clearAccount(m_database, lost))
        return failed("Could not reset the saved sign-in. Please try again.");
    if (!lost.signer.isEmpty())
        secrets.remove(lost.signer);
    secrets.remove(lost.vault);
    return read(secrets, AfterLoss::Fail);
}

Result<> AccountStore::save(AccountContext &context, SecretStore &secrets)
{
    const Result<> written = logged([&] {
        return context.auguryCredential.isEmpty() ? write(context, secrets, nullptr)
                                                  : writeWithCredential(context, secrets);
    });
    if (written) {
        ++context.revision;
        context.auguryCredential = {};
    }
    return written;
}

Result<> AccountStore::writeWithCredential(const AccountContext &context, SecretStore &secrets)
{
    const HeldLock lock = waitForLock(m_config, auguryLock, auguryLockPatience);
    if (!lock)
        return failed("Augury admission is busy. Retry.");
    PendingSecretGuard newKey(secrets);
    return prepareAuguryContext(Client(m_config, secrets), context, newKey)
        .and_then([&](const SealedAuguryState &augury) { return write(context, secrets, &augury); })
        .map([&] { newKey.commit(); });
}

// The keyring is asked first: it may take seconds, and others would wait for the database's lock.
Result<> AccountStore::write(const AccountContext &context, SecretStore &secrets,
                             const SealedAuguryState *augury)
{
    const auto key = secrets.read(context.vault);
    if (!key)
        return failed(key.error().message);
    const Result<SealedAccount> sealed = sealAccount(context, *key);
    if (!sealed)
        return failed(sealed.error());
    if (const Result<> opened = open(); !opened)
        return opened;

    Transaction transaction(m_database, Transaction::Writing);
    if (!transaction.isOpen())
        return failed("Account storage busy. Retry.");
    if (writeAccount(m_database, context, *sealed) &&
        (!augury || upsertAuguryContext(m_database, *augury)) && transaction.commit())
        return {};
    logEvent(LogArea::publication, LogOutcome::rejected, LogReason::stale_context);
    return failed("Account changed in another process; stale result discarded.");
}

Result<> AccountStore::ensureVault(AccountContext &context, SecretStore &secrets)
{
    if (const Result<> opened = open(); !opened || !context.vault.isEmpty())
        return opened;
    AccountContext withVault = context;
    withVault.vault = "vault-" + randomToken();
    PendingSecretGuard newKey(secrets);
    const Result<> saved = newKey.createKey(withVault.vault).and_then([&](const QByteArray &) {
        return save(withVault, secrets);
    });
    if (saved) {
        newKey.commit();
        context = withVault;
    }
    return saved;
}

Result<AccountStore::Counters> AccountStore::readGeneration()
{
    if (const Result<> opened = open(); !opened)
        return failed(opened.error());
    sqlite::Statement row(m_database, "SELECT generation,revision FROM account_context WHERE id=1");
    if (!row.next())
        return failed(unreadable);
    return Counters{row.integer(0), row.integer(1)};
}

Result<> AccountStore::invalidateContext(std::optional<qint64> expectedGeneration)
{
    const qint64 expected = expectedGeneration.value_or(-1);
    return logged(
        [&] { return open().and_then([&] { return raiseGeneration(m_database, expected); }); });
}

} // namespace zxaccount
