/*
 * Supplies time, randomness, base64url, SHA-256 and small JSON and text checks. The functions
 * build on one another: randomToken() encodes randomBytes(), and digestOf() encodes a sha256().
 */
#include "account/encoding.h"

#include "core/openssl_bytes.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QRegularExpression>

#include <openssl/rand.h>

namespace zxaccount {

qint64 nowMs() { return QDateTime::currentMSecsSinceEpoch(); }

qint64 nowSeconds() { return nowMs() / 1000; }

std::optional<qint64> secondsUntil(const QJsonValue &isoDateTime)
{
    // The result is negative once the time has passed.
    const QDateTime time = QDateTime::fromString(isoDateTime.toString(), Qt::ISODate);
    return time.isValid() ? std::optional(time.toSecsSinceEpoch() - nowSeconds()) : std::nullopt;
}

QByteArray randomBytes(int count)
{
    QByteArray bytes(count, 0);
    const bool isFilled = RAND_bytes(writable(bytes), count) == 1;
    // A failed generator yields nothing, not the zeros the array began with.
    return isFilled ? bytes : QByteArray();
}

QString randomToken() { return base64UrlEncode(randomBytes(32)); }

QString base64UrlEncode(const QByteArray &bytes)
{
    return bytes.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}

QByteArray base64UrlDecodeStrict(const QString &text)
{
    const QByteArray bytes = QByteArray::fromBase64(text.toLatin1(), QByteArray::Base64UrlEncoding);
    // Qt's decoder skips characters it doesn't know, so the result is encoded again and compared.
    // "QQ==" decodes to "A", which encodes as "QQ", and is therefore refused.
    return base64UrlEncode(bytes) == text ? bytes : QByteArray();
}

QByteArray sha256(const QByteArray &bytes)
{
    return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256);
}

QString digestOf(const QByteArray &bytes) { return base64UrlEncode(sha256(bytes)); }

QJsonObject pick(const QJsonObject &object, std::initializer_list<const char *> names)
{
    QJsonObject picked;
    // Inserting an undefined value adds no member, which is how missing names drop out.
    for (const char *const name : names)
        picked.insert(name, object[name]);
    return picked;
}

bool matchesIdentifier(const QString &text, const QString &prefix)
{
    // 32 bytes are 256 bits, at 6 per character 43 characters. Unlike `$`, `\z` allows no final
    // line break.
    static const QRegularExpression token(R"(\A[A-Za-z0-9_-]{43}\z)");
    return text.startsWith(prefix) && token.match(text.mid(prefix.size())).hasMatch();
}

} // namespace zxaccount
