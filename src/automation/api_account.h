#pragma once

#include "account/config.h"
#include "account/failure.h"
#include "automation/api_values.h"

#include <functional>

// What the local API asks of the user's account. Both block, and are called on its workers.
struct ApiAccount {
    // The three texts name the credential that zentrix-augury found in the account's store.
    using Renew =
        std::function<zxaccount::Outcome<>(const QString &installation, const QString &generation,
                                           const QString &credentialRevision, bool force)>;

    std::function<bool()> isSignedIn;
    Renew renewAuguryCredentials;
};

ApiAccount accountInKeyring(const zxaccount::Config &config);

// For zentrix-augury, which cannot renew its credential by itself.
ApiReply apiRenewAuguryCredentials(const ApiAccount &account, const QByteArray &body);
