/*
 * Compares two presets by position, first the pipes, then the heads of the port and mapping lists,
 * then the mapping entries, and names the first place that differs.
 */
#pragma once

#include "engine/heap_pipes.h"

#include <QString>

// The first thing that is not the same, link by link; empty for equal presets.
inline QString difference(const HeapPipes &one, const HeapPipes &other)
{
    for (int id = 0; id < MidiPipes::maxSlots; ++id) {
        if (one.pipe(id) != other.pipe(id))
            return QString("pipe %1").arg(id);
    }
    for (int list = 0; list < MidiPipes::listCount; ++list) {
        if (one.getPortHead(list) != other.getPortHead(list))
            return QString("port list %1").arg(list);
    }
    for (int slot = 0; slot < MidiMappings::slotCount; ++slot) {
        if (one.getListHead(slot) != other.getListHead(slot))
            return QString("mappings of %1").arg(slot);
    }
    // The qualifier picks the capacity of the mappings. Entries are compared by id, so equal
    // mappings that are stored in another order count as different.
    for (int id = 0; id < one.MidiMappings::capacity(); ++id) {
        ParamMapping mapping, otherMapping;
        one.getEntry(id, mapping);
        other.getEntry(id, otherMapping);
        if (mapping != otherMapping)
            return QString("mapping %1").arg(id);
    }
    return {};
}
