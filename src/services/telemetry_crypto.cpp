#include "services/telemetry_crypto.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <memory>

namespace {

constexpr int blockSize = 16; // bytes; the key and the initialisation vector have as many

std::optional<QByteArray> randomBlock()
{
    QByteArray block(blockSize, '\0');
    if (RAND_bytes(writableBytesOf(block), blockSize) != 1)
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
    const std::optional<QByteArray> vector = randomBlock();
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    if (!vector || !cipher ||
        !EVP_EncryptInit_ex(cipher.get(), EVP_aes_128_cbc(), nullptr, bytesOf(m_sessionKey),
                            bytesOf(*vector)))
        return {};

    QByteArray blocks((text.size() / blockSize + 1) * blockSize, '\0'); // padded
    uchar *const out = writableBytesOf(blocks);
    int written = 0;
    if (!EVP_EncryptUpdate(cipher.get(), out, &written, bytesOf(text), text.size()) ||
        !EVP_EncryptFinal_ex(cipher.get(), out + written, &written))
        return {};
    return *vector + blocks;
}
