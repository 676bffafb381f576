#pragma once

#include "services/service_host.h"

#include <QDateTime>
#include <QObject>
#include <QUrl>

#include <optional>

struct WebResponse;

// Downloads the latest parameter catalog and makes it the one in use. Any failure leaves the
// catalog as it is.
class CatalogUpdate : public QObject
{
    Q_OBJECT

public:
    // Adds the "Tools" menu. Its usage events are recorded only while `isTelemetryOn`.
    CatalogUpdate(const ServiceHost &host, std::function<bool()> isTelemetryOn);

    void setLocation(const QUrl &url) { m_location = url; }
    void updateParameterDatabase();

signals:
    void catalogChanged();

private:
    struct Outcome;

    std::optional<WebResponse> download(const QDateTime &installedRelease) const;
    Outcome takeOver(const std::optional<WebResponse> &response, const QDateTime &installedRelease);

    const ServiceHost m_host;
    const std::function<bool()> m_isTelemetryOn;
    QUrl m_location;
};
