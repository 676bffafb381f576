#pragma once

#include "account/config.h"

#include <QJsonObject>
#include <QUrl>

#include <vector>

// Which URLs the account trusts, and how much of a URL its log may tell.
namespace zxaccount {

// HTTPS, or plain HTTP that stays on this computer; no user name and no fragment.
bool mayCarryCredentials(const QUrl &url);

// The same scheme, host and port as written, and no user name or fragment in the candidate.
bool sameOrigin(const QString &candidate, const QString &reference);

// The services of a configuration, for naming their endpoints in the log.
class KnownServices
{
public:
    KnownServices() = default;
    explicit KnownServices(const Config &config);

    // "endpoint": the URL without query and ids, or "{redacted}" unless it is a known route.
    // "service": whose it is, where that is known.
    QJsonObject describeEndpoint(const QString &url) const;

private:
    struct Service {
        QString label;
        QUrl base;
    };

    std::vector<Service> m_services; // the longest path first
};

} // namespace zxaccount
