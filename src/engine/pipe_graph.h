#pragma once

#include "engine/midi_pipes.h"

// Edits a bound pipe store so that chains, port lists, generator order and routing stay consistent.
// A pipe whose port would close a loop through the virtual ports is stored as broken.
class PipeGraph
{
public:
    // Per port: may it be chosen without closing a loop?
    using FreePorts = std::array<bool, 16>;

    // False, and unbound, for a store without slots. Must follow each change behind the graph's
    // back.
    bool attach(MidiPipes &pipes);
    bool resetPipes(MidiPipes &pipes); // empties the store and binds it

    MidiPipes *pipes() const { return m_pipes; }
    int capacity() const;
    int freeSlots() const;
    int usedCount() const { return m_usedCount; } // including slot 0

    // Places the record behind the pipe `after`, or at 0 as a new chain, in the form for that
    // place. 0 when there is no room.
    pipe_id_t insertPipe(pipe_id_t after, pipe_t record);
    // A generator goes with its whole chain. `predecessor` is the pipe before any other.
    bool removePipe(pipe_id_t predecessor, pipe_id_t id);
    void setParam(pipe_id_t id, ParamIndex param, std::uint32_t value);
    void applyParam(pipe_id_t id, std::uint32_t port); // parameter 1, the port, with its routing
    void updateRouting(pipe_id_t id, pipe_t record);   // stores a changed record

    // Of the same chain; for a generator of the same port list (-1: the one it is in). 0: none.
    pipe_id_t previousPipe(pipe_id_t id, int list = -1) const;
    pipe_id_t generatorOf(pipe_id_t id) const; // the head of the pipe's chain; 0: none

    FreePorts
    loopsForInputPort(int port) const; // outputs for a chain from `port`; 16: from no port
    FreePorts loopsForOutput(pipe_id_t id) const; // inputs for the chain that `id` is in
    FreePorts loopsForChain(pipe_id_t id) const;  // outputs for the chain that `id` is in
    // Refreshes the routing. The head of the last port list with an input whose chain has no
    // output.
    pipe_id_t hasLoop();

private:
    // Which virtual inputs (bits) reach each virtual output (rows).
    using Routing = std::array<std::uint8_t, 8>;

    MidiPipes *m_pipes = nullptr;
    int m_usedCount = 0;
    Routing m_routing{};
};
