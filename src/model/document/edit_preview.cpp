/*
 * Applies the changes to a copy of the pipes through a graph attached to it, then judges the copy,
 * so the originals stay untouched.
 */
#include "model/document/edit_preview.h"

#include "engine/pipe_graph.h"

EditVerdict previewEdit(const MidiPipes &pipes, pipe_id_t id,
                        const std::vector<ParamUpdate::Change> &changes)
{
    MidiPipes copy(pipes);
    PipeGraph graph;
    graph.attach(copy);
    for (const auto &[param, value] : changes)
        graph.setParam(id, param, value);
    return {MidiPipeline::check(copy), copy.pipe(id).isBroken()};
}
