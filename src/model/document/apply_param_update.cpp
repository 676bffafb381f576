#include "model/document/apply_param_update.h"

#include "model/pipes/pipe_descriptor.h"

namespace {

// Removes the mappings of parameters that the pipe no longer has.
void removeLostMappings(PipelineModel &document, pipe_id_t id)
{
    const pipe_t pipe = document.getPipeById(id);
    // In the CC kinds and note tables, parameters come and go with the settings, and their mappings
    // wait for them.
    if (pipe.kind() >= kind::cc)
        return;
    const QSet<int> mappable = mappableParamIds(pipe);
    for (const auto &[mapping, number, slot] : document.getMappings().mappingsOfPipe(id)) {
        if (!mappable.contains(mapping.parameter))
            document.unmapParameter(slot, number);
    }
}

} // namespace

Result<> applyParamUpdate(PipelineModel &document, pipe_id_t id, const ParamUpdate &update,
                          EditCheck check)
{
    if (update.isNoChange())
        return {};
    const Result<> applied = update.live
                                 ? document.modifyPipeLive(id, update.changes)
                                 : document.modifyPipe(id, update.pipe, update.changes, check);
    if (!applied && !update.live)
        document.revertPreview(id, update.pipe);
    if (applied && update.relayout)
        removeLostMappings(document, id);
    return applied;
}
