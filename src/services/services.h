#pragma once

#include "services/catalog_update.h"
#include "services/editor_telemetry.h"
#include "services/firmware_commands.h"
#include "services/update_check.h"

// Where the maker's services are, and the keys by which they are known.
struct ServiceAddresses {
    UpdateCheck::Source feed;
    QUrl catalog;
    EditorTelemetry::Collector collector;
};

// Updates, news, firmware and telemetry, with their menu entries. Until start() it opens no store,
// reads no feed and asks no host.
class Services : public QObject
{
    Q_OBJECT

public:
    explicit Services(const ServiceHost &host);
    ~Services() override; // waits for a last upload

    // Once, when the window is up. The update check follows from the event loop.
    void start(const ServiceAddresses &addresses);
    // Stores the usage events, starts their last upload, and records no more.
    void wrapUp(std::chrono::milliseconds timeLeft);

    UpdateCheck &updates() { return m_updates; }
    bool isTelemetryOn() const; // the store is ready, and the user lets it send

signals:
    void telemetryChanged(bool isOn);
    void catalogChanged();

private:
    void openTelemetry(const EditorTelemetry::Collector &collector);
    void stopRecording();
    void onSendAnonymousTelemetryChanged(bool isOn);

    EditorTelemetry m_telemetry;
    FirmwareCommands m_firmware;
    UpdateCheck m_updates;
    CatalogUpdate m_catalog;
};
