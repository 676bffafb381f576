#pragma once

#include <QByteArray>
#include <QString>

#include <memory>

struct evp_pkey_st;

// The RSA key pair of a service of the maker. Copies share it.
class KeyPair
{
public:
    KeyPair(); // a new one
    // With ZX_OWN_KEYS, the editor of a build knows keys/feed.pem and keys/telemetry.pem.
    explicit KeyPair(const QString &pemFile);

    QByteArray publicKey() const; // PKCS#1, DER
    QByteArray sign(const QByteArray &message) const;
    QByteArray decrypt(const QByteArray &encrypted) const; // empty when it fails

private:
    std::shared_ptr<evp_pkey_st> m_key;
};
