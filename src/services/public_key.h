#pragma once

#include <QByteArray>

// The public half of an RSA key pair. With bytes that are no such key, nothing verifies and nothing
// can be encrypted.
struct PublicKey {
    QByteArray der; // a PKCS#1 RSAPublicKey

    // RSA-PSS with SHA-256 and the longest salt that the key allows.
    bool verifies(const QByteArray &message, const QByteArray &signature) const;
    // RSA-OAEP with SHA-256. Empty when it fails.
    QByteArray encrypt(const QByteArray &secret) const;
};
