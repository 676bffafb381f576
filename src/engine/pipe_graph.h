#pragma once

#include "engine/midi_pipes.h"

#include <utility>
#include <vector>

// Edits a pipe store so that chains, port lists, generator order and routing stay consistent. A
// pipe whose port would close a loop through the virtual ports is stored as broken.
class PipeGraph
{
public:
    // Per port: may it be chosen without closing a loop?
    using FreePorts = std::array<bool, portCount>;

    PipeGraph() = default;
    explicit PipeGraph(MidiPipes &pipes) : m_pipes(&pipes) {}

    // Before any other call, when made without pipes.
    void attach(MidiPipes &pipes) { m_pipes = &pipes; }

    int freeSlots() const { return m_pipes->capacity() - m_pipes->usedCount(); }

    // Places the record behind the pipe `after`, or at 0 as a new chain, in the form for that
    // place. 0 when there is no room, or when such a pipe cannot stand there.
    pipe_id_t insertPipe(pipe_id_t after, pipe_t record);
    bool removePipe(pipe_id_t id); // a generator goes with its whole chain
    // Ends what a chain plays, for a pipe that is to join it: the Note Offs of keys that are down
    // now would not come out of that pipe as they should.
    void endNotes(pipe_id_t generator);
    void setParam(pipe_id_t id, ParamIndex param, std::uint32_t value)
    {
        setParam(m_pipes->context(id), param, value);
    }
    void setParam(midilib::PipeContext context, ParamIndex param, std::uint32_t value);
    // One edit of a pipe. Ends the notes that sound if their Note Offs would no longer do so, and
    // the pipe does not see to that by itself.
    void setParams(pipe_id_t id, const std::vector<std::pair<ParamIndex, std::uint32_t>> &changes);
    // Stores a changed record. The pipe keeps its place and its links, whatever the record says.
    void updateRouting(pipe_id_t id, pipe_t record);
    // Those pipes of a port list that are in `order` get that order. The others keep their places.
    void sortList(int list, const std::vector<pipe_id_t> &order);

    pipe_id_t previousPipe(pipe_id_t id) const; // of the same chain; 0: none
    pipe_id_t generatorOf(pipe_id_t id) const;  // the head of the pipe's chain; 0: none

    // The ports that the chain of pipe `id` may send to, and the ports that it may take from.
    FreePorts loopsForChain(pipe_id_t id) const;
    FreePorts loopsForOutput(pipe_id_t id) const;

private:
    pipe_id_t freeSlot() const;
    std::uint8_t freeGeneratorOrder() const;
    bool closesLoop(pipe_id_t id, const pipe_t &record) const;
    void bypassForMoment(pipe_id_t id); // an Input or Output pipe, which then ends its notes

    void enterList(pipe_id_t id, pipe_t &record);
    void leaveList(pipe_id_t id);
    void emptySlot(pipe_id_t id);
    void linkInList(int list, pipe_id_t previous, pipe_id_t next); // previous 0: as the head
    void linkInChain(pipe_id_t previous, pipe_id_t next);

    MidiPipes *m_pipes = nullptr;
};
