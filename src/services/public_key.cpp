#include "services/public_key.h"

#include "core/openssl_bytes.h"

#include <QCryptographicHash>

#include <openssl/evp.h>
#include <openssl/rsa.h>

namespace {

using Context = Owned<EVP_PKEY_CTX>;

Context makeContext(const QByteArray &der)
{
    const uchar *bytes = readable(der);
    EVP_PKEY *const key = d2i_PublicKey(EVP_PKEY_RSA, nullptr, &bytes, der.size());
    Context context(key ? EVP_PKEY_CTX_new(key, nullptr) : nullptr, EVP_PKEY_CTX_free);
    EVP_PKEY_free(key); // the context holds it now
    return context;
}

} // namespace

bool PublicKey::verifies(const QByteArray &message, const QByteArray &signature) const
{
    const QByteArray digest = QCryptographicHash::hash(message, QCryptographicHash::Sha256);
    const Context context = makeContext(der);
    return context && EVP_PKEY_verify_init(context.get()) > 0 &&
           EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PSS_PADDING) > 0 &&
           EVP_PKEY_CTX_set_signature_md(context.get(), EVP_sha256()) > 0 &&
           EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), RSA_PSS_SALTLEN_MAX) > 0 &&
           EVP_PKEY_verify(context.get(), readable(signature), signature.size(), readable(digest),
                           digest.size()) == 1;
}

QByteArray PublicKey::encrypt(const QByteArray &secret) const
{
    const Context context = makeContext(der);
    if (!context)
        return {};
    QByteArray encrypted(EVP_PKEY_get_size(EVP_PKEY_CTX_get0_pkey(context.get())), '\0');
    std::size_t size = encrypted.size();
    const bool isEncrypted =
        EVP_PKEY_encrypt_init(context.get()) > 0 &&
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) > 0 &&
        EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256()) > 0 &&
        EVP_PKEY_CTX_set_rsa_mgf1_md(context.get(), EVP_sha256()) > 0 &&
        EVP_PKEY_encrypt(context.get(), writable(encrypted), &size, readable(secret),
                         secret.size()) > 0;
    return isEncrypted ? encrypted : QByteArray();
}
