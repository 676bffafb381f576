#include "device/zentrix_sync.h"

#include <QEventLoop>
#include <QtEndian>

namespace {

constexpr int quickWait = 50, probeWait = 100; // milliseconds: a poll must not hold up the window

// Keeps the window alive for a moment. False when the program is about to end.
bool handleEvents()
{
    QEventLoop loop;
    QTimer::singleShot(10, &loop, &QEventLoop::quit);
    return loop.exec() == 0;
}

} // namespace

void ZentrixSync::pauseMonitor()
{
    m_monitorTimer.stop();
    m_hasMoreProbes = false;
}

void ZentrixSync::resumeMonitor(int milliseconds)
{
    if (isConnected())
        m_monitorTimer.start(milliseconds);
}

quint32 ZentrixSync::monitor()
{
    if (isBusy()) {
        resumeMonitor();
        return 0;
    }
    // While probed events pile up, they are all that is polled.
    constexpr int usualReads = 2, readsToCatchUp = 4, soon = 30;
    const bool isCatchingUp = m_hasMoreProbes;
    const std::optional<quint32> changes = isCatchingUp ? 0 : findChanges();
    if (!changes || !fetchProbes(isCatchingUp ? readsToCatchUp : usualReads))
        return 0;
    resumeMonitor(m_hasMoreProbes ? soon : monitorInterval);
    return *changes;
}

// Nothing when the device does not answer.
std::optional<quint32> ZentrixSync::findChanges()
{
    const quint8 preset = m_device.currentPreset;
    if (!readValue(BoxComValue::CurrentPreset, quickWait))
        return {};
    const bool isOtherPreset = m_device.currentPreset != preset;
    const auto changedPipes = transact(request::readBytes(BoxComValue::ChangedPipes), probeWait);
    if (!changedPipes)
        return {};
    m_pingTimer.start(pingInterval);

    if (isOtherPreset) { // Its pipes have no place in the open one.
        reportOtherPreset();
        return PresetChanged;
    }
    if (changedPipes->data.isEmpty())
        return 0;
    if (m_status == Status::InStep)
        resyncPipes(changedPipes->data);
    return PipesChanged;
}

void ZentrixSync::reportOtherPreset()
{
    setStatus(Status::OutOfStep);
    emit currentPresetChanged(m_device.currentPreset);
}

bool ZentrixSync::fetchProbes(int reads)
{
    constexpr int fullAnswer = 50; // bytes; there may be more
    QByteArray bytes;
    m_hasMoreProbes = true;
    for (int i = 0; i < reads && m_hasMoreProbes; ++i) {
        const auto reply = transact(request::readBytes(BoxComValue::ProbeStream), probeWait);
        if (!reply)
            return false;
        bytes += reply->data;
        m_hasMoreProbes = reply->data.size() >= fullAnswer;
    }
    if (m_probeStream.needsTicks()) {
        const auto ticks = readValue(BoxComValue::ProbeEventCounter, probeWait);
        if (!ticks)
            return false;
        m_probeStream.setTicks(*ticks);
    }
    for (auto &[metadata, events] : m_probeStream.feed(bytes)) {
        metadata.probedPipeId = probeSlot(metadata.slot).probedPipeId;
        emit probedEventsWithMetadata(metadata, events);
        emit probedEvents(events);
    }
    return true;
}

quint32 ZentrixSync::blockMidiControl()
{
    if (!isConnected() || !writeValue(BoxComValue::MidiControlBlock, 1))
        return 0;
    pauseMonitor();
    return monitor();
}

void ZentrixSync::unblockMidiControl()
{
    if (isConnected() && writeValue(BoxComValue::MidiControlBlock, 0))
        resumeMonitor();
}

std::optional<midi_event_t> ZentrixSync::sniffMidiEvent()
{
    m_isCancelled = false;
    if (!isConnected() || !writeValue(BoxComValue::CapturedEvent, 0))
        return {};
    pauseMonitor();
    const quint8 preset = m_device.currentPreset;
    quint32 packet = 0;
    while (packet == 0 && handleEvents() && !m_isCancelled && isConnected()) {
        packet = readValue(BoxComValue::CapturedEvent).value_or(0);
        if (packet == 0 && readValue(BoxComValue::CurrentPreset) &&
            m_device.currentPreset != preset) {
            reportOtherPreset();
            return {};
        }
    }
    resumeMonitor();
    if (packet == 0)
        return {};
    midi_event_t event;
    qToLittleEndian(packet, event.bytes.data());
    return event;
}
