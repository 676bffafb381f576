#pragma once

#include "model/pipes/pipe_descriptor.h"

// What a pipe does, in a few short words: "+7", "D Minor", "1-64 → 0-127".
QString pipeSummary(const pipe_t &pipe, const IPipeContext &context);
// The name of its kind and the summary below; inputs and outputs are called by their port alone.
QString pipeLabel(const pipe_t &pipe, const IPipeContext &context);
