/*
 * Plays the private side of an RSA key: it signs with PSS and decrypts OAEP, both with SHA-256,
 * and hands out the public half. The constructors either leave a usable pointer in m_key or end
 * the program when a file yields none.
 */
#include "testing/services/key_pair.h"

#include <QFile>

#include <openssl/pem.h>
#include <openssl/rsa.h>

namespace {

// A key of 2048 bits, on which the buffers of sign() and decrypt() rely. The salt is the longest
// that PSS allows with SHA-256: 256 - 32 - 2 = 222 bytes.
constexpr int keyBytes = 256, saltBytes = 222;

const uchar *in(const QByteArray &bytes) { return reinterpret_cast<const uchar *>(bytes.data()); }
uchar *out(QByteArray &bytes) { return reinterpret_cast<uchar *>(bytes.data()); }

} // namespace

KeyPair::KeyPair()
    : m_key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", std::size_t{keyBytes * 8}), EVP_PKEY_free)
{}

KeyPair::KeyPair(const QString &pemFile)
{
    const std::shared_ptr<BIO> file(BIO_new_file(QFile::encodeName(pemFile), "r"), BIO_free);
    if (file)
        m_key.reset(PEM_read_bio_PrivateKey(file.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
    if (!m_key)
        qFatal("No private key in %s", qPrintable(pemFile));
}

QByteArray KeyPair::publicKey() const
{
    // The first call only measures. The second moves its pointer past what it has written, hence
    // the separate `end`.
    QByteArray der(i2d_PublicKey(m_key.get(), nullptr), '\0');
    uchar *end = out(der);
    i2d_PublicKey(m_key.get(), &end);
    return der;
}

QByteArray KeyPair::sign(const QByteArray &message) const
{
    const std::shared_ptr<EVP_MD_CTX> digest(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_PKEY_CTX *context = nullptr;
    EVP_DigestSignInit(digest.get(), &context, EVP_sha256(), nullptr, m_key.get());
    // The digest context owns `context`, so nothing frees it here. PSS has to be chosen before its
    // salt length can be set.
    EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING);
    EVP_PKEY_CTX_set_rsa_pss_saltlen(context, saltBytes);
    QByteArray signature(keyBytes, '\0');
    std::size_t size = keyBytes;
    EVP_DigestSign(digest.get(), out(signature), &size, in(message), message.size());
    return signature;
}

QByteArray KeyPair::decrypt(const QByteArray &encrypted) const
{
    const std::shared_ptr<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(m_key.get(), nullptr),
                                                EVP_PKEY_CTX_free);
    EVP_PKEY_decrypt_init(context.get());
    // OAEP comes first, since the two digest settings apply to that padding only.
    EVP_PKEY_CTX_ctrl_str(context.get(), "rsa_padding_mode", "oaep");
    EVP_PKEY_CTX_ctrl_str(context.get(), "rsa_oaep_md", "sha256");
    EVP_PKEY_CTX_ctrl_str(context.get(), "rsa_mgf1_md", "sha256");
    QByteArray plain(keyBytes, '\0');
    std::size_t size = keyBytes;
    if (EVP_PKEY_decrypt(context.get(), out(plain), &size, in(encrypted), encrypted.size()) <= 0)
        return {};
    // The buffer has the key's size, while the message is shorter: at most 256 - 2 * 32 - 2 = 190
    // bytes.
    return plain.left(static_cast<int>(size));
}
