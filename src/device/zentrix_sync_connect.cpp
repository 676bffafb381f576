#include "device/zentrix_sync.h"

namespace {

constexpr quint32 editorRevision = 6; // of the data formats
constexpr version_info_t firstWithNames{1, 12, 1};

// What the firmware can do from a version on, as long as it runs.
constexpr struct {
    version_info_t since;
    quint32 capabilities;
} abilities[] = {
    {{1, 14, 0}, ISync::DeviceName | ISync::UsbOverride},
    {{1, 16, 0}, ISync::Comments                       },
    {{1, 16, 4}, ISync::WideParamArgument              },
    {{1, 16, 8}, ISync::ExtendedProbe                  },
};

} // namespace

ZentrixSync::ConnectResult
ZentrixSync::connectPorts(ConnectPurpose purpose, const CommHandle &input, const CommHandle &output)
{
    if (m_isWaiting || !input.isValid() || !output.isValid())
        return {};
    if (isLinkOpen() && (m_transport.input() != input || m_transport.output() != output))
        disconnectPorts();
    if (!input.api->open(input.port))
        return {};
    if (!output.api->open(output.port)) {
        input.api->close(input.port);
        return {};
    }
    m_purpose = purpose;
    m_device = {};
    m_mark.reset();
    m_transport.bind(input, output);

    ConnectResult result;
    result.code = shakeHands(result);
    if (result.code != ConnectResult::Connected)
        disconnectPorts();
    else
        setStatus(result.mode == BoxComMode::Bootloader ? Status::FirmwareUpgrade
                                                        : Status::OutOfStep);
    return result;
}

ZentrixSync::ConnectResult::Code ZentrixSync::shakeHands(ConnectResult &result)
{
    if (!transact(request::sequenceSync()) || !readDeviceValues(DeviceValue::Always))
        return ConnectResult::Failed;
    if (m_device.model != 1 && m_device.model != 2)
        return ConnectResult::Failed;
    const auto serialNumber = transact(request::readBytes(BoxComValue::SerialNumber));
    if (!serialNumber)
        return ConnectResult::Failed;
    m_device.serialNumber = serial_number_t::parse(serialNumber->data);

    result.mode = m_device.mode;
    result.hardware = m_device.hardwareVersion;
    result.firmware = m_device.firmwareVersion;
    if (result.hardware.major != 1)
        return ConnectResult::HardwareIncompatible;

    if (result.mode == BoxComMode::Application)
        return greetApplication();
    const bool isGreeted = result.mode == BoxComMode::Bootloader && greetBootloader();
    return isGreeted ? ConnectResult::Connected : ConnectResult::Failed;
}

bool ZentrixSync::readDeviceValues(DeviceValue::ReadAtConnect when)
{
    for (const DeviceValue &value : deviceValues()) {
        const bool isWanted =
            value.readAtConnect == when && value.since <= m_device.firmwareVersion;
        if (isWanted && !readValue(value.id))
            return false;
    }
    return true;
}

bool ZentrixSync::readDeviceNames()
{
    if (m_device.firmwareVersion < firstWithNames)
        return true;
    if (!transact(request::readBytes(BoxComValue::DeviceName)))
        return false;
    if (!readPortNames(BoxComValue::DevicePortNames, m_device.devicePortNames))
        return false;
    m_device.capabilities |= DevicePortNames;
    return true;
}

bool ZentrixSync::greetBootloader()
{
    if (!readDeviceValues(DeviceValue::InBootloader) || !readDeviceNames())
        return false;
    if (m_device.firmwareVersion != firstBootloader)
        return readValue(BoxComValue::FlashChunkSize).has_value();
    m_device.flashChunkSize = 16;
    return true;
}

ZentrixSync::ConnectResult::Code ZentrixSync::greetApplication()
{
    if (!readDeviceValues(DeviceValue::InApplication) || !readDeviceNames())
        return ConnectResult::Failed;
    if (m_purpose == ConnectPurpose::Editor && m_device.formatRevision != editorRevision)
        return ConnectResult::FirmwareIncompatible;

    for (const auto &[since, capabilities] : abilities) {
        if (since <= m_device.firmwareVersion)
            m_device.capabilities |= capabilities;
    }
    const bool wasWriting = m_device.batchState == batch_state::writing; // a part of a preset
    const bool isReady = chooseProbeFormat() &&
                         transact(request::readBytes(BoxComValue::CustomButtonMessage)) &&
                         clearLeftovers() && readMicrotunings() && resetProbes() &&
                         releaseHolds() && playWholePreset(wasWriting);
    return isReady ? ConnectResult::Connected : ConnectResult::Failed;
}

// What another program, or a lost link, left unfinished on the device.
bool ZentrixSync::clearLeftovers()
{
    if (m_device.batchState != batch_state::idle &&
        !writeValue(BoxComValue::BatchState, batch_state::idle))
        return false;
    return m_device.pendingMicrotuning == noMicrotuning ||
           (transact(request::writeTuning(0, 0, 0), longWait) &&
            writeValue(BoxComValue::PendingMicrotuning, noPendingMicrotuning, longWait));
}

// A link that is lost in the middle of an operation cannot take back what it had set for it.
bool ZentrixSync::releaseHolds()
{
    return writeValue(BoxComValue::NamesBatch, 0, longWait) &&
           writeValue(BoxComValue::PresetContext, activePreset) && holdControls(false);
}

// Old firmware may not know how.
bool ZentrixSync::holdControls(bool isHeld)
{
    const auto request = request::writeValue(BoxComValue::MidiControlBlock, isHeld);
    if (transact(request, usualWait, Manner::MayBeRefused))
        m_device.keepValue(BoxComValue::MidiControlBlock, isHeld);
    return isLinkOpen();
}

// A lost link may have left a part of a preset, which must not pass for what the slot holds.
bool ZentrixSync::playWholePreset(bool isPart)
{
    isPart = isPart || m_device.presetError != 0 || (m_mark.isOfPart() && !m_mark.isAsStored());
    if (isPart &&
        (!playSlot(m_device.currentPreset) || !readDeviceValues(DeviceValue::InApplication)))
        return false;
    if (m_device.presetError == 0)
        return isLinkOpen(); // The search for a mark may have gone unanswered.
    m_device.presetError = 0;
    return transact(request::clearPipes()) && writeValue(BoxComValue::Modified, 1);
}

bool ZentrixSync::readMicrotunings()
{
    for (std::size_t slot = 0; slot < m_device.microtunings.size(); ++slot) {
        // A damaged tuning counts as empty and does not stop the connect.
        const QVector<double> cents = readMicrotuningScale(slot).value_or(QVector<double>());
        const QString description = readMicrotuningDescription(slot);
        if (!isLinkOpen())
            return false;
        m_device.microtunings[slot] = {description, cents};
    }
    return true;
}

bool ZentrixSync::restartDevice(RestartInto program)
{
    const quint8 sequence = m_protocol.send(request::restart(static_cast<quint8>(program)));
    // The device restarts without an answer, so this waits until its port is gone: the next scan
    // must not find the old program.
    m_protocol.await(sequence, usualWait);
    disconnectPorts();
    return sequence != 0;
}
