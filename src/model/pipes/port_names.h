#pragma once

#include "model/i_pipe_name_provider.h"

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
