#pragma once

#include "account/augury_context.h"
#include "augury-proxy/upstream.h"

// What every kind of request to the hosted service starts from.
namespace zxaugury {

using mcp_stdio_http::ForwardOptions;
using mcp_stdio_http::MessageFacts;
using mcp_stdio_http::UpstreamResponse;

using SecretStoreFactory = std::function<std::unique_ptr<zxaccount::SecretStore>()>;

constexpr int shortRequestMs = 15000; // for whatever the service answers without working on it

// The account, with an access to the keyring that lives for one request.
struct Account {
    Account(const zxaccount::Config &config, const SecretStoreFactory &makeSecrets)
        : secrets(makeSecrets()), client(config, *secrets)
    {}

    const std::unique_ptr<zxaccount::SecretStore> secrets;
    const zxaccount::Client client;
};

// False once the user has signed out, or in again.
bool isSameContext(const zxaccount::AuguryState &one, const zxaccount::AuguryState &other);
// The state as it is stored now, if it is still of that context.
std::optional<zxaccount::AuguryState> reload(const Account &account,
                                             const zxaccount::AuguryState &augury);

UpstreamResponse post(const mcp_stdio_http::UpstreamOptions &service, const std::string &body,
                      const ForwardOptions &options);
std::optional<QJsonObject> parseAnswer(const std::string &text);
// Whether the service says that it can't tell what became of an operation.
bool isExecutionStatus(const QJsonObject &answer);

} // namespace zxaugury
