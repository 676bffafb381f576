#pragma once

#include <QString>

namespace zxaccount {

// The name by which the sign-in service knows the editor.
constexpr char clientId[] = "zentrix-editor";

// Where the account's services are and where its state is kept.
struct Config {
    QString authIssuer;      // the sign-in service: an origin, without a final slash
    QString serviceUrl;      // the account service ("Box")
    QString accountPageUrl;  // the account's web page
    QString serviceResource; // the audience of access tokens
    QString serviceUrl2;     // equal to serviceUrl
    QString jwksUrl;
    QString stateDir; // the account database and the lock files
    QString editorVersion;
    QString auguryMcpUrl; // empty: no Augury credential is fetched
};

// What the editor and zentrix-augury both use.
Config defaultConfig();

// The URL of a route of the account service; `path` begins with a slash.
QString serviceEndpoint(const Config &config, const QString &path);

} // namespace zxaccount
