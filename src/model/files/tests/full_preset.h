#pragma once

#include "engine/pipe_graph.h"
#include "model/pipes/kind_table.h"
#include "model/preset/preset_content.h"

// A pipeline of all kinds that can stand in one, and one for each kind that can start it, with
// names, comments and mappings.
inline PresetContent fullPreset()
{
    PresetContent preset(MidiPipes::maxSlots, 512);
    PipeGraph graph(preset.store);
    pipe_id_t last = graph.insertPipe(0, *pipeFromTypeName("Input"));
    for (const PipeKind &kind : pipeKinds()) {
        if (kind.kind != kind::input && kind.kind != kind::output)
            last = graph.insertPipe(last, kind.makeDefault());
        preset.store.addMapping(last, kind.kind, 5, 15, 0, ParamMapping::Slice,
                                ParamMapping::NoteOnAndOff, true);
    }
    graph.insertPipe(last, *pipeFromTypeName("Output"));
    for (const PipeKind &kind : pipeKinds()) {
        if (pipe_is_generator(kind.makeDefault()))
            graph.insertPipe(0, kind.makeDefault());
    }
    preset.description = QString::fromUtf8("Große Terz „♯“");
    preset.portNames[PresetNames].of(PortDir::Input, 4) = "LEAD";
    preset.portNames[PresetNames].of(PortDir::Output, 15) = "BACK";
    preset.comments = {
        {0,    "top"        },
        {1,    "second line"},
        {256,  "between"    },
        {2048, "end"        }
    };
    return preset;
}
