/*
 * Sets up, for tests, an account in a temporary folder, a folder of secrets and a fake service.
 * Changes to the account go through changeAccount, which loads it, applies the change and saves it
 * again, so nothing of the account is cached here. Issuing a credential also tells the service
 * which token to accept, and so keeps both sides in step. The free functions at the end build
 * JSON-RPC lines and pick the readable part out of a reply.
 */
#pragma once

#include "account/account_store.h"
#include "account/augury_context.h"
#include "account/ed25519.h"
#include "account/encoding.h"
#include "augury-proxy/tests/folder_secrets.h"
#include "testing/services/fake_augury.h"

#include <QJsonDocument>
#include <QTemporaryDir>

// A failed step of the setup ends the process through qFatal, so no test goes on with a half-made
// account.
inline void must(const Result<> &step)
{
    if (!step)
        qFatal("%s", qPrintable(step.error()));
}

// A user's account as the editor leaves it, and the hosted service that knows of it.
struct User {
    User()
    {
        config.stateDir = home.filePath("account");
        config.auguryMcpUrl = service.url();
    }

    // Saves the account after a change, as the editor does.
    void changeAccount(const std::function<void(zxaccount::AccountContext &)> &change)
    {
        zxaccount::AccountStore store(config);
        zxaccount::AccountContext account = store.load(*secrets).value();
        must(store.ensureVault(account, *secrets));
        // Set before `change` runs, so that a change can still put another generation here.
        account.state["generation"] = QString::number(account.generation);
        change(account);
        must(store.save(account, *secrets));
    }

    // With zero or a negative number the credential has expired from the start: -10 gives an
    // expiresAt ten seconds ago.
    void signIn(int credentialSeconds = 3600)
    {
        using namespace zxaccount;
        const QByteArray key = randomBytes(32);
        const QString jkt = jwkThumbprint(publicJwk(key)), chain = randomToken();
        // The account refers to the key by the name "signer"; the service is given the key's
        // thumbprint, not the key.
        must(secrets->write("signer", key));
        service.enrol(installation, jkt, chain);
        changeAccount([&](AccountContext &account) {
            account.signer = "signer";
            account.state["installation_id"] = installation;
            account.state["jkt"] = jkt;
            // This assigns a whole new object, so the members below have to be added after it.
            account.auguryCredential = issueCredential(credentialSeconds);
            account.auguryCredential["chainToken"] = chain;
            account.auguryCredential["installationId"] = installation;
            account.auguryCredential["keyThumbprint"] = jkt;
            account.auguryCredential["chainPosition"] = 0;
        });
    }

    // The credential is replaced as a whole: the four members that signIn adds to its own are not
    // in the new one.
    void renew()
    {
        changeAccount([&](auto &account) { account.auguryCredential = issueCredential(3600); });
    }

    // The revision is raised before it is used, so the first credential has 1 and the next one 2.
    QJsonObject issueCredential(int seconds)
    {
        const QString token = "zxa_" + zxaccount::randomToken();
        service.acceptOnly(token);
        return {
            {"token",              token                            },
            {"tokenType",          "DPoP"                           },
            {"audience",           "urn:vornik:zentrix:augury"      },
            {"expiresAt",          zxaccount::nowSeconds() + seconds},
            {"credentialRevision", ++credentialRevision             },
        };
    }

    Result<zxaccount::AuguryState> augury() const
    {
        return zxaccount::loadAuguryState({config, *secrets});
    }

    // Loads what is saved now and replaces one member of its state, so the other members stay as
    // they were.
    void changeAugury(const QString &member, const QJsonValue &value) const
    {
        zxaccount::AuguryState changed = augury().value();
        changed.state[member] = value;
        must(zxaccount::saveAuguryState({config, *secrets}, changed));
    }

    // The order of these members matters: keyFolder is made from home, and secrets from keyFolder.
    // They are destroyed in reverse, so the folder goes last.
    const QTemporaryDir home;
    const QString keyFolder = home.filePath("keys");
    const QString installation = "zxi_" + zxaccount::randomToken();
    std::unique_ptr<zxaccount::SecretStore> secrets = std::make_unique<FolderSecrets>(keyFolder);
    FakeAugury service;
    zxaccount::Config config;
    int credentialRevision = 0;
};

// The text is the call's id as well, and comes back as its result.
inline std::string toolCall(const QString &text, const QString &tool = "store",
                            const QString &version = "2025-11-25")
{
    // The three texts are filled in together, so a "%2" inside `text` stays as it is. Nothing is
    // escaped: a quote or a backslash in `text` would break the JSON.
    return QString(R"({"jsonrpc":"2.0", "id":"%1","method":"tools/call","params":{"name":"%2",)"
                   R"("arguments":{"text":"%1"},)"
                   R"("_meta":{"io.modelcontextprotocol/protocolVersion":"%3"}}})")
        .arg(text, tool, version)
        .toStdString();
}

inline std::string cancelOf(const QString &id)
{
    // The id is written as a JSON string, as toolCall writes it; "a" gives "requestId":"a".
    return R"({"jsonrpc":"2.0","method":"notifications/cancelled","params":{"requestId":")" +
           id.toStdString() + "\"}}";
}

// What the user reads of a response: a tool's text, or an error's category. Empty for any other.
inline QString gistOf(const std::string &line)
{
    // Missing members, and a line that is not JSON, read as undefined and so as empty text. That
    // is why the two can simply be joined.
    const QJsonDocument message = QJsonDocument::fromJson(line.c_str());
    return message["result"]["content"][0]["text"].toString() +
           message["error"]["data"]["category"].toString();
}
