/*
 * Encrypts texts with a random session key, which create() draws and wraps with the collector's
 * public key. An object is handed out only when both have worked, so encrypt() can count on its
 * key.
 */
#include "services/encryption.h"

#include "core/openssl_bytes.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

namespace {

constexpr int blockSize = 16; // bytes; the key and the initialisation vector have as many

std::optional<QByteArray> randomBlock()
{
    QByteArray block(blockSize, '\0');
    if (RAND_bytes(writable(block), blockSize) != 1)
        return {};
    return block;
}

} // namespace

std::optional<Encryption> Encryption::create(const PublicKey &collectorKey)
{
    const std::optional<QByteArray> sessionKey = randomBlock();
    if (!sessionKey)
        return {};
    Encryption encryption;
    encryption.m_sessionKey = *sessionKey;
    encryption.m_wrappedKey = collectorKey.encrypt(*sessionKey);
    if (encryption.m_wrappedKey.isEmpty())
        return {};
    return encryption;
}

std::optional<QByteArray> Encryption::encrypt(const QByteArray &text) const
{
    // A new vector for each text keeps equal texts from looking equal once encrypted. It goes in
    // front of the result because decryption needs it.
    const std::optional<QByteArray> vector = randomBlock();
    const Owned<EVP_CIPHER_CTX> cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    if (!vector || !cipher ||
        !EVP_EncryptInit_ex(cipher.get(), EVP_aes_128_cbc(), nullptr, readable(m_sessionKey),
                            readable(*vector)))
        return {};

    // Padding adds 1 to 16 bytes: a text of 5 bytes takes 16, one of 16 bytes takes 32.
    QByteArray blocks((text.size() / blockSize + 1) * blockSize, '\0'); // padded
    uchar *const out = writable(blocks);
    int written = 0;
    if (!EVP_EncryptUpdate(cipher.get(), out, &written, readable(text), text.size()) ||
        !EVP_EncryptFinal_ex(cipher.get(), out + written, &written))
        return {};
    return *vector + blocks;
}
