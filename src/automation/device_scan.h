#pragma once

#include "automation/api_values.h"
#include "device/zentrix_finder.h"

class Workbench;
struct ApiEditor;

// The devices that are attached now. The ports of the link are never probed, and no port is while
// the workbench is busy; the linked device is listed as it was found earlier.
class DeviceScan
{
public:
    using Zentrix = ZentrixFinder::Zentrix;

    explicit DeviceScan(Workbench &bench);
    ~DeviceScan(); // closes the ports that it has opened, unless the link has taken them
    Q_DISABLE_COPY_MOVE(DeviceScan)

    const std::vector<Zentrix> &devices() const { return m_devices; }
    const QStringList &unusable() const { return m_unusable; } // why others are not listed
    // The device that the "serial" of a request names, else its "name".
    Result<Zentrix, ApiReply> selectTargetDevice(const QJsonObject &body) const;

private:
    const Workbench &m_bench;
    std::vector<Zentrix> m_devices;
    QStringList m_unusable;
};

ApiReply apiAvailableDevices(ApiEditor &editor);
