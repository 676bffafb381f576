#pragma once

#include "engine/midi_pipeline.h"
#include "model/pipes/param_update.h"

// What an edit would do to a preset, tried on a copy.
struct EditVerdict {
    MidiPipeline::Status status;
    bool isPipeBroken; // the edited pipe's port would close a loop

    bool isSound() const { return status == MidiPipeline::Ok && !isPipeBroken; }
};

EditVerdict previewEdit(const MidiPipes &pipes, pipe_id_t id,
                        const std::vector<ParamUpdate::Change> &changes);
