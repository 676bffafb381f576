/*
 * Decides whether a signed token of three dot-separated parts may be believed, and hands out its
 * claims if so. verifyToken splits the text, parses header and claims, picks the key that the
 * header names from the key set, and checks the signature before the type, the parties and, last,
 * the times. The helpers keep no state; key set, expectations and clock come from the caller. The
 * code "token_expired" comes only from the time check, and so only for a token that has passed the
 * rest.
 */
#include "account/token_verifier.h"

#include "account/config.h"
#include "account/ed25519.h"
#include "account/encoding.h"
#include "account/strict_json.h"

#include <QJsonArray>

namespace zxaccount {
namespace {

constexpr int maxTokenLength = 32768;
constexpr int clockAllowance = 120; // seconds that the issuer's clock may be ahead

bool isAbsentOr(const QJsonValue &member, const char *text)
{
    // A member that is present but null or a number is neither undefined nor equal to the text, so
    // it is refused.
    return member.isUndefined() || member == text;
}

// A token must not bring its own key, nor rules that are unknown here.
bool isPlainHeader(const QJsonObject &header)
{
    for (const char *const name : {"crit", "jku", "jwk", "x5u"}) {
        if (header.contains(name))
            return false;
    }
    // The algorithm is fixed here, not chosen by the token: "none" or "HS256" ends at this line. A
    // kid that is absent or no string reads as empty.
    return header["alg"] == "EdDSA" && !header["kid"].toString().isEmpty();
}

// Empty unless the set has exactly one key of that id, and that key is for signatures.
QJsonObject signingKey(const QJsonObject &keySet, const QJsonValue &id)
{
    const QJsonArray keys = keySet["keys"].toArray();
    const auto hasId = [&](const QJsonValue &key) { return key["kid"] == id; };
    // The count of one also guarantees that find_if below finds an element to dereference.
    if (std::count_if(keys.begin(), keys.end(), hasId) != 1)
        return {};
    const QJsonValue key = *std::find_if(keys.begin(), keys.end(), hasId);
    const bool signs = isAbsentOr(key["alg"], "EdDSA") && isAbsentOr(key["use"], "sig");
    return signs ? key.toObject() : QJsonObject();
}

bool isOfType(const QJsonValue &type, const QJsonObject &claims, const ExpectedToken &expected)
{
    if (!expected.type.isEmpty())
        return type == expected.type;
    // Identity and access tokens may come from the same issuer, so token_use, where present, has
    // to agree with the kind.
    if (expected.audience == clientId)
        return type == "JWT" && isAbsentOr(claims["token_use"], "id");
    return (type == "JWT" || type == "at+jwt") && isAbsentOr(claims["token_use"], "access");
}

bool namesParties(const QJsonObject &claims, const ExpectedToken &expected)
{
    const QJsonValue audience = claims["aud"];
    // The audience may be one string or an array; toArray() of a string is empty, so each form is
    // matched by one side.
    return (audience == expected.audience || audience.toArray().contains(expected.audience)) &&
           claims["iss"] == expected.issuer && !claims["sub"].toString().isEmpty() &&
           !claims["sid"].toString().isEmpty();
}

Result<QJsonObject> inItsTime(const QJsonObject &claims, qint64 now)
{
    const auto issued = exactCount(claims["iat"]), expires = exactCount(claims["exp"]);
    // Without nbf the issue time stands in. An nbf that is present but malformed gives no value
    // and fails below.
    const auto begins = claims.contains("nbf") ? exactCount(claims["nbf"]) : issued;
    if (!issued || !expires || !begins)
        return failed("invalid_token");
    // With now = 1000, an iat of 1120 passes and 1121 fails. The allowance does not stretch the
    // end: an exp of 1000 has expired, 1001 has not.
    if (std::max(*issued, *begins) > now + clockAllowance || std::max(now, *issued) >= *expires)
        return failed("token_expired");
    return claims;
}

} // namespace

Result<QJsonObject> verifyToken(const QString &token, const QJsonObject &keySet,
                                const ExpectedToken &expected, qint64 now)
{
    if (token.size() > maxTokenLength || token.count('.') != 2)
        return failed("invalid_token");
    const QStringList segments = token.split('.');
    const auto header = parseJsonObject(base64UrlDecodeStrict(segments[0]));
    const auto claims = parseJsonObject(base64UrlDecodeStrict(segments[1]));
    if (!header || !claims || !isPlainHeader(*header))
        return failed("invalid_token");

    // The signature covers the encoded segments as received; encoding the parsed JSON again could
    // give other bytes.
    const QByteArray signedText = (segments[0] + '.' + segments[1]).toLatin1();
    const QJsonObject key = signingKey(keySet, header->value("kid"));
    if (!ed25519VerifyJwk(signedText, base64UrlDecodeStrict(segments[2]), key) ||
        !isOfType(header->value("typ"), *claims, expected) || !namesParties(*claims, expected))
        return failed("invalid_token");
    return inItsTime(*claims, now);
}

} // namespace zxaccount
