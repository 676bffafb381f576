#pragma once

#include "core/result.h"

#include <memory>

namespace zxaccount {

struct SecretFailure {
    QString message;
    bool isMissing = false; // the keyring has answered, and has no such item
};

// Where the account's keys are kept; its database only names them. For several threads at once.
class SecretStore
{
public:
    virtual ~SecretStore() = default;

    virtual Result<QByteArray, SecretFailure> read(const QString &id) = 0;
    virtual Result<> write(const QString &id, const QByteArray &secret) = 0;
    virtual Result<> remove(const QString &id) = 0; // succeeds where there is no such item
};

// The desktop's keyring. Each call blocks, for 10 seconds at most.
std::unique_ptr<SecretStore> createPlatformSecrets();

// A new key in the keyring, which is removed again unless the database comes to name it.
class PendingSecretGuard
{
public:
    explicit PendingSecretGuard(SecretStore &secrets) : m_secrets(secrets) {}
    ~PendingSecretGuard();
    Q_DISABLE_COPY_MOVE(PendingSecretGuard)

    Result<QByteArray> createKey(const QString &id); // 32 random bytes
    void commit() { m_id.clear(); }

private:
    SecretStore &m_secrets;
    QString m_id;
};

} // namespace zxaccount
