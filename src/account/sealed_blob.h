#pragma once

#include <QByteArray>

#include <optional>

// AES-256-GCM with a 32-byte key. A blob is the nonce (12 bytes), the tag (16) and the ciphertext.
// It opens only with the associated data that it was sealed with.
namespace zxaccount {

// Empty after a failure.
QByteArray aesGcmSeal(const QByteArray &plaintext, const QByteArray &key,
                      const QByteArray &associatedData);
std::optional<QByteArray> aesGcmOpen(const QByteArray &blob, const QByteArray &key,
                                     const QByteArray &associatedData);

} // namespace zxaccount
