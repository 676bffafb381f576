#pragma once

#include <QJsonObject>

// Ed25519 keys and signatures as JOSE writes them. A private key is its 32-byte seed. An empty
// result is a failure.
namespace zxaccount {

QJsonObject publicJwk(const QByteArray &privateKey);
QString jwkThumbprint(const QJsonObject &jwk); // RFC 7638

QByteArray ed25519Sign(const QByteArray &message, const QByteArray &privateKey);
// A key that carries its private half verifies nothing.
bool ed25519VerifyJwk(const QByteArray &message, const QByteArray &signature,
                      const QJsonObject &jwk);

// A compact JWS of the header and the claims as they are.
QString signJws(const QJsonObject &header, const QJsonObject &claims, const QByteArray &privateKey);
// A compact JWS whose header names the type and carries the public key.
QString signProof(const QString &type, const QJsonObject &claims, const QByteArray &privateKey);

} // namespace zxaccount
