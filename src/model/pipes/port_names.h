#pragma once

#include "model/i_pipe_name_provider.h"

#include <array>

// All ports, numbered through: first the inputs, then the outputs.
constexpr int namedPortCount = 2 * portCount;

constexpr int portIndex(PortDir direction, int port)
{
    return static_cast<int>(direction) * portCount + port;
}
constexpr PortDir directionOf(int index)
{
    return index < portCount ? PortDir::Input : PortDir::Output;
}
constexpr port_t portOf(int index) { return static_cast<port_t>(index % portCount); }

// A name for each of them
struct PortNames : std::array<QString, namedPortCount> {
    QString &of(PortDir direction, int port) { return (*this)[portIndex(direction, port)]; }
    const QString &of(PortDir direction, int port) const
    {
        return (*this)[portIndex(direction, port)];
    }
};

// A preset carries two sets: its own names, and the default names of the device it was made with.
enum PortNameSet { PresetNames, DeviceNames };
using PortNameSets = std::array<PortNames, 2>;

// What ports are called when the names of another preset come in. An empty name in `added` leaves
// the present one.
PortNames mergedNames(const PortNames &present, const PortNames &added);

enum class PortKind { Midi, Usb, Virtual, None };

PortKind portKind(int port);
QString defaultPortName(int port);          // "USB B"; empty for no port
int portByDefaultName(const QString &name); // -1: none
// The name that the user gave in the pattern of the port's kind, "USB LEAD", else the default name.
QString portDisplayName(const IPipeNameProvider &names, port_t port, PortDir direction);
// The same for the port of a mapping. A virtual port is named like the outputs that send to it.
QString mappedPortName(const IPipeNameProvider &names, port_t port);

// Knows the built-in names only: "FROM A", "TO B".
class BasePipeNameProvider : public IPipeNameProvider
{
public:
    QString portName(int *origin, PortDir direction, port_t port, int mode) const override;
};
