#pragma once

#include "model/document/pipeline_model.h"

// Applies an edit of a parameter to a pipe of the document; false when nothing changed. A refused
// edit takes its previews back, and `error` says why when there is something to say. A strict one
// is refused when it would leave the preset broken.
bool applyParamUpdate(PipelineModel &document, pipe_id_t id, const ParamUpdate &update,
                      bool strict = false, QString *error = nullptr);
