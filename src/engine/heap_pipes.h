#pragma once

#include "engine/midi_mappings.h"
#include "engine/midi_pipes.h"

#include <vector>

// A preset store that owns its storage.
class HeapPipes : public MidiPipes, public MidiMappings
{
public:
    // The capacities include slot 0 and record 0.
    HeapPipes(int pipeCapacity, int mappingCapacity);

private:
    std::vector<pipe_t> m_pipeStorage;
    std::vector<ParamMapping> m_mappingStorage;
    std::array<std::uint16_t, MidiMappings::slotCount> m_headStorage{};
};
