/*
 * Locks, loads and saves the account for one operation and turns store errors into coded refusals;
 * lock() goes before readContext(), so that the context is read while the lock is held.
 */
#include "account/open_account.h"

namespace zxaccount {
namespace {

constexpr char unreadableCode[] = "secret_store_unavailable";

} // namespace

Outcome<> OpenAccount::lock()
{
    // Opening makes the folder of the lock file.
    if (const Result<> opened = store.open(); !opened)
        return refuse(unreadableCode, opened.error());
    return tryLockAccount(client.config()).map([this](HeldLock &&lock) {
        m_lock = std::move(lock);
    });
}

Outcome<> OpenAccount::readContext()
{
    const Result<AccountContext> loaded = store.load(client.secrets());
    if (!loaded)
        return refuse(unreadableCode, loaded.error());
    context = *loaded;
    return {};
}

Outcome<> OpenAccount::lockAndRead()
{
    return lock().and_then([this] { return readContext(); });
}

// The caller picks the code, since a failed save is reported differently by step:
// ensureFreshAccess() passes "storage_error", requestTokens() keeps the default.
Outcome<> OpenAccount::save(const char *failureCode)
{
    if (const Result<> saved = store.save(context, client.secrets()); !saved)
        return refuse(failureCode, saved.error());
    return {};
}

void OpenAccount::invalidate() { store.invalidateContext(context.generation); }

} // namespace zxaccount
