#include "device/serial_line.h"

#include <QDeadlineTimer>
#include <QObject>
#include <QThread>

#include <libserialport.h>

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>

namespace {

constexpr unsigned longestWait = 5000;

// Else the browser, and whatever else the editor starts, would keep the port open.
void hideFromStartedPrograms(const sp_port *port)
{
    int file = -1;
    if (sp_get_port_handle(port, &file) == SP_OK)
        fcntl(file, F_SETFD, FD_CLOEXEC);
}

// For this editor alone: two would take each other's replies. The library does the same from
// version 0.1.2 on.
bool openAlone(sp_port *port)
{
    int file = -1;
    if (sp_open(port, SP_MODE_READ_WRITE) != SP_OK)
        return false;
    if (sp_get_port_handle(port, &file) == SP_OK && flock(file, LOCK_EX | LOCK_NB) == 0)
        return true;
    sp_close(port);
    errno = EWOULDBLOCK;
    return false;
}

} // namespace

std::shared_ptr<sp_port> copyOf(const sp_port *port)
{
    sp_port *copy = nullptr;
    sp_copy_port(port, &copy);
    return {copy, sp_free_port};
}

std::shared_ptr<SerialLine> SerialLine::open(const sp_port *port, QByteArray &error)
{
    const std::shared_ptr<sp_port> copy = copyOf(port);
    if (copy && openAlone(copy.get())) {
        hideFromStartedPrograms(copy.get());
        const auto line = std::make_shared<SerialLine>(copy);
        if (line->prepare())
            return line;
    } else if (copy && sp_last_error_code() == EWOULDBLOCK) {
        error = QObject::tr("Another editor is connected to it.").toUtf8();
        return {};
    }
    char *const message = sp_last_error_message();
    error = message;
    sp_free_error_message(message);
    return {};
}

SerialLine::~SerialLine() { sp_close(m_port.get()); }

bool SerialLine::prepare()
{
    sp_event_set *events = nullptr;
    if (sp_set_flowcontrol(m_port.get(), SP_FLOWCONTROL_NONE) != SP_OK ||
        sp_set_baudrate(m_port.get(), 115200) != SP_OK || sp_new_event_set(&events) != SP_OK)
        return false;
    m_readable = {events, sp_free_event_set};
    return sp_add_port_events(events, m_port.get(), SP_EVENT_RX_READY) == SP_OK && resync();
}

bool SerialLine::write(const QByteArray &bytes)
{
    return sp_blocking_write(m_port.get(), bytes.constData(), bytes.size(), longestWait) ==
           bytes.size();
}

frame::Received SerialLine::readFrame()
{
    if (m_isStale.exchange(false))
        m_received.clear();
    std::array<char, 256> bytes;
    const int count = sp_nonblocking_read(m_port.get(), bytes.data(), bytes.size());
    m_received.append(bytes.data(), std::max(count, 0));
    return frame::takeFirst(m_received);
}

bool SerialLine::waitReadable(int milliseconds)
{
    // The wait for an unplugged device succeeds at once; only then it shows that the port is dead.
    return sp_wait(m_readable.get(), milliseconds) == SP_OK && sp_input_waiting(m_port.get()) >= 0;
}

bool SerialLine::resync()
{
    if (sp_flush(m_port.get(), SP_BUF_BOTH) != SP_OK)
        return false;
    std::array<char, 1024> bytes;
    int count = 0;
    do {
        count = sp_nonblocking_read(m_port.get(), bytes.data(), bytes.size());
    } while (count > 0);
    if (count < 0)
        return false;
    // Longer than any frame: the device finds the end of the one that it may be in.
    write(QByteArray(1024, '\0'));
    waitUntilSent();
    m_isStale = true;
    return true;
}

// sp_drain() would never return when a device that hangs has stopped reading.
void SerialLine::waitUntilSent()
{
    const QDeadlineTimer deadline(500);
    while (sp_output_waiting(m_port.get()) > 0 && !deadline.hasExpired())
        QThread::msleep(1);
}
