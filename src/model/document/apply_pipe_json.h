#pragma once

#include "model/document/pipeline_model.h"

#include <QJsonObject>

class IPipeContext;

// Sets the parameters of a pipe in the open document, as pipe_json.h writes them. Each value that
// changes something makes an undo step. When one cannot be set, or would leave the preset broken,
// none is.
Result<> applyPipeParametersJson(PipelineModel &document, pipe_id_t id,
                                 const QJsonObject &parameters, const IPipeContext &context);
