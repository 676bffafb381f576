#pragma once

#include "model/document/pipeline_model.h"

// Applies an edit of a parameter to a pipe of the document. A refused edit takes its previews back.
Result<> applyParamUpdate(PipelineModel &document, pipe_id_t id, const ParamUpdate &update,
                          EditCheck check = EditCheck::MayBreak);
