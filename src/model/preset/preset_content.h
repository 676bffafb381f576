#pragma once

#include "engine/heap_pipes.h"
#include "model/pipes/port_names.h"
#include "model/preset/annotations.h"

// A whole preset as data: what files hold, what undo swaps, what a device sends.
struct PresetContent {
    explicit PresetContent(const HeapPipes &store) : store(store) {}
    // Empty; the capacities include slot 0 and record 0.
    explicit PresetContent(int pipeCapacity = MidiPipes::maxSlots,
                           int mappingCapacity = MidiMappings::usualCapacity)
        : store(pipeCapacity, mappingCapacity)
    {}

    HeapPipes store;
    QString description;
    PortNameSets portNames;
    Annotations comments;
};
