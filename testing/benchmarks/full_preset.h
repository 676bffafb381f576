/*
 * Builds a preset without a free slot or room for another mapping, as the heaviest load for the
 * benchmarks that include it.
 */
#pragma once

#include "engine/heap_pipes.h"
#include "engine/kinds/io_pipes.h"
#include "engine/pipe_graph.h"
#include "model/pipes/kind_table.h"

// An input and 254 pipes of all kinds that stand behind one, with two mappings each.
struct FullPreset : HeapPipes {
    FullPreset() : HeapPipes(MidiPipes::maxSlots, MidiMappings::usualCapacity)
    {
        PipeGraph graph(*this);
        pipe_id_t previous = graph.insertPipe(0, make_input_pipe(0));
        for (int i = 0; graph.freeSlots() > 0; ++i) {
            const std::span<const PipeKind> inner = pipeKinds().subspan(kind::output);
            const PipeKind &kind = inner[i % inner.size()];
            previous = graph.insertPipe(previous, kind.makeDefault());
        }
        // Pipe numbers run from 1 to 255 and start again, so i = 0 and i = 255 both give pipe 1.
        // Number 0 is left out.
        for (int i = 0; !isFull(); ++i)
            addMapping(static_cast<pipe_id_t>(1 + i % 255), i % 128, 0, i / 128, 0,
                       ParamMapping::Scale, ParamMapping::ControlChange, false);
    }
};
