#pragma once

#include "engine/pipe.h"

pipe_t make_bpm_pipe(bool modifier);
// Whether a Clock at the start of a chain obeys Start, Continue and Stop from this port.
bool clock_follows_port(const pipe_t &pipe, int port);
