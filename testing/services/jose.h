#pragma once

#include <QJsonObject>

// Signed tokens from a service's side, made and checked without the account library.
namespace jose {

QString randomId();                      // 43 characters
QString hashOf(const QByteArray &bytes); // SHA-256 as base64url

// The parts of a compact JWS, unchecked.
QJsonObject headerOf(const QString &token);
QJsonObject claimsOf(const QString &token);

// The thumbprint of the public key, by RFC 7638.
QString thumbprintOf(const QJsonObject &jwk);
bool isSignedBy(const QString &token, const QJsonObject &jwk);

// A new Ed25519 key.
class Signer
{
public:
    Signer();

    QJsonObject jwk() const;
    QString sign(const QJsonObject &header, const QJsonObject &claims) const;

private:
    const QByteArray m_seed;
};

} // namespace jose
