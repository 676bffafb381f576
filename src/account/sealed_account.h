#pragma once

#include "account/account_context.h"
#include "core/result.h"

#include <QMap>

// The account's state as its database holds it. Pending operations and queued revocations are rows
// of their own; each blob opens only in the vault and the row that it was sealed for.
namespace zxaccount {

constexpr char revokeOperation[] = "revoke_installation";

struct SealedAccount {
    using Rows = QMap<QString, QByteArray>;

    QByteArray state;
    Rows pending; // by kind
    Rows outbox;  // by request id
};

Result<SealedAccount> sealAccount(const AccountContext &context, const QByteArray &vaultKey);

struct UnsealedAccount {
    QJsonObject state;
    QString damage; // about the first row that was left out because it did not open
};

Result<UnsealedAccount> unsealAccount(const SealedAccount &sealed, const QString &vaultId,
                                      const QByteArray &vaultKey);

} // namespace zxaccount
