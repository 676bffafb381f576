#pragma once

#include "model/pipes/pipe_descriptor.h"

// What a parameter of the pipe's kind depends on, and whether all others depend on it.
PipeParamDependencies paramDependencies(const pipe_t &pipe, const IParam &param);
