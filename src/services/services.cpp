#include "services/services.h"

#include "base/settings.h"
#include "base/usage.h"
#include "product.h"
#include "views/commands.h"

#include <QDir>
#include <QOperatingSystemVersion>
#include <QStandardPaths>

namespace {

constexpr Setting<bool> sendAnonymousTelemetry{"sendAnonymousTelemetry", true};
constexpr Setting<QUuid> guid{"guid"};

QUuid installationId()
{
    const QUuid id = guid.value().isNull() ? QUuid::createUuid() : guid.value();
    guid.set(id);
    return id;
}

void recordLaunch(bool sendsTelemetry, bool checksForUpdates)
{
    const QOperatingSystemVersion system = QOperatingSystemVersion::current();
    const QVariantMap event{
        {"p",    product::platform                 },
        {"v",    product::version                  },
        {"t",    sendsTelemetry                    },
        {"u",    checksForUpdates                  },
        {"bca",  QSysInfo::buildCpuArchitecture()  },
        {"cca",  QSysInfo::currentCpuArchitecture()},
        {"ba",   QSysInfo::buildAbi()              },
        {"pt",   QSysInfo::productType()           },
        {"pv",   QSysInfo::productVersion()        },
        {"kt",   QSysInfo::kernelType()            },
        {"kv",   QSysInfo::kernelVersion()         },
        {"osvt", system.type()                     },
        {"osv1", system.majorVersion()             },
        {"osv2", system.minorVersion()             },
        {"osv3", system.microVersion()             },
    };
    recordUsage("launch", event);
}

} // namespace

Services::Services(const ServiceHost &host)
    : m_firmware(host), m_updates(host, m_firmware),
      m_catalog(host, [this] { return isTelemetryOn(); })
{
    connect(&m_catalog, &CatalogUpdate::catalogChanged, this, &Services::catalogChanged);
    host.commands
        .addSwitch(host.commands.menu("menu_Help"), "actionSendAnonymousTelemetry",
                   tr("Send Anonymous &Usage Data"),
                   [this](bool isOn) { onSendAnonymousTelemetryChanged(isOn); })
        .setChecked(isAllowed(sendAnonymousTelemetry));
}

Services::~Services() { stopRecording(); }

void Services::start(const ServiceAddresses &addresses)
{
    openTelemetry(addresses.collector);
    m_catalog.setLocation(addresses.catalog);
    m_updates.loadNewsFeed(addresses.feed);
    recordLaunch(m_telemetry.isEnabled(), m_updates.isAutomatic());
    QTimer::singleShot(1, &m_updates, &UpdateCheck::runStartupUpdateCheck);
}

void Services::wrapUp(std::chrono::milliseconds timeLeft)
{
    stopRecording();
    m_telemetry.wrapUp(timeLeft);
}

// The recorder points at the store only while that is ready; any other is not ours to take away.
void Services::stopRecording()
{
    if (m_telemetry.isReady())
        setUsageRecorder({});
}

bool Services::isTelemetryOn() const { return m_telemetry.isReady() && m_telemetry.isEnabled(); }

void Services::openTelemetry(const EditorTelemetry::Collector &collector)
{
    const QDir folder(QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation));
    folder.mkpath(".");
    if (m_telemetry.open(collector, isAllowed(sendAnonymousTelemetry),
                         folder.filePath("EditorTelemetry.db"), installationId()))
        setUsageRecorder(std::bind_front(&EditorTelemetry::recordEvent, &m_telemetry));
    emit telemetryChanged(isTelemetryOn());
}

void Services::onSendAnonymousTelemetryChanged(bool isOn)
{
    recordUsage("setting_change", {std::pair("t", isOn)});
    m_telemetry.setEnabled(isOn);
    sendAnonymousTelemetry.set(isOn);
    emit telemetryChanged(isTelemetryOn());
}
