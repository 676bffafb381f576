#pragma once

#include "device/serial_api.h"
#include "device/zentrix_sync.h"
#include "testing/simulator/simulated_device.h"

// A simulated Zentrix and the editor's link to it, through the real serial port code:
//     LinkedDevice zentrix;
//     QVERIFY(zentrix.connect());
//     QVERIFY(zentrix.sync.saveSettings());
struct LinkedDevice {
    LinkedDevice()
    {
        QObject::connect(&sync, &ZentrixSync::statusChanged, &sync,
                         [this](ZentrixSync::Status status) { statuses.push_back(status); });
        QObject::connect(&sync, &ZentrixSync::errorOccured, &sync,
                         [this](int code) { errors.push_back(code); });
    }

    bool connect(ZentrixSync::ConnectPurpose purpose = ZentrixSync::ConnectPurpose::Editor)
    {
        ports.refresh();
        result = sync.connectPorts(purpose, port(), port());
        return result.code == ZentrixSync::ConnectResult::Connected;
    }
    CommHandle port() { return ports.handles().front(); }

    SimulatedDevice device;
    SerialAPI ports;
    ZentrixSync sync;
    ZentrixSync::ConnectResult result;         // of the last connection
    std::vector<ZentrixSync::Status> statuses; // one after the other
    std::vector<int> errors;
};
