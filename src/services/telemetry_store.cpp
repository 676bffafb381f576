#include "services/telemetry_store.h"

#include "services/telemetry_event.h"
#include "services/telemetry_upload.h"

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds sendInterval = 30s, firstBackOff = 3s, longestBackOff = 243s;

} // namespace

EditorTelemetry::EditorTelemetry()
{
    m_worker.setMaxThreadCount(1);
    m_sendTimer.setSingleShot(true);
    m_sendTimer.callOnTimeout(this, &EditorTelemetry::triggerSending);
}

EditorTelemetry::~EditorTelemetry()
{
    if (!m_isReady)
        return;
    triggerSending();
    m_worker.waitForDone();
    m_queue.cleanup();
}

bool EditorTelemetry::open(const Collector &collector, bool enabled, const QString &databasePath,
                           const QUuid &installationId)
{
    using Earlier = TelemetryQueue::EarlierEvents;
    m_isEnabled = enabled;
    m_collector = collector.origin;
    m_installationId = installationId;
    m_encryption = Encryption::create(collector.key);
    m_isReady = m_encryption && m_queue.open(databasePath, m_encryption->wrappedKey(),
                                             enabled ? Earlier::Keep : Earlier::Discard);
    triggerSending();
    return m_isReady;
}

void EditorTelemetry::setEnabled(bool enabled)
{
    m_backOff = 0s;
    m_isEnabled = true;
    triggerSending();
    m_isEnabled = enabled;
}

void EditorTelemetry::recordEvent(const QString &name, const QVariantMap &properties)
{
    if (!m_isReady)
        return;
    m_worker.start([this, event = TelemetryEvent{name, properties, m_installationId, m_launchId}] {
        if (const auto encrypted = m_encryption->encrypt(serializeEvent(event)))
            m_queue.add(*encrypted);
    });
}

void EditorTelemetry::triggerSending()
{
    if (!m_isReady)
        return;
    m_sendTimer.stop();
    m_worker.start([this, enabled = m_isEnabled] {
        m_queue.touchKey();
        const bool succeeded = !enabled || submitEvents(m_queue, m_collector);
        QMetaObject::invokeMethod(this, [this, succeeded] { sendingFinished(succeeded); });
    });
}

void EditorTelemetry::sendingFinished(bool succeeded)
{
    m_backOff = succeeded ? 0s : std::clamp(3 * m_backOff, firstBackOff, longestBackOff);
    m_sendTimer.start(sendInterval + m_backOff);
}
