#pragma once

#include "model/pipes/pipe_descriptor.h"

#include <QJsonArray>

// Describes the parameters that apply to a record, one object each, for programs that edit presets:
// label, key, kind of value, bounds or options, dependencies, and the present value as "default".
Result<QJsonArray> exportPipeParameterMetadata(const pipe_t &pipe, const IPipeContext &context);
