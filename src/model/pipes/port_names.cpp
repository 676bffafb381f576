/*
 * Turns port numbers into names and back, on the basis of one table of port kinds. A lookup finds
 * the group that a port lies in and takes its kind, letter or name pattern from there; a port
 * outside the table gives None or an empty text. Names from a provider go into the same patterns
 * as the default letters.
 */
#include "model/pipes/port_names.h"

namespace {

// The ports of one kind follow each other and are lettered from A.
struct PortGroup {
    PortKind kind;
    int first, count;
    const char *name;
};

constexpr PortGroup groups[] = {
    {PortKind::Midi,    0, 4, "MIDI %1"   },
    {PortKind::Usb,     4, 4, "USB %1"    },
    {PortKind::Virtual, 8, 8, "Virtual %1"},
};

const PortGroup *groupOf(int port)
{
    for (const PortGroup &group : groups) {
        if (port >= group.first && port < group.first + group.count)
            return &group;
    }
    return nullptr;
}

// Port 5 lies in the group that starts at 4, so it gets 'A' + 5 - 4 = 'B'.
QChar letterOf(int port, const PortGroup &group)
{
    return QLatin1Char(static_cast<char>('A' + port - group.first));
}

} // namespace

PortNames mergedNames(const PortNames &present, const PortNames &added)
{
    PortNames names = present;
    for (int i = 0; i < namedPortCount; ++i) {
        if (!added[i].isEmpty())
            names[i] = added[i];
    }
    return names;
}

PortKind portKind(int port)
{
    const PortGroup *const group = groupOf(port);
    return group ? group->kind : PortKind::None;
}

QString defaultPortName(int port)
{
    const PortGroup *const group = groupOf(port);
    return group ? QString(group->name).arg(letterOf(port, *group)) : QString();
}

int portByDefaultName(const QString &name)
{
    // Counts down, so that running out of ports leaves -1 as the result.
    int port = portCount - 1;
    while (port >= 0 && defaultPortName(port) != name)
        --port;
    return port;
}

QString portDisplayName(const IPipeNameProvider &names, port_t port, PortDir direction)
{
    int origin = IPipeNameProvider::NoOrigin;
    const QString name = names.portName(&origin, direction, port, IPipeNameProvider::AnyName);
    const PortGroup *const group = groupOf(port);
    // A built-in name such as "FROM A" has its own wording and would read "USB FROM A" in the
    // pattern, so the default name is taken instead.
    if (!group || name.isEmpty() || origin == IPipeNameProvider::BuiltIn)
        return defaultPortName(port);
    return QString(group->name).arg(name);
}

QString mappedPortName(const IPipeNameProvider &names, port_t port)
{
    return portDisplayName(names, port, port < firstVirtualPort ? PortDir::Input : PortDir::Output);
}

QString BasePipeNameProvider::portName(int *origin, PortDir direction, port_t port, int) const
{
    const PortGroup *const group = groupOf(port);
    if (!group)
        return {};
    // `origin` may be null. For a port outside the groups it keeps its value.
    if (origin)
        *origin = BuiltIn;
    return (direction == PortDir::Input ? "FROM " : "TO ") + QString(letterOf(port, *group));
}
