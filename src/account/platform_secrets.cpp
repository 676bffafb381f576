#include "account/secret_store.h"

#include "account/account_log.h"
#include "account/encoding.h"

#undef signals // GIO has a member of that name
#include <libsecret/secret.h>

#include <functional>
#include <future>
#include <thread>

namespace zxaccount {
namespace {

constexpr std::chrono::seconds patience(10);
constexpr int maxSecretLength = 4095;

const SecretSchema *schema()
{
    static const SecretSchema *const made =
        secret_schema_new("io.vornik.zentrix.account", SECRET_SCHEMA_NONE, "id",
                          SECRET_SCHEMA_ATTRIBUTE_STRING, nullptr);
    return made;
}

// Cancels the call that is made during its life once that takes too long: a keyring that is locked
// or hangs may never answer.
class Watchdog
{
public:
    Watchdog() : m_thread(&Watchdog::watch, this, m_done.get_future()) {}
    ~Watchdog()
    {
        m_done.set_value();
        m_thread.join();
        g_object_unref(m_cancellable);
    }

    GCancellable *cancellable() const { return m_cancellable; }

private:
    void watch(const std::future<void> &done)
    {
        if (done.wait_for(patience) == std::future_status::ready)
            return;
        logEvent(LogArea::keyring, LogOutcome::failed, LogReason::keyring_timeout, {},
                 Repeats::Folded);
        g_cancellable_cancel(m_cancellable);
    }

    GCancellable *const m_cancellable = g_cancellable_new();
    std::promise<void> m_done;
    std::thread m_thread;
};

// libsecret leaves part of its clearing up to the thread's event loop. This stands in for the loop:
// zentrix-augury has none, and would grow with every call.
class PrivateEventContext
{
public:
    PrivateEventContext() { g_main_context_push_thread_default(m_context); }
    ~PrivateEventContext()
    {
        while (g_main_context_pending(m_context))
            g_main_context_iteration(m_context, false);
        g_main_context_pop_thread_default(m_context);
        g_main_context_unref(m_context);
    }
    Q_DISABLE_COPY_MOVE(PrivateEventContext)

private:
    GMainContext *const m_context = g_main_context_new();
};

// A call of libsecret about one item. It says whether it has got what it came for.
using Call = std::function<bool(GHashTable *attributes, GCancellable *, GError **)>;

bool succeeds(const Call &call, const QString &id)
{
    g_autoptr(GHashTable) attributes =
        secret_attributes_build(schema(), "id", id.toUtf8().constData(), nullptr);
    g_autoptr(GError) error = nullptr;
    const PrivateEventContext events;
    const Watchdog watchdog;
    bool isDone = call(attributes, watchdog.cancellable(), &error);
    // After a restart of the keyring, libsecret would call the dead one for ever.
    if (g_error_matches(error, G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN)) {
        g_clear_error(&error);
        secret_service_disconnect();
        isDone = call(attributes, watchdog.cancellable(), &error);
    }
    return isDone && !error;
}

Result<> operation(const QString &id, const Call &call)
{
    OperationScope scope(LogArea::keyring, OperationScope::Quiet);
    const bool isDone = !id.isEmpty() && succeeds(call, id);
    return scope.endWith(isDone ? Result<>() : failed(sentence::keyringUnavailable),
                         "secret_store_unavailable");
}

// Empty for a locked item.
QByteArray secretOf(SecretItem *item)
{
    g_autoptr(SecretValue) value = secret_item_get_secret(item);
    const QByteArray text = value ? secret_value_get_text(value) : nullptr;
    return text.size() <= maxSecretLength ? base64UrlDecodeStrict(text) : QByteArray();
}

// Some keyrings find nothing while they are locked.
bool isLocked(GCancellable *cancellable, GError **error)
{
    g_autoptr(SecretService) keyring =
        secret_service_get_sync(SECRET_SERVICE_NONE, cancellable, error);
    if (!keyring)
        return false;
    g_autoptr(SecretCollection) collection = secret_collection_for_alias_sync(
        keyring, SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, cancellable, error);
    return collection && secret_collection_get_locked(collection);
}

class PlatformSecrets : public SecretStore
{
public:
    // Reading unlocks nothing, so that a sync in the background never asks for a password. It goes
    // by the id alone: GNOME's keyring does not find a locked item by the name of its schema.
    Result<QByteArray, SecretFailure> read(const QString &id) override
    {
        QByteArray secret;
        bool isMissing = false;
        const Result<> result = operation(id, [&](auto attributes, auto cancellable, auto error) {
            GList *const items = secret_service_search_sync(
                nullptr, nullptr, attributes, SECRET_SEARCH_LOAD_SECRETS, cancellable, error);
            isMissing = !items && !*error && !isLocked(cancellable, error) && !*error;
            if (items)
                secret = secretOf(SECRET_ITEM(items->data));
            g_list_free_full(items, g_object_unref);
            return !secret.isEmpty();
        });
        if (!result)
            return failed(SecretFailure{result.error(), isMissing});
        return secret;
    }

    Result<> write(const QString &id, const QByteArray &secret) override
    {
        return operation(id, [&](auto attributes, auto cancellable, auto error) {
            return secret_password_storev_sync(
                schema(), attributes, SECRET_COLLECTION_DEFAULT, "Zentrix Editor account",
                base64UrlEncode(secret).toLatin1(), cancellable, error);
        });
    }

    Result<> remove(const QString &id) override
    {
        return operation(id, [](auto attributes, auto cancellable, auto error) {
            secret_password_clearv_sync(schema(), attributes, cancellable, error);
            return true; // its own result is false where nothing was stored
        });
    }
};

} // namespace

std::unique_ptr<SecretStore> createPlatformSecrets() { return std::make_unique<PlatformSecrets>(); }

} // namespace zxaccount
