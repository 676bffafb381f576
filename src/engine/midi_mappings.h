#pragma once

#include "engine/link_walk.h"
#include "engine/param_mapping.h"

#include <vector>

// The mappings of one preset: a pool of records, and a list of them for each controller or note
// number (the slot). A record keeps its number until it is removed. A copy has no listener.
class MidiMappings
{
public:
    static constexpr int slotCount = 128;
    static constexpr int usualCapacity = 512; // records in a Zentrix, including record 0
    static constexpr int maxRecords = 0x8000; // as many as a link can name; record 0 is never used

    // Hears of each change just before it happens.
    class IParamListener
    {
    public:
        virtual void onListHeadChanged(int slot, std::uint16_t before, std::uint16_t after) = 0;
        virtual void onMappingChanged(std::uint16_t id, const ParamMapping &before,
                                      const ParamMapping &after) = 0;
        virtual void onCleared() = 0; // after the store was emptied
        virtual void onBeginUpdate() = 0;
        virtual void onEndUpdate() = 0;

    protected:
        ~IParamListener() = default;
    };

    struct param_info_t {
        ParamMapping mapping;
        std::uint16_t id;
        std::uint8_t slot;

        friend bool operator==(const param_info_t &, const param_info_t &) = default;
    };

    using Walk = LinkWalk<MidiMappings, std::uint16_t>;

    explicit MidiMappings(int capacity);
    MidiMappings(const MidiMappings &other);
    MidiMappings &operator=(const MidiMappings &) = delete;

    void setListener(IParamListener *listener) { m_listener = listener; }

    int capacity() const { return static_cast<int>(m_records.size()); } // including record 0
    void setCapacity(int capacity);
    int maxMappings() const { return capacity() - 1; }
    int countMappings() const;
    int freeCount() const { return maxMappings() - countMappings(); }
    bool isEmpty() const;
    bool isFull() const { return freeCount() <= 0; }

    Walk chain(int slot) const; // the mappings of one slot, in order
    // For copying a list as it is: with the free records that a damaged list may lead through.
    Walk linkedRecords(int slot) const;
    bool hasMappingsForPipe(pipe_id_t pipe) const;
    std::vector<param_info_t> mappingsOfPipe(pipe_id_t pipe) const; // the last one found first

    // Both give the record's number, or 0 when the pool is full or something is out of range. An
    // equal mapping in the slot is returned in place of a second one.
    std::uint16_t addMapping(pipe_id_t pipe, int slot, int port, int channel, ParamIndex parameter,
                             ParamMapping::Mode mode, ParamMapping::Source source,
                             bool skipsPipelines);
    std::uint16_t insertMapping(pipe_id_t pipe, int slot, ParamMapping record,
                                std::uint16_t next = 0); // 0: at the end of the list
    void removeMapping(int slot, std::uint16_t id);
    void clear();
    // Changes only what differs. The records keep their numbers: a device knows them by these.
    void fillFrom(const MidiMappings &other);

    std::uint16_t getListHead(int slot) const; // 0: an empty list
    // False outside the store. The setters load a stored table and tell no listener.
    bool getEntry(int id, ParamMapping &record) const;
    bool setListHead(int slot, std::uint16_t head);
    bool setEntry(int id, const ParamMapping &record);

    // For the pipeline that applies them: a record, and what `mapping_convert` keeps for it.
    ParamMapping &record(std::uint16_t id) { return m_records[id]; }
    std::uint16_t idOf(const ParamMapping &record) const { return &record - m_records.data(); }
    std::uint8_t &lastValue(std::uint16_t id) { return m_lastValues[id]; }
    // Of a toggle: it sent the high end of its range last. Of others: they have sent a value.
    bool isOn(std::uint16_t id) const { return id < capacity() && m_lastValues[id] < 0x80; }

private:
    std::uint16_t nextRecord(std::uint16_t id) const { return m_records[id].next(); }
    std::uint16_t nextInChain(std::uint16_t id) const { return firstUsed(nextRecord(id)); }
    std::uint16_t firstUsed(std::uint16_t id) const; // this record or one that follows it; 0: none
    void link(int slot, std::uint16_t previous, std::uint16_t id); // previous 0: as the head
    void setRecord(std::uint16_t id, const ParamMapping &record);
    void beginEdit();
    void endEdit();

    static constexpr std::uint8_t noLastValue = 0xFF;

    std::vector<ParamMapping> m_records;
    std::vector<std::uint8_t> m_lastValues;
    std::array<std::uint16_t, slotCount> m_heads{};
    IParamListener *m_listener = nullptr;
};
