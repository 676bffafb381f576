/*
 * Scans ports for devices by opening them and talking to whatever answers. refresh() collects the
 * ports, scan() pairs inputs with outputs, and probe() opens a pair, greets it and has identify()
 * read enough to describe the device. The result is merged into m_devices by label, and the
 * listener hears of the differences. findBySerial() and findByLabel() search that list without
 * touching a port, so they know no more than the last refresh() found.
 */
#include "device/zentrix_finder.h"

#include "device/comm_transport.h"
#include "device/device_state.h"

#include <algorithm>

namespace {

using Zentrix = ZentrixFinder::Zentrix;

constexpr int firstWait = 8, secondWait = 50, usualWait = 2000; // milliseconds

// A short talk with whatever is at a port.
class Conversation
{
public:
    Conversation(const CommHandle &input, const CommHandle &output) : m_transport(input, output)
    {
        while (!m_transport.receive(0).isEmpty()) {
            // Late answers to an earlier scan
        }
    }

    // Waits 8 ms, then 50 ms, so a silent port costs about 58 ms. An error reply ends the greeting
    // at once as a failure.
    bool greet()
    {
        // A device may need a moment after its port has opened.
        for (const int wait : {firstWait, secondWait}) {
            const quint8 sequence = m_protocol.send(request::sequenceSync());
            // A sequence of 0 means that nothing was sent, so there is no reply to wait for.
            if (sequence == 0)
                break;
            if (const auto reply = m_protocol.await(sequence, wait))
                return !reply->isError();
        }
        return false;
    }

    // For requests that name a BoxComValue. A reply about another value does not count.
    std::optional<BoxCom::Reply> ask(const BoxComMessage &request)
    {
        const auto reply = m_protocol.await(m_protocol.send(request), usualWait);
        if (!reply || reply->opcode != opcodeOfReply(request.opcode) ||
            reply->read<BoxComValue>() != request.read<BoxComValue>())
            return {};
        // identify() takes its results from this state, so it has to ask for a value before it
        // reads it there.
        m_state.keepReply(*reply);
        return reply;
    }
    const DeviceState &state() const { return m_state; }

private:
    // Must be declared before m_protocol, which is constructed on top of it.
    PolledTransport m_transport;
    BoxCom m_protocol{m_transport};
    DeviceState m_state;
};

std::optional<Zentrix> identify(Conversation &device, const CommHandle &input,
                                const CommHandle &output)
{
    // One missing or unfitting answer to these values, and the port is not listed.
    for (const DeviceValue &value : deviceValues()) {
        if (value.readAtConnect == DeviceValue::Always && !device.ask(request::readValue(value.id)))
            return {};
    }
    // An answer is required, but its text is not judged: the device is listed even if parse()
    // refuses it.
    const auto serial = device.ask(request::readBytes(BoxComValue::SerialNumber));
    if (!serial)
        return {};

    device.ask(request::readBytes(BoxComValue::DeviceName)); // not every firmware has a name
    const DeviceState &state = device.state();
    QString label = state.deviceName;
    if (label.isEmpty())
        label = state.model == 2 ? "Zentrix Mini" : "Zentrix";
    // refresh() compares devices by this label, so one that returns with new firmware or another
    // name is reported as removed and added.
    label += " v" + formatVersionTriple(state.firmwareVersion) + ' ' + serial->data;
    return Zentrix{label,
                   serial_number_t::parse(serial->data),
                   input,
                   output,
                   state.hardwareVersion,
                   state.firmwareVersion,
                   state.model,
                   state.mode};
}

// Software that sends back what it gets, or answers to nothing.
bool isNoDevice(const QByteArray &portName)
{
    return portName.startsWith("Microsoft GS Wavetable Synth") || portName.startsWith("LoopBe");
}

template <typename Key>
std::optional<Zentrix> find(const std::vector<Zentrix> &devices, Key Zentrix::*key,
                            const Key &wanted)
{
    // Gives a copy, which stays usable after the next refresh() has replaced the list.
    const auto device = std::ranges::find(devices, wanted, key);
    return device == devices.end() ? std::nullopt : std::optional(*device);
}

} // namespace

ZentrixFinder::ZentrixFinder(ICommAPI &api) : m_api(api), m_previousListener(api.listener())
{
    m_api.setListener(this);
}

// Puts back the listener found at construction, so finders that share an API have to end in
// reverse order of their creation.
ZentrixFinder::~ZentrixFinder() { m_api.setListener(m_previousListener); }

std::optional<Zentrix> ZentrixFinder::findBySerial(const serial_number_t &serial) const
{
    return find(m_devices, &Zentrix::serial, serial);
}

std::optional<Zentrix> ZentrixFinder::findByLabel(const QString &label) const
{
    return find(m_devices, &Zentrix::label, label);
}

void ZentrixFinder::refresh(bool looksForPorts, const CommHandle &skippedInput,
                            const CommHandle &skippedOutput)
{
    if (looksForPorts)
        m_api.refresh();
    std::vector<CommHandle> ports = m_api.handles();
    std::erase(ports, skippedInput);
    std::erase(ports, skippedOutput);

    std::vector<Zentrix> found = scan(ports), devices, removed;
    // Devices that were listed keep their places.
    for (const Zentrix &device : m_devices) {
        // If A, B, C were listed and the scan finds D, C, A, the new list is A, C, D; B is removed
        // and D added. The entry is taken from the scan, as its ports or mode may have changed.
        const auto now = std::ranges::find(found, device.label, &Zentrix::label);
        if (now == found.end()) {
            removed.push_back(device);
            continue;
        }
        devices.push_back(*now);
        // What is left in `found` after the loop are the new devices.
        found.erase(now);
    }
    devices.insert(devices.end(), found.begin(), found.end());
    // Stored before the listener is told, so that devices() already gives it the new list.
    m_devices = devices;
    if (m_listener)
        m_listener->devicesChanged(found, removed);
}

std::vector<Zentrix> ZentrixFinder::scan(const std::vector<CommHandle> &ports) const
{
    std::vector<CommHandle> oneWayInputs;
    for (const CommHandle &port : ports) {
        if (m_api.capabilities(port.port) == ICommAPI::Input)
            oneWayInputs.push_back(port);
    }
    std::vector<Zentrix> found;
    for (const CommHandle &port : ports) {
        const int directions = m_api.capabilities(port.port);
        if (!(directions & ICommAPI::Output) || isNoDevice(m_api.portName(port.port)))
            continue;
        const bool isTwoWay = directions & ICommAPI::Input;
        // An output without an input of its own is tried with each one-way input until a device
        // answers. Silent pairs add up: three inputs take about 3 × 58 ms.
        for (const CommHandle &input : isTwoWay ? std::vector{port} : oneWayInputs) {
            if (const std::optional<Zentrix> device = probe(input, port)) {
                found.push_back(*device);
                break;
            }
        }
    }
    return found;
}

std::optional<Zentrix> ZentrixFinder::probe(const CommHandle &input, const CommHandle &output) const
{
    std::optional<Zentrix> device;
    if (m_api.open(input.port) && m_api.open(output.port)) {
        // Ends with this block, so its transport is gone before the ports are closed below.
        Conversation conversation(input, output);
        if (conversation.greet())
            device = identify(conversation, input, output);
    }
    // A split pair is closed even when a device was found, since its input may be tried with other
    // outputs.
    if (!device || input != output) {
        m_api.close(input.port);
        m_api.close(output.port);
    }
    return device;
}
