/*
 * Turns raw Ed25519 keys into JWKs, signatures and compact JWS by way of OpenSSL's EVP functions.
 * Each operation loads its key anew through loadKey() and frees it on return. signProof() rests on
 * signJws() and that on ed25519Sign(), so an unusable key comes out at the top as an empty string.
 */
#include "account/ed25519.h"

#include "account/encoding.h"
#include "core/openssl_bytes.h"

#include <openssl/evp.h>

namespace zxaccount {
namespace {

constexpr int keyBytes = 32, signatureBytes = 64;

// Null for bytes of another length than a key's.
Owned<EVP_PKEY> loadKey(decltype(EVP_PKEY_new_raw_public_key) load, const QByteArray &bytes)
{
    // `load` is OpenSSL's raw loader for either private or public keys, which share one signature.
    // It is told to read 32 bytes whatever the array holds, so the length must be checked first.
    if (bytes.size() != keyBytes)
        return {nullptr, EVP_PKEY_free};
    return {load(EVP_PKEY_ED25519, nullptr, readable(bytes), keyBytes), EVP_PKEY_free};
}

Owned<EVP_MD_CTX> newContext() { return {EVP_MD_CTX_new(), EVP_MD_CTX_free}; }

} // namespace

QJsonObject publicJwk(const QByteArray &privateKey)
{
    const auto key = loadKey(EVP_PKEY_new_raw_private_key, privateKey);
    QByteArray publicKey(keyBytes, 0);
    // Goes in as the room in the buffer and comes back as the length written.
    size_t size = keyBytes;
    if (!key || EVP_PKEY_get_raw_public_key(key.get(), writable(publicKey), &size) != 1)
        return {};
    return {
        {"crv", "Ed25519"                 },
        {"kty", "OKP"                     },
        {"x",   base64UrlEncode(publicKey)}
    };
}

QString jwkThumbprint(const QJsonObject &jwk)
{
    // Other members of the JWK, such as "kid", don't change the thumbprint.
    return digestOf(compactJson(pick(jwk, {"crv", "kty", "x"})));
}

QByteArray ed25519Sign(const QByteArray &message, const QByteArray &privateKey)
{
    const auto key = loadKey(EVP_PKEY_new_raw_private_key, privateKey);
    const auto context = newContext();
    QByteArray signature(signatureBytes, 0);
    size_t size = signatureBytes;
    // Ed25519 does its own hashing, so no digest is named, and OpenSSL takes the message in a
    // single call without updates.
    const bool isSigned =
        key && context &&
        EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
        EVP_DigestSign(context.get(), writable(signature), &size, readable(message),
                       message.size()) == 1;
    return isSigned ? signature : QByteArray();
}

bool ed25519VerifyJwk(const QByteArray &message, const QByteArray &signature,
                      const QJsonObject &jwk)
{
    // The signature's length is checked here because the verification below reads 64 bytes of it
    // regardless.
    if (jwk["kty"] != "OKP" || jwk["crv"] != "Ed25519" || jwk.contains("d") ||
        signature.size() != signatureBytes)
        return false;
    const auto key =
        loadKey(EVP_PKEY_new_raw_public_key, base64UrlDecodeStrict(jwk["x"].toString()));
    const auto context = newContext();
    return key && context &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), readable(signature), signatureBytes, readable(message),
                            message.size()) == 1;
}

QString signJws(const QJsonObject &header, const QJsonObject &claims, const QByteArray &privateKey)
{
    // The signature covers the encoded text exactly as it is sent, so a verifier needn't rebuild
    // the JSON.
    const QString input =
        base64UrlEncode(compactJson(header)) + '.' + base64UrlEncode(compactJson(claims));
    const QByteArray signature = ed25519Sign(input.toLatin1(), privateKey);
    return signature.isEmpty() ? QString() : input + '.' + base64UrlEncode(signature);
}

QString signProof(const QString &type, const QJsonObject &claims, const QByteArray &privateKey)
{
    const QJsonObject header{
        {"alg", "EdDSA"              },
        {"typ", type                 },
        {"jwk", publicJwk(privateKey)}
    };
    return signJws(header, claims, privateKey);
}

} // namespace zxaccount
