/*
 * Makes and checks compact JWS tokens with Ed25519 keys through OpenSSL. A Signer keeps just its
 * seed and derives the key from it on each call; isSignedBy() needs only the token and the public
 * JWK that jwk() gives out. Reading a header or claims checks no signature.
 */
#include "testing/services/jose.h"

#include <QCryptographicHash>
#include <QJsonDocument>
#include <QRandomGenerator>

#include <openssl/evp.h>

#include <memory>

namespace jose {
namespace {

using Key = std::shared_ptr<EVP_PKEY>;
using Context = std::shared_ptr<EVP_MD_CTX>;

QByteArray encoded(const QByteArray &bytes)
{
    // Base64url without padding: the bytes FB FF give "+/8=" and so "-_8". 32 bytes give 43
    // characters.
    return bytes.toBase64().replace('+', '-').replace('/', '_').replace('=', "");
}

QByteArray decoded(const QString &text)
{
    return QByteArray::fromBase64(text.toLatin1().replace('-', '+').replace('_', '/'));
}

// The pointer is borrowed and holds only while `bytes` lives unchanged.
const uchar *raw(const QByteArray &bytes) { return reinterpret_cast<const uchar *>(bytes.data()); }

QByteArray randomSeed()
{
    // Eight words of four bytes make the 32 bytes that an Ed25519 private key has.
    quint32 words[8];
    QRandomGenerator::system()->fillRange(words);
    return {reinterpret_cast<const char *>(words), sizeof words};
}

Key privateKey(const QByteArray &seed)
{
    return {EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, raw(seed), seed.size()),
            EVP_PKEY_free};
}

QJsonObject segment(const QString &token, int index)
{
    // A missing or malformed part gives an empty object, not an error.
    return QJsonDocument::fromJson(decoded(token.section('.', index, index))).object();
}

} // namespace

QString randomId() { return encoded(randomSeed()); }

QString hashOf(const QByteArray &bytes)
{
    return encoded(QCryptographicHash::hash(bytes, QCryptographicHash::Sha256));
}

QJsonObject headerOf(const QString &token) { return segment(token, 0); }

QJsonObject claimsOf(const QString &token) { return segment(token, 1); }

QString thumbprintOf(const QJsonObject &jwk)
{
    // The hash covers exact bytes: the required members in alphabetical order, without spaces.
    // Other members of the JWK, such as a key id, do not count.
    return hashOf(R"({"crv":"Ed25519","kty":"OKP","x":")" + jwk["x"].toString().toUtf8() + "\"}");
}

bool isSignedBy(const QString &token, const QJsonObject &jwk)
{
    const QByteArray x = decoded(jwk["x"].toString());
    // The signature covers the two encoded parts with their dot, as received; encoding the JSON
    // again could change its bytes.
    const QByteArray text = token.section('.', 0, 1).toLatin1();
    const QByteArray signature = decoded(token.section('.', 2));
    const Key key(EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw(x), x.size()),
                  EVP_PKEY_free);
    const Context context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // The key is null when x has the wrong length, so it is tested first. Ed25519 takes no
    // separate digest, hence the null arguments, and a failed check may return 0 or a negative
    // number.
    return key && headerOf(token).value("alg") == "EdDSA" &&
           EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), raw(signature), signature.size(), raw(text),
                            text.size()) == 1;
}

Signer::Signer() : m_seed(randomSeed()) {}

QJsonObject Signer::jwk() const
{
    char x[32];
    size_t size = sizeof x;
    EVP_PKEY_get_raw_public_key(privateKey(m_seed).get(), reinterpret_cast<uchar *>(x), &size);
    return {
        {"kty", "OKP"                          },
        {"crv", "Ed25519"                      },
        {"x",   QString(encoded({x, sizeof x}))}
    };
}

QString Signer::sign(const QJsonObject &header, const QJsonObject &claims) const
{
    // The JSON may be laid out in any way, since what is signed is its encoded form.
    const QByteArray text =
        encoded(QJsonDocument(header).toJson()) + '.' + encoded(QJsonDocument(claims).toJson());
    const Key key = privateKey(m_seed);
    const Context context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    char signature[64];
    size_t size = sizeof signature;
    EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get());
    EVP_DigestSign(context.get(), reinterpret_cast<uchar *>(signature), &size, raw(text),
                   text.size());
    return text + '.' + encoded({signature, sizeof signature});
}

} // namespace jose
