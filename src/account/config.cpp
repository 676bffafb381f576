/*
 * Builds the settings that the account code starts from, putting fixed paths behind the hosts that
 * the product constants name. defaultConfig() uses serviceEndpoint() itself, so serviceUrl must be
 * set before jwksUrl.
 */
#include "account/config.h"

#include "product.h"

#include <QStandardPaths>

namespace zxaccount {

Config defaultConfig()
{
    const QString site = product::accountSite;
    Config config;
    config.authIssuer = product::signInService;
    config.serviceUrl = config.serviceResource = config.serviceUrl2 = site + "/zentrix/box/";
    config.accountPageUrl = site + "/account/";
    config.jwksUrl = serviceEndpoint(config, "/.well-known/jwks.json");
    config.stateDir = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + '/' +
                      product::dataFolder + "/account";
    config.editorVersion = product::version;
    config.auguryMcpUrl =
        product::augurySite + QString("/zentrix/augury/v%1/mcp").arg(config.editorVersion);
    return config;
}

QString serviceEndpoint(const Config &config, const QString &path)
{
    // Avoids a double slash: "/zentrix/box/" and "/a" give "/zentrix/box/a".
    return config.serviceUrl + (config.serviceUrl.endsWith('/') ? path.mid(1) : path);
}

} // namespace zxaccount
