#include "mcp-common/base_url.h"

#include <QUrl>

std::optional<QByteArray> loopbackOrigin(const QString &baseUrl)
{
    const QUrl url(baseUrl);
    const QStringList loopbackHosts{"127.0.0.1", "localhost", "::1"};
    if (!url.isValid() || url.scheme() != "http" || !loopbackHosts.contains(url.host()))
        return {};
    return url.toEncoded(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery |
                         QUrl::RemoveFragment);
}
