#pragma once

#include "account/account_context.h"
#include "account/config.h"
#include "account/secret_store.h"
#include "sqlite/database.h"

#include <optional>

namespace zxaccount {

struct SealedAuguryState;

// The account in its database, sealed with a key from the keyring. A store lives for one operation,
// on one thread; each call opens it if need be. Failures are sentences for the user.
class AccountStore
{
public:
    struct Counters {
        qint64 generation, revision;
    };

    explicit AccountStore(const Config &config) : m_config(config) {}

    Result<> open();

    Result<AccountContext> load(SecretStore &secrets);
    // Where the keyring has lost the key, or the state is damaged, the next generation starts
    // empty.
    Result<AccountContext> loadOrReset(SecretStore &secrets);
    // Raises the context's revision. Fails if anybody has written since the context was read.
    Result<> save(AccountContext &context, SecretStore &secrets);
    // Gives the context the key without which it can't be saved.
    Result<> ensureVault(AccountContext &context, SecretStore &secrets);

    // The next two calls need no keyring.
    Result<Counters> readGeneration();
    // Signs out: the state stays, but is of a past generation. Fails where a generation is expected
    // and the account has another.
    Result<> invalidateContext(std::optional<qint64> expectedGeneration = {});

private:
    enum class AfterLoss { Fail, Reset };

    Result<AccountContext> read(SecretStore &secrets, AfterLoss afterLoss);
    Result<AccountContext> reset(const AccountContext &lost, SecretStore &secrets);
    Result<> writeWithCredential(const AccountContext &context, SecretStore &secrets);
    Result<> write(const AccountContext &context, SecretStore &secrets,
                   const SealedAuguryState *augury);

    const Config m_config;
    sqlite::Database m_database;
};

} // namespace zxaccount
