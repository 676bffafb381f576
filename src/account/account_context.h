#pragma once

#include <QJsonObject>

namespace zxaccount {

// The stored account as it was read. It can be saved only while the counters in the database are
// still the same.
struct AccountContext {
    qint64 generation = 0; // grows whenever the account is invalidated or reset
    qint64 revision = 0;   // grows with every write
    QString vault;         // keyring id of the key that seals the state; empty: nothing is stored
    QString signer;        // keyring id of the installation's private key
    QJsonObject state;
    QJsonObject auguryCredential; // to go into the Augury context with the next save
};

} // namespace zxaccount
