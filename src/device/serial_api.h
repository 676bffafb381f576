#pragma once

#include "device/i_comm_api.h"
#include "device/serial_line.h"

#include <mutex>

// The USB serial ports of Zentrix devices, as the last refresh found them. A device has the same
// port wherever it is plugged in, and also while it runs its bootloader.
class SerialAPI final : public ICommAPI
{
public:
    IListener *listener() const override { return m_listener; }
    void setListener(IListener *listener) override { m_listener = listener; }
    void refresh() override;
    std::vector<CommHandle> handles() override;

    bool open(quint64 port) override;
    void close(quint64 port) override;
    int capabilities(quint64) const override { return Input | Output; }
    bool isOpen(quint64 port) const override { return portAt(port).line != nullptr; }
    bool isAvailable(quint64 port) const override { return portAt(port).listed != nullptr; }
    QByteArray portName(quint64 port) const override { return portAt(port).serial; }
    QByteArray lastError(quint64 port) const override { return portAt(port).lastError; }

    bool writeFrame(quint64 port, const QByteArray &payload) override;
    frame::Received readFrame(quint64 port) override;
    bool waitReadable(quint64 port, int milliseconds) override;
    bool resync(quint64 port) override;

private:
    struct Port {
        QByteArray serial;
        std::shared_ptr<const sp_port> listed; // null while the device is absent
        std::shared_ptr<SerialLine> line;      // null while it is closed
        QByteArray lastError;
    };

    Port portAt(quint64 port) const; // empty for a port that does not exist

    IListener *m_listener = nullptr;
    mutable std::mutex m_mutex; // guards the ports, not what is done with their lines
    std::vector<Port> m_ports;  // port n stands at n - 1
};
