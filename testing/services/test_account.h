#pragma once

#include "account/account_context.h"
#include "account/client.h"
#include "testing/services/account_service.h"
#include "testing/services/memory_secrets.h"

#include <QTemporaryDir>

#include <future>

// A user who opens a page and follows its redirects, on a thread of its own.
class ScriptedBrowser
{
public:
    void open(const QString &url);
    QString lastPage(); // waits until the browser has got there; empty if a page has failed

private:
    std::future<QString> m_visit;
};

// Points at the stand-in. The Augury URL is only there so that credentials are fetched.
zxaccount::Config configFor(const QString &serviceOrigin, const QString &stateDir);

// A whole sign-in with the scripted browser.
zxaccount::Outcome<> signInThroughBrowser(const zxaccount::Client &client,
                                          const QString &computerName = "Studio");

// Everything around an account: service, keyring and an empty folder. To have a user signed in:
//     TestAccount account;
//     QVERIFY(account.signIn());
//     QVERIFY(account.client.setupAuguryCredentials()); // if Augury is to work too
struct TestAccount {
    zxaccount::Outcome<> signIn() const { return signInThroughBrowser(client); }

    QJsonObject snapshot() const { return client.snapshotState().value(); }
    zxaccount::AccountContext stored() const;
    // Overwrites members of the stored state, which is how a test lets time pass.
    void store(const QJsonObject &members) const;

    zxaccount::SecretStore *const realKeyring = nullptr; // in place of `secrets`
    AccountService service{};
    MemorySecrets secrets{};
    const QTemporaryDir folder{};
    const zxaccount::Config config = configFor(service.origin(), folder.filePath("account"));
    const zxaccount::Client client{config, realKeyring ? *realKeyring : secrets};
};
