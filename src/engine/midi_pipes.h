#pragma once

#include "engine/link_walk.h"
#include "engine/pipe_context.h"

#include <bitset>
#include <span>
#include <vector>

// The pipes of one preset: slots of pipe records, numbered by pipe_id_t, and the heads of 17 port
// lists. Lists 0-15 link the inputs of a port, list 16 all other listed pipes: first those that
// start a chain, then the timed ones inside chains. PipeGraph edits it; a copy has no listener and
// no states.
class MidiPipes
{
public:
    static constexpr int portlessList = portCount, listCount = portCount + 1;
    static constexpr int maxSlots = 256; // including slot 0, which is always empty

    // Hears of each change just before it happens.
    class IListener
    {
    public:
        virtual void onPipeChanged(pipe_id_t id, const pipe_t &before, const pipe_t &after) = 0;
        virtual void onParamChanged(pipe_id_t id, ParamIndex param, std::uint32_t value) = 0;
        virtual void onPortHeadChanged(int list, pipe_id_t head) = 0;
        virtual void onGeneratorOrderChanged(pipe_id_t id, std::uint8_t order) = 0;
        virtual void onCleared() = 0; // after the store was emptied
        virtual void onBeginUpdate() = 0;
        virtual void onEndUpdate() = 0; // updates may nest: the listener counts

    protected:
        ~IListener() = default;
    };

    using Walk = LinkWalk<MidiPipes, pipe_id_t>;

    explicit MidiPipes(int capacity = maxSlots) { setCapacity(capacity); }
    MidiPipes(const MidiPipes &other)
        : m_slots(other.m_slots), m_heads(other.m_heads), m_capacity(other.m_capacity)
    {}
    MidiPipes &operator=(const MidiPipes &) = delete;

    void setListener(IListener *listener) { m_listener = listener; }
    void setCapacity(int slots); // drops the pipes in the slots beyond

    int capacity() const { return m_capacity; } // slots, including slot 0
    int usedCount() const;                      // including slot 0
    bool isValidId(int id) const { return id > 0 && id < m_capacity; }
    const pipe_t &pipe(pipe_id_t id) const { return m_slots[id]; }
    std::span<const pipe_t> data() const { return std::span(m_slots).first(m_capacity); }
    pipe_id_t getPortHead(int list) const;
    Walk chain(pipe_id_t first) const; // a pipe and those behind it; ends at an empty slot
    Walk portList(int list) const;     // ends at the first pipe that cannot be listed

    // `notify` is false for a change that the device reported: it must not be sent back there.
    void setPipe(pipe_id_t id, const pipe_t &record, bool notify = true);
    void setPortHead(int list, pipe_id_t head, bool notify = true);
    // Lets the pipe's kind store the value in the record of the context; side effects on routing
    // are PipeGraph's.
    void setParam(const midilib::PipeContext &context, ParamIndex param, std::uint32_t value);
    void setParam(pipe_id_t id, ParamIndex param, std::uint32_t value)
    {
        setParam(context(id), param, value);
    }
    // Places a generator in the order of the pipelines and moves the others along.
    void setGeneratorOrder(pipe_id_t id, std::uint8_t order);
    void clear();

    void beginUpdate();
    void endUpdate();

    // The pipes changed since the owner last took the set.
    std::bitset<maxSlots> takeDirty();
    void markDirty(pipe_id_t id) { m_dirty.set(id); }

    // For a store that events run through: from now on each pipe has a state.
    void keepStates() { m_states.resize(maxSlots); }
    PipeState *state(pipe_id_t id) { return m_states.empty() ? nullptr : &m_states[id]; }
    // The context in which a kind works on the stored record while no events run.
    midilib::PipeContext context(pipe_id_t id)
    {
        return {.pipe = &m_slots[id], .id = id, .pipes = this};
    }

private:
    pipe_id_t ifUsed(pipe_id_t id) const { return m_slots[id].kind() != 0 ? id : 0; }
    pipe_id_t ifListed(pipe_id_t id) const { return pipe_is_listed(m_slots[id]) ? id : 0; }
    pipe_id_t nextInChain(pipe_id_t id) const { return ifUsed(m_slots[id].next()); }
    pipe_id_t nextInList(pipe_id_t id) const { return ifListed(pipe_get_list_next(m_slots[id])); }

    std::array<pipe_t, maxSlots> m_slots{};
    std::array<pipe_id_t, listCount> m_heads{};
    int m_capacity = 0;
    std::bitset<maxSlots> m_dirty;
    IListener *m_listener = nullptr;
    std::vector<PipeState> m_states;
};
