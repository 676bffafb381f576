#include "engine/virtual_routing.h"

namespace {

bool leadsOn(const pipe_t &pipe, int kind)
{
    return pipe.kind() == kind && !pipe.isBroken() && pipe_get_port(pipe) >= firstVirtualPort;
}

} // namespace

VirtualRouting::VirtualRouting(const MidiPipes &pipes)
{
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        for (const pipe_id_t id : pipes.portList(list)) {
            const pipe_t &input = pipes.pipe(id);
            if (!leadsOn(input, kind::input))
                continue;
            const pipe_t &output = pipes.pipe(outputOfChain(pipes, id));
            if (leadsOn(output, kind::output))
                m_outputs[pipe_get_port(input) - firstVirtualPort] |=
                    1 << (pipe_get_port(output) - firstVirtualPort);
        }
    }
}

bool VirtualRouting::hasLoop() const
{
    for (std::size_t port = 0; port < m_outputs.size(); ++port) {
        if (reachedFrom(m_outputs[port]) >> port & 1)
            return true;
    }
    return false;
}

bool VirtualRouting::closesLoop(int inputPort, int outputPort) const
{
    if (inputPort < firstVirtualPort || outputPort < firstVirtualPort)
        return false;
    const auto output = static_cast<Ports>(1 << (outputPort - firstVirtualPort));
    return reachedFrom(output) >> (inputPort - firstVirtualPort) & 1;
}

VirtualRouting::Ports VirtualRouting::reachedFrom(Ports ports) const
{
    Ports before = 0;
    while (ports != before) {
        before = ports;
        for (std::size_t port = 0; port < m_outputs.size(); ++port) {
            if (before >> port & 1)
                ports |= m_outputs[port];
        }
    }
    return ports;
}

pipe_id_t outputOfChain(const MidiPipes &pipes, pipe_id_t first)
{
    for (const pipe_id_t id : pipes.chain(first)) {
        if (pipes.pipe(id).kind() == kind::output)
            return id;
    }
    return 0;
}
