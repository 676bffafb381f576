/*
 * Creates a random key, stores it under an id, and removes it on destruction unless commit() has
 * cleared that id.
 */
#include "account/secret_store.h"

#include "account/encoding.h"
#include "account/failure.h"

namespace zxaccount {

PendingSecretGuard::~PendingSecretGuard()
{
    if (!m_id.isEmpty())
        m_secrets.remove(m_id);
}

Result<QByteArray> PendingSecretGuard::createKey(const QString &id)
{
    const QByteArray key = randomBytes(32);
    if (key.isEmpty())
        return failed(sentence::storageUnavailable);
    if (const Result<> written = m_secrets.write(id, key); !written)
        return failed(written.error());
    // Set only after the write succeeded, so a failed write does not make the destructor remove
    // this id.
    m_id = id;
    return key;
}

} // namespace zxaccount
