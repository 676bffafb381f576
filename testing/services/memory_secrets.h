/*
 * Keeps secrets in a map behind a mutex, so that several threads can share one store. Clearing
 * isAvailable makes reading, writing and removing fail while the items stay, ready for when it is
 * set again.
 */
#pragma once

#include "account/failure.h"
#include "account/secret_store.h"

#include <QMap>
#include <QStringList>

#include <atomic>
#include <mutex>

// A keyring in memory. To lose a key, remove() it.
class MemorySecrets : public zxaccount::SecretStore
{
public:
    std::atomic<bool> isAvailable = true;

    Result<QByteArray, zxaccount::SecretFailure> read(const QString &id) override
    {
        const std::lock_guard lock(m_mutex);
        // Both cases carry the same text; the flag tells them apart, being true when only the id
        // is missing.
        if (!isAvailable || !m_items.contains(id))
            return failed(zxaccount::SecretFailure{refusal, isAvailable});
        return m_items[id];
    }

    Result<> write(const QString &id, const QByteArray &secret) override
    {
        const std::lock_guard lock(m_mutex);
        if (!isAvailable)
            return failed(refusal);
        m_items[id] = secret;
        return {};
    }

    Result<> remove(const QString &id) override
    {
        const std::lock_guard lock(m_mutex);
        if (!isAvailable)
            return failed(refusal);
        // Removing an unknown id succeeds too.
        m_items.remove(id);
        return {};
    }

    QStringList ids() const
    {
        // This ignores isAvailable, so a test can look inside during an outage.
        const std::lock_guard lock(m_mutex);
        return m_items.keys();
    }

private:
    static constexpr const char *refusal = zxaccount::sentence::keyringUnavailable;

    mutable std::mutex m_mutex;
    QMap<QString, QByteArray> m_items;
};
