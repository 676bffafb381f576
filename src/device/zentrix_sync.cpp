/*
 * Keeps the link to the device alive, carries requests over it and ends it when the device fails
 * to answer. Reading and writing of values go through transact(), which repeats a failed request,
 * stores the reply in m_device and, when it gives up, closes the ports before it reports the
 * error. setStatus() starts or stops the timers for each state, and ping() uses its timer to
 * notice a device that has gone silent.
 */
#include "device/zentrix_sync.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QScopedValueRollback>

#include <algorithm>

namespace {

constexpr int attempts = 3, noAnswer = -1;

}

ZentrixSync::ZentrixSync()
{
    // Single-shot, so that a slow handler cannot be overtaken by its own next call; each round has
    // to be started anew.
    m_pingTimer.setSingleShot(true);
    m_monitorTimer.setSingleShot(true);
    connect(&m_pingTimer, &QTimer::timeout, this, &ZentrixSync::ping);
    connect(&m_monitorTimer, &QTimer::timeout, this, &ZentrixSync::monitor);
}

ZentrixSync::~ZentrixSync()
{
    blockSignals(true); // the receivers may be half destroyed
    disconnectPorts();
}

bool ZentrixSync::isConnected() const
{
    return m_status != Status::Disconnected && m_status != Status::FirmwareUpgrade;
}

bool ZentrixSync::isSynced() const
{
    return m_status == Status::Syncing || m_status == Status::InStep;
}

// During a firmware upgrade the ping goes on but the monitor rests; when disconnected, both rest.
// The signal comes last, so that receivers find status and timers settled.
void ZentrixSync::setStatus(Status status)
{
    m_status = status;
    if (status != Status::InStep)
        m_synchronizer.dropChanges();
    m_pingTimer.start(pingInterval);
    m_monitorTimer.start(monitorInterval);
    if (status == Status::Disconnected)
        m_pingTimer.stop();
    if (!isConnected())
        m_monitorTimer.stop();
    emit statusChanged(status);
}

std::optional<BoxCom::Reply> ZentrixSync::transact(const BoxComMessage &request, int milliseconds,
                                                   Manner manner)
{
    // An event handler that runs during a wait may get here. Its request is turned down without
    // harm to the link.
    if (m_isWaiting)
        return {};
    int errorCode = noAnswer;
    for (int i = 0; i < attempts && isLinkOpen(); ++i) {
        const auto reply = waitForReply(m_protocol.send(request), milliseconds, manner);
        if (reply && reply->opcode == opcodeOfReply(request.opcode)) {
            m_device.keepReply(*reply);
            return reply;
        }
        ++m_failedAttempts;
        errorCode = reply && reply->isError() ? reply->errorCode() : noAnswer;
        if (!isLinkOpen())
            break;
        // Brings both sides back in step before the next attempt. With a wait of 1000 ms, three
        // silent attempts and their syncs can take 6 seconds.
        const CommHandle &output = m_transport.output();
        output.api->resync(output.port);
        waitForReply(m_protocol.send(request::sequenceSync()), milliseconds, manner);
    }
    // The link may have been closed already, by an event that was handled during the wait.
    const bool isRefused = errorCode == static_cast<int>(request.opcode);
    // A refusal is an error reply whose code is the opcode of the request. It leaves the link open
    // if the caller allows for it; silence does not.
    if (isLinkOpen() && !(isRefused && manner == Manner::MayBeRefused)) {
        disconnectPorts();
        syncError(errorCode);
    }
    return {};
}

std::optional<BoxCom::Reply> ZentrixSync::waitForReply(quint8 sequence, int milliseconds,
                                                       Manner manner)
{
    if (manner != Manner::HandlesEvents)
        return m_protocol.await(sequence, milliseconds);
    constexpr int longestStandstill = 10;
    // Makes transact() turn down nested requests until this wait returns, by whichever path.
    const QScopedValueRollback waiting(m_isWaiting, true);
    const QDeadlineTimer deadline(milliseconds);
    while (sequence != 0) {
        const auto left = static_cast<int>(deadline.remainingTime());
        // Waits in slices of at most 10 ms so that events get their turn in between. Asking comes
        // before the check of the deadline, so a reply that is already there at the end still
        // counts.
        if (const auto reply = m_protocol.await(sequence, std::min(left, longestStandstill)))
            return reply;
        if (left == 0 || !m_transport.isAlive())
            break;
        QCoreApplication::processEvents();
    }
    return {};
}

std::optional<quint32> ZentrixSync::readValue(BoxComValue id, int milliseconds)
{
    const auto reply = transact(request::readValue(id), milliseconds);
    if (!reply)
        return {};
    const auto [answeredId, value] = reply->read<BoxComValue, quint32>();
    // Nothing can also mean an answer about another value, in which case the link is still open.
    return answeredId == id ? std::optional(value) : std::nullopt;
}

bool ZentrixSync::writeValue(BoxComValue id, quint32 value, int milliseconds)
{
    if (!transact(request::writeValue(id, value), milliseconds))
        return false;
    // Kept after the device has confirmed it, so a failed write leaves the known value as it was.
    m_device.keepValue(id, value);
    return true;
}

bool ZentrixSync::transactAll(const std::vector<BoxComMessage> &requests, int milliseconds)
{
    // Stops at the first failure; the requests before it have taken effect by then.
    return std::ranges::all_of(requests, [this, milliseconds](const BoxComMessage &request) {
        return transact(request, milliseconds).has_value();
    });
}

void ZentrixSync::disconnectPorts()
{
    // The link may end over a single refusal: the device then plays on. Nobody awaits its answer.
    if (m_device.midiControlBlocked)
        m_protocol.send(request::writeValue(BoxComValue::MidiControlBlock, 0));
    const CommHandle ports[] = {m_transport.input(), m_transport.output()};
    m_transport.unbind(); // A port that is in use does not close.
    for (const CommHandle &port : ports) {
        if (port.isValid())
            port.api->close(port.port);
    }
    // Cleared before the status changes, so that receivers of the signal do not see values of the
    // lost device.
    m_device = {};
    m_probeSlots = {};
    resetProbeStream();
    setStatus(Status::Disconnected);
}

void ZentrixSync::syncError(int code)
{
    // A flasher with reconnects left expects the link to break, so this neither cancels it nor
    // reports anything.
    if (m_flash.isRunning && m_flash.reconnectsLeft > 0)
        return;
    cancel();
    if (m_flash.isRunning)
        m_flash.errorCode = code;
    else
        emit errorOccured(code, m_flash.stage);
}

void ZentrixSync::ping()
{
    // isBusy() has to come first: during a wait transact() gives nothing, which would pass for a
    // dead link.
    if (isBusy() || transact(request::sequenceSync())) {
        m_pingTimer.start(pingInterval);
        return;
    }
    disconnectPorts();
    syncError(noAnswer);
}
