#pragma once

#include "engine/midi_mappings.h"
#include "engine/midi_pipes.h"

// The pipes and mappings of a whole preset.
class HeapPipes : public MidiPipes, public MidiMappings
{
public:
    // The capacities include slot 0 and record 0.
    HeapPipes(int pipeCapacity, int mappingCapacity)
        : MidiPipes(pipeCapacity), MidiMappings(mappingCapacity)
    {}
};
