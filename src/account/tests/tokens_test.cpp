/*
 * Tests the building blocks under the account code: signing and verifying tokens, sealing data,
 * and strict reading of Base64url and JSON. Fixed values from another implementation anchor the
 * formats, so a mistake made in both directions at once would still show. The other tests make
 * their own input with the same key and alter one thing at a time. Tokens go through verdict,
 * which verifies them at a fixed time and gives the outcome as text.
 */
#include "account/config.h"
#include "account/ed25519.h"
#include "account/sealed_blob.h"
#include "account/strict_json.h"
#include "account/tests/outcomes.h"
#include "account/token_verifier.h"

#include <QJsonArray>
#include <QTest>

using namespace zxaccount;

namespace {

// The values that go with this key were made by Node.js and its package "jose".
const QByteArray key =
    QByteArray::fromHex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
const QJsonObject jwk = json("{'kid': 'k', 'kty': 'OKP', 'crv': 'Ed25519', 'x': "
                             "'A6EHv_POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg'}");
const QString foreignToken =
    "eyJraWQiOiJrIiwiYWxnIjoiRWREU0EiLCJ0eXAiOiJhdCtqd3QifQ."
    "eyJzdWIiOiJ1Iiwic2lkIjoicyIsImlzcyI6ImkiLCJhdWQiOiJhIiwiaWF0IjoxMDAwLCJleHAiOjIwMDB9."
    "a2me4DgKKd-E0pTLS2Qw5UTB3pkbYe_W-O_NBmGqZ7a2m8WYeRU04RZ2sFui8b7OfCevEaZP8O7BMgutjKh0Ag";
const QString foreignProof =
    "eyJhbGciOiJFZERTQSIsImp3ayI6eyJjcnYiOiJFZDI1NTE5Iiwia3R5IjoiT0tQIiwieCI6IkE2RUh2X1BPRUw0ZGNOMF"
    "k1MHZBbVdmazFqQ2JwUTFmSGR5R1pCSlZNYmcifSwidHlwIjoiZHBvcCtqd3QifQ."
    "eyJodG0iOiJQT1NUIiwiaWF0IjoxNzAwMDAwMDAwLCJuYW1lIjoiw6kifQ."
    "pRGcj4zgupwhjMDBwxbVSE2YsYz9t3Z1cN488ajzqYPQtGaFtPvdaglOfoAmWs7KoknMzACglOPU-hT1sKAgBQ";
const QByteArray foreignBlob =
    QByteArray::fromHex("05a729976643637748e7c3b712bdc2ea59d2daaa8d042bb67e2a04c47be3532fb097ff");

// The time is passed in as 1500, so results do not depend on the clock. The issuer is "i"; keys
// and audience can be replaced by the caller.
QString verdict(const QString &token, const QJsonArray &keys = {jwk}, const QString &audience = "a")
{
    return told(verifyToken(token,
                            {
                                {"keys", keys}
    },
                            {"i", audience}, 1500));
}

} // namespace

class TokensTest : public QObject
{
    Q_OBJECT

private slots:
    void agreesWithAnotherImplementation()
    {
        QCOMPARE(jwkThumbprint(jwk), "1IG2tMH7J2wbJZnOf8LJzQitKf7LMvoAElsuDMVM54Y");
        QCOMPARE(verdict(foreignToken), "ok");
        // Ed25519 signatures are deterministic, so the whole proof can be compared as text. The
        // order of the members here does not matter, since QJsonObject does not keep it.
        QCOMPARE(
            signProof("dpop+jwt", json("{'name': 'é', 'iat': 1700000000, 'htm': 'POST'}"), key),
            foreignProof);
        QCOMPARE(aesGcmOpen(foreignBlob, key, "vault-x").value(), R"({"a":1})");
    }

    void sealNoticesEveryChange()
    {
        const QByteArray blob = aesGcmSeal("text", key, "here");
        QCOMPARE(aesGcmOpen(blob, key, "here").value(), "text");
        // Sealing the same text twice must give different blobs, so tests cannot compare sealed
        // data with a fixed value.
        QVERIFY(blob != aesGcmSeal("text", key, "here"));
        // An empty text is a valid content: the result holds an empty value, which differs from
        // the missing one after a failure.
        QCOMPARE(aesGcmOpen(aesGcmSeal({}, key, {}), key, {}).value(), "");
        QVERIFY(!aesGcmOpen(blob, key, "there"));
        // Flips the lowest bit of one byte after another, then tries each shorter length from 0
        // on, so no part of the blob escapes the check.
        for (int i = 0; i < blob.size(); ++i) {
            QVERIFY(!aesGcmOpen(QByteArray(blob).replace(i, 1, QByteArray(1, blob[i] ^ 1)), key,
                                "here"));
            QVERIFY(!aesGcmOpen(blob.left(i), key, "here"));
        }
    }

    void refusesKeysOfOtherLengths()
    {
        // One byte less and one more than the 32 needed. Sealing and signing report this by an
        // empty result, which callers have to check for.
        for (const QByteArray &odd : {key.left(31), key + 'x'}) {
            QVERIFY(aesGcmSeal("text", odd, {}).isEmpty() &&
                    !aesGcmOpen(foreignBlob, odd, "vault-x"));
            QVERIFY(publicJwk(odd).isEmpty() && signJws({}, {}, odd).isEmpty());
        }
    }

    void readsOnlyCanonicalText()
    {
        // "-", "_" and "8" are 62, 63 and 60, in bits 111110 111111 111100. The first 16 bits give
        // fb ff and the two left over are zero.
        QCOMPARE(base64UrlDecodeStrict("-_8"), "\xfb\xff");
        // In "AB" the four bits left over are 0001, not zero, so it would be a second spelling of
        // "AA". The others have padding, an impossible length, white space or the ordinary Base64
        // alphabet.
        for (const char *const text : {"AB", "AA==", "A", "A A", "AA\n", "+/8"})
            QVERIFY2(base64UrlDecodeStrict(text).isEmpty(), text);
        QVERIFY(matchesIdentifier("zxi_" + randomToken(), "zxi_"));
        QVERIFY(!matchesIdentifier("zxi_" + randomToken() + '\n', "zxi_"));
    }

    void readsStrictJson_data()
    {
        QTest::addColumn<QByteArray>("text");
        QTest::addColumn<bool>("isRead");
        const auto row = [](const char *name, const QByteArray &text, bool isRead) {
            QTest::newRow(name) << text << isRead;
        };
        row("a name again inside", R"({"a":{"a":1},"b":[{"a":1},{"a":1}]})", true);
        row("byte-order mark", "\xef\xbb\xbf{}", true);
        // leftJustified pads with spaces, which JSON allows after the value, so this row and the
        // next differ in length alone. The limit of 1,048,576 bytes is inclusive.
        row("1 MiB", QByteArray("{}").leftJustified(1 << 20), true);
        row("a byte more", QByteArray("{}").leftJustified((1 << 20) + 1), false);
        row("a name twice in an array", R"({"b":[{"a":1,"\u0061":2}]})", false);
        row("a name twice around an object", R"({"a":{"b":1},"a":2})", false);
        row("array", "[]", false);
        row("second value", "{}{}", false);
        row("trailing comma", R"({"a":1,})", false);
        // The length is given because the zero byte would otherwise end the literal after "{}".
        row("zero byte", QByteArray("{}\0x", 4), false);
        row("no UTF-8", "{\"a\":\"\xff\"}", false);
        // With 800,006 bytes this stays below the size limit, so it is the nesting that gets it
        // refused.
        row("deep", "{\"a\":" + QByteArray(400'000, '[') + QByteArray(400'000, ']') + '}', false);
    }

    void readsStrictJson()
    {
        QFETCH(QByteArray, text);
        QTEST(parseJsonObject(text).has_value(), "isRead");
    }

    void checksToken_data()
    {
        QTest::addColumn<QString>("verdict");
        // An issue time of 1620 passes and 1621 below does not: 120 seconds of leeway on a clock
        // of 1500.
        for (const char *const changes :
             {"{'header': {'typ': 'JWT'}}",
              "{'claims': {'aud': ['b', 'a'], 'token_use': 'access'}}", "{'claims': {'iat': 1620}}",
              "{'key': {'alg': 'EdDSA', 'use': 'sig'}}"})
            QTest::newRow(changes) << "ok";
        // Expiry has no leeway: a token that ends at 1500 is over at 1500. In the last row both
        // times are acceptable alone, but the expiry has to lie after the issue time.
        for (const char *const changes :
             {"{'claims': {'exp': 1500}}", "{'claims': {'iat': 1621}}", "{'claims': {'nbf': 1621}}",
              "{'claims': {'iat': 1600, 'exp': 1600}}"})
            QTest::newRow(changes) << "token_expired";
        // A null removes the member. Expiry times must be whole numbers in range, and a key with a
        // private part "d" is refused even if that is empty.
        for (const char *const changes :
             {"{'header': {'alg': 'none'}}", "{'header': {'kid': 'other'}}",
              "{'header': {'crit': []}}", "{'header': {'jwk': 1}}",
              "{'header': {'typ': 'dpop+jwt'}}", "{'claims': {'aud': ['b']}}",
              "{'claims': {'iss': 'other'}}", "{'claims': {'sid': null}}",
              "{'claims': {'token_use': 'id'}}", "{'claims': {'exp': 2000.5}}",
              "{'claims': {'exp': '2000'}}", "{'claims': {'exp': 1e300}}", "{'key': {'d': ''}}",
              "{'key': {'use': 'enc'}}", "{'key': {'kty': 'EC'}}"})
            QTest::newRow(changes) << "invalid_token";
    }

    void checksToken()
    {
        QJsonObject good = json("{'header': {'alg': 'EdDSA', 'kid': 'k', 'typ': 'at+jwt'}, "
                                "'claims': {'sub': 'u', 'sid': 's', 'iss': 'i', 'aud': 'a', 'iat': "
                                "1000, 'exp': 2000}}");
        good["key"] = jwk;
        const QJsonObject parts = patched(good, json(QTest::currentDataTag()));
        // Signed after the change, so the signature fits the altered token and a refusal comes
        // from the changed member or key.
        const QString token = signJws(parts["header"].toObject(), parts["claims"].toObject(), key);
        QTEST(verdict(token, {parts["key"]}), "verdict");
    }

    void refusesForgeries()
    {
        // Header and claims with an empty signature. The loop also tries a signature borrowed from
        // another text and a fourth, empty part.
        const QString unsignedToken = foreignToken.section('.', 0, 1) + '.';
        for (const QString &token :
             {unsignedToken, unsignedToken + foreignProof.section('.', 2), foreignToken + '.'})
            QCOMPARE(verdict(token), "invalid_token");
        // Two keys with the same "kid" leave it open which one is meant, so the token is refused
        // although either would fit.
        QCOMPARE(verdict(foreignToken, {jwk, jwk}), "invalid_token");
    }

    void tellsIdentityFromAccess()
    {
        const auto typed = [](const char *type) {
            QJsonObject claims =
                json("{'sub': 'u', 'sid': 's', 'iss': 'i', 'iat': 0, 'exp': 2000}");
            claims["aud"] = clientId;
            return signJws(
                {
                    {"alg", "EdDSA"},
                    {"kid", "k"    },
                    {"typ", type   }
            },
                claims, key);
        };
        // With the client itself as audience just the type "JWT" passes, so an access token cannot
        // serve as an identity token. For the audience "a" both types are accepted.
        QCOMPARE(verdict(typed("JWT"), {jwk}, clientId), "ok");
        QCOMPARE(verdict(typed("at+jwt"), {jwk}, clientId), "invalid_token");
    }
};

QTEST_GUILESS_MAIN(TokensTest)
#include "tokens_test.moc"
