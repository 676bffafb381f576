#pragma once

#include "engine/midi_pipes.h"

// Where the virtual ports lead: a chain from one to another feeds its events into that other port,
// where further chains may take them on.
class VirtualRouting
{
public:
    explicit VirtualRouting(const MidiPipes &pipes); // broken pipes lead nowhere

    bool hasLoop() const;
    // Would a chain between the ports close a loop? Loops that are there already don't count.
    bool closesLoop(int inputPort, int outputPort) const;

private:
    using Ports = std::uint8_t; // a bit for each virtual port

    Ports reachedFrom(Ports ports) const; // over any number of chains; includes `ports`

    // For each virtual input, the virtual ports that its chains send to.
    std::array<Ports, portCount - firstVirtualPort> m_outputs{};
};

// The first Output pipe of the chain, or 0.
pipe_id_t outputOfChain(const MidiPipes &pipes, pipe_id_t first);
