#pragma once

#include "engine/param_mapping.h"

#include <span>
#include <vector>

// The mappings of one preset: a pool of records, and a list of them for each controller or note
// number (the slot). A record keeps its number until it is removed. The owner provides the storage.
class MidiMappings
{
public:
    static constexpr int slotCount = 128;

    // Hears of each change just before it happens.
    class IParamListener
    {
    public:
        virtual void onListHeadChanged(int slot, std::uint16_t before, std::uint16_t after) = 0;
        virtual void onMappingChanged(std::uint16_t id, const ParamMapping &before,
                                      const ParamMapping &after) = 0;
        virtual void onCleared() = 0;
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

    MidiMappings() = default;
    MidiMappings(const MidiMappings &) = delete;
    MidiMappings &operator=(const MidiMappings &) = delete;

    // `heads` has slotCount entries. Record 0 is never used.
    void setStorage(std::span<ParamMapping> records, std::span<std::uint16_t> heads);
    void setListener(IParamListener *listener) { m_listener = listener; }
    void copyFrom(const MidiMappings &other); // as many records as fit; tells no listener

    int capacity() const { return static_cast<int>(m_records.size()); } // including record 0
    int maxMappings() const { return capacity() - 1; }
    int countMappings() const;
    int freeCount() const { return capacity() - countMappings() - 1; }
    bool isEmpty() const;
    bool isFull() const;

    // The mappings of one slot in list order. Links are as stored and may be wrong: a walk ends at
    // one that leaves the pool, and after as many steps as the pool has records.
    std::vector<param_info_t> chain(int slot) const;
    bool hasMappingsForPipe(pipe_id_t pipe) const;
    std::vector<param_info_t> mappingsOfPipe(pipe_id_t pipe) const; // the last one found first

    // Both give the record's number, or 0 when the pool is full or something is out of range. An
    // equal mapping in the slot is returned in place of a second one.
    std::uint16_t addMapping(pipe_id_t pipe, int slot, int port, int channel, ParamIndex parameter,
                             ParamMapping::Mode mode, ParamMapping::Source source,
                             bool skipsPipelines);
    std::uint16_t insertMapping(pipe_id_t pipe, int slot, ParamMapping record);
    void removeMapping(int slot, std::uint16_t id);
    void clear();

    // Raw access for loading a stored table; false outside the store. Tells no listener.
    bool getListHead(int slot, std::uint16_t &head) const;
    bool setListHead(int slot, std::uint16_t head);
    bool getEntry(int id, ParamMapping &record) const;
    bool setEntry(int id, const ParamMapping &record);

private:
    std::span<ParamMapping> m_records;
    std::span<std::uint16_t> m_heads;
    IParamListener *m_listener = nullptr;
};
