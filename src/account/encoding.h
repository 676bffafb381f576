#pragma once

#include "core/compact_json.h"

#include <optional>

// The clock, random values, and the forms in which the account hashes and sends bytes. An empty
// result is a failure.
namespace zxaccount {

// Wall-clock time since 1970. The account stores whole seconds.
qint64 nowMs();
qint64 nowSeconds();
std::optional<qint64> secondsUntil(const QJsonValue &isoDateTime);

QByteArray randomBytes(int count);
QString randomToken(); // 32 random bytes as 43 characters

// Without padding. Only the very text that the encoder would write decodes.
QString base64UrlEncode(const QByteArray &bytes);
QByteArray base64UrlDecodeStrict(const QString &text);

QByteArray sha256(const QByteArray &bytes);
QString digestOf(const QByteArray &bytes); // the SHA-256 in base64url, as proofs carry it

// An object of only the named members; a name that the object lacks is left out.
QJsonObject pick(const QJsonObject &object, std::initializer_list<const char *> names);

// Whether the text is `prefix` and the 43 characters of a random token.
bool matchesIdentifier(const QString &text, const QString &prefix);

} // namespace zxaccount
