#pragma once

#include "device/frame.h"

#include <atomic>
#include <memory>

struct sp_event_set;
struct sp_port;

std::shared_ptr<sp_port> copyOf(const sp_port *port); // null when there is no memory

// An open serial port. It closes when the last one who uses it lets go. One thread may read while
// another one does everything else.
class SerialLine
{
public:
    // Null when it does not open; `error` then tells why.
    static std::shared_ptr<SerialLine> open(const sp_port *port, QByteArray &error);

    explicit SerialLine(std::shared_ptr<sp_port> openPort) : m_port(std::move(openPort)) {}
    ~SerialLine();
    Q_DISABLE_COPY_MOVE(SerialLine)

    bool write(const QByteArray &bytes);
    frame::Received readFrame();
    bool waitReadable(int milliseconds);
    bool resync();

private:
    bool prepare();
    void waitUntilSent();

    const std::shared_ptr<sp_port> m_port;
    std::shared_ptr<sp_event_set> m_readable;
    QByteArray m_received;               // no whole frame yet; the reader's own
    std::atomic<bool> m_isStale = false; // what was received before does not count any more
};
