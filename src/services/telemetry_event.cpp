#include "services/telemetry_event.h"

#include "core/compact_json.h"
#include "product.h"

namespace {

constexpr int formatVersion = 1;

QString shortText(const QUuid &id)
{
    return id.toRfc4122().toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
}

} // namespace

QByteArray serializeEvent(const TelemetryEvent &event)
{
    const QJsonObject json{
        {"_", event.time.toString(Qt::ISODateWithMs)       },
        {"i", shortText(event.id)                          },
        {"u", event.name                                   },
        {"v", formatVersion                                },
        {"w", product::version                             },
        {"x", shortText(event.launchId)                    },
        {"y", shortText(event.installationId)              },
        {"z", QJsonObject::fromVariantMap(event.properties)},
    };
    return compactJson(json);
}
