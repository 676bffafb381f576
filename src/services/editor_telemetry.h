#pragma once

#include "services/encryption.h"
#include "services/telemetry_queue.h"

#include <QThreadPool>
#include <QTimer>
#include <QUuid>

#include <atomic>
#include <deque>
#include <future>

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
    ~EditorTelemetry() override; // wraps up, and waits for the last upload

    // Call it once. Opened with the switch off, the store discards what earlier runs have left.
    bool open(const Collector &collector, bool enabled, const QString &databasePath,
              const QUuid &installationId);
    bool isReady() const { return m_isReady; }
    bool isEnabled() const { return m_isEnabled; }
    // Sends one batch, also when it switches sending off.
    void setEnabled(bool enabled);

    // A store that is not ready drops the event.
    void recordEvent(const QString &name, const QVariantMap &properties);
    // Stores what is recorded and starts the last upload; the store is then no longer ready. The
    // process may end `timeLeft` later: what has not gone out by then waits for the next run, or is
    // dropped with the switch off.
    void wrapUp(std::chrono::milliseconds timeLeft);

private:
    using Clock = std::chrono::steady_clock;
    // Stores one event, on the first thread that waits for it; any other waits until that is done.
    // As a rule the worker is first. While it hangs in an upload, wrapUp is.
    using Write = std::shared_future<void>;

    void triggerSending();
    void sendingFinished(bool succeeded);

    bool m_isReady = false, m_isEnabled = true;
    QByteArray m_collector;
    QUuid m_installationId;
    const QUuid m_launchId = QUuid::createUuid();
    std::optional<Encryption> m_encryption;
    TelemetryQueue m_queue;
    std::deque<Write> m_writes; // in the order of the calls
    std::atomic<Clock::time_point> m_sendingEnds = Clock::time_point::max();
    QThreadPool m_worker;
    QTimer m_sendTimer{this};
    std::chrono::seconds m_backOff{0}; // grows with each failed upload
};
