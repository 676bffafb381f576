#pragma once

#include "services/public_key.h"

#include <optional>

// The AES-128 key of one run of the editor. Outside of memory it exists only wrapped, so that the
// collector alone can read the events.
class Encryption
{
public:
    // Nothing without random bytes, or with a collector's key that is no good.
    static std::optional<Encryption> create(const PublicKey &collectorKey);

    const QByteArray &wrappedKey() const { return m_wrappedKey; }
    // A random initialisation vector, then the text in CBC mode.
    std::optional<QByteArray> encrypt(const QByteArray &text) const;

private:
    Encryption() = default;

    QByteArray m_sessionKey, m_wrappedKey;
};
