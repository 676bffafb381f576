#include "automation/device_scan.h"

#include "automation/api_editor.h"
#include "automation/status_json.h"
#include "workbench/device_texts.h"

#include <QJsonArray>

namespace {

using Zentrix = ZentrixFinder::Zentrix;

// An empty entry when no port is in use.
Zentrix linkedDevice(const Workbench &bench)
{
    const bool isLinked = bench.isBusy() || bench.sync().status() != DeviceStatus::Disconnected;
    return isLinked ? bench.currentDevice() : Zentrix();
}

bool isSameDevice(const Zentrix &current, const Zentrix &listed)
{
    return current.serial.isValid() ? listed.serial == current.serial
                                    : listed.label == current.label;
}

auto notFound(const QStringList &unusable)
{
    const QStringList texts = QStringList("Requested Zentrix device was not found.") + unusable;
    return failed(apiError(HttpStatus::NotFound, texts.join(' ')));
}

Result<Zentrix, ApiReply> withSerial(const DeviceScan &scan, const QString &text)
{
    const auto serial = serial_number_t::parse(text.toLatin1());
    if (!serial.isValid() || serial.productCode != zentrixProductCode)
        return failed(badRequest("serial must be a valid Zentrix serial string."));
    const auto device = std::ranges::find(scan.devices(), serial, &Zentrix::serial);
    if (device == scan.devices().end())
        return notFound(scan.unusable());
    return *device;
}

// The name is the label of a scan, or what the status calls the device: the label without version
// and serial number.
Result<Zentrix, ApiReply> withName(const DeviceScan &scan, const QString &name)
{
    const auto isNamed = [&name](const Zentrix &device) {
        const QString version = " v" + formatVersionTriple(device.firmwareVersion) + ' ';
        return device.label == name || device.label.startsWith(name + version);
    };
    const auto count = std::ranges::count_if(scan.devices(), isNamed);
    if (count == 0)
        return notFound(scan.unusable());
    if (count > 1)
        return failed(
            apiError(HttpStatus::Conflict,
                     "Multiple Zentrix devices share the requested name. Use serial instead."));
    return *std::ranges::find_if(scan.devices(), isNamed);
}

} // namespace

DeviceScan::DeviceScan(Workbench &bench) : m_bench(bench)
{
    const Zentrix linked = linkedDevice(bench);
    if (!bench.isBusy()) {
        ZentrixFinder finder(bench.ports());
        finder.refresh(true, linked.input, linked.output);
        m_devices = finder.devices();
        m_unusable = unusableDevicesTexts(bench.ports());
    }
    if (linked.input.isValid() &&
        std::ranges::none_of(m_devices, std::bind_front(isSameDevice, linked)))
        m_devices.insert(m_devices.begin(), linked);
}

DeviceScan::~DeviceScan()
{
    const Zentrix linked = linkedDevice(m_bench);
    for (const Zentrix &device : m_devices) {
        for (const CommHandle &port : {device.input, device.output}) {
            if (port != linked.input && port != linked.output)
                port.api->close(port.port);
        }
    }
}

Result<Zentrix, ApiReply> DeviceScan::selectTargetDevice(const QJsonObject &body) const
{
    for (const QString key : {"serial", "name"}) {
        if (body.contains(key) && !body[key].isString())
            return failed(badRequest(key + " must be a string when provided."));
    }
    if (const QString serial = body["serial"].toString().trimmed(); !serial.isEmpty())
        return withSerial(*this, serial);
    if (const QString name = body["name"].toString().trimmed(); !name.isEmpty())
        return withName(*this, name);
    return failed(
        badRequest("serial or name must be provided to identify the target Zentrix device."));
}

ApiReply apiAvailableDevices(ApiEditor &editor)
{
    const DeviceScan scan(editor.bench);
    if (scan.devices().empty() && editor.bench.isBusy()) // Then nobody has looked for any.
        return busyWithDevice();
    const bool isConnected = editor.bench.sync().isSynced();
    QJsonValue current;
    QJsonArray devices;
    for (const Zentrix &device : scan.devices()) {
        const bool isCurrent = isConnected && isSameDevice(editor.bench.currentDevice(), device);
        devices << apiDeviceInfo(device, isCurrent);
        if (isCurrent && current.isNull())
            current = devices.last();
    }
    const ApiReply reply = apiOk({
        {"connected",     isConnected   },
        {"currentDevice", current       },
        {"devices",       devices       },
        {"deviceCount",   devices.size()}
    });
    return reply.withWarnings(scan.unusable());
}
