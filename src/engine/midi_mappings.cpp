/*
 * Keeps the mappings from MIDI controls to pipe parameters in one array of records, strung into a
 * linked list for each slot. Id 0 means "none", so record 0 is never handed out, and a record
 * whose pipe is 0 is free. Edits go through link and setRecord, which tell the listener of each
 * change before it is stored, between beginEdit and endEdit. setListHead and setEntry write
 * without telling it. m_lastValues runs parallel to the records and holds what each mapping's
 * control did last.
 */
#include "engine/midi_mappings.h"

#include <algorithm>

// At least one record is kept, since record 0 has to exist; a capacity of 1 thus holds no mapping.
// The last values take their size from m_records, which must be declared before them.
MidiMappings::MidiMappings(int capacity)
    : m_records(std::clamp(capacity, 1, maxRecords)), m_lastValues(m_records.size(), noLastValue)
{}

// The copy starts with fresh last values and does not take over the listener.
MidiMappings::MidiMappings(const MidiMappings &other)
    : m_records(other.m_records), m_lastValues(m_records.size(), noLastValue),
      m_heads(other.m_heads)
{}

void MidiMappings::setCapacity(int capacity)
{
    // Heads and links may point past the end after shrinking; a LinkWalk ends there.
    m_records.resize(std::clamp(capacity, 1, maxRecords));
    m_lastValues.resize(m_records.size(), noLastValue);
}

int MidiMappings::countMappings() const
{
    int count = 0;
    for (int slot = 0; slot < slotCount; ++slot)
        count += static_cast<int>(std::ranges::distance(chain(slot)));
    return count;
}

bool MidiMappings::isEmpty() const
{
    return std::ranges::all_of(m_heads, [](std::uint16_t head) { return head == 0; });
}

MidiMappings::Walk MidiMappings::chain(int slot) const
{
    return {*this, firstUsed(getListHead(slot)), &MidiMappings::nextInChain};
}

// Follows the links as stored, free records included, where `chain` begins at the first one in
// use.
MidiMappings::Walk MidiMappings::linkedRecords(int slot) const
{
    return {*this, getListHead(slot), &MidiMappings::nextRecord};
}

std::uint16_t MidiMappings::firstUsed(std::uint16_t id) const
{
    for (const std::uint16_t other : Walk(*this, id, &MidiMappings::nextRecord)) {
        if (m_records[other].pipe != 0)
            return other;
    }
    return 0;
}

bool MidiMappings::hasMappingsForPipe(pipe_id_t pipe) const
{
    // Pipe 0 would match the free records.
    return pipe != 0 && std::ranges::count(m_records, pipe, &ParamMapping::pipe) > 0;
}

std::vector<MidiMappings::param_info_t> MidiMappings::mappingsOfPipe(pipe_id_t pipe) const
{
    std::vector<param_info_t> found;
    for (int slot = 0; slot < slotCount; ++slot) {
        for (const std::uint16_t id : chain(slot)) {
            if (m_records[id].pipe == pipe)
                found.push_back({m_records[id], id, static_cast<std::uint8_t>(slot)});
        }
    }
    // The last slot, and in it the last mapping, comes first: slot 2 with 5, 7 and slot 9 with 3
    // give 3, 7, 5.
    std::ranges::reverse(found);
    return found;
}

std::uint16_t MidiMappings::addMapping(pipe_id_t pipe, int slot, int port, int channel,
                                       ParamIndex parameter, ParamMapping::Mode mode,
                                       ParamMapping::Source source, bool skipsPipelines)
{
    // Port and channel share a byte, port 2 with channel 5 being 0x25, so a value out of range
    // would spill into its neighbour.
    const auto isWithin = [](int value, int highest) { return value >= 0 && value <= highest; };
    if (!isWithin(port, portCount - 1) || !isWithin(channel, 15) ||
        !isWithin(parameter, ParamMapping::maxParameter))
        return 0;
    return insertMapping(pipe, slot,
                         {.portAndChannel = static_cast<std::uint8_t>(port << 4 | channel),
                          .flags = ParamMapping::packFlags(source, mode, skipsPipelines),
                          .parameter = static_cast<std::uint8_t>(parameter)});
}

std::uint16_t MidiMappings::insertMapping(pipe_id_t pipe, int slot, ParamMapping record,
                                          std::uint16_t next)
{
    if (pipe == 0 || slot < 0 || slot >= slotCount)
        return 0;
    // The search starts after record 0, whose pipe is 0 as well but whose id means failure.
    const auto free =
        std::ranges::find(m_records.begin() + 1, m_records.end(), 0, &ParamMapping::pipe);
    if (free == m_records.end())
        return 0;
    record.pipe = pipe;
    // Must be empty before the search, which takes a next of 0 to mean that the place is not found
    // yet.
    record.link = {};

    std::uint16_t previous = 0;
    for (const std::uint16_t id : chain(slot)) {
        if (m_records[id].isSameMapping(record))
            return id;
        if (id == next)
            record.setNext(next); // The list is searched on for an equal mapping.
        // `previous` stops just before `next`: in the list 4, 6, 9 with next 9 it stays at 6,
        // giving 6, new, 9. If `next` is not in the list, the mapping goes to the end.
        if (record.next() == 0)
            previous = id;
    }
    const auto added = static_cast<std::uint16_t>(free - m_records.begin());
    beginEdit();
    link(slot, previous, added);
    setRecord(added, record);
    endEdit();
    return added;
}

void MidiMappings::removeMapping(int slot, std::uint16_t id)
{
    std::uint16_t previous = 0;
    for (const std::uint16_t other : chain(slot)) {
        if (other == id) {
            beginEdit();
            // Reads the record's successor, so it has to come before the record is emptied. An id
            // that is not in this slot's list changes nothing.
            link(slot, previous, nextInChain(id));
            setRecord(id, {});
            endEdit();
            return;
        }
        previous = other;
    }
}

void MidiMappings::link(int slot, std::uint16_t previous, std::uint16_t id)
{
    // Without a predecessor the head itself is changed.
    if (previous != 0) {
        ParamMapping record = m_records[previous];
        record.setNext(id);
        setRecord(previous, record);
        return;
    }
    if (m_listener)
        m_listener->onListHeadChanged(slot, m_heads[slot], id);
    m_heads[slot] = id;
}

void MidiMappings::setRecord(std::uint16_t id, const ParamMapping &record)
{
    if (m_listener)
        m_listener->onMappingChanged(id, m_records[id], record);
    setEntry(id, record);
}

void MidiMappings::clear()
{
    beginEdit();
    std::ranges::fill(m_records, ParamMapping{});
    std::ranges::fill(m_lastValues, noLastValue);
    m_heads.fill(0);
    // The listener hears of this once, not record by record.
    if (m_listener)
        m_listener->onCleared();
    endEdit();
}

void MidiMappings::fillFrom(const MidiMappings &other)
{
    // Holds only what the other's lists reach and what fits here; the rest stays empty and so
    // frees the records in its place.
    std::vector<ParamMapping> wanted(m_records.size());
    for (int slot = 0; slot < slotCount; ++slot) {
        for (const std::uint16_t id : other.linkedRecords(slot)) {
            if (id < capacity())
                wanted[id] = other.m_records[id];
        }
    }
    beginEdit();
    for (int slot = 0; slot < slotCount; ++slot) {
        const std::uint16_t head = other.getListHead(slot);
        if (const std::uint16_t after = head < capacity() ? head : 0; after != m_heads[slot])
            link(slot, 0, after);
    }
    // Only differences reach the listener. A record that gets another mapping of the same pipe is
    // emptied first, because setEntry resets the last value only when the pipe changes.
    for (std::uint16_t id = 1; id < capacity(); ++id) {
        // Another mapping must not go on from the last value of this one.
        if (m_records[id].pipe != 0 && !m_records[id].isSameMapping(wanted[id]))
            setRecord(id, {});
        if (m_records[id] != wanted[id])
            setRecord(id, wanted[id]);
    }
    endEdit();
}

void MidiMappings::beginEdit()
{
    if (m_listener)
        m_listener->onBeginUpdate();
}

void MidiMappings::endEdit()
{
    if (m_listener)
        m_listener->onEndUpdate();
}

std::uint16_t MidiMappings::getListHead(int slot) const
{
    return slot >= 0 && slot < slotCount ? m_heads[slot] : 0;
}

bool MidiMappings::setListHead(int slot, std::uint16_t head)
{
    // A head of 0 is allowed and empties the list.
    if (slot < 0 || slot >= slotCount || head >= capacity())
        return false;
    m_heads[slot] = head;
    return true;
}

bool MidiMappings::getEntry(int id, ParamMapping &record) const
{
    if (id < 0 || id >= capacity())
        return false;
    record = m_records[id];
    return true;
}

bool MidiMappings::setEntry(int id, const ParamMapping &record)
{
    if (id < 0 || id >= capacity())
        return false;
    // A mere change of link keeps the last value, so a toggle does not lose its turn when a
    // neighbour is added or removed.
    if (record.pipe != m_records[id].pipe) // added or removed
        m_lastValues[id] = noLastValue;
    m_records[id] = record;
    m_records[id].setBusy(false); // A device tells the records that it is just applying as such.
    return true;
}
