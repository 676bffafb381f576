#pragma once

#include "services/telemetry_crypto.h"
#include "services/telemetry_queue.h"

#include <QThreadPool>
#include <QTimer>
#include <QUuid>

// Stores usage events, and sends them to the collector while the user allows it. The switch decides
// what leaves the machine, not what is stored.
//
// One worker stores and sends in the order of the calls, so a batch holds nothing that was recorded
// after it was asked for. Only the destructor waits for the worker.
class EditorTelemetry : public QObject
{
    Q_OBJECT

public:
    struct Collector {
        QByteArray origin; // "https://host"
        PublicKey key;
    };

    EditorTelemetry();
    ~EditorTelemetry() override; // sends once more

    // Call it once. Opened with the switch off, the store discards what earlier runs have left.
    bool open(const Collector &collector, bool enabled, const QString &databasePath,
              const QUuid &installationId);
    bool isReady() const { return m_isReady; }
    bool isEnabled() const { return m_isEnabled; }
    // Sends one batch, also when it switches sending off.
    void setEnabled(bool enabled);

    // A store that is not ready drops the event.
    void recordEvent(const QString &name, const QVariantMap &properties);

private:
    void triggerSending();
    void sendingFinished(bool succeeded);

    bool m_isReady = false, m_isEnabled = true;
    QByteArray m_collector;
    QUuid m_installationId;
    const QUuid m_launchId = QUuid::createUuid();
    std::optional<Encryption> m_encryption;
    TelemetryQueue m_queue; // the worker's, once the store is ready
    QThreadPool m_worker;
    QTimer m_sendTimer{this};
    std::chrono::seconds m_backOff{0}; // grows with each failed upload
};
