/*
 * Keeps a list of Zentrix ports by serial number and passes frames to the line that is open on a
 * port. refresh matches the system's ports with the list and tells the listener about changes;
 * open works only on a port that a refresh has found. Entries are never erased, so a handle, which
 * is the place in the list plus one, outlasts an unplugged device. Reading and writing use a
 * shared copy of the line, outside the mutex.
 */
#include "device/serial_api.h"

#include "device/serial_number.h"

#include <libserialport.h>

#include <map>
#include <optional>

namespace {

// Of a Zentrix; empty for all other ports.
QByteArray serialOf(const sp_port *port)
{
    if (sp_get_port_transport(port) != SP_TRANSPORT_USB || !sp_get_port_name(port))
        return {};
    const QByteArray serial = sp_get_port_usb_serial(port);
    constexpr char bootloaderPrefix[] = "fw_";
    // The bootloader puts this prefix before the serial number: fw_ZX-0000001 becomes ZX-0000001,
    // so the device keeps its port.
    const int start = qstrnicmp(serial, bootloaderPrefix, 3) == 0 ? 3 : 0;
    const QByteArray ownSerial = serial.mid(start);
    const bool isZentrix = serial_number_t::parse(ownSerial).productCode == zentrixProductCode;
    return isZentrix ? ownSerial : QByteArray();
}

using PortsBySerial = std::map<QByteArray, std::shared_ptr<const sp_port>>;

// Of all Zentrix devices. Nothing when the system does not tell its ports.
std::optional<PortsBySerial> findPorts()
{
    sp_port **list = nullptr;
    if (sp_list_ports(&list) != SP_OK)
        return {};
    PortsBySerial found;
    for (sp_port *const *port = list; *port; ++port) {
        const QByteArray serial = serialOf(*port);
        // Freeing the list below frees its ports too, so the map needs copies of its own.
        const auto copy = serial.isEmpty() ? nullptr : copyOf(*port);
        if (copy) // it may be unplugged by now
            found[serial] = copy;
    }
    sp_free_port_list(list);
    return found;
}

// Compares the serial as the system reports it, prefix included, so a change into the bootloader
// counts as another place even when the port name stays.
bool isSamePlace(const sp_port *a, const sp_port *b)
{
    return a && qstrcmp(sp_get_port_usb_serial(a), sp_get_port_usb_serial(b)) == 0 &&
           qstrcmp(sp_get_port_name(a), sp_get_port_name(b)) == 0;
}

} // namespace

void SerialAPI::refresh()
{
    std::optional<PortsBySerial> found = findPorts();
    if (!found)
        return;
    std::vector<CommHandle> added, removed;
    {
        const std::lock_guard lock(m_mutex);
        for (std::size_t i = 0; i < m_ports.size(); ++i) {
            Port &port = m_ports[i];
            // Known serials are taken out of the map, which leaves only new devices for the loop
            // below.
            const auto now = found->extract(port.serial);
            if (now && isSamePlace(port.listed.get(), now.mapped().get()))
                continue;
            if (now)
                added.push_back({this, i + 1});
            else if (port.listed)
                removed.push_back({this, i + 1});
            // This lets go of the line and clears the error. A device that has moved is reported
            // as added only, and must be opened again.
            port = {port.serial, now ? now.mapped() : nullptr, {}, {}};
        }
        for (const auto &[serial, port] : *found) {
            m_ports.push_back({serial, port, {}, {}});
            added.push_back({this, m_ports.size()});
        }
    }
    // The lock is released by now: a listener that asks about a port locks m_mutex again, which
    // would hang.
    if (m_listener && (!added.empty() || !removed.empty()))
        m_listener->portsChanged(added, removed);
}

std::vector<CommHandle> SerialAPI::handles()
{
    const std::lock_guard lock(m_mutex);
    std::vector<CommHandle> handles;
    for (std::size_t i = 0; i < m_ports.size(); ++i)
        handles.push_back({this, i + 1});
    return handles;
}

SerialAPI::Port SerialAPI::portAt(quint64 port) const
{
    const std::lock_guard lock(m_mutex);
    return port > 0 && port <= m_ports.size() ? m_ports[port - 1] : Port();
}

bool SerialAPI::open(quint64 port)
{
    const Port present = portAt(port);
    if (present.line || !present.listed)
        return present.line != nullptr;
    QByteArray error;
    const std::shared_ptr<SerialLine> line = SerialLine::open(present.listed.get(), error);
    const std::lock_guard lock(m_mutex);
    // The line was opened without the lock; the index still holds because m_ports never shrinks.
    m_ports[port - 1].line = line;
    m_ports[port - 1].lastError = error;
    return line != nullptr;
}

void SerialAPI::close(quint64 port)
{
    const std::lock_guard lock(m_mutex);
    if (port == 0 || port > m_ports.size())
        return;
    // A call that still holds the line keeps it open until it ends.
    m_ports[port - 1].line.reset();
}

bool SerialAPI::writeFrame(quint64 port, const QByteArray &payload)
{
    const std::shared_ptr<SerialLine> line = portAt(port).line;
    return line && payload.size() <= frame::maxPayload && line->write(frame::wrap(payload));
}

frame::Received SerialAPI::readFrame(quint64 port)
{
    const std::shared_ptr<SerialLine> line = portAt(port).line;
    return line ? line->readFrame() : frame::Received();
}

bool SerialAPI::waitReadable(quint64 port, int milliseconds)
{
    const std::shared_ptr<SerialLine> line = portAt(port).line;
    return line && line->waitReadable(milliseconds);
}

bool SerialAPI::resync(quint64 port)
{
    const std::shared_ptr<SerialLine> line = portAt(port).line;
    return line && line->resync();
}
