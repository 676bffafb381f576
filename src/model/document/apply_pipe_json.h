#pragma once

#include "model/document/pipeline_model.h"

#include <QJsonObject>

class IPipeContext;

// Sets the parameters of a pipe in the open document, as pipe_json.h writes them; each makes an
// undo step. Stops at the first that cannot be set, or that would leave the preset broken, and
// returns what is wrong, or nothing.
QString applyPipeParametersJson(PipelineModel &document, pipe_id_t id,
                                const QJsonObject &parameters, const IPipeContext &context);
