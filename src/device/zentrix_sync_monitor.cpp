#include "device/zentrix_sync.h"

#include <QBitArray>
#include <QEventLoop>
#include <QtEndian>

namespace {

// The pipes as the device reports changed ones: bit n mod 8 of byte n / 8 stands for slot n.
QByteArray usedSlots(const MidiPipes &pipes)
{
    QBitArray used(pipes.capacity());
    for (int id = 1; id < pipes.capacity(); ++id)
        used[id] = pipes.pipe(static_cast<pipe_id_t>(id)).kind() != 0;
    return {used.bits(), (used.size() + 7) / 8};
}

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
    // While probed events pile up, quick polls that fetch nothing else go between the full ones.
    constexpr int usualReads = 2, readsToCatchUp = 4, soon = 30;
    const bool isCatchingUp = m_hasMoreProbes;
    const bool isFullPoll = !isCatchingUp || m_nextFullPoll.remainingTime() < soon;
    const std::optional<quint32> changes = isFullPoll ? findChanges() : 0;
    if (!changes || !fetchProbes(isCatchingUp ? readsToCatchUp : usualReads))
        return 0;
    resumeMonitor(m_hasMoreProbes ? soon : monitorInterval);
    return *changes;
}

// What has changed on the device, as a PollResult. Nothing when the device does not answer.
std::optional<quint32> ZentrixSync::findChanges()
{
    m_nextFullPoll.setRemainingTime(monitorInterval);
    const std::optional<QByteArray> changedPipes = readChangedPipes();
    if (!changedPipes)
        return {};
    if (noticesPresetSwitch()) // The changed pipes belong to the new preset.
        return PresetChanged;
    if (!isLinkOpen())
        return {};
    m_pingTimer.start(pingInterval);
    if (changedPipes->isEmpty())
        return 0;
    // While slots are restored, the device doesn't play the open preset.
    return m_status == Status::InStep && !isBusy() ? resyncPipes(*changedPipes) : PipesChanged;
}

std::optional<QByteArray> ZentrixSync::readChangedPipes()
{
    // In the middle of an edit the open preset is ahead of the device: the next poll asks.
    if (m_synchronizer.hasUnsentChanges())
        return QByteArray();
    const unsigned failedBefore = m_failedAttempts;
    const auto reply = transact(request::readBytes(BoxComValue::ChangedPipes));
    if (!reply)
        return {};
    // The device forgets the changes when it answers, so a lost answer may have named any pipe.
    const bool isAnswerLost = m_failedAttempts != failedBefore;
    return isAnswerLost && m_openPipes ? usedSlots(*m_openPipes) : reply->data;
}

void ZentrixSync::markPreset()
{
    readValue(BoxComValue::CurrentPreset);
    readValue(BoxComValue::Modified);
    m_mark.forget();
    m_mark.recognise();
    setModified(m_mark.content() != PresetMark::Content::OfSlot);
    // The mark must not get into the comments of a preset that is loaded right now.
    const int commentsSize = annotationsByteSize(downloadAnnotations(activePreset));
    const bool isModified = m_device.modified;
    if (m_mark.isThere())
        m_mark.followComments(commentsSize);
    if (m_mark.isHeld() && readValue(BoxComValue::Modified))
        setModified(isModified);
}

bool ZentrixSync::playsUnsavedPreset() const
{
    using enum PresetMark::Content;
    return m_mark.content() == Edited || m_mark.content() == Foreign;
}

void ZentrixSync::playOn(bool isModified)
{
    if (isModified)
        m_mark.keep();
    else
        m_mark.nameActiveSlot(PresetMark::Content::OfSlot);
    setModified(isModified);
}

bool ZentrixSync::noticesPresetSwitch()
{
    const bool hasGone = m_mark.hasGone();
    if (hasGone && isLinkOpen())
        reportOtherPreset();
    else
        m_hasSentEdits = false;
    return hasGone && isLinkOpen();
}

bool ZentrixSync::beginEdit()
{
    if (m_status != Status::InStep || isBusy())
        return true;
    const bool wasModified = m_device.modified;
    setModified(true); // first: a part of an edit must not pass for what the slot holds
    if (!m_mark.beginEdit() && isLinkOpen()) {
        if (!wasModified)
            setModified(false); // The loaded preset is as its slot holds it.
        reportOtherPreset();
        return false;
    }
    m_hasSentEdits = true;
    return true;
}

void ZentrixSync::endEdit()
{
    // While MIDI is blocked, other parts of the edit may follow.
    if (m_status == Status::InStep && !isBusy() && !m_device.midiControlBlocked)
        m_mark.endEdit();
}

void ZentrixSync::reportOtherPreset()
{
    readValue(BoxComValue::CurrentPreset);
    // An edit that was sent right after the load is no part of the loaded preset.
    if (std::exchange(m_hasSentEdits, false))
        loadDevice(m_device.currentPreset);
    m_mark.forget();
    readValue(BoxComValue::Modified); // Without a mark, an old value would tell of another load.
    if (!isLinkOpen())
        return;
    setStatus(Status::OutOfStep);
    emit currentPresetChanged(m_device.currentPreset);
}

bool ZentrixSync::fetchProbes(int reads)
{
    constexpr int fullAnswer = 50; // bytes; after an answer this long, more may wait
    QByteArray bytes;
    m_hasMoreProbes = true;
    for (int i = 0; i < reads && m_hasMoreProbes; ++i) {
        const auto reply = transact(request::readBytes(BoxComValue::ProbeStream));
        if (!reply)
            return false;
        bytes += reply->data;
        m_hasMoreProbes = reply->data.size() >= fullAnswer;
    }
    if (m_probeStream.needsTicks()) {
        const auto ticks = readValue(BoxComValue::ProbeEventCounter);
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
    if (!isConnected() || !writeValue(BoxComValue::MidiControlBlock, 0))
        return;
    endEdit();
    resumeMonitor();
}

std::optional<midi_event_t> ZentrixSync::sniffMidiEvent()
{
    m_isCancelled = false;
    if (!isConnected() || !writeValue(BoxComValue::CapturedEvent, 0))
        return {};
    pauseMonitor();
    quint32 packet = 0;
    while (packet == 0 && handleEvents() && !m_isCancelled && isConnected()) {
        packet = readValue(BoxComValue::CapturedEvent).value_or(0);
        if (packet == 0 && noticesPresetSwitch())
            return {};
    }
    resumeMonitor();
    if (packet == 0)
        return {};
    midi_event_t event;
    qToLittleEndian(packet, event.bytes.data());
    return event;
}
