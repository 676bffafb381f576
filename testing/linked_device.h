#pragma once

#include "device/serial_api.h"
#include "device/zentrix_sync.h"
#include "testing/simulator/simulated_device.h"

// A simulated Zentrix, and what a link that somebody else owns tells of it.
struct WatchedLink {
    WatchedLink(ICommAPI &ports, ZentrixSync &sync) : ports(ports), sync(sync)
    {
        QObject::connect(&sync, &ZentrixSync::statusChanged, &listener,
                         [this](ZentrixSync::Status status) { statuses.push_back(status); });
        QObject::connect(&sync, &ZentrixSync::errorOccured, &listener,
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
    ICommAPI &ports;
    ZentrixSync &sync;
    ZentrixSync::ConnectResult result;         // of the last connection
    std::vector<ZentrixSync::Status> statuses; // one after the other
    std::vector<int> errors;
    QObject listener;
};

struct OwnLink {
    SerialAPI ownPorts;
    ZentrixSync ownSync;
};

// A simulated Zentrix and a link to it, through the real serial port code:
//     LinkedDevice zentrix;
//     QVERIFY(zentrix.connect());
//     QVERIFY(zentrix.sync.saveSettings());
struct LinkedDevice : private OwnLink, WatchedLink {
    LinkedDevice() : WatchedLink(ownPorts, ownSync) {}
};
