#include "services/editor_telemetry.h"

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
    wrapUp(1h); // no deadline to speak of: the upload has time-outs of its own
    m_worker.waitForDone();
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
    m_isEnabled = true; // for one batch, which tells the collector of the switch
    triggerSending();
    m_isEnabled = enabled;
}

void EditorTelemetry::recordEvent(const QString &name, const QVariantMap &properties)
{
    if (!m_isReady)
        return;
    const auto isStored = [](const Write &write) {
        return write.wait_for(0s) == std::future_status::ready;
    };
    while (!m_writes.empty() && isStored(m_writes.front()))
        m_writes.pop_front();
    const TelemetryEvent event{name, properties, m_installationId, m_launchId};
    m_writes.push_back(std::async(std::launch::deferred, [this, event] {
        if (const auto encrypted = m_encryption->encrypt(serializeEvent(event)))
            m_queue.add(*encrypted);
    }));
    m_worker.start([write = m_writes.back()] { write.wait(); });
}

void EditorTelemetry::wrapUp(std::chrono::milliseconds timeLeft)
{
    if (!m_isReady)
        return;
    // Half of the time is kept for the collector's answer: an unconfirmed batch is sent again.
    m_sendingEnds = Clock::now() + timeLeft / 2;
    // This thread stores the waiting events itself: the worker may hang in an upload. Not with the
    // switch off: they could slip into the batch of switching it off, and are dropped anyway.
    if (m_isEnabled)
        std::ranges::for_each(m_writes, &Write::wait);
    triggerSending();
    m_worker.start([this, enabled = m_isEnabled] {
        if (!enabled) // another editor may have switched sending on for the next run
            m_queue.clear();
        m_queue.cleanup();
    });
    m_isReady = false;
}

void EditorTelemetry::triggerSending()
{
    if (!m_isReady)
        return;
    m_sendTimer.stop();
    m_worker.start([this, enabled = m_isEnabled] {
        m_queue.touchKey();
        const auto isInTime = [this] { return Clock::now() < m_sendingEnds.load(); };
        const bool succeeded = !enabled || submitEvents(m_queue, m_collector, isInTime);
        QMetaObject::invokeMethod(this, [this, succeeded] { sendingFinished(succeeded); });
    });
}

void EditorTelemetry::sendingFinished(bool succeeded)
{
    m_backOff = succeeded ? 0s : std::clamp(3 * m_backOff, firstBackOff, longestBackOff);
    m_sendTimer.start(sendInterval + m_backOff);
}
