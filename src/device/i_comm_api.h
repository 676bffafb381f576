#pragma once

#include "device/frame.h"

#include <vector>

class ICommAPI;

// One port of one API.
struct CommHandle {
    ICommAPI *api = nullptr;
    quint64 port = 0;

    bool isValid() const { return api && port != 0; }
    friend bool operator==(const CommHandle &, const CommHandle &) = default;
};

// Ports that devices may be at. Each keeps its number while the program runs, also while its device
// is unplugged. Operations on a port that is not there fail; all of them may come from any thread.
class ICommAPI
{
public:
    enum Capability { Input = 1, Output = 2 };

    class IListener
    {
    public:
        virtual void portsChanged(const std::vector<CommHandle> &added,
                                  const std::vector<CommHandle> &removed) = 0;

    protected:
        ~IListener() = default;
    };

    virtual ~ICommAPI() = default;

    virtual IListener *listener() const = 0;
    virtual void setListener(IListener *listener) = 0;
    virtual void refresh() = 0; // looks for new and vanished ports
    virtual std::vector<CommHandle> handles() = 0;

    virtual bool open(quint64 port) = 0; // true as well when it was open already
    virtual void close(quint64 port) = 0;
    virtual int capabilities(quint64 port) const = 0;
    virtual bool isOpen(quint64 port) const = 0;
    virtual bool isAvailable(quint64 port) const = 0; // a device is there
    virtual QByteArray portName(quint64 port) const = 0;
    virtual QByteArray lastError(quint64 port) const = 0; // why it did not open

    virtual bool writeFrame(quint64 port, const QByteArray &payload) = 0;
    virtual frame::Received readFrame(quint64 port) = 0;
    virtual bool waitReadable(quint64 port, int milliseconds) = 0; // false: the port has failed
    // Drops what is under way and brings the device back to the start of a frame.
    virtual bool resync(quint64 port) = 0;
};
