/*
 * Lays one set of port names over another, going through inputs and outputs port by port and
 * passing over empty new names.
 */
#include "model/preset/merged_port_names.h"

PortNames mergedNames(const PortNames &present, const PortNames &added)
{
    PortNames names = present;
    for (const PortDir direction : {PortDir::Input, PortDir::Output}) {
        for (int port = 0; port < portCount; ++port) {
            if (!added.of(direction, port).isEmpty())
                names.of(direction, port) = added.of(direction, port);
        }
    }
    return names;
}
