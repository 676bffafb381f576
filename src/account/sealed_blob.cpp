/*
 * Encrypts and decrypts byte strings with AES-256-GCM through OpenSSL. Both directions run through
 * one cipher routine, and the direction decides whether the tag is produced or checked. Sealing
 * draws a nonce and puts it and the tag before the ciphertext; opening cuts the blob at the same
 * offsets. A failure comes back as an empty value, without a cause.
 */
#include "account/sealed_blob.h"

#include "account/encoding.h"
#include "core/openssl_bytes.h"

#include <openssl/evp.h>

namespace zxaccount {
namespace {

constexpr int keyBytes = 32, nonceBytes = 12, tagBytes = 16;

enum Direction { Open = 0, Seal = 1 }; // OpenSSL's numbers

// Sealing fills `tag`, opening checks it.
std::optional<QByteArray> runCipher(Direction direction, const QByteArray &input,
                                    const QByteArray &key, const QByteArray &nonce,
                                    const QByteArray &associatedData, QByteArray &tag)
{
    const Owned<EVP_CIPHER_CTX> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EVP_CIPHER_CTX *const cipher = context.get();
    if (!cipher || key.size() != keyBytes || nonce.size() != nonceBytes)
        return {};
    // GCM adds no padding, so the output is exactly as long as the input.
    QByteArray output(input.size(), 0);
    int written = 0;
    // A null `to` makes OpenSSL take the bytes as associated data: authenticated, but not written
    // out.
    const auto feed = [&](const QByteArray &bytes, uchar *to) {
        return EVP_CipherUpdate(cipher, to, &written, readable(bytes), bytes.size()) == 1;
    };
    const auto passTag = [&](int control) {
        return EVP_CIPHER_CTX_ctrl(cipher, control, tagBytes, tag.data()) == 1;
    };
    // The order is fixed by GCM: associated data goes in before the text, the expected tag must be
    // set before the final call when opening, and the new tag exists only after that call when
    // sealing.
    const bool isDone =
        EVP_CipherInit_ex(cipher, EVP_aes_256_gcm(), nullptr, readable(key), readable(nonce),
                          direction) == 1 &&
        feed(associatedData, nullptr) && feed(input, writable(output)) &&
        (direction == Seal || passTag(EVP_CTRL_GCM_SET_TAG)) &&
        EVP_CipherFinal_ex(cipher, writable(output) + output.size(), &written) == 1 &&
        (direction == Open || passTag(EVP_CTRL_GCM_GET_TAG));
    // When opening, the final call fails on a wrong tag, so unverified plaintext is not handed
    // out.
    return isDone ? std::optional(output) : std::nullopt;
}

} // namespace

QByteArray aesGcmSeal(const QByteArray &plaintext, const QByteArray &key,
                      const QByteArray &associatedData)
{
    // If no random bytes come back, the nonce has the wrong size and runCipher refuses it.
    const QByteArray nonce = randomBytes(nonceBytes);
    QByteArray tag(tagBytes, 0);
    const auto ciphertext = runCipher(Seal, plaintext, key, nonce, associatedData, tag);
    return ciphertext ? nonce + tag + *ciphertext : QByteArray();
}

std::optional<QByteArray> aesGcmOpen(const QByteArray &blob, const QByteArray &key,
                                     const QByteArray &associatedData)
{
    // A blob of exactly 28 bytes passes: it is a sealed empty text.
    if (blob.size() < nonceBytes + tagBytes)
        return {};
    QByteArray tag = blob.mid(nonceBytes, tagBytes);
    return runCipher(Open, blob.mid(nonceBytes + tagBytes), key, blob.left(nonceBytes),
                     associatedData, tag);
}

} // namespace zxaccount
