#pragma once

#include "engine/pipe.h"

#include <bitset>
#include <span>

// The pipe store of one preset: slots of pipe records, numbered by pipe_id_t, and the heads of 17
// port lists. Lists 0-15 link the inputs of a port, list 16 all other listed pipes: first those
// that start a chain, then the timed ones inside chains. The owner provides the storage and keeps
// it alive.
class MidiPipes
{
public:
    static constexpr int listCount = 17, portlessList = 16;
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

    // The pipes behind a link, in order. Stored links may be wrong: a walk ends at one that leaves
    // the store, and after as many steps as the store has slots.
    class Walk
    {
    public:
        using Next = pipe_id_t (*)(const pipe_t &);

        class Iterator
        {
        public:
            pipe_id_t operator*() const { return m_id; }
            Iterator &operator++();
            bool operator==(const Iterator &other) const { return m_id == other.m_id; }

        private:
            friend class Walk;
            Iterator(const MidiPipes &pipes, pipe_id_t id, Next next);

            const MidiPipes *m_pipes;
            pipe_id_t m_id;
            int m_stepsLeft;
            Next m_next;
        };

        Walk(const MidiPipes &pipes, pipe_id_t first, Next next);
        Iterator begin() const { return {m_pipes, m_first, m_next}; }
        Iterator end() const { return {m_pipes, 0, m_next}; }

    private:
        const MidiPipes &m_pipes;
        const pipe_id_t m_first;
        const Next m_next;
    };

    MidiPipes() = default;
    explicit MidiPipes(std::span<pipe_t> slots) { setStorage(slots); }
    MidiPipes(const MidiPipes &) = delete;
    MidiPipes &operator=(const MidiPipes &) = delete;

    void setStorage(std::span<pipe_t> slots, std::span<const pipe_id_t> heads = {});
    void setListener(IListener *listener) { m_listener = listener; }
    void setCapacity(int slots); // at most what the storage holds

    int capacity() const { return static_cast<int>(m_slots.size()); } // slots, including slot 0
    int usedCount() const;                                            // including slot 0
    bool isValidId(int id) const { return id > 0 && id < capacity(); }
    const pipe_t &pipe(pipe_id_t id) const { return m_slots[id]; } // id below the capacity
    std::span<const pipe_t> data() const { return m_slots; }
    pipe_id_t getPortHead(int list) const;
    Walk chain(pipe_id_t first) const; // a pipe and those behind it
    Walk portList(int list) const;     // ends at the first pipe that cannot be listed

    // Without notice for what the device reported itself; it must not come back to it.
    void setPipe(pipe_id_t id, const pipe_t &record, bool notify = true);
    void setPortHead(int list, pipe_id_t head, bool notify = true);
    // Lets the pipe's kind store the value; side effects on routing are PipeGraph's.
    void setParam(pipe_id_t id, ParamIndex param, std::uint32_t value);
    // The same on a record that the caller commits afterwards.
    void setParam(pipe_id_t id, pipe_t &record, ParamIndex param, std::uint32_t value);
    // Places a generator in the order of the pipelines and moves the others along.
    void setGeneratorOrder(pipe_id_t id, std::uint8_t order);
    void clear();

    void beginUpdate();
    void endUpdate();

    // The pipes changed since the owner last took the set.
    std::bitset<maxSlots> takeDirty();

private:
    std::span<pipe_t> m_slots;
    std::array<pipe_id_t, listCount> m_heads{};
    std::bitset<maxSlots> m_dirty;
    IListener *m_listener = nullptr;
};
